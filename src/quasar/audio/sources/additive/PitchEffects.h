#pragma once
#include "quasar/audio/sources/additive/RandomSteps.h"

// Effects that move partials away from their harmonics
namespace QuasarAudioLib2 {

// "Beating": every n-th partial is out of tune
class AdditiveEffectDissBeating final : public AdditiveEffect
{
public:
    void getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;

    int m_iEvery;
    ValuePair m_Offset; // in multiples of the pitch
};

// "Stretch": partials lie wider or closer, and the high ones bend upwards as those of stiff strings do
class AdditiveEffectDissStretch final : public AdditiveEffect
{
public:
    void getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;

    ValuePair m_Spacing, m_String;
};

// "Shift": all partials move by the same number of hertz
class AdditiveEffectDissShift final : public AdditiveEffect
{
public:
    void getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;

    ValuePair m_Ratio, m_Hz; // shifts: in multiples of the pitch, and in Hz on top
};

// "Magnet": all partials move towards one frequency
class AdditiveEffectDissCentroid final : public AdditiveEffect
{
public:
    void getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;

    ValuePair m_Amount, m_TargetHz;
};

// "Noise": pitches that change at random, in jumps or glides at the song's tempo
class AdditiveEffectDissNoise final : public AdditiveEffect
{
public:
    explicit AdditiveEffectDissNoise(VXRandomnessSource& random) : m_Steps(random) {}
    void getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;
    void advance(const AdditiveEffectBlock& block) override { m_Steps.process(m_fRate, m_fSmooth, block); }

    ValuePair m_Amount;
    float m_fRate, m_fSmooth;
    int m_aFirst[2]; // first partial that moves, at the start and at the end of a block
    RandomSteps m_Steps;
};
}
