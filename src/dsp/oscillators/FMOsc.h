#pragma once
#include "dsp/glide/LinearRamp.h"
#include "dsp/oscillators/Oscillator.h"

inline namespace vxdsp {

// A sine whose phase another signal moves: one operator of an FM voice
class CFMOsc : public COscillator
{
public:
    explicit CFMOsc(CProcData& procData) : COscillator(procData) { SetBase(1.0f); }

    // 1: added to the index offset, 3: added to the index amount, one value per control block;
    // 2: the modulator, one value per frame, in cycles per unit of index
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override { RandomizePhase(0.05f); }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppOscs) override;
    void Start() override;
    void OnSetPhase(float fPhase) override;
    float GetPhase() override { return float(m_dPhase); }

    // One cycle with a sine modulator at fRatio / 8 of the frequency, for editors
    bool GetGraphData(float* pBuffer, long lPoints, float fRatio);

    // The owner sets these; index = offset + scale * amount^2
    TShared<float> m_fIndexScale{ 50.0f }, m_fIndexOffset{ 0.0f }, m_fIndexAmount{ 0.0f };
    bool m_bSmoothing = true; // the index ramps through a control block, else it jumps

    static const float* const m_afSine; // one cycle in 4096 values, for drawing

private:
    void Render(long lStride, long lOffset);
    void RenderLanes(long lCount, CFMOsc** ppOscs);
    float Index(float fOffsetMod, float fAmountMod) const
    {
        const float fAmount = m_fIndexAmount + fAmountMod;
        return fAmount * m_fIndexScale * fAmount + (m_fIndexOffset + fOffsetMod);
    }

    float* m_pModulator = m_pNullBuf;
    float* m_pOffsetMod = m_pNullBuf;
    float* m_pAmountMod = m_pNullBuf;
    double m_dPhase = 0.0; // cycles, 0 to 1
    TLinearRamp m_Index;
    bool m_bStart = true; // the next block begins at its index without a ramp
};
}
