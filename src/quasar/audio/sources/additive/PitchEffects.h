#pragma once
#include "quasar/audio/sources/additive/RandomSteps.h"

// Effects that move partials away from their harmonics
namespace QuasarAudioLib2 {

// "Beating": every so many partials, one is out of tune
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

    ValuePair m_Ratio, m_Hz; // in multiples of the pitch, and besides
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

// "Noise": pitches that jump or glide with the song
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
    int m_aFirst[2]; // the partials before it stay where they are
    RandomSteps m_Steps;
};
}
