#pragma once
#include "quasar/audio/effects/BlockGain.h"
#include "quasar/audio/effects/KAEffect.h"

namespace QuasarAudioLib2 {

// A gain, up to 18 dB
class Amplifier final : public KAEffect
{
public:
    explicit Amplifier(float fSampleRate) { reset(fSampleRate); }
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(float fGain, int iFrames, float* pLeft, float* pRight);

private:
    BlockGain m_Gain;
};

// Moves the sound to a side. 0 is left; the middle changes nothing
class Panner final : public KAEffect
{
public:
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(float fPan, int iFrames, float* pLeft, float* pRight);

private:
    float m_fPan = -1.0f; // at the end of the last block; -1: there was none
};

} // namespace QuasarAudioLib2
