/*
 * Writes a signal into a circular line and reads it back about one note period later, with
 * feedback, so that it rings at pitches tied to that note. setSampleRate must come first, since it
 * sizes and zeroes the line. The setters for cutoff, resonance, mode and drive store targets,
 * which process then approaches. KAFilterComb crossfades between two whole-sample taps, while
 * KAFilterCombDamp moves one fractional tap and filters its loop. Both end a block with BlockDC.
 */
#include "quasar/audio/filters/CombFilters.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

// Rounds to the nearest sample: 440 Hz at 44.1 kHz gives 100.2, thus 100. The clamp needs m_length
// to be at least 1, so a sample rate must have been set.
int KAComb::PeriodInSamples() const { return std::clamp(int(m_period * m_sampleRate + 0.5f), 1, m_length); }

KAComb& KAComb::operator=(const KAComb& other)
{
    m_sampleRate = other.m_sampleRate;
    m_period = other.m_period;
    m_length = other.m_length;
    m_write = other.m_write;
    m_blocker = other.m_blocker;
    m_x1 = other.m_x1;
    m_y1 = other.m_y1;
    std::copy_n(other.m_memory.get(), m_length, m_memory.get());
    return *this;
}

void KAComb::clearHistory()
{
    // Puts the write position one period ahead of 0, where KAFilterComb starts to read. A period
    // of the full length gives 0 too, which works because process reads a sample before
    // overwriting it.
    m_write = m_length > 0 ? PeriodInSamples() % m_length : 0;
    std::fill_n(m_memory.get(), m_length, 0.0f);
    m_x1 = m_y1 = 0.0f;
}

void KAComb::setSampleRate(float fs)
{
    m_sampleRate = fs;
    m_length = CDelayMemory::LengthFor(fs);
    m_memory.Reserve(m_length);
    m_blocker = 1.0f - 31.415928f / fs; // a high-pass at 5 Hz
    // This call is virtual and also resets the derived class. It comes last because it uses the
    // new rate and length.
    clearHistory();
}

void KAComb::setCutoff(float note) { m_period = 1.0f / HzOfNote(note); }

void KAComb::BlockDC(float* buffer, int n)
{
    float x1 = m_x1, y1 = m_y1;
    for (int i = 0; i < n; ++i) {
        y1 = (buffer[i] - x1) + m_blocker * y1;
        x1 = buffer[i];
        buffer[i] = y1;
    }
    m_x1 = x1;
    m_y1 = y1;
}

void KAFilterComb::clearHistory()
{
    KAComb::clearHistory();
    m_read = m_newRead = 0;
    m_reached = m_feedback;
    m_fade = 0.0f;
    m_requested = m_fading = false;
}

void KAFilterComb::setCutoff(float note)
{
    const float fOld = m_period;
    KAComb::setCutoff(note);
    m_requested |= m_period != fOld;
}

void KAFilterComb::process(float* buffer, int n)
{
    float* const pLine = m_memory.get();
    const float fStep = 1.0f / (0.01f * m_sampleRate), fFeedbackStep = (m_feedback - m_reached) / float(n);
    float fFeedback = std::exchange(m_reached, m_feedback);
    const auto advance = [this](int& i) { i = i + 1 < m_length ? i + 1 : 0; };
    for (int i = 0; i < n; ++i) {
        // A running fade is not interrupted. A change made meanwhile waits in m_requested, and the
        // period is taken when its own fade starts, so the latest one wins.
        if (m_requested && !m_fading) {
            m_requested = false;
            m_fading = true;
            m_fade = 0.0f;
            m_newRead = m_write - PeriodInSamples();
            m_newRead += m_newRead < 0 ? m_length : 0;
        }
        float d = pLine[m_read];
        if (m_fading) {
            d += m_fade * (pLine[m_newRead] - d);
            m_fade += fStep;
            advance(m_newRead);
        }
        fFeedback += fFeedbackStep;
        pLine[m_write] = buffer[i] + fFeedback * d;
        buffer[i] = d;
        advance(m_read);
        advance(m_write);
        if (m_fade >= 1.0f) {
            m_read = m_newRead;
            m_fade = 0.0f;
            m_fading = false;
        }
    }
    BlockDC(buffer, n);
}

void KAFilterCombDamp::clearHistory()
{
    KAComb::clearHistory();
    m_delay = m_period * m_sampleRate + 0.5f;
    m_reached = Loop();
    m_loop[0] = m_loop[1] = 0.0f;
}

// Two samples more than the period make up for the interpolation
float KAFilterCombDamp::Delay() const { return std::clamp(m_period * m_sampleRate + 2.0f, 3.0f, float(m_length - 4)); }

