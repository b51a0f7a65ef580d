#pragma once
#include "dsp/blocks/dynamics/CompressorBase.h"
#include "dsp/blocks/dynamics/RmsLevelDetector.h"
#include "platform/HandOver.h"
#include <array>

inline namespace vxdsp {

// "Classic VCA": an analogue RMS detector in front of a gain curve over the level in dB. Attack and release come from
// the detector alone.
class CCompressorDBX final : public CCompressorBase
{
public:
    CCompressorDBX(CProcData& procData, bool bFixedKnee);

    using CGen::Process;
    void Process() override;
    void OnReset() override;
    long Coefficients(long lIndex, float fValue) override;
    void GainRedCurve(float* pGains, float* pLevels, long lCount) override;
    float GetCurrentAttenuation() override { return m_fLastGain; }
    void SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp) override;
    void ScaleGain(float fFactor) override
    {
        m_fLastGain *= fFactor;
        m_bSmooth = true;
    }

private:
    // Table of gains over the detector's voltage, from the lowest to the highest level; ratio and knee may be set on
    // any thread
    class CdbxGainRedCurve : public CHermiteTableLookUp
    {
    public:
        CdbxGainRedCurve(CProcData& procData, float fMinDb, float fMaxDb, float fVoltsPerDb);
        void CalcCurve();
        using CGen::Process;
        void Process() override;     // scales its input in place
        float Gain(float fDb) const; // the gain that the table has for a level

        TShared<float> m_fRatio{ 1000.0f }, m_fKnee{ 0.36787945f }; // a large knee is sharp

    private:
        static constexpr int kPoints = 100;
        const float m_fMin, m_fMax, m_fScale;
        THandOver<std::array<float, kPoints>> m_Gains;
    };

    CdbxGainRedCurve m_Curve;
    CRmsLevelDetector m_Detector;
    const bool m_bFixedKnee;
    TShared<float> m_fOffset{ 0.0f }; // volts
};
}
