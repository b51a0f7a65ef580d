#pragma once
#include "dsp/blocks/dynamics/CompressorBase.h"

inline namespace vxdsp {

// The circuit model that works below the threshold: a ratio below 1 lowers quiet signals, one above 1 lifts them
class CDownwardCompressor : public CCompressorBase
{
public:
    explicit CDownwardCompressor(CProcData& procData);

    using CGen::Process;
    void Process() override;
    void OnReset() override;
    long Coefficients(long lIndex, float fValue) override;
    void GainRedCurve(float* pGains, float* pLevels, long lCount) override;
    float GetCurrentAttenuation() override { return 1.0f; }
    void SetCurrentAttenuation(float, float, float) override {}
    void ScaleGain(float fFactor) override
    {
        m_fGain *= fFactor;
        m_fLastGain *= fFactor;
    }

private:
    static constexpr float kFloor = 0.0001f; // 80 dB below the threshold the gain changes no more

    TShared<float> m_fSlope{ 0.0f }, m_fInvThreshold{ 1.0f };
    float m_fDetectorRelease, m_fDetector = 0.0f, m_fGain = 1.0f;
};
}
