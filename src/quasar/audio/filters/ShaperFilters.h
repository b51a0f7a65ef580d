#pragma once
#include "quasar/ControlScales.h"
#include "quasar/audio/filters/KAFilter.h"
#include <cstdint>

namespace QuasarAudioLib2 {

// Effects that are played like a filter: the resonance mixes them with the dry signal

// Reduces the sample rate by holding the mean of m_length samples. The cutoff is half the new sample rate
class KAFilterDownsample final : public KAFilter
{
public:
    void clearHistory() override;
    void setMode(unsigned int) override {}
    void setSampleRate(float fs) override { m_sampleRate = fs; }
    void setCutoff(float note) override;
    void setResonance(float resonance) override { m_mix = resonance; }
    void setDrive(float) override {}
    void process(float* buffer, int n) override;

private:
    float m_sampleRate = 44100.0f, m_mix = 0.0f, m_length = 1.0f; // samples to hold
    float m_sum = 0.0f, m_held = 0.0f, m_phase = 0.0f;
    int64_t m_count = 0;
    bool m_first = true;
};

// Shapers without memory; the drive is their level
class CShaperFilter : public KAFilter
{
public:
    void clearHistory() override {}
    void setMode(unsigned int) override {}
    void setSampleRate(float) override {}
    void setCutoff(float note) override { m_position = ControlOfNote(note); }
    void setResonance(float resonance) override { m_mix = resonance; }
    void setDrive(float drive) override { m_gain = drive + 0.5f; }

protected:
    template <class F> void Shape(float* buffer, int n, float gain, F&& shape) const
    {
        const float fDry = 1.0f - m_mix, fWet = m_mix * gain;
        for (int i = 0; i < n; ++i)
            buffer[i] = fDry * buffer[i] + fWet * shape(buffer[i]);
    }
    float m_position = 0.0f, m_mix = 0.0f, m_gain = 0.5f;
};

class KAFilterBitRed final : public CShaperFilter // 16 bits down to 1
{
public:
    void process(float* buffer, int n) override;
    bool m_truncate = true; // brings negative values closer to 0, as older presets do
};
class KAFilterMech final : public CShaperFilter
{
public:
    void process(float* buffer, int n) override;
};
class KAFilterTube final : public CShaperFilter
{
public:
    void process(float* buffer, int n) override;
};

// Multiplies with a sine; the drive fades from it to the rising quarter of a sine
class KAFilterRingMod final : public KAFilter
{
public:
    void clearHistory() override { m_phase = 0.0f; }
    void setMode(unsigned int) override {}
    void setSampleRate(float fs) override { m_sampleRate = fs; }
    void setCutoff(float note) override;
    void setResonance(float resonance) override { m_depth = resonance; }
    void setDrive(float drive) override { m_shape = drive; }
    void process(float* buffer, int n) override;

private:
    float m_sampleRate = 44100.0f, m_phase = 0.0f, m_step = 0.0f; // in 2048ths of a cycle
    float m_depth = 0.0f, m_shape = 0.0f;
};

} // namespace QuasarAudioLib2
