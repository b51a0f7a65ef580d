#include "effects/amps/bass/BassAmp2DIFX.h"

static constexpr float kLeveldB = 6.0f; // about as loud as the amplifiers

CBassAmp2DIFX::CBassAmp2DIFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0008f),
      m_Chain(int(lChannels), kDIBoxStages, m_ProcData, true, false)
{
    ClearStages(m_Chain);
    Coefficients(0.0f, 0, false);
}

void CBassAmp2DIFX::Coefficients(float fGaindB, long lTone, bool bHighCut)
{
    TChainStage aStages[kDIBoxStages];
    VoiceDIBox(lTone, bHighCut, aStages);
    aStages[kDIBoxGainStage].Out(fGaindB + kLeveldB);
    ApplyStages(m_Chain, aStages, m_aApplied);
}

long CBassAmp2DIFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Chain);
    return pInfo->m_lFrames;
}
