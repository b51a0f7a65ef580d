/*
 * Runs a chain of nine stages, of which a call of Set() fills either the first seven or the last
 * two with peak filters. OnProcess() then plays the whole chain.
 */
#include "effects/amps/bass/BassAmp2GraphParEQFX.h"

inline namespace vxdsp {

CBassAmp2GraphParEQFX::CBassAmp2GraphParEQFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0008f),
      m_Chain(int(lChannels), kBands + kMovingBands, m_ProcData, true, false)
{
    ClearStages(m_Chain);
}

void CBassAmp2GraphParEQFX::Set(const TSettings& settings)
{
    static constexpr float kFreqs[kBands] = { 40, 100, 250, 625, 1560, 3900, 6600 };
    TChainStage aStages[kBands + kMovingBands];
    // In parametric mode the condition fails at once, and the seven stages go to ApplyStages()
    // with TChainStage's defaults; the loop below does the same the other way round.
    for (int i = 0; i < kBands && !settings.m_bParametric; ++i)
        aStages[i] = MakeStage(eBQPeak, kFreqs[i], 0.707f, settings.m_aGains[i]);
    for (int i = 0; i < kMovingBands && settings.m_bParametric; ++i) {
        const TSettings::TBand& band = settings.m_aMoving[i];
        aStages[kBands + i] = MakeStage(eBQPeak, band.m_fFreq, band.m_fQ, band.m_fGaindB);
    }
    ApplyStages(m_Chain, aStages, m_aApplied);
}

long CBassAmp2GraphParEQFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Chain);
    return pInfo->m_lFrames;
}
}
