/*
 * Reshapes the levels of partials in five ways. Each mulAmps multiplies what is already in pAmps,
 * so earlier levels are kept. Strum and EQ tell the start of a block from its end, while comb,
 * filter and ripples use only the control values at the end. Strum also carries state between
 * blocks: its levels ring on and fade in advance.
 */
#include "quasar/audio/sources/additive/SpectrumEffects.h"
#include "dsp/FastMath.h"
#include "dsp/oscillators/SineShape.h"
#include "quasar/ControlScales.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace QuasarAudioLib2 {

// Strum

AdditiveEffectEffStrum::AdditiveEffectEffStrum() { std::fill_n(m_aLevels, std::size(m_aLevels), 0.0f); }

void AdditiveEffectEffStrum::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    m_Amount = pParams[0];
    m_iStruck = int(64.0f * pParams[1].m_fEnd);
    m_fRelease = SecondsOfControl(pParams[2].m_fEnd);
    // Half the width of the struck area, from 1 to 9 partials.
    m_fWidth = 1.0f + 8.0f * pParams[3].m_fEnd;
}

void AdditiveEffectEffStrum::advance(const AdditiveEffectBlock& block)
{
    // exp(-2.3) is about 0.1, so a level falls to a tenth within the release time. With no
    // release, levels drop at once and the division by zero is avoided.
    const float fDecay = m_fRelease > 0.0f ? std::exp(-2.3f * block.m_fSeconds / m_fRelease) : 0.0f;
    // Decay comes before the strike, so that the struck partial is at exactly 1 afterwards. Levels
    // under 2^-16 become 0 instead of shrinking on through ever smaller floats.
    for (float& f : m_aLevels)
        f = f * fDecay < 0x1p-16f ? 0.0f : f * fDecay;
    const int iWidth = int(std::ceil(m_fWidth));
    // A triangle around the struck partial: with width 4, its neighbours get 0.75. The maximum
    // keeps partials that still ring louder, and ignores values below 0 at the triangle's edge.
    for (int i = std::max(m_iStruck - iWidth, 0); i < m_iStruck + iWidth; ++i)
        m_aLevels[i] = std::max(m_aLevels[i], 1.0f - std::abs(float(i - m_iStruck)) / m_fWidth);
}

void AdditiveEffectEffStrum::mulAmps(bool bEnd, int iCount, float* pAmps) const
{
    // The level of partials that don't ring: an amount of 0 leaves them unchanged, 0.5 lowers them
    // to 0.25.
    const float fRest = (1.0f - At(bEnd, m_Amount)) * (1.0f - At(bEnd, m_Amount));
    for (int i = 0; i < iCount; ++i)
        pAmps[i] *= m_aLevels[i] + fRest * (1.0f - m_aLevels[i]);
}

// EQ

static float BandGain(float fControl) // -6 to 6 dB
{
    // 3.3219281 is log2(10), which makes this a power of ten. A control of 0.5 gives a gain of 1.
    return std::exp2((36.0f * fControl - 18.0f) * (3.3219281f / 60.0f));
}

void AdditiveEffectEffEq::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    for (int b = 0; b < 4; ++b)
        m_aGains[b] = { BandGain(pParams[b].m_fStart), BandGain(pParams[b].m_fEnd) };
}

void AdditiveEffectEffEq::mulAmps(bool bEnd, int iCount, float* pAmps) const
{
    // Between two bands, the gain changes linearly over an octave
    static constexpr float kEdgesHz[3] = { 90.0f, 600.0f, 3750.0f };
    float aSteps[3], aScales[3];
    for (int b = 0; b < 3; ++b) {
        // Only the differences between neighbouring bands are kept. Once all three are added in
        // full, the sum is the gain of the highest band.
        aSteps[b] = At(bEnd, m_aGains[b + 1]) - At(bEnd, m_aGains[b]);
        aScales[b] = getPitchHz() / kEdgesHz[b];
    }
    const float fLow = At(bEnd, m_aGains[0]);
    for (int i = 0; i < iCount; ++i) {
        float fGain = fLow;
        // At 90 Hz the first step adds nothing, at 135 Hz half and from 180 Hz on all of it.
        for (int b = 0; b < 3; ++b)
            fGain += aSteps[b] * std::min(std::max(float(i + 1) * aScales[b] - 1.0f, 0.0f), 1.0f);
        pAmps[i] *= fGain;
    }
}

// Comb

void AdditiveEffectEffComb::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    m_fAmount = pParams[0].m_fEnd;
    m_fDamp = pParams[1].m_fEnd;
    m_fHz = HzOfControl(pParams[2].m_fEnd);
    // From -0.9 to 0.9. At 1 or -1, the root in mulAmps could reach 0 and the response would have
    // no limit.
    m_fFeedback = 1.8f * pParams[3].m_fEnd - 0.9f;
}

