/*
 * Places partials between left and right by a sine wave laid over the logarithm of their
 * frequency. advance moves the wave's phase with time, and getPans reads it.
 */
#include "quasar/audio/sources/additive/PlaceEffects.h"
#include "dsp/FastMath.h"
#include "dsp/oscillators/SineShape.h"
#include "quasar/ControlScales.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kLowestHz = 8.175798f, kHighestHz = 22050.0f; // the first is note 0

void AdditiveEffectEffAutopan::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    m_Amount = pParams[0];
    m_Ramp = pParams[1];
    m_fRateHz = RateOfControl(pParams[2].m_fEnd);
    // 136.77 is the number of semitones from note 0 to the highest frequency; 12 turns cycles per
    // semitone into cycles per octave.
    m_fCycles = pParams[3].m_fEnd * 128.0f / 136.76556f * 12.0f; // up to 128 from note 0 to the highest
}

void AdditiveEffectEffAutopan::advance(const AdditiveEffectBlock& block)
{
    m_fPhase += m_fRateHz * block.m_fSeconds;
    m_fPhase -= std::floor(m_fPhase);
}

void AdditiveEffectEffAutopan::getPans(bool bEnd, int iCount, const float* pHz, float* pPans) const
{
    // High partials may be panned farther than low ones
    const float fAmount = 0.5f * At(bEnd, m_Amount), fRamp = At(bEnd, m_Ramp);
    const float fCycles = m_fCycles, fPhase = m_fPhase, fSign = m_fSign;
    for (int i = 0; i < iCount; ++i) {
        // The lower limit also keeps the logarithm from going below 0, which the rounding of turns
        // relies on.
        const float fHz = std::min(std::max(pHz[i], kLowestHz), kHighestHz);
        const float fWay = (fHz - kLowestHz) * (1.0f / (kHighestHz - kLowestHz));
        const float fTurns = ExactLog2(fHz * (1.0f / kLowestHz)) * fCycles + fPhase;
        // Taking off the nearest whole turn maps 1.7 to -0.3, so the sine gets -0.6, with 2 being
        // a cycle.
        const float fSine = ExactSine(2.0f * (fTurns - float(int(fTurns + 0.5f))));
        pPans[i] = 0.5f + fAmount * (fWay * fRamp + 1.0f - fRamp) * (i % 2 ? fSign : 1.0f) * fSine;
    }
}
}
