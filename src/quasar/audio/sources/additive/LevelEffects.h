#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"
#include "quasar/audio/sources/additive/RandomSteps.h"

namespace QuasarAudioLib2 {

// "Pulse/Saw": the spectrum of an analog oscillator with hard sync
class AdditiveEffectAmpVA final : public AdditiveEffect
{
public:
    void mulAmps(bool bEnd, int iCount, float* pAmps) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;
    void mulSync(int iCount, float* pAmps) const;

    ValuePair m_Pulse; // every n-th partial is missing; from 31 on, none is
    ValuePair m_Tone;
    float m_fSync;    // semitones
    float m_fOddEven; // 0: odd harmonics only, 1: even ones only, 0.5: both
};

// "Saw+Noise": levels that change at random, in jumps or glides at the song's tempo
class AdditiveEffectAmpNoise final : public AdditiveEffect
{
public:
    explicit AdditiveEffectAmpNoise(VXRandomnessSource& random) : m_Steps(random) {}
    void mulAmps(bool bEnd, int iCount, float* pAmps) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;
    void advance(const AdditiveEffectBlock& block) override { m_Steps.process(m_fRate, m_fSmooth, block); }

    ValuePair m_Noise, m_Tone;
    float m_fRate, m_fSmooth;
    RandomSteps m_Steps;
};

// "Simplify" leaves everything as it is
class AdditiveEffectAmpSimplify final : public AdditiveEffect
{
public:
    void mulAmps(bool, int, float*) const override {}

private:
    void parametersChanged(const ValuePair*, bool, const AdditiveEffectBlock&) override {}
};
}
