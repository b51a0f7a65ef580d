/*
 * Drives a wet-only stereo delay from control signals and blends its sound with the inputs. Each
 * block takes the delay times once, then splits the block where feedback or tone changes and lets
 * the delay run up to each such point. The wet sound collects in rows of its own, which the mix
 * joins with the inputs at the end.
 */
#include "effects/delay/CrossfeedDelayMod.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CCrossfeedDelayMod::CCrossfeedDelayMod(CProcData& procData, long lChannels, long lLongest, float** ppWork,
                                       float fFadeInMs, float fFadeOutMs)
    : CGenXFade(procData, int(lChannels), int(lChannels), ppWork, fFadeInMs, fFadeOutMs), m_lChannels(lChannels),
      m_Delay(procData, lLongest, 2, nullptr, 2, nullptr, 2, nullptr), m_Wet(size_t(2 * procData.m_lMaxFrames)),
      m_Mix(procData)
{
    // The delay gives only echoes at full level, because m_Mix does the blending.
    m_Delay.SetDry(0.0f);
    m_Delay.SetWet(1.0f);
    for (long c = 0; c < 2; ++c) {
        m_apInputs[c] = m_pNullBuf;
        m_apOutputs[c] = m_pDummyBuf;
        // With rows of its own the delay leaves the inputs whole until the mix reads them.
        m_Delay.SetOutput(c, m_Wet.data() + c * procData.m_lMaxFrames);
    }
    std::fill_n(m_apModulations, kNumModulations, m_pNullBuf);
}

void CCrossfeedDelayMod::SetModulation(long lIndex, float* pBuffer)
{
    // Null becomes the null buffer, so OnProcess can read each signal without a test.
    if (lIndex >= 0 && lIndex < kNumModulations)
        m_apModulations[lIndex] = pBuffer ? pBuffer : m_pNullBuf;
}

void CCrossfeedDelayMod::OnSetInput(long lIndex, float* pBuffer)
{
    if (lIndex < 0 || lIndex >= m_lChannels)
        return;
    // The input is kept for the dry part of the mix as well as handed to the delay.
    m_apInputs[lIndex] = pBuffer ? pBuffer : m_pNullBuf;
    m_Delay.SetInput(lIndex, pBuffer);
}

void CCrossfeedDelayMod::OnSetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < m_lChannels)
        m_apOutputs[lIndex] = pBuffer ? pBuffer : m_pDummyBuf;
}

void CCrossfeedDelayMod::OnReset()
{
    m_Delay.Reset();
    m_Mix.Reset();
}

void CCrossfeedDelayMod::SetDelayRate(long lChannel, float fTime)
{
    if (lChannel == 0 || lChannel == 1)
        m_aOffsets[lChannel] = fTime;
}

void CCrossfeedDelayMod::SetFilters(float fTone)
{
    // A tone of 0 gives 20 Hz, 0.5 about 632 Hz and 1 gives 20 kHz. The band-pass spans an octave
    // to either side, at 0.5 from about 316 to 1265 Hz.
    const float fHz = 20.0f * std::pow(1000.0f, fTone);
    m_Delay.SetFeedbackLPFreq(m_eFilter == kHighPass ? 0.0f : m_eFilter == kBandPass ? 2.0f * fHz : fHz);
    m_Delay.SetFeedbackHPFreq(m_eFilter == kLowPass    ? 0.0f
                              : m_eFilter == kBandPass ? 0.5f * fHz
                              : m_eFilter == kHighPass ? fHz
                                                       : 300.0f);
}

void CCrossfeedDelayMod::OnProcess()
{
    const long lCount = m_pProcData.m_lNumSubBlocks, lBlock = m_pProcData.m_lControlBlockSize;
    if (lCount < 1)
        return;
    // The last control block's times hold for the whole block, and they have to be set before
    // Begin, which computes the lengths.
    for (long d = 0; d < 2; ++d)
        m_Delay.SetDelayChannelTimeBase(d, m_apModulations[d ? kTimeR : kTimeL][lCount - 1] + m_aOffsets[d], m_eUnit);
    float const *const pFeedback = m_apModulations[kFeedback], *const pTone = m_apModulations[kTone];
    for (long k = 0, lEnd; k < lCount; k = lEnd) { // k to lEnd: control blocks with the same values
        for (lEnd = k + 1; lEnd < lCount && pFeedback[lEnd] == pFeedback[k] && pTone[lEnd] == pTone[k];)
            ++lEnd;
        m_Delay.SetFeedback(0, 0, pFeedback[k]);
        m_Delay.SetFeedback(1, 1, pFeedback[k]);
        SetFilters(pTone[k]);
        // Begin follows the first run's settings, so that after a reset the feedback starts at its
        // value instead of gliding there.
        if (k == 0)
            m_Delay.Begin();
        // The last control block may be cut short: with 4 blocks of 32 and 100 frames, the end is
        // 100, not 128.
        m_Delay.ProcessTo(std::min<long>(lEnd * lBlock, m_pProcData.m_lFrames));
    }
    m_Delay.End();

    float const* const apWet[2] = { m_Wet.data(), m_Wet.data() + m_pProcData.m_lMaxFrames };
    m_Mix.Process(m_apModulations[kMix], m_apInputs, apWet, m_apOutputs, m_lChannels);
}
}
