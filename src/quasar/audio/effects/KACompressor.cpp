/*
 * Raises the signal by a make-up gain and pulls it down again at once where it would get too loud,
 * then lets the gain climb back to 1 in a straight line. The make-up gain glides from block to
 * block, and the reduction and its step carry over, so a release can span many blocks.
 */
#include "quasar/audio/effects/KACompressor.h"
#include "quasar/PresetInterface.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void KACompressor::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Follower.reset(fSampleRate);
    m_fMakeUp = -1.0f;
    m_fGain = 1.0f;
    m_fGainStep = 0.0f;
}

void KACompressor::process(float* pLeft, float* pRight, int, const SProcessParams& params, float, double)
{
    enum { kAmount, kRelease };
    const float fAmount = Param(kAmount, params), fRelease = Param(kRelease, params);
    process(IsSettingOn(0), fAmount, fRelease, kQuasarBlock, pLeft, pRight, m_pPreset->getLegComp());
}

void KACompressor::process(bool bPeaks, float fAmount, float fRelease, int iFrames, float* pLeft, float* pRight,
                           bool bLegacy)
{
    constexpr float kKnee = 0.31f;
    // 1 for an amount of 0; for 1 it is 100, or about 50 in legacy mode.
    const float fMakeUp = 1.0f / (1.0f - (bLegacy ? 0.9801f : 0.99f) * fAmount);
    float m = m_fMakeUp < 0.0f ? fMakeUp : m_fMakeUp;
    const float fStep = (fMakeUp - m) / float(iFrames);
    const float fFrames = std::max(m_fSampleRate * (bLegacy ? fRelease : 0.1f + 1.9f * fRelease), 1.0f);
    m_fMakeUp = fMakeUp;
    for (int i = 0; i < iFrames; ++i, m += fStep) {
        float x = std::max(std::abs(pLeft[i]), std::abs(pRight[i]));
        x = x < 1e15f ? x : 0.0f; // a huge sample would silence it until the release is over
        const float fLevel = m * (bPeaks ? x : m_Follower.Follow(x));
        if (fLevel > kKnee) {
            // u runs from 0 at the knee to 1 for a full-scale input, where fLevel equals m. There
            // the target is 1 / m, which cancels the make-up gain exactly.
            const float u = std::min((fLevel - kKnee) / (m - kKnee), 1.0f);
            const float fTarget = (kKnee + (1.0f - kKnee) * u * (2.0f - u)) / fLevel;
            if (fTarget < m_fGain) {
                m_fGain = fTarget;
                m_fGainStep = (1.0f - fTarget) / fFrames;
            }
        }
        pLeft[i] *= m * m_fGain;
        pRight[i] *= m * m_fGain;
        m_fGain = std::min(m_fGain + m_fGainStep, 1.0f);
    }
}

} // namespace QuasarAudioLib2
