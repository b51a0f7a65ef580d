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
    float m_sampleRate = 44100.0f, m_length = 1.0f; // samples to hold
    float m_mix = 0.0f, m_reachedMix = 0.0f;        // m_reachedMix: at the end of the last block
    float m_sum = 0.0f, m_held = 0.0f, m_phase = 0.0f;
    int64_t m_count = 0;
    bool m_first = true;
};

// Shapers; the drive is their level
class CShaperFilter : public KAFilter
{
public:
    void clearHistory() override { m_reached = m_settings; }
    void setMode(unsigned int) override {}
    void setSampleRate(float) override {}
    void setCutoff(float note) override { m_settings.m_position = ControlOfNote(note); }
    void setResonance(float resonance) override { m_settings.m_mix = resonance; }
    void setDrive(float drive) override { m_settings.m_gain = drive + 0.5f; }

protected:
    // make: answers the curve for a position. New settings fade in within the block
    template <class F> void Shape(float* buffer, int n, F&& make)
    {
        const auto shaper = [&](const TSettings& s) {
            const float fDry = 1.0f - s.m_mix, fWet = s.m_mix * s.m_gain;
            return [=, curve = make(s.m_position)](float x) { return fDry * x + fWet * curve(x); };
        };
        const auto to = shaper(m_settings);
        if (m_reached == m_settings) {
            for (int i = 0; i < n; ++i)
                buffer[i] = to(buffer[i]);
            return;
        }
        const auto from = shaper(m_reached);
        for (int i = 0; i < n; ++i) {
            const float x = buffer[i], y = from(x);
            buffer[i] = y + float(i + 1) / float(n) * (to(x) - y);
        }
        m_reached = m_settings;
    }

private:
    struct TSettings
    {
        float m_position = 0.0f, m_mix = 0.0f, m_gain = 0.5f;
        bool operator==(const TSettings&) const = default;
    };
    TSettings m_settings, m_reached; // m_reached: at the end of the last block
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
    void clearHistory() override;
    void setMode(unsigned int) override {}
    void setSampleRate(float fs) override { m_sampleRate = fs; }
    void setCutoff(float note) override;
    void setResonance(float resonance) override { m_depth = resonance; }
    void setDrive(float drive) override { m_shape = drive; }
    void process(float* buffer, int n) override;

private:
    struct TShares
    {
        TShares() = default;
        TShares(float depth, float shape)
            : m_dry(1.0f - depth), m_sine(depth * (1.0f - shape)), m_quarter(depth * shape)
        {}
        float m_dry = 1.0f, m_sine = 0.0f, m_quarter = 0.0f;
    };

    float m_sampleRate = 44100.0f, m_phase = 0.0f, m_step = 0.0f; // in 2048ths of a cycle
    float m_depth = 0.0f, m_shape = 0.0f;
    TShares m_reached; // at the end of the last block
};

} // namespace QuasarAudioLib2
