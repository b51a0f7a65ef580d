/*
 * Filters the input through the stages that VoiceDIBox() lays out and cross-fades between the
 * result and the plain input for the bypass. Coefficients() stores a value and sets m_bChanged;
 * the next OnProcess() or Reset() turns all the changes into stages with one call of Voice().
 */
#include "effects/amps/bass/BassAmp2DIFX.h"

inline namespace vxdsp {

CBassAmp2DIFX::CBassAmp2DIFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0008f),
      m_Chain(int(lChannels), kDIBoxStages, m_ProcData, true, false), m_Share(CGlide::Frames(25.0f, fFs), 1.0f)
{
    ClearStages(m_Chain);
    Voice();
}

void CBassAmp2DIFX::Coefficients(long lParam, float fValue)
{
    m_afParams[lParam] = fValue;
    m_bChanged = true;
}

void CBassAmp2DIFX::Voice()
{
    TChainStage aStages[kDIBoxStages];
    VoiceDIBox(long(m_afParams[kTone]), m_afParams[kHighCut] > 0.0f, aStages);
    // Both are in dB, so they add up in a single stage.
    aStages[kDIBoxGainStage].Out(m_afParams[kGain] + m_afParams[kLevel]);
    ApplyStages(m_Chain, aStages, m_aApplied);
    m_Share.Set(m_afParams[kBypass] == 1.0f ? 0.0f : 1.0f);
    m_bChanged = false;
}

void CBassAmp2DIFX::Reset()
{
    if (m_bChanged)
        Voice();
    m_Share.Jump();
    m_Chain.Reset();
}

long CBassAmp2DIFX::OnProcess(TProcessInfo* pInfo)
{
    if (m_bChanged)
        Voice();
    // Read before Next(): a chain that rested in bypass still holds old sound and has to be
    // cleared before it plays again.
    const bool bRested = m_Share.Value() == 0.0f;
    const TRamp share = m_Share.Next(pInfo->m_lFrames);
    if (!share.Is(0.0f)) {
        if (bRested)
            m_Chain.Reset();
        Node_Processing(pInfo, m_ProcData, m_Chain);
    }
    for (long c = 0; c < m_lNumOutputs && !share.Is(1.0f); ++c)
        share.Mix(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    return pInfo->m_lFrames;
}
}
