#include "quasar/audio/filters/FreqModFilter.h"
#include "dsp/oscillators/SineTables.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void FreqModFilter::clearHistory()
{
    m_first = true;
    m_phase = m_y1 = m_y2 = m_envelope = 0.0f;
    m_follower = {};
}

void FreqModFilter::setSampleRate(float fs)
{
    m_sampleRate = fs;
    m_follower = {};
}

void FreqModFilter::process(float* buffer, int n)
{
    m_target.m_step = std::min(440.0f / m_sampleRate * std::exp2(m_note / 12.0f - 5.75f), 0.5f);
    if (m_first)
        m_reached = m_target;
    m_first = false;
    const float fInv = 1.0f / float(n);
    TSettings at = m_reached;
    const TSettings step = { (m_target.m_step - at.m_step) * fInv, (m_target.m_index - at.m_index) * fInv,
                             (m_target.m_feedback - at.m_feedback) * fInv };
    m_reached = m_target;

    float fEnvelope = 1.0f, fEnvelopeStep = 0.0f;
    if (m_mode == 1) {
        const float fAttack = SmoothingWeight(10.0f, m_sampleRate), fRelease = SmoothingWeight(200.0f, m_sampleRate),
                    fPeakRelease = SmoothingWeight(20.0f, m_sampleRate);
        float fReached = m_envelope;
        for (int i = 0; i < n; ++i) {
            const float f = std::abs(buffer[i]);
            m_follower.Follow(f < 1.0f ? f : 1.0f, fAttack, fRelease, fPeakRelease);
            if (i % kPeriod == kPeriod - 1 || (n < kPeriod && i == n - 1))
                fReached = m_follower.m_fEnvelope;
        }
        fEnvelope = m_envelope;
        fEnvelopeStep = (fReached - m_envelope) * fInv;
        m_envelope = fReached;
    }

    const float* const pSine = SineLutTemplate<2048u>().getLut();
    float fPhase = m_phase, y1 = m_y1, y2 = m_y2;
    for (int i = 0; i < n; ++i) {
        fPhase += at.m_step;
        fPhase -= fPhase >= 1.0f ? 1.0f : 0.0f;
        const float x = std::clamp(buffer[i], -1e4f, 1e4f); // what is no number stays one
        float p = 2048.0f * (fPhase + at.m_index * x + at.m_feedback * (y1 + y2));
        p = p < 0.0f ? 1024.0f - p : p; // a sine is odd
        const int k = p < 1e9f ? int(p) : 0;
        const float* const pAt = pSine + (k & 2047);
        const float y = (pAt[0] + (p - float(k)) * (pAt[1] - pAt[0])) * fEnvelope;
        fEnvelope += fEnvelopeStep;
        y2 = y1;
        y1 = y;
        buffer[i] = y;
        at.m_step += step.m_step;
        at.m_index += step.m_index;
        at.m_feedback += step.m_feedback;
    }
    m_phase = fPhase;
    m_y1 = y1;
    m_y2 = y2;
}

} // namespace QuasarAudioLib2
