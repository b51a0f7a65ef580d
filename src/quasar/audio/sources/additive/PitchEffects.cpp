/*
 * Computes the frequencies of partials for five kinds of detuning. parametersChanged turns
 * controls into values for the start and end of a block, and getHz picks one of the two by bEnd.
 * Index i stands for harmonic i + 1, to which the recording's deviation is added before scaling by
 * the pitch.
 */
#include "quasar/audio/sources/additive/PitchEffects.h"
#include "quasar/ControlScales.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

template <class F> static ValuePair Map(ValuePair pair, F&& map) { return { map(pair.m_fStart), map(pair.m_fEnd) }; }

static float SemitoneRatio(float fSemitones) { return std::exp2(fSemitones / 12.0f); }

void AdditiveEffectDissBeating::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    // The offset spans -2 to 0 pitches when tuned, otherwise -1 to 1.
    const float fHighest = pParams[2].m_fEnd >= 0.5f ? 2.0f : 1.0f; // "Tuned": only downwards
    m_Offset = Map(pParams[0], [=](float f) { return 2.0f * f - fHighest; });
    // Gives 2 to 12, so the first partial is never moved; a control of 0.5 gives 7.
    m_iEvery = int(10.0f * pParams[1].m_fEnd + 0.5f) + 2;
}

void AdditiveEffectDissBeating::getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const
{
    AdditiveEffect::getHz(bEnd, iCount, pDeviations, pHz);
    const float fOffset = At(bEnd, m_Offset) * getPitchHz();
    // With m_iEvery at 3, this moves indices 2, 5 and 8, which are harmonics 3, 6 and 9.
    for (int i = m_iEvery - 1; i < iCount; i += m_iEvery)
        pHz[i] += fOffset;
}

void AdditiveEffectDissStretch::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    // A control of 0.5 gives ratio 1, the normal spacing.
    m_Spacing = Map(pParams[0], [](float f) { return SemitoneRatio(160.0f * f - 80.0f); });
    m_String = pParams[1] * 0.5f;
}

void AdditiveEffectDissStretch::getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const
{
    const float fSpacing = At(bEnd, m_Spacing), fString = At(bEnd, m_String), fPitch = getPitchHz();
    for (int i = 0; i < iCount; ++i) {
        // The fifth power leaves low partials almost in place: at the full 0.5, the first rises by
        // 0.03 pitches, the fourth by 32.
        const float f = fString * float(i + 1), f2 = f * f;
        pHz[i] = (f2 * f2 * f + float(i) * fSpacing + pDeviations[i] + 1.0f) * fPitch;
    }
}

void AdditiveEffectDissShift::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    // Subtracting 1 makes 0.5 mean no shift. The lowest setting gives 1/64 - 1, which alone keeps
    // the first harmonic just above 0 Hz.
    m_Ratio = Map(pParams[0], [](float f) { return SemitoneRatio(144.0f * f - 72.0f) - 1.0f; });
    m_Hz = Map(pParams[1], HzOfBipolarControl);
}

void AdditiveEffectDissShift::getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const
{
    const float fPitch = getPitchHz(), fShift = fPitch * At(bEnd, m_Ratio) + At(bEnd, m_Hz);
    for (int i = 0; i < iCount; ++i)
        pHz[i] = (float(i + 1) + pDeviations[i]) * fPitch + fShift;
}

void AdditiveEffectDissCentroid::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    m_Amount = pParams[0];
    m_TargetHz = Map(pParams[1], [](float f) { return HzOfNote(120.0f * f + 12.0f); });
}

void AdditiveEffectDissCentroid::getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const
{
    const float fAmount = At(bEnd, m_Amount), fTarget = At(bEnd, m_TargetHz), fPitch = getPitchHz();
    for (int i = 0; i < iCount; ++i) {
        const float fHz = (float(i + 1) + pDeviations[i]) * fPitch;
        // Halfway, a partial at 300 Hz with a target of 500 Hz lands on 400 Hz.
        pHz[i] = fHz + (fTarget - fHz) * fAmount;
    }
}

void AdditiveEffectDissNoise::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    m_Amount = pParams[0];
    m_fRate = pParams[1].m_fEnd;
    m_fSmooth = pParams[2].m_fEnd;
    // Squaring gives finer control over low partials: 0.5 starts at index 32, 1 at 128.
    m_aFirst[0] = int(128.0f * pParams[3].m_fStart * pParams[3].m_fStart);
    m_aFirst[1] = int(128.0f * pParams[3].m_fEnd * pParams[3].m_fEnd);
}

void AdditiveEffectDissNoise::getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const
{
    AdditiveEffect::getHz(bEnd, iCount, pDeviations, pHz);
    const float fAmount = At(bEnd, m_Amount), fFade = At(bEnd, m_Steps.getFade());
    // Cubed for fine control of small amounts: 0.5 gives 0.125 pitches, and as the steps reach 0.5
    // either way, a partial moves by 0.0625 at most.
    const float fMost = fAmount * fAmount * fAmount * getPitchHz();
    for (int i = m_aFirst[bEnd]; i < iCount; ++i)
        pHz[i] += fMost * m_Steps.get(fFade, i);
}
}
