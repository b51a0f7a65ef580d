#include "quasar/audio/filters/ShaperFilters.h"
#include "dsp/ShaperCurves.h"
#include "dsp/oscillators/SineTables.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void KAFilterDownsample::clearHistory()
{
    m_sum = m_held = m_phase = 0.0f;
    m_count = 0;
    m_first = true;
}

void KAFilterDownsample::setCutoff(float note) { m_length = 0.5f * m_sampleRate / HzOfNote(note); }

void KAFilterDownsample::process(float* buffer, int n)
{
    if (m_first && n > 0)
        m_held = buffer[0];
    m_first = false;
    for (int i = 0; i < n; ++i) {
        const float x = buffer[i];
        m_sum += x;
        ++m_count;
        m_phase += 1.0f;
        if (m_phase >= m_length) {
            m_phase = std::min(m_phase - m_length, m_length); // the length may have shrunk by much
            m_held = m_sum / float(m_count);
            m_sum = 0.0f;
            m_count = 0;
        }
        buffer[i] = m_mix * m_held + (1.0f - m_mix) * x;
    }
}

void KAFilterBitRed::process(float* buffer, int n)
{
    const int iBits = std::clamp(int(15.0f * (1.0f - m_position) + 1.0f), 0, 30);
    const float fSteps = float(1 << iBits), fInv = 1.0f / fSteps;
    if (m_truncate)
        Shape(buffer, n, m_gain, [=](float x) { return std::trunc(x * fSteps + 0.5f) * fInv; });
    else
        Shape(buffer, n, m_gain, [=](float x) { return std::floor(x * fSteps + 0.5f) * fInv; });
}

void KAFilterMech::process(float* buffer, int n)
{
    Shape(buffer, n, m_gain / (m_position + 1.0f), TMechCurve(m_position));
}

void KAFilterTube::process(float* buffer, int n)
{
    Shape(buffer, n, m_gain / (m_position + 1.0f), TTubeCurve(m_position));
}

void KAFilterRingMod::setCutoff(float note) { m_step = std::min(2048.0f * HzOfNote(note) / m_sampleRate, 2047.0f); }

void KAFilterRingMod::process(float* buffer, int n)
{
    const SineLutTemplate<2048u> sine;
    const float fDry = 1.0f - m_depth, fSine = m_depth * (1.0f - m_shape), fQuarter = m_depth * m_shape;
    float fPhase = m_phase;
    for (int i = 0; i < n; ++i) {
        fPhase += m_step;
        fPhase = fPhase >= 2048.0f ? fPhase - 2048.0f : fPhase;
        buffer[i] *= fDry + fSine * sine.getValue(fPhase) + fQuarter * sine.getValue(0.25f * fPhase);
    }
    m_phase = fPhase;
}

} // namespace QuasarAudioLib2
