/*
 * Changes audio blocks in place by holding, rounding, distorting or ring-modulating them, mixed
 * with the dry signal. The setters store targets, and process glides the mix and levels from what
 * the last block reached to these targets, so a turned knob makes no jump. clearHistory makes both
 * equal, so the next block starts without a glide. In the downsampler and the ring modulator the
 * sample rate has to be set before the cutoff, because setCutoff converts the note at once.
 */
#include "quasar/audio/filters/ShaperFilters.h"
#include "dsp/ShaperCurves.h"
#include "dsp/oscillators/SineTables.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

void KAFilterDownsample::clearHistory()
{
    m_sum = m_held = m_phase = 0.0f;
    m_count = 0;
    m_first = true;
    m_reachedMix = m_mix;
}

void KAFilterDownsample::setCutoff(float note) { m_length = 0.5f * m_sampleRate / HzOfNote(note); }

void KAFilterDownsample::process(float* buffer, int n)
{
    // Until the first mean is complete there is nothing to hold, so the first sample stands in for
    // it.
    if (m_first && n > 0)
        m_held = buffer[0];
    m_first = false;
    const float fMixStep = (m_mix - m_reachedMix) / float(n);
    float fMix = std::exchange(m_reachedMix, m_mix);
    for (int i = 0; i < n; ++i) {
        const float x = buffer[i];
        m_sum += x;
        ++m_count;
        m_phase += 1.0f;
        if (m_phase >= m_length) {
            // The remainder carries over, so a length of 2.5 holds for 3 and 2 samples in turn.
            m_phase = std::min(m_phase - m_length, m_length); // the length may have shrunk by much
            m_held = m_sum / float(m_count);
            m_sum = 0.0f;
            m_count = 0;
        }
        fMix += fMixStep;
        buffer[i] = fMix * m_held + (1.0f - fMix) * x;
    }
}

void KAFilterBitRed::process(float* buffer, int n)
{
    const auto round = [&](auto&& toWhole) {
        Shape(buffer, n, [=](float fPosition) {
            // Position 0 gives 16 bits, 0.5 gives 8 and 1 gives 1, where steps are 0.5 apart: -0.3
            // then truncates to 0 but floors to -0.5. The clamp keeps the shift valid.
            const int iBits = std::clamp(int(15.0f * (1.0f - fPosition) + 1.0f), 0, 30);
            const float fSteps = float(1 << iBits), fInv = 1.0f / fSteps;
            return [=](float x) { return toWhole(x * fSteps + 0.5f) * fInv; };
        });
    };
    if (m_truncate)
        round([](float f) { return std::trunc(f); });
    else
        round([](float f) { return std::floor(f); });
}

// Their louder curves are softer
template <class TCurve> static auto Levelled(float fPosition)
{
    return [curve = TCurve(fPosition), fLevel = 1.0f / (fPosition + 1.0f)](float x) { return fLevel * curve(x); };
}

void KAFilterMech::process(float* buffer, int n) { Shape(buffer, n, Levelled<TMechCurve>); }
void KAFilterTube::process(float* buffer, int n) { Shape(buffer, n, Levelled<TTubeCurve>); }

// The cap keeps a step shorter than the table, so one subtraction in process is enough to wrap the
// phase.
void KAFilterRingMod::setCutoff(float note) { m_step = std::min(2048.0f * HzOfNote(note) / m_sampleRate, 2047.0f); }

void KAFilterRingMod::clearHistory()
{
    m_phase = 0.0f;
    m_reached = { m_depth, m_shape };
}

void KAFilterRingMod::process(float* buffer, int n)
{
    const SineLutTemplate<2048u> sine;
    const TShares to(m_depth, m_shape);
    TShares at = std::exchange(m_reached, to);
    // The shares add up to 1 at both ends, and linear steps keep that sum in between.
    const float fDryStep = (to.m_dry - at.m_dry) / float(n), fSineStep = (to.m_sine - at.m_sine) / float(n),
                fQuarterStep = (to.m_quarter - at.m_quarter) / float(n);
    float fPhase = m_phase;
    for (int i = 0; i < n; ++i) {
        fPhase += m_step;
        fPhase = fPhase >= 2048.0f ? fPhase - 2048.0f : fPhase;
        at.m_dry += fDryStep;
        at.m_sine += fSineStep;
        at.m_quarter += fQuarterStep;
        buffer[i] *= at.m_dry + at.m_sine * sine.getValue(fPhase) + at.m_quarter * sine.getValue(0.25f * fPhase);
    }
    m_phase = fPhase;
}

} // namespace QuasarAudioLib2