// Without damping, and with D as the period in samples, mode 0 gives 1 / (1 - f z^-D) and mode 2
// gives (1 + z^-D) / (1 - f z^-D), whose notches reach zero at any resonance. Modes 1 and 3 flip
// the sign of z^-D.
KAFilterCombDamp::TLoop KAFilterCombDamp::Loop() const
{
    const float f = 0.99f * m_resonance;
    TLoop loop = { 1.0f, f };
    switch (m_mode) {
    case 0: loop.m_in = f; break;
    case 1: loop.m_in = loop.m_back = -f; break;
    case 2: loop.m_in = 1.0f + f; break;
    case 3:
        loop.m_in = -1.0f - f;
        loop.m_back = -f;
        break;
    case 4: {
        // Resonance 0.5 means no feedback, 0.75 gives r = 0.5 and q = 1 - 0.01 = 0.99, and 1 gives
        // 0.9999.
        const float r = 2.0f * m_resonance - 1.0f, q = 1.0f - std::pow(0.0001f, std::abs(r));
        loop.m_in = loop.m_back = r > 0.0f ? q : -q;
        break;
    }
    default: break;
    }
    if (m_mode != 4) {
        const float t = std::tan(3.1415927f * std::min(4.0f / Delay(), 0.49f)), k = 1.0f / (1.0f - 0.5f * m_damping);
        // c2 + c3 equals 1 + c1, so DC passes with gain 1. At half the sample rate one section has
        // the gain 1 / k^2, which is 1 without damping and 1/4 at full damping, where k = 2.
        loop.c1 = (t - k) / (t + k);
        loop.c2 = 0.5f * ((1.0f - loop.c1) / (k * k) + loop.c1 + 1.0f);
        loop.c3 = 0.5f * ((loop.c1 - 1.0f) / (k * k) + loop.c1 + 1.0f);
    } else {
        const float v = std::pow(10.0f, -125.0f * m_damping * m_damping * m_period);
        loop.c1 = (v - 1.0f) / (v + 1.0f);
        loop.c2 = (0.5f * v + 0.5f) * (loop.c1 + 1.0f);
        loop.c3 = (0.5f - 0.5f * v) * (loop.c1 + 1.0f);
    }
    return loop;
}

template <int kChannels> void KAFilterCombDamp::Run(float* a, float* b, int n, KAFilterCombDamp& partner)
{
    const float fTarget = Delay(), fShare = 1.0f / float(n);
    float fInvDelay = 1.0f / std::max(m_delay, 3.0f);
    // Gliding the reciprocal of the delay moves the pitch evenly in Hz.
    const float fStep = (1.0f / fTarget - fInvDelay) * fShare;
    m_delay = fTarget;
    const TLoop to = Loop();
    TLoop loop = std::exchange(m_reached, to);
    const TLoop step = { (to.m_in - loop.m_in) * fShare, (to.m_back - loop.m_back) * fShare, (to.c1 - loop.c1) * fShare,
                         (to.c2 - loop.c2) * fShare, (to.c3 - loop.c3) * fShare };

    float* const apBuffer[2] = { a, b };
    // This object's write position, length and settings drive both lines. The partner contributes
    // its line and its filter states, so its line must be at least as long.
    float* const apLine[2] = { m_memory.get(), partner.m_memory.get() };
    float s1[2] = { m_loop[0], partner.m_loop[0] }, s2[2] = { m_loop[1], partner.m_loop[1] };
    int iWrite = m_write;
    for (int i = 0; i < n; ++i) {
        const float fDelay = 1.0f / fInvDelay;
        const int iDelay = int(fDelay);
        const float u = fDelay - float(iDelay), u2 = u * u, u3 = u2 * u;
        // Cubic weights for four neighbouring samples. At u = 0 only w2 is left, and it belongs to
        // j2, two samples newer than iDelay. A fDelay of 102 therefore sounds 100 samples late,
        // which takes back the two samples added in Delay.
        const float w0 = 0.5f * (u3 - u2), w1 = 0.5f * (u + 4.0f * u2 - 3.0f * u3),
                    w2 = 0.5f * (3.0f * u3 - 5.0f * u2 + 2.0f), w3 = 0.5f * (2.0f * u2 - u3 - u);
        const auto wrap = [this](int j) { return j < m_length ? j : j - m_length; };
        const int j0 = iWrite < iDelay ? iWrite - iDelay + m_length : iWrite - iDelay;
        const int j1 = wrap(j0 + 1), j2 = wrap(j0 + 2), j3 = wrap(j0 + 3);
        for (int c = 0; c < kChannels; ++c) {
            float* const pLine = apLine[c];
            const float x = apBuffer[c][i], e = w0 * pLine[j0] + w1 * pLine[j1] + w2 * pLine[j2] + w3 * pLine[j3];
            const float v = loop.m_back * e, u1 = loop.c2 * v + s1[c], uLoop = loop.c2 * u1 + s2[c];
            s1[c] = loop.c3 * v - loop.c1 * u1;
            s2[c] = loop.c3 * u1 - loop.c1 * uLoop;
            pLine[iWrite] = loop.m_in * x + uLoop;
            apBuffer[c][i] = x + e;
        }
        iWrite = iWrite + 1 < m_length ? iWrite + 1 : 0;
        fInvDelay += fStep;
        loop.m_in += step.m_in;
        loop.m_back += step.m_back;
        loop.c1 += step.c1;
        loop.c2 += step.c2;
        loop.c3 += step.c3;
    }
    m_write = iWrite;
    m_loop[0] = s1[0];
    m_loop[1] = s2[0];
    BlockDC(a, n);
    if constexpr (kChannels == 2) {
        partner.m_loop[0] = s1[1];
        partner.m_loop[1] = s2[1];
        partner.BlockDC(b, n);
    }
}

} // namespace QuasarAudioLib2
