/*
 * Turns a level into four smoothed points a block, with one follower for sound and one for the
 * points of another modulator. Each process method sets the inputs of its own follower and passes
 * it to Run, which brings the settings up to date and lets the follower write straight into
 * pPoints. Both followers keep references to contexts in the VoiceShared, so that has to outlive
 * this object.
 */
#include "quasar/audio/signals/EnvelopeFollowerBlock.h"
#include "quasar/audio/engine/VoiceShared.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

EnvelopeFollowerBlock::EnvelopeFollowerBlock(VoiceShared& shared)
    : m_Audio(shared.m_FollowsAudio), m_Points(shared.m_FollowsPoints)
{
    m_Audio.m_Follower.SetMaximum(1.0f);
    m_Points.m_Follower.SetMaximum(1.0f);
}

void EnvelopeFollowerBlock::Run(Follower& follower, long lFrames, float* pPoints, float fGain, float fAttack,
                                float fRelease)
{
    // After a change of follower, or after reset, the old level is dropped. No time in seconds
    // equals -1, so both times are set again below.
    if (m_pLast != &follower) {
        m_pLast = &follower;
        follower.m_Follower.Reset();
        follower.m_fAttack = follower.m_fRelease = -1; // the sample rate may have changed
    }
    // Times are passed on only when they change, in milliseconds: 0.05 s becomes 50.
    if (follower.m_fAttack != fAttack)
        follower.m_Follower.SetAttack(1000 * (follower.m_fAttack = fAttack));
    if (follower.m_fRelease != fRelease)
        follower.m_Follower.SetRelease(1000 * (follower.m_fRelease = fRelease));
    follower.m_Follower.SetInputGain(fGain);
    follower.m_Follower.SetOutput(0, pPoints);
    follower.m_Context.BeginBlock(lFrames);
    follower.m_Follower.Process();
}

void EnvelopeFollowerBlock::processStereo64(float* pPoints, const float* pLeft, const float* pRight, float fGain,
                                            float fAttack, float fRelease)
{
    m_Audio.m_Follower.SetInput(0, const_cast<float*>(pLeft)); // it only reads
    m_Audio.m_Follower.SetInput(1, const_cast<float*>(pRight));
    Run(m_Audio, kQuasarBlock, pPoints, fGain, fAttack, fRelease);
}

void EnvelopeFollowerBlock::processMono4(float* pPoints, const float* pInput, float fGain, float fAttack,
                                         float fRelease)
{
    m_Points.m_Follower.SetInput(0, const_cast<float*>(pInput));
    Run(m_Points, 4, pPoints, fGain, fAttack, fRelease);
}

void EnvelopeFollowerBlock::MeasureLevels(const float* pLeft, const float* pRight, float* pPoints)
{
    constexpr int kQuarter = kQuasarBlock / 4;
    const auto peak = [](const float* p) {
        float fPeak = 0;
        for (int i = 0; p && i < kQuarter; ++i)
            fPeak = std::max(fPeak, std::abs(p[i]));
        return fPeak;
    };
    for (int q = 0; q < 4; ++q) {
        // Null stays null here, and peak gives 0 for it.
        const float* pQuarter = pLeft ? pLeft + q * kQuarter : nullptr;
        // Peaks of 0.8 and 0.4 in a quarter give 0.6.
        pPoints[q] = pRight ? 0.5f * (peak(pQuarter) + peak(pRight + q * kQuarter)) : peak(pQuarter);
    }
}
}
