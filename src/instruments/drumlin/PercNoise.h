#pragma once
#include "dsp/RandomSequence.h"
#include "instruments/drumlin/FilterLanes.h"

inline namespace vxdsp {

// Noise for drums: each value may be held for a random while, up to 10 ms, and a filter follows. Every start begins the
// same sequence, so that hits are alike.
class CPercNoise : public CGen
{
public:
    explicit CPercNoise(CProcData& procData);

    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override;
    void SetModulation(long lIndex, float* pBuffer) override; // 0 cutoff, 3 dirt: one value per control block
    void Reset() override;
    void Start() override;
    void Process() override
    {
        Generate();
        CFilterLanes::RunAlone(GetFilterJob());
    }
    // The same in two steps, for voices whose filters run side by side
    void Generate();
    TFilterJob GetFilterJob() { return { &m_Filter, m_pOutput, { m_pCutoffMod, nullptr } }; }

    void SetSeed(uint32_t uSeed) { m_uSeed = uSeed; }
    void SetDirt(float f) { m_fDirt = f; } // how long values are held, 0 to 1
    void SetFilterMode(long lMode);        // an entry of FilterModeStr
    void SetCutoff(float f);               // 0 to 1
    void SetResonance(float f) { m_Filter.SetQ(f); }
    void GetGraphData(float* pBuffer, long lPoints) const;

    static constexpr long kNumFilterModes = 4;
    static char const* const FilterModeStr[kNumFilterModes];

private:
    float HoldScale(long lControlBlock) const; // frames; a value is held for up to twice as many
    float RateGain(float fHoldScale) const;

    uint32_t m_uSeed = 0;
    TRandomSequence m_Random;
    float m_fHeld = 0.0f, m_fDirt = 0.0f, m_fCutoff = 0.0f;
    long m_lHold = 0; // frames
    long m_lFilterMode = 0;
    float *m_pDirtMod = m_pNullBuf, *m_pCutoffMod = nullptr;
    float* m_pOutput;
    CStateVarTV m_Filter;
};
}
