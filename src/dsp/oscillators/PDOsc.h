#pragma once
#include "dsp/oscillators/Oscillator.h"
#include "dsp/oscillators/ShapableSine.h"

inline namespace vxdsp {

// A sine whose trough moves within the cycle, whose peaks flatten and whose zero crossings get steeper
class CPDOsc : public COscillator
{
public:
    explicit CPDOsc(CProcData& procData) : COscillator(procData) { SetBase(2.0f); }

    void SetAsymmetry(float f) { m_fAsymmetry = f; }            // -1 to 1
    void SetTukey(float f) { m_fTukey = f; }                    // flat tops, from 0
    void SetSlope(float f) { m_fSlope = f; }                    // -0.5 flat to 0.5 steep
    void SetAntiAliasMode(long lMode) { m_lAntiAlias = lMode; } // 1: high notes lose their sharp shapes
    void SetModulation(long lIndex, float* pBuffer) override;   // 1 asymmetry, 2 Tukey, 3 slope: added

    void Reset() override;
    void Start() override;
    void OnSetPhase(float fPhase) override; // 0 is the rising zero crossing, whatever the asymmetry
    float GetPhase() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppOscs) override;

    bool GetGraphData(float* pBuffer, long lPoints); // one cycle, for editors

private:
    template <bool bAntiAlias>
    void RenderBlock(float* pOut, long lStride, long lCount, float fStep, const TSineShape& target);

    TShared<float> m_fAsymmetry{ 0.0f }, m_fTukey{ 0.0f }, m_fSlope{ 0.0f };
    TShared<long> m_lAntiAlias{ 1 };
    float* m_apMods[4] = { nullptr, m_pNullBuf, m_pNullBuf, m_pNullBuf };
    uint32_t m_uPhase = 0;                        // 2^32 is a cycle
    TSineShape m_Shape{ 0.0f, 0.0f, 0.0f, 0.0f }; // reached so far
    bool m_bStart = true;                         // the next block begins at its shape without a ramp
};
}
