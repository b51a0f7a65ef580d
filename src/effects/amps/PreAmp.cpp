/*
 * Plays up to two channels through a filter chain, a waveshaper and a second filter chain, one
 * after the other in the output buffers. SetParam stores values and notes changes; CalcCoeffs
 * turns them into settings for all three, so several parameters can be set before one calculation.
 */
#include "effects/amps/PreAmp.h"
#include "effects/amps/AmpPreamp.h"
#include "framework/Interpolator.h"
#include <algorithm>

inline namespace vxdsp {

CPreAmp::CPreAmp(CProcData& procData, long lChannels)
    : CGen(procData), m_lChannels(std::min(lChannels, 2L)), m_Pre(int(m_lChannels), kStages, procData, true, false),
      m_Post(int(m_lChannels), kStages, procData, true, false), m_Shaper(procData)
{
    ClearStages(m_Pre);
    ClearStages(m_Post);
    PrepareAmpShaper(m_Shaper, procData.m_fFs);
    m_Shaper.SetType(CWaveShaper::kTube);
}

void CPreAmp::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_Pre.SetInput(lChannel, In(pBuffer));
}

void CPreAmp::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= m_lChannels)
        return;
    // Only the first chain reads the input; the later steps work in place, so Process must keep
    // their order.
    float* const p = Out(pBuffer);
    m_Pre.SetOutput(lChannel, p);
    m_Shaper.SetInput(lChannel, p);
    m_Shaper.SetOutput(lChannel, p);
    m_Post.SetInput(lChannel, p);
    m_Post.SetOutput(lChannel, p);
}

void CPreAmp::Reset()
{
    m_Pre.Reset();
    m_Shaper.Reset();
    m_Post.Reset();
}

void CPreAmp::Process()
{
    if (!m_lUsed)
        return;
    m_Pre.Process();
    m_Shaper.Process();
    m_Post.Process();
}

void CPreAmp::SetParam(long lParam, float fValue, bool bCalc)
{
    if (lParam < 0 || lParam >= kNumParams)
        return;
    // Or-ing keeps an earlier change that hasn't been calculated yet.
    m_bChanged |= m_aParams[lParam] != fValue;
    m_aParams[lParam] = fValue;
    if (bCalc)
        CalcCoeffs();
}

void CPreAmp::CalcCoeffs()
{
    static constexpr float kKnob[] = { 0.0f, 0.25f, 0.5f, 0.75f, 1.0f },
                           kGaindB[] = { -60.0f, -25.0f, -16.0f, -7.0f, 0.0f };
    TVoicing voicing;
    if (!m_bChanged)
        return;
    m_bChanged = false;
    // Without a voicing, the chains and the shaper keep their last settings.
    if (!Voice(voicing))
        return;
    // The knob's middle gives 16 - 16 = 0 dB; its ends give -44 and 16 dB.
    voicing.m_aPre[voicing.m_iGainStage].Out(16.0f +
                                             CInterpolator::GetInterpolatedValue(kKnob, kGaindB, 5, m_aParams[kGain]));
    ApplyStages(m_Pre, voicing.m_aPre, m_Voicing.m_aPre);
    ApplyStages(m_Post, voicing.m_aPost, m_Voicing.m_aPost);
    m_Shaper.SetType(voicing.m_bTube ? CWaveShaper::kTube : CWaveShaper::kOff);
    m_Shaper.SetInputScale(1.0f);
    m_Shaper.SetShape(0.0f);
}
}
