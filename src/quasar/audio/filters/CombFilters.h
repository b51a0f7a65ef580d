#pragma once
#include "quasar/audio/filters/KAFilter.h"
#include <memory>

namespace QuasarAudioLib2 {

// A delay line that several comb filters share; only one of them sounds at a time. 62 ms, the lowest comb's period.
class CDelayMemory
{
public:
    static int LengthFor(float fs) { return int(0.062f * fs + 0.5f); }
    // Allocates if the length is larger than ever, without keeping the contents. Clears nothing
    void Reserve(int length)
    {
        if (length > m_length)
            m_p = std::make_unique_for_overwrite<float[]>(size_t(length));
        m_length = length > m_length ? length : m_length;
    }
    float* get() const { return m_p.get(); }

private:
    std::unique_ptr<float[]> m_p;
    int m_length = 0;
};

// What comb filters have in common: line, period, and a high-pass behind them
class KAComb : public KAFilter
{
public:
    explicit KAComb(CDelayMemory& memory) : m_memory(memory) {}
    KAComb& operator=(const KAComb& other); // each keeps its own memory
    void clearHistory() override;
    void setSampleRate(float fs) override;
    void setCutoff(float note) override;

protected:
    int PeriodInSamples() const;
    void BlockDC(float* buffer, int n);

    CDelayMemory& m_memory;
    float m_sampleRate = 0.0f, m_period = 0.0f; // seconds
    int m_length = 0, m_write = 0;              // samples of the line in use
    float m_blocker = 0.99928760528564453f, m_x1 = 0.0f, m_y1 = 0.0f;
};

// Puts out the delayed signal, which is also fed back. A new period fades in within 10 ms.
class KAFilterComb : public KAComb
{
public:
    explicit KAFilterComb(CDelayMemory& memory, float sign = 1.0f) : KAComb(memory), m_sign(sign) {}
    void clearHistory() override;
    void setMode(unsigned int) override {}
    void setCutoff(float note) override;
    void setResonance(float resonance) override { m_feedback = m_sign * 0.99f * resonance; }
    void setDrive(float) override {}
    void process(float* buffer, int n) override;

private:
    float m_sign, m_feedback = 0.0f, m_reached = 0.0f; // m_reached: the feedback at the end of the last block
    int m_read = 0, m_newRead = 0;
    float m_fade = 0.0f; // share of the new tap
    bool m_requested = false, m_fading = false;
};
class KAFilterCombNeg final : public KAFilterComb
{
public:
    explicit KAFilterCombNeg(CDelayMemory& memory) : KAFilterComb(memory, -1.0f) {}
};

// Adds the delayed signal to the input; the drive damps the treble in the feedback. The delay glides. Modes: 0 positive
// and 1 negative feedback, 2 and 3 the same with deeper notches, 4 from negative to positive with the resonance.
class KAFilterCombDamp final : public KAComb
{
public:
    explicit KAFilterCombDamp(CDelayMemory& memory) : KAComb(memory) {}
    void clearHistory() override;
    void setMode(unsigned int mode) override { m_mode = mode; }
    void setResonance(float resonance) override { m_resonance = resonance; }
    void setDrive(float drive) override { m_damping = drive; }
    void process(float* buffer, int n) override { Run<1>(buffer, nullptr, n, *this); }
    void process2(float* a, float* b, int n, KAFilter* partner) override // b uses the partner's delay line
    {
        Run<2>(a, b, n, static_cast<KAFilterCombDamp&>(*partner));
    }

private:
    struct TLoop // gains of input and feedback, and filters in the loop: (c2 + c3 / z) / (1 + c1 / z), twice
    {
        float m_in = 0.0f, m_back = 0.0f, c1 = 0.0f, c2 = 0.0f, c3 = 0.0f;
    };

    float Delay() const;
    TLoop Loop() const;
    template <int kChannels> void Run(float* a, float* b, int n, KAFilterCombDamp& partner);

    unsigned int m_mode = 0;
    float m_resonance = 0.0f, m_damping = 0.0f;
    float m_delay = 1.0f; // samples, at the end of the last block
    TLoop m_reached;      // at the end of the last block
    float m_loop[2] = {}; // states of the loop's filters
};

} // namespace QuasarAudioLib2
