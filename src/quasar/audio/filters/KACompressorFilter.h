#pragma once
#include "quasar/audio/effects/PowerCompressor.h"
#include "quasar/audio/filters/KAFilter.h"

namespace QuasarAudioLib2 {

// A compressor played like a filter: the cutoff is its threshold (-40 to 0 dB), the resonance its ratio, the drive its
// output gain. Serves both channels.
class KACompressorFilter final : public KAFilter
{
public:
    void clearHistory() override;
    void setMode(unsigned int) override {}
    void setSampleRate(float fs) override { m_sampleRate = fs; }
    void setCutoff(float note) override;
    void setResonance(float resonance) override { m_resonance = resonance; }
    void setDrive(float drive) override;
    void process(float* buffer, int n) override;
    void process2(float* a, float* b, int n, KAFilter*) override;

private:
    PowerCompressor m_compressor;
    float m_sampleRate = 44100.0f, m_position = 0.0f, m_resonance = 0.0f;
    float m_gain = 1.0f, m_reachedGain = 1.0f; // m_reachedGain: at the end of the last block
};

} // namespace QuasarAudioLib2
