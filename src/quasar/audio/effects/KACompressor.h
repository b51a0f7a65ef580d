#pragma once
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/SlewFollower.h"

namespace QuasarAudioLib2 {

// A compressor that makes the signal louder and keeps its level below full scale with a soft curve
class KACompressor final : public KAEffect
{
public:
    KACompressor() { reset(m_fSampleRate); }
    void reset(float fSampleRate) override;
    void forget() override {}
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    // fAmount and fRelease: 0 to 1. bPeaks: reacts to each sample, else to a smoothed level
    void process(bool bPeaks, float fAmount, float fRelease, int iFrames, float* pLeft, float* pRight, bool bLegacy);

private:
    SlewFollower m_Follower{ 0.03f, 0.08f };
    float m_fMakeUp = -1.0f; // at the end of the last block; -1: there was none
    float m_fGain = 1.0f, m_fGainStep = 0.0f;
};

} // namespace QuasarAudioLib2
