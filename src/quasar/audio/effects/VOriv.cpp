/*
 * Lifts the bass of a stereo block in place. A copy of the input goes through the peaking filter
 * and then the high-pass, is held down by the limiter or the clip, and is blended back over the
 * dry sound by the amount. One process() turns controls into plain values and hands them to the
 * other, which does the work. The high-pass is designed from the sample rate, so reset() stores
 * the rate before it calls forget().
 */
#include "quasar/audio/effects/VOriv.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void VOriv::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Follower.reset(fSampleRate);
    m_fGain = 1.0f;
    m_fGainStep = 0.0f;
    forget();
}

void VOriv::forget()
{
    // No frequency from the controls is negative, so the next block designs the peak again.
    m_fFrequency = -1.0f;
    KAFilterBiquad design;
    design.makeHighPassFilter(m_fSampleRate, 40.0f, 0.5f, false);
    for (int c = 0; c < 2; ++c) {
        m_aHighPass[c].setSampleRate(m_fSampleRate);
        m_aHighPass[c].copyFilterCoeffs(design);
        m_aPeak[c].setSampleRate(m_fSampleRate);
    }
}

void VOriv::process(float* pLeft, float* pRight, int, const SProcessParams& params, float, double)
{
    enum { kAmount, kTune };
    const ParamRamp amount = ParamOverBlock(kAmount, params);
    process(80.0f + 40.0f * Param(kTune, params), amount.m_fStart, amount.m_fEnd, IsSettingOn(0), pLeft, pRight);
}

void VOriv::process(float fFrequency, float fAmountFrom, float fAmountTo, bool bClip, float* pLeft, float* pRight)
{
    // Both channels share one design, which is made only when the frequency has moved.
    if (fFrequency != m_fFrequency) {
        m_fFrequency = fFrequency;
        m_aPeak[0].makePeakingEQFilter(m_fSampleRate, fFrequency, 1.0f, 10.0f);
        m_aPeak[1].copyFilterCoeffs(m_aPeak[0]);
    }
    float aaWet[2][kQuasarBlock];
    std::copy_n(pLeft, kQuasarBlock, aaWet[0]);
    std::copy_n(pRight, kQuasarBlock, aaWet[1]);
    m_aPeak[0].process2(aaWet[0], aaWet[1], kQuasarBlock, &m_aPeak[1]);
    m_aHighPass[0].process2(aaWet[0], aaWet[1], kQuasarBlock, &m_aHighPass[1]);

    if (bClip) {
        for (auto& af : aaWet)
            for (float& f : af)
                f = std::clamp(f, -1.0f, 1.0f);
    } else {
        for (int i = 0; i < kQuasarBlock; ++i) {
            const float fLevel = m_Follower.Follow(std::max(std::abs(aaWet[0][i]), std::abs(aaWet[1][i])));
            // The louder channel sets one gain for both. A level of 2 drops it to 0.5 at once, and
            // steps of 0.5 / (7.5 * rate) bring it back to 1 in 7.5 s. Meanwhile a level of 1.25
            // asks for 0.8 and changes nothing.
            if (fLevel > 1.0f && 1.0f / fLevel < m_fGain) {
                m_fGain = 1.0f / fLevel;
                m_fGainStep = (1.0f - m_fGain) / (7.5f * m_fSampleRate);
            }
            aaWet[0][i] *= m_fGain;
            aaWet[1][i] *= m_fGain;
            m_fGain = std::min(m_fGain + m_fGainStep, 1.0f);
        }
    }

    // From 0 to 1 the block gets 0, 1/64 and so on up to 63/64; the end value itself is left for
    // the next block's start.
    const float fStep = (fAmountTo - fAmountFrom) / float(kQuasarBlock);
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float g = fAmountFrom + fStep * float(i);
        pLeft[i] += g * (aaWet[0][i] - pLeft[i]);
        pRight[i] += g * (aaWet[1][i] - pRight[i]);
    }
}

} // namespace QuasarAudioLib2