void AdditiveEffectEffComb::mulAmps(bool, int iCount, float* pAmps) const
{
    const float fRatio = getPitchHz() / m_fHz, fDamp = m_fDamp * m_fDamp, fAmount = m_fAmount;
    // Parts of the response of a feedback comb, 1 / sqrt(1 + g * g - 2 * g * cos). With g at 0.9,
    // it is 10 at multiples of m_fHz and about 0.53 halfway between them.
    const float fPower = 1.0f + m_fFeedback * m_fFeedback, fTwice = 2.0f * m_fFeedback;
    for (int i = 0; i < iCount; ++i) {
        // High partials over a low comb frequency make many turns, and a float would lose
        // precision in the fraction that matters here.
        const double dTurns = double(i + 1) * double(fRatio);
        // A cosine by way of the sine: 0 turns give sine(0.5), which is 1, and half a turn gives
        // sine(-0.5), which is -1.
        const float fCos = ExactSine(0.5f - 2.0f * std::abs(float(dTurns - double(int(dTurns + 0.5)))));
        // Damping grows with the index: at its full value, the second partial is halved and the
        // third is divided by 3.
        const float fResponse = 1.0f / ((1.0f + fDamp * float(i)) * std::sqrt(fPower - fTwice * fCos));
        pAmps[i] *= fAmount * fResponse + 1.0f - fAmount;
    }
}

// Filter

void AdditiveEffectEffFilter::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    m_fAmount = pParams[0].m_fEnd;
    const float fKind = 2.0f * pParams[1].m_fEnd - 1.0f; // -1: low-pass, 1: high-pass
    // A floor of 1 lets its side of the frequency pass. In the middle position both are 0, which
    // leaves a band-pass.
    m_fLowFloor = std::max(-fKind, 0.0f);
    m_fHighFloor = std::max(fKind, 0.0f);
    m_fHz = HzOfControl(pParams[2].m_fEnd);
    m_fResonance = 1.0f + 4.0f * pParams[3].m_fEnd;
}

void AdditiveEffectEffFilter::mulAmps(bool, int iCount, float* pAmps) const
{
    const float fRatio = getPitchHz() / m_fHz, fAmount = m_fAmount, fResonance = m_fResonance;
    const float fLowFloor = m_fLowFloor, fHighFloor = m_fHighFloor;
    for (int i = 0; i < iCount; ++i) {
        // Both slopes meet at 1 on the filter's frequency and fall to 0.25 an octave away.
        const float f = float(i + 1) * fRatio, f2 = f * f, fSlope = f > 1.0f ? 1.0f / f2 : f2;
        // Resonance lifts the slopes but not the floor: at 4, the peak is 4 and is back at a floor
        // of 1 an octave away.
        pAmps[i] *= fAmount * std::max(fSlope * fResonance, f > 1.0f ? fHighFloor : fLowFloor) + 1.0f - fAmount;
    }
}

// Ripples

AdditiveEffectEffReverb::AdditiveEffectEffReverb() { std::fill_n(m_aRandom, std::size(m_aRandom), true); }

void AdditiveEffectEffReverb::parametersChanged(const ValuePair* pParams, bool bPitchChanged,
                                                const AdditiveEffectBlock& block)
{
    m_fAmount = pParams[0].m_fEnd;
    // The small subtraction makes a full control give 8, the last group, rather than 9. At 0, the
    // cast still yields 0.
    m_iGroup = int(9.0f * pParams[1].m_fEnd - 0.001f);
    // From 2 to 64, which must not exceed the size of aPeriod in mulAmps.
    m_iPeriod = int(62.0f * pParams[2].m_fEnd * pParams[2].m_fEnd + 2.0f);
    m_fPhase = pParams[3].m_fEnd;
    // Drawn anew only when the pitch changes, so the choice stands still while a pitch is held.
    if (bPitchChanged && m_iGroup == 8)
        for (bool& b : m_aRandom)
            b = block.m_Random.Uniform() < 0.5f;
}

bool AdditiveEffectEffReverb::isIn(int i) const
{
    const float fHz = getPitchHz() * float(i + 1);
    switch (m_iGroup) {
    case 1: return i % 2 == 0;
    case 2: return i % 2 == 1;
    // Harmonics 1, 2, 4, 8 and so on, the octaves of the pitch.
    case 3: return std::has_single_bit(unsigned(i + 1));
    case 4: return !std::has_single_bit(unsigned(i + 1));
    case 5: return fHz <= 400.0f;
    case 6: return fHz > 400.0f && fHz < 1500.0f;
    case 7: return fHz >= 1500.0f;
    case 8: return m_aRandom[i];
    default: return true;
    }
}

void AdditiveEffectEffReverb::mulAmps(bool, int iCount, float* pAmps) const
{
    float aPeriod[64];
    for (int i = 0; i < m_iPeriod; ++i) {
        const float f = float(i) / float(m_iPeriod) + m_fPhase, fTurns = f - float(int(f + 0.5f));
        // Gains lie between 1 - m_fAmount and 1. With a period of 4, phase 0 and full amount, they
        // are 0.5, 1, 0.5 and 0.
        aPeriod[i] = 1.0f - m_fAmount * (0.5f - 0.5f * ExactSine(2.0f * fTurns));
    }
    for (int i = 0, iInPeriod = 0; i < iCount; ++i) {
        if (isIn(i))
            pAmps[i] *= aPeriod[iInPeriod];
        // Counts partials outside the group too, so the wave's position depends on the harmonic
        // and not on the group.
        if (++iInPeriod == m_iPeriod)
            iInPeriod = 0;
    }
}
}
