#include "quasar/audio/filters/KACompressorFilter.h"
#include "quasar/ControlScales.h"

namespace QuasarAudioLib2 {

void KACompressorFilter::setCutoff(float note) { m_position = ControlOfNote(note); }

void KACompressorFilter::process(float* buffer, int n)
{
    float aSilence[64] = {};
    process2(buffer, aSilence, n, nullptr);
}

void KACompressorFilter::process2(float* a, float* b, int n, KAFilter*)
{
    // From 1.1 to 10, most of it at the end; 2.30103 is log10(200)
    const float fRatio = 1.1f + 8.9f * (std::pow(10.0f, 2.30103f * m_resonance) - 1.0f) / 199.0f;
    m_compressor.process(false, 10.0f, 200.0f, -40.0f * (1.0f - m_position), fRatio, 12.0f, n, a, b);
    const float fGain = std::pow(10.0f, 1.2f * m_drive);
    for (int i = 0; i < n; ++i) {
        a[i] *= fGain;
        b[i] *= fGain;
    }
}

} // namespace QuasarAudioLib2
