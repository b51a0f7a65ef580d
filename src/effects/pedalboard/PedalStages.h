#pragma once
#include "dsp/filters/BiquadChainFX.h"
#include <initializer_list>
#include <memory>
#include <span>

// The stages of a pedal's sound, one behind the other

// The first reads the block's inputs, the others the outputs
inline void RunStages(TProcessInfo* pInfo, std::initializer_list<CBasicFX*> stages)
{
    TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppInputs, pInfo->m_ppOutputs);
    for (CBasicFX* const p : stages) {
        p->Process(&info);
        info.m_ppInputs = pInfo->m_ppOutputs;
    }
}

struct TVoicingBand
{
    EBiquadType m_eType;
    float m_fHz, m_fQ, m_fGaindB = 0.0f;
};

// A filter chain that shapes the tone; knobs may move its bands
inline std::unique_ptr<CBiquadChainFX> NewVoicing(float fFs, long lChannels, std::span<TVoicingBand const> bands)
{
    auto pFX = std::make_unique<CBiquadChainFX>(fFs, lChannels, 512, long(bands.size()), false);
    CBiquadChain& chain = *pFX->GetChain();
    for (int b = 0; b < int(bands.size()); ++b) {
        const TVoicingBand& band = bands[size_t(b)];
        chain.SetType(-1, b, band.m_eType, false);
        chain.SetFrequency(-1, b, band.m_fHz, false);
        chain.SetQ(-1, b, band.m_fQ, -3.0f, false);
        chain.SetGaindB(-1, b, band.m_fGaindB, true);
        chain.SetGlideTime(-1, b, 20.0f);
    }
    return pFX;
}
