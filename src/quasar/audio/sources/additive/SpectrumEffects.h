#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"

// Effects that make some partials louder than others
namespace QuasarAudioLib2 {

// "Strum": one partial is struck, and a few around it. When another one is struck, they ring out
class AdditiveEffectEffStrum final : public AdditiveEffect
{
public:
    AdditiveEffectEffStrum();
    void mulAmps(bool bEnd, int iCount, float* pAmps) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;
    void advance(const AdditiveEffectBlock& block) override;

    ValuePair m_Amount;
    int m_iStruck;
    float m_fRelease; // seconds
    float m_fWidth;
    float m_aLevels[600];
};

class AdditiveEffectEffEq final : public AdditiveEffect
{
public:
    void mulAmps(bool bEnd, int iCount, float* pAmps) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;

    ValuePair m_aGains[4]; // of the bands, from low to high
};

class AdditiveEffectEffComb final : public AdditiveEffect
{
public:
    void mulAmps(bool bEnd, int iCount, float* pAmps) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;

    float m_fAmount, m_fDamp, m_fHz, m_fFeedback;
};

// "Filter": from low-pass over band-pass to high-pass
class AdditiveEffectEffFilter final : public AdditiveEffect
{
public:
    void mulAmps(bool bEnd, int iCount, float* pAmps) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;

    float m_fAmount, m_fLowFloor, m_fHighFloor, m_fHz, m_fResonance; // floors: the least gains below and above m_fHz
};

// "Ripples": lowers the levels of a group of partials by a sine wave over their numbers
class AdditiveEffectEffReverb final : public AdditiveEffect
{
public:
    AdditiveEffectEffReverb();
    void mulAmps(bool bEnd, int iCount, float* pAmps) const override;

private:
    void parametersChanged(const ValuePair* pParams, bool bPitchChanged, const AdditiveEffectBlock& block) override;
    bool isIn(int i) const;

    float m_fAmount, m_fPhase;
    int m_iGroup, m_iPeriod;
    bool m_aRandom[600];
};
}
