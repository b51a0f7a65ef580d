/*
 * Maps cutoff and resonance to a threshold and a ratio, runs PowerCompressor over two channels,
 * and then ramps the output gain across the block.
 */
#include "quasar/audio/filters/KACompressorFilter.h"
#include "quasar/ControlScales.h"
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

void KACompressorFilter::clearHistory()
{
    // m_sampleRate is handed over here, so a new rate needs this call to take effect.
    m_compressor.reset(m_sampleRate);
    m_reachedGain = m_gain;
}

void KACompressorFilter::setCutoff(float note) { m_position = ControlOfNote(note); }
void KACompressorFilter::setDrive(float drive) { m_gain = std::pow(10.0f, 1.2f * drive); }

void KACompressorFilter::process(float* buffer, int n)
{
    // The second channel is silent here, and its size limits n to 64.
    float aSilence[64] = {};
    process2(buffer, aSilence, n, nullptr);
}

void KACompressorFilter::process2(float* a, float* b, int n, KAFilter*)
{
    // From 1.1 to 10, most of it at the end; 2.30103 is log10(200)
    const float fRatio = 1.1f + 8.9f * (std::pow(10.0f, 2.30103f * m_resonance) - 1.0f) / 199.0f;
    m_compressor.process(false, 10.0f, 200.0f, -40.0f * (1.0f - m_position), fRatio, 12.0f, n, a, b);
    const float fStep = (m_gain - m_reachedGain) / float(n);
    float fGain = std::exchange(m_reachedGain, m_gain);
    for (int i = 0; i < n; ++i) {
        // Stepping before use lets the block's last sample reach m_gain.
        fGain += fStep;
        a[i] *= fGain;
        b[i] *= fGain;
    }
}

} // namespace QuasarAudioLib2
