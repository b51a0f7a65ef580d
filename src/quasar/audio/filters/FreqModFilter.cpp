/*
 * Advances a phase at the note's frequency, offsets it by the input and by the last two outputs,
 * and looks up the sum in a sine table. Setters store targets that Run approaches linearly across
 * a block; after clearHistory the next block starts right at them. process and process2 call Run
 * with one or two objects, where the first one's note, depth and feedback drive both channels.
 * Phase, past outputs and envelope stay separate for each object.
 */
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

// The level at the block's end, from its last whole period
float FreqModFilter::Follow(const float* buffer, int n)
{
    const float fAttack = SmoothingWeight(10.0f, m_sampleRate), fRelease = SmoothingWeight(200.0f, m_sampleRate),
                fPeakRelease = SmoothingWeight(20.0f, m_sampleRate);
    float fReached = m_envelope;
    for (int i = 0; i < n; ++i) {
        const float f = std::abs(buffer[i]);
        m_follower.Follow(f < 1.0f ? f : 1.0f, fAttack, fRelease, fPeakRelease);
        // A block of 40 samples yields the level after sample 32, although the other 8 still move
        // the follower. A block shorter than kPeriod uses its last sample.
        if (i % kPeriod == kPeriod - 1 || (n < kPeriod && i == n - 1))
            fReached = m_follower.m_fEnvelope;
    }
    return fReached;
}

// Two channels share the settings. Each sample depends on the one before, so both channels are computed in parallel
template <int kChannels> void FreqModFilter::Run(FreqModFilter* const* filters, float* const* buffers, int n)
{
    FreqModFilter& first = *filters[0];
    TSettings target = first.m_target;
    // Note 69 gives 69 / 12 - 5.75 = 0 and so 440 Hz. With at most half a cycle per sample, one
    // subtraction is enough to wrap the phase below.
    target.m_step = std::min(440.0f / first.m_sampleRate * std::exp2(first.m_note / 12.0f - 5.75f), 0.5f);
    TSettings at = first.m_first ? target : first.m_reached;
    const float fInv = 1.0f / float(n);
    const TSettings step = { (target.m_step - at.m_step) * fInv, (target.m_index - at.m_index) * fInv,
                             (target.m_feedback - at.m_feedback) * fInv };

    float aEnvelope[kChannels], aEnvelopeStep[kChannels], aPhase[kChannels], y1[kChannels], y2[kChannels];
    for (int c = 0; c < kChannels; ++c) {
        FreqModFilter& filter = *filters[c];
        // Both objects store the end of the glide, so either can go on alone without a jump.
        filter.m_reached = target;
        filter.m_first = false;
        aEnvelope[c] = 1.0f;
        aEnvelopeStep[c] = 0.0f;
        if (filter.m_mode == 1) {
            const float fReached = filter.Follow(buffers[c], n);
            aEnvelope[c] = filter.m_envelope;
            aEnvelopeStep[c] = (fReached - filter.m_envelope) * fInv;
            filter.m_envelope = fReached;
        }
        aPhase[c] = filter.m_phase;
        y1[c] = filter.m_y1;
        y2[c] = filter.m_y2;
    }

    const float* const pSine = SineLutTemplate<2048u>().getLut();
    for (int i = 0; i < n; ++i) {
        for (int c = 0; c < kChannels; ++c) {
            aPhase[c] += at.m_step;
            aPhase[c] -= aPhase[c] >= 1.0f ? 1.0f : 0.0f;
            const float x = std::clamp(buffers[c][i], -1e4f, 1e4f);
            // Adding two successive outputs cancels feedback that flips its sign from sample to
            // sample.
            float p = 2048.0f * (aPhase[c] + at.m_index * x + at.m_feedback * (y1[c] + y2[c]));
            p = p < 0.0f ? 1024.0f - p : p; // sin(-x) = sin(pi + x)
            // The bound keeps the conversion to int in range. The mask below then wraps the index,
            // such as 2050 to entry 2.
            const int k = p < 1e9f ? int(p) : 0;
            const float* const pAt = pSine + (k & 2047);
            const float y = (pAt[0] + (p - float(k)) * (pAt[1] - pAt[0])) * aEnvelope[c];
            aEnvelope[c] += aEnvelopeStep[c];
            y2[c] = y1[c];
            y1[c] = y;
            buffers[c][i] = y;
        }
        at.m_step += step.m_step;
        at.m_index += step.m_index;
        at.m_feedback += step.m_feedback;
    }
    for (int c = 0; c < kChannels; ++c) {
        filters[c]->m_phase = aPhase[c];
        filters[c]->m_y1 = y1[c];
        filters[c]->m_y2 = y2[c];
    }
}

void FreqModFilter::process(float* buffer, int n)
{
    FreqModFilter* const pThis = this;
    Run<1>(&pThis, &buffer, n);
}

void FreqModFilter::process2(float* a, float* b, int n, KAFilter* partner)
{
    // The partner must be another FreqModFilter, as nothing checks the cast.
    FreqModFilter* const apFilters[2] = { this, static_cast<FreqModFilter*>(partner) };
    float* const apBuffers[2] = { a, b };
    Run<2>(apFilters, apBuffers, n);
}

} // namespace QuasarAudioLib2
