#pragma once
#include "dsp/synthfilters/MMFilterType.h"
#include "platform/Lanes.h"

inline namespace vxdsp {

// The clean filter type: one second-order section, designed anew when a control block brings new values
class CBQFilter : public CMMFilterType
{
public:
    enum EMode : long {
        kLowPass, kLowPassWide, kBandPass, kHighPass, kHighPassWide, kNotchLegacy, kPeakingStrong, kPeakingLegacy,
        kAllPass, kFormant, kPeaking, kNotch
    };

    CBQFilter(CProcData& procData, long lChannels, float fFreqMin, float fFreqMax, bool bLinearCutoff,
              long lCompatMode);

    void Reset() override { m_bReset = true; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    void SetMode(long lMode) override;
    void SetSmoothing(bool b) { m_bSmoothing = b; } // of the cutoff and resonance modulation

    struct TSection
    {
        double m_dB0 = 0.0, m_dB1 = 0.0, m_dB2 = 0.0, m_dA1 = 0.0, m_dA2 = 0.0;
    };
    // A Q, or a bandwidth in octaves
    struct TWidth
    {
        double m_dValue;
        bool m_bIsQ;
    };

    // Designs for a frequency in hertz
    static TSection LowPass(float fFs, float fFreq, TWidth width);
    static TSection HighPass(float fFs, float fFreq, TWidth width);
    static TSection BandPass(float fFs, float fFreq, float fOctaves);
    static TSection BandPassConstantSkirt(float fFs, float fFreq, float fOctaves, float fPeak);
    static TSection Notch(float fFs, float fFreq, TWidth width);
    static TSection AllPass(float fFs, float fFreq, TWidth width);
    static TSection PeakingEQ(float fFs, float fFreq, float fOctaves, float fDB);
    // Matched to the analogue section at 1/6 and 1/3 of the sample rate, so that it keeps its shape near Nyquist
    static TSection PeakingEQMatched(float fFs, float fFreq, float fOctaves, float fDB, bool bConstantQ);

private:
    struct TValues
    {
        float m_fFreq = 0.0f, m_fResonance = 0.0f, m_fDrive = 0.0f;
        bool operator==(const TValues&) const = default;
    };

    // The section as two integrators, band and low, scaled to their share of the output. However the frequency moves,
    // they lose energy: a direct form, with its history of inputs and outputs, would go on as steeply as before, and a
    // cutoff that drops to the bottom would bang.
    struct TIntegrators
    {
        TIntegrators() = default;
        explicit TIntegrators(const TSection& section);
        // Factors of the input, the band and the low signal in the next band, the next low and the output (lanes 0 to
        // 2)
        TFloat4 m_vFromInput = {}, m_vFromBand = {}, m_vFromLow = {};
    };

    TSection Design(const TValues& values) const;
    void DesignFor(const TValues& values);
    void Run(const TIntegrators& from, long lFrom, long lTo, long lStride, long lOffset); // glides to m_Integrators
    void ClearStates();

    TValues m_Reached;  // the last control block's targets
    TValues m_Designed; // the values for which the section was designed
    TSection m_Section;
    TIntegrators m_Integrators;
    float m_aStates[kMaxChannels][2] = {}; // band, low
    bool m_bSmoothing = false;
    float m_fSmoothing;
    float m_afSmoothed[2] = {}; // cutoff and resonance modulation
};

float convertCutoffParamToMidiNote(float fCutoff);
float getFrequencyFromMidiPitch(float fNote);
}
