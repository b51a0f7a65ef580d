/*
 * Flanges one or two channels with swept delay lines. For each block Sweep first computes the tap
 * positions and the mix for every frame, then the delay lines run with gliding feedback, and at
 * last dry and delayed sound are mixed into the outputs. After a reset the smoothed values start
 * at their targets instead of gliding there.
 */
#include "effects/modulation/ModFlanger.h"
#include "dsp/oscillators/SineTables.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kGlideMs = 20.0f;

CModFlanger::CModFlanger(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs)
    : CGenXFade(procData, int(lChannels), int(lChannels), ppWork, fFadeInMs, fFadeOutMs),
      m_vMix(size_t(procData.m_lMaxFrames)), m_FeedbackGlide(CGlide::Frames(kGlideMs, procData.m_fFs))
{
    // Further channels get no delay line, and OnSetInput and OnSetOutput ignore their indices.
    for (long c = 0; c < std::min(lChannels, 2L); ++c)
        m_vChannels.emplace_back(procData).m_pOutput = m_pDummyBuf;
}

void CModFlanger::OnSetInput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && size_t(lIndex) < m_vChannels.size())
        m_vChannels[lIndex].m_pInput = pBuffer ? pBuffer : m_pNullBuf;
}

void CModFlanger::OnSetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && size_t(lIndex) < m_vChannels.size())
        m_vChannels[lIndex].m_pOutput = pBuffer ? pBuffer : m_pDummyBuf;
}

void CModFlanger::OnReset()
{
    for (TChannel& channel : m_vChannels)
        channel.m_Line.Reset();
    m_bStarts = true;
}

// The sum is limited, not the modulation: 0.8 with a modulation of 0.5 gives 1. Without a buffer
// the setting counts alone.
float CModFlanger::Value(EInput e, long lAt) const
{
    return std::clamp(m_aValue[e] + (m_apModulation[e] ? m_apModulation[e][lAt] : 0.0f), 0.0f, 1.0f);
}

// Computes the delay of each channel's tap, and the mix, for every frame. New values glide; delay and depth move by at
// most half a sample a frame, which bends the pitch instead of tearing the sound apart.
void CModFlanger::Sweep(long lStride, long lOffset)
{
    const SineLutTemplate<2048> sine;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const float fFs = m_pProcData.m_fFs, fWeight = SmoothingWeight(kGlideMs, fFs), fSpread = 0.25f * m_fStereoSpread;
    for (long k = 0; k * lBlock < lFrames; ++k) {
        const long lAt = lOffset + k * lStride;
        const float fShortest = 2.0f / 44100.0f, f = Value(kFrequency, lAt);
        // Delay and depth together reach 30 + 5 = 35 ms, which has to fit into the 36 ms line of
        // TChannel.
        const float fDelay = fFs * (fShortest + Value(kDelay, lAt) * (0.03f - fShortest)),
                    fDepth = fFs * 0.005f * Value(kDepth, lAt), fMix = Value(kMix, lAt);
        // Both halves meet at 2 Hz: 0.5 gives 2 Hz, 0.75 gives 11 Hz and 1 gives 20 Hz.
        const double dStep = double(f < 0.5f ? 4.0f * f : 2.0f + 36.0f * (f - 0.5f)) / double(fFs);
        if (m_bStarts) {
            m_fDelay = fDelay;
            m_fDepth = fDepth;
            m_fMix = fMix;
            m_bStarts = false;
        }
        for (long i = k * lBlock; i < std::min((k + 1) * lBlock, lFrames); ++i) {
            m_dPhase += dStep;
            m_dPhase -= std::floor(m_dPhase);
            m_fDelay += std::clamp(fWeight * (fDelay - m_fDelay), -0.5f, 0.5f);
            m_fDepth += std::clamp(fWeight * (fDepth - m_fDepth), -0.5f, 0.5f);
            m_vMix[i] = m_fMix += fWeight * (fMix - m_fMix);
            float fPhase = float(m_dPhase);
            for (TChannel& channel : m_vChannels) {
                const float fLfo = 0.5f + 0.5f * sine.getValueWrap(2048.0f * fPhase);
                // At low sample rates the shortest delay is less than 2 frames, so the difference
                // could become negative without the limit.
                channel.m_vShift[i] = std::max(m_fDelay + fLfo * m_fDepth - 2.0f, 0.0f);
                fPhase += fSpread;
            }
        }
    }
}

void CModFlanger::OnProcess(long lStride, long lOffset, ICGen** ppNodes)
{
    if (!GetUsed())
        return;
    lOffset = RunGroup(lStride, lOffset, ppNodes);
    const long lFrames = m_pProcData.m_lFrames;
    if (lFrames < 1 || m_vChannels.empty())
        return;
    const long lBlock = m_pProcData.m_lControlBlockSize;
    // Staying below 1 lets the repeats die away.
    const auto feedback = [&](long lFrame) {
        return std::min(Value(kFeedback, lOffset + lFrame / lBlock * lStride), 0.99f);
    };
    // Has to come before Sweep, which clears m_bStarts.
    if (m_bStarts)
        m_FeedbackGlide.JumpTo(feedback(0));
    Sweep(lStride, lOffset);
    // The inputs are copied before an output is written, so both may share a buffer.
    for (TChannel& channel : m_vChannels)
        for (long i = 0; i < lFrames; ++i)
            channel.m_vIn[i] = channel.m_pInput[lOffset + i * lStride];
    // One run for all blocks in which the feedback has the same target
    for (long lFrom = 0, lTo = 0; lFrom < lFrames; lFrom = lTo) {
        // With blocks of 64 frames and feedback of 0.5, 0.5, 0.7, 0.7, this makes two runs of 128
        // frames.
        const float fTarget = feedback(lFrom);
        do
            lTo = std::min(lTo + lBlock, lFrames);
        while (lTo < lFrames && feedback(lTo) == fTarget);
        const TRamp ramp = m_FeedbackGlide.To(fTarget, lTo - lFrom);
        for (TChannel& channel : m_vChannels)
            channel.m_Line.Process(channel.m_vIn.data() + lFrom, 1, channel.m_vShift.data() + lFrom, ramp,
                                   channel.m_vWet.data() + lFrom, lTo - lFrom);
    }
    for (TChannel& channel : m_vChannels) {
        const float *const pIn = channel.m_vIn.data(), *const pWet = channel.m_vWet.data();
        for (long i = 0; i < lFrames; ++i)
            channel.m_pOutput[lOffset + i * lStride] = pIn[i] + m_vMix[i] * (pWet[i] - pIn[i]);
    }
}
}
