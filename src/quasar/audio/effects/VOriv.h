#pragma once
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/SlewFollower.h"
#include "quasar/audio/filters/KAFilterBiquad.h"

namespace QuasarAudioLib2 {

// The bass enhancer: lifts an octave of bass by 10 dB, cuts what lies below 40 Hz, and keeps the result below full
// scale with a slow limiter or by clipping
class VOriv final : public KAEffect
{
public:
    VOriv() { reset(m_fSampleRate); }
    void reset(float fSampleRate) override;
    void forget() override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    // The amount glides from fAmountFrom to fAmountTo over the block of 64 frames
    void process(float fFrequency, float fAmountFrom, float fAmountTo, bool bClip, float* pLeft, float* pRight);

private:
    float m_fFrequency = -1.0f; // that the peak is designed for
    KAFilterBiquad m_aHighPass[2], m_aPeak[2];
    SlewFollower m_Follower{ 0.0075f, 0.05f }; // of the lifted signal
    float m_fGain = 1.0f, m_fGainStep = 0.0f;  // of the limiter, and its recovery for each sample
};

} // namespace QuasarAudioLib2
