#pragma once
#include "dsp/Units.h"
#include "dsp/filters/BiquadChain.h"

inline namespace vxdsp {

// One filter of a chain, as the models of amplifiers describe it
struct TChainStage
{
    EBiquadType m_eType = eBQPeak;
    float m_fFreq = 1000.0f, m_fQ = 0.7f, m_fGaindB = 0.0f;
    float m_fLevel = 1.0f; // linear gain of the stage
    bool m_bActive = false;

    void Out(float fdB) { m_fLevel = GainFromDb(fdB); }
    bool operator==(const TChainStage&) const = default;
};

inline TChainStage MakeStage(EBiquadType eType, float fFreq, float fQ = 0.7f, float fGaindB = 0.0f, float fOutdB = 0.0f)
{
    return { eType, fFreq, fQ, fGaindB, GainFromDb(fOutdB), true };
}

// Prepares a new chain: all stages are off, and later changes glide
inline void ClearStages(CBiquadChain& chain)
{
    for (int i = 0; i < int(chain.NumBands()); ++i) {
        chain.SetActive(-1, i, false, false);
        chain.SetGlideTime(-1, i, 20.0f);
    }
}

// Sets the stages of a chain as a model describes them. Stages that are equal to those applied last are skipped and
// cost nothing.
template <size_t N> void ApplyStages(CBiquadChain& chain, const TChainStage (&stages)[N], TChainStage (&applied)[N])
{
    for (int i = 0; i < int(N); ++i) {
        const TChainStage& stage = stages[i];
        if (stage == applied[i])
            continue;
        if (stage.m_bActive) {
            chain.SetType(-1, i, stage.m_eType, false);
            chain.SetFrequency(-1, i, stage.m_fFreq, false);
            chain.SetQ(-1, i, stage.m_fQ, -3.0f, false);
            chain.SetGaindB(-1, i, stage.m_fGaindB, false);
            chain.SetGain(-1, i, stage.m_fLevel, true);
        }
        chain.SetActive(-1, i, stage.m_bActive, false);
        applied[i] = stage;
    }
}
}
