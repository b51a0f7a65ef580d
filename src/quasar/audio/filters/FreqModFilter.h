#pragma once
#include "dsp/blocks/dynamics/LevelFollower.h"
#include "quasar/audio/filters/KAFilter.h"

namespace QuasarAudioLib2 {

// A sine at the cutoff frequency whose phase the input modulates. The resonance is the depth, the drive the sine's
// feedback into its own phase. In mode 1 the sine is as loud as the input.
class FreqModFilter final : public KAFilter
{
public:
    void clearHistory() override;
    void setMode(unsigned int mode) override { m_mode = mode; }
    void setSampleRate(float fs) override;
    void setCutoff(float note) override { m_note = note; }
    void setResonance(float resonance) override { m_target.m_index = 4.0f * resonance; }
    void setDrive(float drive) override { m_target.m_feedback = 0.25f * drive; }
    void process(float* buffer, int n) override;
    void process2(float* a, float* b, int n, KAFilter* partner) override;

private:
    static constexpr int kPeriod = 16; // samples, see Follow
    struct TSettings
    {
        float m_step = 0.0f, m_index = 0.0f, m_feedback = 0.0f; // m_step: cycles per sample
    };

    float Follow(const float* buffer, int n);
    template <int kChannels> static void Run(FreqModFilter* const* filters, float* const* buffers, int n);

    unsigned int m_mode = 0;
    float m_sampleRate = 44100.0f, m_note = 0.0f;
    TSettings m_reached, m_target; // start and end of the glide across a block
    bool m_first = true;           // the next block starts at the target
    float m_phase = 0.0f, m_y1 = 0.0f, m_y2 = 0.0f;
    TLevelFollower m_follower;
    float m_envelope = 0.0f; // at the end of the last block
};

} // namespace QuasarAudioLib2
