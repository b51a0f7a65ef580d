#pragma once
#include "dsp/synthfilters/circuits/LadderCircuit.h"
#include "dsp/synthfilters/circuits/MS20Circuit.h"
#include "dsp/synthfilters/circuits/OTACircuit.h"
#include "dsp/synthfilters/circuits/StateVarCircuit.h"
#include "dsp/synthfilters/circuits/SteepCircuit.h"
#include "quasar/audio/filters/KAFilter.h"
#include <array>

namespace QuasarAudioLib2 {

// What a circuit reads; glides across a block after a change
struct TCircuitControls
{
    float m_fCutoff = 0.0f, m_fResonance = 0.0f, m_fDrive = 1.0f, m_fLevel = 1.0f; // the level: of the output
};

// The filters that model analog circuits. The drive is a gain in front, 1 and up.
class CCircuitFilter : public KAFilter
{
public:
    void setMode(unsigned int mode) override { Set(m_mode, mode); }
    void setSampleRate(float fs) override { Set(m_sampleRate, fs); }
    void setCutoff(float note) override { Set(m_note, note); }
    void setResonance(float resonance) override { Set(m_resonance, resonance); }
    void setDrive(float drive) override { Set(m_drive, drive); }
    void process(float* buffer, int n) override;
    void process2(float* a, float* b, int n, KAFilter* partner) override; // doesn't need the partner

    // Many filters of the same class, mode and sample rate at a time. Repeat 2: the sample rate is twice that of the
    // buffers, each sample goes in twice and the mean of both comes out.
    struct TJob
    {
        CCircuitFilter* m_filter;
        float *m_left, *m_right; // right null: mono
    };
    static void processTogether(const TJob* jobs, int count, int n, int repeat);
    bool CanRunWith(const CCircuitFilter& other) const
    {
        return m_circuit == other.m_circuit && m_mode == other.m_mode && m_sampleRate == other.m_sampleRate;
    }

    static constexpr int kMaxLanes = 16;
    struct TChannel
    {
        float *m_buffer, *m_state;
        TCircuitControls m_from, m_to;
    };

protected:
    enum ECircuit : int { kOTA, kLadder, kMS20, kStateVar, kBee, kSteep };
    explicit CCircuitFilter(ECircuit circuit) : m_circuit(circuit) {}

    // Needs a frequency up to the given share of the sample rate
    float CutoffCoefficient(float fMaximum) const;
    virtual TCircuitControls Target() const = 0;

    static constexpr int kMaxStateValues = 13;
    ECircuit m_circuit;
    unsigned int m_mode = 0;
    float m_sampleRate = 44100.0f, m_note = 0.0f, m_resonance = 0.0f, m_drive = 1.0f;
    bool m_pending = true;
    TCircuitControls m_reached;                         // at the end of the last block
    std::array<float, kMaxStateValues> m_state[2] = {}; // of both channels

private:
    template <class T> void Set(T& to, T value)
    {
        to = value;
        m_pending = true;
    }
    static void RunChannels(const TChannel* channels, int count, int n, int repeat, const CCircuitFilter& like);
};

// Low-, band- and high-pass with 24 dB per octave (12 dB for the band-pass), then with 12 dB (6 dB)
class OTATFilter final : public CCircuitFilter
{
public:
    OTATFilter() : CCircuitFilter(kOTA) { clearHistory(); }
    void clearHistory() override;

private:
    TCircuitControls Target() const override;
};
class MoogTFilter final : public CCircuitFilter
{
public:
    MoogTFilter() : CCircuitFilter(kLadder) { clearHistory(); }
    void clearHistory() override;

private:
    TCircuitControls Target() const override;
};

// Low-, band- and high-pass
class MS20TFilter final : public CCircuitFilter
{
public:
    MS20TFilter() : CCircuitFilter(kMS20) { clearHistory(); }
    void clearHistory() override;

private:
    TCircuitControls Target() const override;
};
class SVFTFilter final : public CCircuitFilter
{
public:
    SVFTFilter() : CCircuitFilter(kStateVar) { clearHistory(); }
    void clearHistory() override;

private:
    TCircuitControls Target() const override;
};
class BeeFilter final : public CCircuitFilter
{
public:
    BeeFilter() : CCircuitFilter(kBee) { clearHistory(); }
    void clearHistory() override;

private:
    TCircuitControls Target() const override;
};

// Low- and high-pass with 60 dB per octave. The cutoff rises from 0 in the first block.
class SteepFilter final : public CCircuitFilter
{
public:
    SteepFilter() : CCircuitFilter(kSteep) { clearHistory(); }
    void clearHistory() override;

private:
    TCircuitControls Target() const override;
};

} // namespace QuasarAudioLib2
