#pragma once
#include "quasar/audio/filters/KAFilter.h"
#include <array>

namespace QuasarAudioLib2 {

// The filters that model analog circuits. The drive is a gain in front, 1 and up. Settings glide across a block.
class CCircuitFilter : public KAFilter
{
public:
    struct alignas(16) TSettings // four values are read at a time, also from TControls
    {
        float m_note, m_resonance, m_drive;
    };

    void clearHistory() override;
    void setMode(unsigned int mode) override { m_mode = mode; }
    void setSampleRate(float fs) override { m_sampleRate = fs; }
    void setCutoff(float note) override { m_settings.m_note = note; }
    void setResonance(float resonance) override { m_settings.m_resonance = resonance; }
    void setDrive(float drive) override { m_settings.m_drive = drive; }
    void process(float* buffer, int n) override;
    void process2(float* a, float* b, int n, KAFilter* partner) override; // doesn't need the partner

    // Many filters of the same class, mode and sample rate at a time, each with settings for the end of every part of
    // the block. Repeat 2: the sample rate is twice that of the buffers, each sample goes in twice and the mean of both
    // comes out. Parts have a multiple of four samples.
    struct TJob
    {
        CCircuitFilter* m_filter;
        float *m_left, *m_right; // right null: mono
        const TSettings* m_parts;
    };
    static void processTogether(const TJob* jobs, int count, int parts, int n, int repeat);
    bool CanRunWith(const CCircuitFilter& other) const
    {
        return m_circuit == other.m_circuit && m_mode == other.m_mode && m_sampleRate == other.m_sampleRate;
    }
    const TSettings& Settings() const { return m_settings; }
    // Both sides have had the same input so far. As long as that goes on, one can be computed and copied
    bool AreSidesAlike() const { return m_state[0] == m_state[1]; }
    void CopyLeftState() { m_state[1] = m_state[0]; }

    // The coefficients of a circuit, made from the settings
    struct alignas(16) TControls
    {
        float m_fCutoff, m_fResonance, m_fDrive, m_fLevel;
    };
    static constexpr int kMaxStateValues = 16;
    struct TChannel
    {
        float* m_buffer;
        std::array<float, kMaxStateValues>* m_state;
        const TSettings* m_parts;
        TControls* m_reached;
    };

protected:
    enum ECircuit : int { kOTA, kLadder, kMS20, kStateVar, kBee, kSteep };
    explicit CCircuitFilter(ECircuit circuit) : m_circuit(circuit) { clearHistory(); }

private:
    template <class F> static void WithCircuit(ECircuit circuit, unsigned int mode, F&& f);

    ECircuit m_circuit;
    unsigned int m_mode = 0;
    float m_sampleRate = 44100.0f;
    TSettings m_settings = { 69.0f, 0.0f, 1.0f };
    TControls m_reached;                                // at the end of the last block
    std::array<float, kMaxStateValues> m_state[2] = {}; // of both channels
};

// Low-, band- and high-pass with 24 dB per octave (12 dB for the band-pass), then with 12 dB (6 dB)
struct OTATFilter final : CCircuitFilter
{
    OTATFilter() : CCircuitFilter(kOTA) {}
};
struct MoogTFilter final : CCircuitFilter
{
    MoogTFilter() : CCircuitFilter(kLadder) {}
};

// Low-, band- and high-pass
struct MS20TFilter final : CCircuitFilter
{
    MS20TFilter() : CCircuitFilter(kMS20) {}
};
struct SVFTFilter final : CCircuitFilter
{
    SVFTFilter() : CCircuitFilter(kStateVar) {}
};
struct BeeFilter final : CCircuitFilter
{
    BeeFilter() : CCircuitFilter(kBee) {}
};

// Low- and high-pass with 60 dB per octave. The cutoff rises from 0 in the first block.
struct SteepFilter final : CCircuitFilter
{
    SteepFilter() : CCircuitFilter(kSteep) {}
};

} // namespace QuasarAudioLib2
