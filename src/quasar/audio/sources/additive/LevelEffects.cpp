/*
 * Shapes the levels of partials, either with the spectrum of a pulse or synced wave or with random
 * steps. parametersChanged() turns the settings into factors, and mulAmps() multiplies them into
 * the levels, once for each end of a block that is needed. The random steps are also moved on in
 * every block by advance(), with a phase that follows the tempo. Values that are kept as pairs can
 * differ between a block's start and end; the others use the end's setting for both.
 */
#include "quasar/audio/sources/additive/LevelEffects.h"
#include "dsp/FastMath.h"
#include "dsp/oscillators/SineShape.h"
#include "platform/Lanes.h"
#include "quasar/audio/signals/RateSync.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// Levels fall with the number n of a partial: 0 by 1/n², 0.5 by 1/n, 1 not at all
static void MulSlope(float fTone, int iCount, float* pAmps)
{
    // A tone of 0.75 gives a power of -0.5, so the fourth partial is halved. The common case of
    // 1/n needs only a division, and a power of 0 leaves levels alone.
    const float fPower = -2.0f * (1.0f - fTone);
    if (fTone == 0.5f)
        for (int i = 0; i < iCount; ++i)
            pAmps[i] /= float(i + 1);
    else if (fPower != 0.0f)
        for (int i = 0; i < iCount; ++i)
            pAmps[i] *= ExactExp2(fPower * ExactLog2(float(i + 1)));
}

void AdditiveEffectAmpVA::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    // The fourth power gives fine control at the low end: a setting of 0 gives 2, 0.5 gives 3.875
    // and 1 gives 32.
    const ValuePair square = pParams[0] * pParams[0], pulse = square * square * 30.0f;
    m_Pulse = { 2.0f + pulse.m_fStart, 2.0f + pulse.m_fEnd };
    m_fSync = 48.0f * pParams[1].m_fEnd;
    m_fOddEven = pParams[2].m_fEnd;
    m_Tone = pParams[3];
}

// Hard sync: for each partial, the sum of the cycles that fit in before the restart, the last of them being cut off
void AdditiveEffectAmpVA::mulSync(int iCount, float* pAmps) const
{
    // Twelve semitones give a ratio of 2: two whole cycles fit in, with no rest. Partial 1 then
    // turns by half a cycle and its two terms cancel out, while those of partial 2 add up to 2.
    const double dRatio = std::exp2(double(m_fSync) / 12.0);
    const int iWhole = int(dRatio);
    const TFloat8 vRest = Splat8(float(dRatio - double(iWhole)));
    // How far the first partial turns in a cycle of the wave; partial n turns n times as far
    const auto uTurn = uint32_t(int64_t(0x1p32 / dRatio + 0.5));
    for (int i = 0; i < iCount; i += 8) {
        // The product overflows on purpose, as only the part of the turn within a cycle matters.
        const TUInt8 vuPhase = (TUInt8{ 1, 2, 3, 4, 5, 6, 7, 8 } + uint32_t(i)) * uTurn;
        const auto Sine = [](TUInt8 vu) { return ExactSine(__builtin_convertvector(TInt8(vu), TFloat8) * 0x1p-31f); };
        const TFloat8 vCos = Sine(vuPhase + 0x40000000u), vSin = Sine(vuPhase);
        TFloat8 vRe = vCos, vIm = vSin, vX = {}, vY = {};
        // Adds up a pointer that turns by the same angle each time, so sine and cosine are needed
        // only once for each partial.
        for (int m = 0; m < iWhole; ++m) {
            vX += vRe;
            vY += vIm;
            const TFloat8 vNext = vRe * vCos - vIm * vSin;
            vIm = vRe * vSin + vIm * vCos;
            vRe = vNext;
        }
        vX += vRest * vRe;
        vY += vRest * vIm;
        const TFloat8 vPower = vX * vX + vY * vY;
        // The last group may be incomplete, so only levels that exist are written.
        for (int k = 0; k < std::min(iCount - i, 8); ++k)
            pAmps[i + k] *= std::sqrt(vPower[k]);
    }
}

