#pragma once
#include "dsp/oscillators/Oscillator.h"
#include <vector>

inline namespace vxdsp {

// A sum of sine partials, each with its own frequency ratio, level and phase
class CAddOsc : public COscillator
{
public:
    enum EGenerator : long { kPolynomial, kTable, kFineResonator, kResonator };
    static void DeallocateStaticData() {} // the sine table is part of the library

    CAddOsc(CProcData& procData, long lPartials); // at first the harmonics of a sawtooth

    // 1: added to all ratios; 3: from 1 (all partials) down to -1 (none) the upper partials get softer
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Start() override;
    void OnSetPhase(float fPhase) override;
    float GetPhase() override; // of the first partial
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppOscs) override;

    virtual void SetActive(long lPartial, bool bActive); // partials behind the first inactive one are silent
    virtual void SetFreq(long lPartial, float fRatio);
    virtual void SetLevel(long lPartial, float fLevel);
    virtual void SetPhaseOffset(long lPartial, float fCycles);
    virtual void SetWaveform(long lGenerator) { m_lGenerator = lGenerator; } // call OnSetPhase or Start afterwards
    virtual void SetWaveformByValue(float fValue);                           // fValue: an EGenerator / 4

private:
    struct TPartial
    {
        TShared<bool> m_bActive{ true };
        TShared<float> m_fLevel{ 1.0f }, m_fRatio{ 1.0f }, m_fOffset{ 0.0f }; // offset in cycles
        float m_fAmplitude = 0.0f;                                            // reached so far
        uint32_t m_uPhase = 0;                                                // 2^32 is a cycle
        double m_dSine = 0.0, m_dCosine = 1.0;                                // state of the resonators
    };

    bool IsPartial(long lPartial) const { return lPartial >= 0 && lPartial < long(m_vPartials.size()); }
    void AddPartial(TPartial& partial, float fStep, float fTarget, float* pOut, long lStride, long lFrames) const;

    std::vector<TPartial> m_vPartials;
    TShared<long> m_lGenerator{ kPolynomial };
    float* m_pRatioMod = nullptr;
    float* m_pTiltMod = nullptr;
};
}
