#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"

namespace QuasarAudioLib2 {

// "Auto Pan": a wave over the pitches, which moves, places the partials. "Spread" sends neighbours to opposite sides.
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

    const float m_fSign; // of every other partial
    ValuePair m_Amount, m_Ramp;
    float m_fRateHz, m_fCycles; // cycles: for each octave
    float m_fPhase;
};
}