void AdditiveEffectAmpVA::mulAmps(bool bEnd, int iCount, float* pAmps) const
{
    MulSlope(At(bEnd, m_Tone), iCount, pAmps);
    const float fPulse = At(bEnd, m_Pulse);
    const int iPulse = int(fPulse);
    if (iPulse <= 30) { // between n and n + 1, the gaps of n close while those of n + 1 open
        const float fOpen = fPulse - float(iPulse);
        // At 2.25, the multiples of 2 get 0.25 and those of 3 get 0.75. Multiples of 6 belong to
        // both and are silenced below.
        for (int i = iPulse - 1; i < iCount; i += iPulse)
            pAmps[i] *= fOpen;
        for (int i = iPulse; i < iCount; i += iPulse + 1)
            pAmps[i] *= 1.0f - fOpen;
        for (int i = iPulse * (iPulse + 1) - 1; i < iCount; i += iPulse * (iPulse + 1))
            pAmps[i] = 0.0f;
    }
    if (m_fSync > 0.0f)
        mulSync(iCount, pAmps);
    // i counts from 0, so an odd i is an even harmonic. At 0.25, even harmonics get 0.5 and odd
    // ones 1.5.
    if (m_fOddEven != 0.5f)
        for (int i = 0; i < iCount; ++i)
            pAmps[i] *= i % 2 ? 2.0f * m_fOddEven : 2.0f - 2.0f * m_fOddEven;
}

void AdditiveEffectAmpNoise::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    m_Noise = pParams[0];
    m_fRate = pParams[1].m_fEnd;
    m_fSmooth = pParams[2].m_fEnd;
    m_Tone = pParams[3];
}

void AdditiveEffectAmpNoise::mulAmps(bool bEnd, int iCount, float* pAmps) const
{
    MulSlope(At(bEnd, m_Tone), iCount, pAmps);
    const float fNoise = At(bEnd, m_Noise), fFade = At(bEnd, m_Steps.getFade());
    for (int i = 0; i < iCount; ++i)
        pAmps[i] *= std::max(1.0f + 2.0f * fNoise * m_Steps.get(fFade, i), 0.0f);
}

// Random steps

RandomSteps::RandomSteps(VXRandomnessSource& random)
{
    for (int i = 0; i < kMost; ++i) {
        m_aHeld[i] = random.Uniform() - 0.5f;
        m_aNext[i] = random.Uniform() - 0.5f;
    }
}

void RandomSteps::process(float fRate, float fSmooth, const AdditiveEffectBlock& block)
{
    const float fBeats = getRateSyncTableEntryForValue(kRateSyncAll, std::clamp(fRate, 0.0f, 1.0f), false, false);
    // The phase counts steps. At tempo 120, a block of 0.01 seconds is 0.02 beats, which moves a
    // step of half a beat on by 0.04. A tempo below 1 counts as 1, so the steps can't stop or run
    // backwards.
    m_fPhase += block.m_fSeconds * std::max(block.m_fTempo, 1.0f) / (60.0f * fBeats);
    if (m_fPhase >= 1.0f) {
        m_fPhase -= std::floor(m_fPhase);
        const float fFade = m_Fade.m_fEnd == 0.0f ? 1.0f : m_Fade.m_fEnd; // without a glide, values jump
        m_Fade.m_fEnd = 0.0f;
        // Holds the values that the last block ended with, so a glide that was cut short goes on
        // from where it was. This must come before new targets are drawn.
        for (int i = 0; i < kMost; ++i)
            m_aHeld[i] = get(fFade, i);
        for (float& f : m_aNext)
            f = block.m_Random.Uniform() - 0.5f;
    }
    m_Fade.m_fStart = m_Fade.m_fEnd;
    // The glide fills the last part of a step. With a smoothness of 0.25, it begins at phase 0.75,
    // and at 0.9 it has come 0.6 of the way.
    if (fSmooth > 0.0f && m_fPhase >= 1.0f - fSmooth)
        m_Fade.m_fEnd = (m_fPhase - (1.0f - fSmooth)) / fSmooth;
    else
        m_Fade = {};
}
}
