/*
 * Measures the louder channel's level, smooths it with separate attack and release times, and
 * turns it into one gain for both channels, so the stereo image doesn't shift. Level, envelope and
 * gain are computed in three passes over the block. The low-pass histories, the envelope and the
 * last threshold and slope carry over to the next block.
 */
#include "quasar/audio/effects/PowerCompressor.h"
#include "dsp/FastMath.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void PowerCompressor::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    const double w = 2.0 * M_PI * 100.0 / double(fSampleRate), s = std::sin(w), c = std::cos(w); // 100 Hz, Q 0.5
    // The numerator is b0, 2 b0, b0, so one value is enough. It is scaled so that a steady level
    // passes unchanged.
    m_b0 = 0.5 * (1.0 - c) / (1.0 + s);
    m_a1 = -2.0 * c / (1.0 + s);
    m_a2 = (1.0 - s) / (1.0 + s);
    for (auto& history : m_aHistory)
        std::fill(std::begin(history), std::end(history), 0.0);
    m_fEnvelope = 0.0f;
    m_bFresh = true;
}

void PowerCompressor::process(bool bPeaks, float fAttack, float fRelease, float fThreshold, float fRatio, float fKnee,
                              int iFrames, float* pLeft, float* pRight)
{
    // aLevel holds 64 frames; any beyond that are left as they are.
    const int n = std::min(iFrames, 64);
    if (n < 1)
        return;
    float aLevel[64];
    for (int i = 0; i < n; ++i)
        aLevel[i] = 0.0f;
    float* const apChannels[2] = { pLeft, pRight };
    for (int c = 0; c < 2; ++c) {
        auto& history = m_aHistory[c];
        double x1 = history[0], x2 = history[1], y1 = history[2], y2 = history[3];
        for (int i = 0; i < n; ++i) {
            const float fPeak = std::abs(apChannels[c][i]);
            const double x = fPeak < 1e15f ? double(fPeak) : 0.0; // NaN would stay in the low-pass
            const double y = m_b0 * (x + 2.0 * x1 + x2) - m_a1 * y1 - m_a2 * y2;
            x2 = x1;
            x1 = x;
            y2 = y1;
            y1 = y;
            // The low-pass also runs when peaks are used, so a switch to the smoothed level finds
            // a current history.
            aLevel[i] = std::max(aLevel[i], bPeaks ? float(x) : float(y));
        }
        history[0] = x1;
        history[1] = x2;
        history[2] = y1;
        history[3] = y2;
    }

    // With 5 ms at 44.1 kHz, the envelope covers about 63 % of a jump in 220 frames.
    const float fRise = 1.0f - std::exp(-1.0f / (0.001f * fAttack * m_fSampleRate)),
                fFall = std::exp(-1.0f / (0.001f * fRelease * m_fSampleRate));
    float fEnvelope = m_fEnvelope;
    for (int i = 0; i < n; ++i) {
        const float x = aLevel[i];
        fEnvelope = fEnvelope < x ? fEnvelope + fRise * (x - fEnvelope) : fFall * fEnvelope;
        aLevel[i] = fEnvelope;
    }
    m_fEnvelope = fEnvelope;

    // In octaves of level, 6 dB each: the gain changes by fSlope per octave above the knee, and along a parabola
    // within it
    const float fWidth = (6.0f + 0.18f * fKnee) / 6.0f, fLow = fThreshold / 6.0f - 0.5f * fWidth;
    // A ratio of 4 gives -0.75: for each octave the input rises above the knee, the output rises
    // by a quarter.
    const float fSlope = 1.0f / fRatio - 1.0f;
    const float fLowFrom = m_bFresh ? fLow : m_fLow, fSlopeFrom = m_bFresh ? fSlope : m_fSlope;
    const float fLowStep = (fLow - fLowFrom) / float(n), fSlopeStep = (fSlope - fSlopeFrom) / float(n);
    m_fLow = fLow;
    m_fSlope = fSlope;
    m_bFresh = false;
    for (int i = 0; i < n; ++i) {
        const float fSlopeNow = fSlopeFrom + fSlopeStep * float(i + 1), fBend = 0.5f * fSlopeNow / fWidth;
        // The lower limit keeps silence from giving a logarithm of minus infinity.
        const float fOver = ExactLog2(std::max(aLevel[i], 1e-30f)) - (fLowFrom + fLowStep * float(i + 1));
        const float fInKnee = std::clamp(fOver, 0.0f, fWidth), fAbove = std::max(fOver - fWidth, 0.0f);
        // At the knee's upper end the parabola has reached the slope of the straight line, so the
        // two join without a corner. Below the knee both terms are 0 and the gain is 1.
        const float fGain = ExactExp2(fBend * fInKnee * fInKnee + fSlopeNow * fAbove);
        pLeft[i] *= fGain;
        pRight[i] *= fGain;
    }
}

} // namespace QuasarAudioLib2
