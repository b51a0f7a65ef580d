#pragma once
#include "effects/amps/ChainStage.h"

inline namespace vxdsp {

// Where the knobs of a tone section stand: levels from -1 to 1, frequencies and widths from 0 to 1
struct TModelEQKnobs
{
    float m_fLow, m_fLowMid, m_fLowMidFreq, m_fMid, m_fMidFreq, m_fMidQ, m_fHighMid, m_fHighMidFreq, m_fHigh;
    long m_lMidSwitch; // 0 to 4
    float m_fFs;
};

// The filters that follow from the knobs: eight in series, and for some models three more chains in parallel behind
// them
struct TModelEQVoicing
{
    enum EChain { kS, kX, kY, kZ, kNumChains };
    static constexpr int kStages = 8;
    TChainStage& Set(EChain eChain, int iStage, EBiquadType eType, float fFreq, float fQ = 0.7f, float fGaindB = 0.0f)
    {
        return m_aaStages[eChain][iStage] = { eType, fFreq, fQ, fGaindB, 1.0f, true };
    }

    TChainStage m_aaStages[kNumChains][kStages];
    bool m_bParallel = false;
};

// False, and nothing changes, for a model that doesn't exist
bool VoiceModelEQ(long lModel, const TModelEQKnobs& knobs, TModelEQVoicing& voicing);
}
