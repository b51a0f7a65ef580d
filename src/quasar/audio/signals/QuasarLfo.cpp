/*
 * Renders an LFO either from a waveform or as random values, held or joined by lines. trigger sets
 * phase and delay and draws the first random values; setPhase, if used, comes before advance,
 * which writes the points and moves phase and time on. Time moves by four points a block, because
 * the fifth is repeated as the next block's first.
 */
#include "quasar/audio/signals/QuasarLfo.h"
#include "platform/Random.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void QuasarLfo::trigger(float fPhase, float fDelaySeconds, LfoShapeMode eMode, VXRandomnessSource& random)
{
    m_dPhase = m_fSongPhase = fPhase;
    m_fTime = 0;
    m_fDelay = fDelaySeconds;
    m_bSongWrapped = false;
    const float fFrom = random.Bipolar();
    StartSegment(fFrom, random);
    // A held value needs no line, so its level is drawn afresh and advance sets the slope to 0.
    if (eMode == kLfoRandomHold)
        m_fRandomStart = random.Bipolar();
}

float QuasarLfo::computePhaseFromPpq(double dPosition, double dCycle)
{
    const double dCycles = dPosition / dCycle;
    // Beat 9 in a cycle of 4 gives 0.25. floor keeps places before the song's start right too:
    // beat -1 gives 0.75.
    const double dPhase = dCycles - std::floor(dCycles);
    // A tiny negative place can round to exactly 1, and a cycle of 0 gives NaN; both become 0.
    return dPhase < 1 ? float(dPhase) : 0.0f;
}

void QuasarLfo::setPhase(float fSongPhase, LfoShapeMode eMode)
{
    // A phase lower than the last one counts as a new cycle, so a jump back in the song can do so
    // too.
    m_bSongWrapped = m_fSongPhase > fSongPhase;
    m_fSongPhase = fSongPhase;
    if (eMode != kLfoRandomGlide)
        m_dPhase = fSongPhase;
}

void QuasarLfo::StartSegment(float fFrom, VXRandomnessSource& random)
{
    m_fRandomStart = fFrom;
    // The slope covers a whole cycle: from 0.2 to a drawn -0.6 it is -0.8, which gives -0.2 at
    // phase 0.5.
    m_fRandomSlope = random.Bipolar() - fFrom;
}

// Wraps a phase into the cycle; 1 stays 1
static double Wrapped(double dPhase)
{
    // 2.3 becomes 0.3, and 2 becomes 1.
    if (dPhase > 1)
        dPhase -= std::ceil(dPhase) - 1;
    // Negative phases and NaN become 0.
    return dPhase >= 0 && dPhase <= 1 ? dPhase : 0;
}

// Expects a phase from 0 to 1. Phase 0.5 lies at 1023.5, halfway between values 1023 and 1024.
static float ReadWave(const float* pWave, double dPhase)
{
    const float fX = float(dPhase * 2047);
    const int i = int(fX);
    return pWave[i] + (fX - float(i)) * (pWave[i + 1] - pWave[i]);
}

void QuasarLfo::advance(float fSampleRate, LfoShapeMode eMode, bool bBipolar, float fAttack, float fRateHz,
                        const SynthWaveform* pWaveform, float* pPoints, VXRandomnessSource& random)
{
    const float fPointSeconds = 16 / fSampleRate;
    const float fBlockEnd = m_fTime + kQuasarBlockPoints * fPointSeconds;
    const double dStep = double(fRateHz) * fPointSeconds;
    const float fCentre = bBipolar ? 0.0f : 0.5f;
    const float* pWave = pWaveform ? pWaveform->getFrame(0) : nullptr;
    double dPhase = m_dPhase;
    if (eMode == kLfoRandomHold)
        m_fRandomSlope = 0; // another shape may have left one
    if (!pPoints && eMode == kLfoTable) {
        // The phase stands still as long as the whole block lies within the delay.
        m_dPhase = Wrapped(dPhase + (fBlockEnd < m_fDelay ? 0 : 4 * dStep));
        m_fTime += 4 * fPointSeconds;
        return;
    }
    float aUnheard[kQuasarBlockPoints]; // random values are drawn all the same
    if (!pPoints)
        pPoints = aUnheard;

    if (fBlockEnd < m_fDelay) {
        std::fill_n(pPoints, kQuasarBlockPoints, fCentre);
        dPhase += dStep;
    } else {
        for (int k = 0; k < kQuasarBlockPoints; ++k) {
            const float fSince = m_fTime + float(k) * fPointSeconds - m_fDelay;
            // Halfway through the attack the swing is 0.25. Before the delay's end fSince is
            // negative, and the clamp keeps the point at the centre.
            const float fSwing = fAttack > 0 ? std::clamp(0.5f * fSince / fAttack, 0.0f, 0.5f) : 0.5f;
            if (eMode == kLfoTable) {
                pPoints[k] = fCentre + (pWave ? fSwing * ReadWave(pWave, dPhase) : 0.0f);
                dPhase = Wrapped(dPhase + dStep);
                continue;
            }
            const float fValue = float(m_fRandomStart + dPhase * m_fRandomSlope);
            pPoints[k] = fCentre + fSwing * fValue;
            dPhase += dStep;
            if (dPhase > 1 || (eMode == kLfoRandomGlide && m_bSongWrapped)) {
                m_bSongWrapped = false;
                if (eMode == kLfoRandomHold)
                    m_fRandomStart = random.Bipolar();
                else
                    StartSegment(fValue, random);
                // These two keep what went beyond the cycle, 1.02 becoming 0.02, and so stay in
                // time; the others start at 0.
                dPhase = eMode == kLfoRandomHold || eMode == kLfoRandomGlideFree ? Wrapped(dPhase) : 0;
            }
        }
    }

    // Two of the random shapes don't go back from the last point, which is the next block's first. So they run a
    // quarter faster, as they always did
    if (eMode != kLfoRandomGlide && eMode != kLfoRandomGlideRestart) {
        dPhase -= dStep;
        // A phase that fell below 0 returns to the cycle's end: -0.02 becomes 0.98.
        dPhase -= std::min(std::floor(dPhase), 0.0);
    }
    m_dPhase = Wrapped(dPhase);
    m_fTime += 4 * fPointSeconds;
}
}
