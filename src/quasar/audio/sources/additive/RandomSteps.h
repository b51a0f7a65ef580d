#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"

namespace QuasarAudioLib2 {

// A random value for each partial that changes at the song's tempo. It is held, then glides to the next one.
class RandomSteps
{
public:
    explicit RandomSteps(VXRandomnessSource& random);
    // fRate: note length, as a control from 0 to 1. fSmooth: the part of that length in which values glide
    void process(float fRate, float fSmooth, const AdditiveEffectBlock& block);
    float get(float fFade, int i) const { return m_aHeld[i] + fFade * (m_aNext[i] - m_aHeld[i]); } // -0.5 to 0.5
    ValuePair getFade() const { return m_Fade; }

private:
    static constexpr int kMost = 600;
    float m_fPhase = 0.0f;
    ValuePair m_Fade = { 1.0f, 1.0f };
    float m_aHeld[kMost], m_aNext[kMost];
};
}
