#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"

namespace QuasarAudioLib2 {

// "Auto Pan": pans partials by a moving sine wave over their pitches. "Spread" sends neighbours to opposite sides.
class AdditiveEffectEffAutopan final : public AdditiveEffect
{
public:
    AdditiveEffectEffAutopan(bool bSpread, VXRandomnessSource& random)
        : m_fSign(bSpread ? -1.0f : 1.0f), m_fPhase(random.Uniform())
    {}
    void mulAmps(bool, int, float*) const override {}
    void getPans(bool bEnd, int iCount, const float* pHz, float* pPans) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;
    void advance(const AdditiveEffectBlock& block) override;

    const float m_fSign; // for every other partial; -1: the opposite side
    ValuePair m_Amount, m_Ramp;
    float m_fRateHz, m_fCycles; // m_fCycles: of the wave, for each octave
    float m_fPhase;
};
}
