#pragma once
#include "quasar/audio/filters/BiquadDesigns.h"
#include "quasar/audio/filters/KAFilter.h"
#include <algorithm>

namespace QuasarAudioLib2 {

// Filters of second order. Cutoff and resonance glide across the block after a change; a cutoff falls by an octave a
// block at most. Blocks have 4 to 64 samples, a multiple of four.
class KAFilterBiquad : public KAFilter
{
public:
    enum EMode : unsigned int {
        kLowPass,
        kBandPass,
        kHighPass,
        kNotch,
        kPeak, // 1 to 7 dB with the resonance
        kAllPass,
        kFormant,     // a narrow band-pass, twice as loud as the resonance
        kMatchedPeak, // the resonance is the gain, -24 to 24 dB, the drive the bandwidth
        kMatchedNotch
    };

    KAFilterBiquad() = default;
    explicit KAFilterBiquad(int mode) : m_mode(unsigned(mode)), m_currentCutoff(0.0f), m_targetCutoff(0.0f) {}

    void clearHistory() override;
    void setMode(unsigned int mode) override;
    void setSampleRate(float fs) override;
    void setCutoff(float note) override;
    void setResonance(float resonance) override;
    void setDrive(float drive) override;
    void process(float* buffer, int n) override;
    void process2(float* a, float* b, int n, KAFilter* partner) override;

    void updateFilter(float cutoffHz, float resonance); // computes the coefficients of the mode at once

    // Designs for owners that set the coefficients themselves. The next block glides to them, but replaces them by the
    // mode's in a new object, and after a setter or clearHistory, unless a peaking design or copyFilterCoeffs came
    // last. Frequencies stay below half the sample rate.
    void makeLowPassFilter(float fs, float f, float qOrBandwidth, bool useQ);
    void makeHighPassFilter(float fs, float f, float qOrBandwidth, bool useQ);
    void makeNotchFilter(float fs, float f, float qOrBandwidth, bool useQ);
    void makeAllpassFilter(float fs, float f, float qOrBandwidth, bool useQ);
    void makeBandPassFilter(float fs, float f, float bandwidth);
    void makeBandPassConstantSkirtFilter(float fs, float f, float bandwidth, float gain);
    void makePeakingEQFilter(float fs, float f, float bandwidth, float gainDb);
    void makePeakingEQFilterMZTi(float fs, float f, float bandwidth, float gainDb, bool scaleQ);
    void copyFilterCoeffs(const KAFilterBiquad& from);
    // The frequency for an owner's next design: half an octave from the last one at most, whose sound the filter still
    // remembers, or it would bang. last below 0: there was none
    static float NextFrequency(float last, float wanted)
    {
        return last > 0.0f ? std::clamp(wanted, 0.7f * last, 1.4f * last) : wanted;
    }

    const TBiquadCoeffs& coeffs() const { return m_c; }

private:
    template <int kFilters> static void Run(KAFilterBiquad* const* filters, float* const* buffers, int n);

    unsigned int m_mode = kLowPass;
    float m_sampleRate = 0.0f;
    bool m_pending = true;                                       // the next block makes a new design
    float m_currentCutoff = 17000.0f, m_currentResonance = 0.0f; // of the coefficients; Hz
    float m_targetCutoff = 17000.0f, m_targetResonance = 0.0f;
    float m_drive = 0.0f;
    TBiquadCoeffs m_c, m_last; // m_last: at the end of the last block
    bool m_heard = false;      // there was a last block
    float m_y1 = 0.0f, m_y2 = 0.0f, m_x1 = 0.0f, m_x2 = 0.0f;
};

// A band-pass with a peak at the same frequency
class KAFilterBiquadBP : public KAFilter
{
public:
    void clearHistory() override;
    void setMode(unsigned int) override {}
    void setSampleRate(float fs) override;
    void setCutoff(float note) override;
    void setResonance(float resonance) override;
    void setDrive(float drive) override;
    void process(float* buffer, int n) override;
    void process2(float* a, float* b, int n, KAFilter* partner) override;

private:
    KAFilterBiquad m_band{ KAFilterBiquad::kBandPass }, m_peak{ KAFilterBiquad::kPeak };
};

} // namespace QuasarAudioLib2
