#pragma once
#include "dsp/filters/BiquadDesign.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// The eight bands of the channel equalisers, in the order of the filters
enum EEQBand : long {
    kEQLowCut,
    kEQLowShelf,
    kEQPeak1,
    kEQPeak2,
    kEQPeak3,
    kEQPeak4,
    kEQHighShelf,
    kEQHighCut,
    kNumEQBands
};

inline constexpr bool IsEQCut(long lBand) { return lBand == kEQLowCut || lBand == kEQHighCut; }
inline constexpr bool IsEQPeak(long lBand) { return lBand >= kEQPeak1 && lBand <= kEQPeak4; }

// Settings of a band
struct TEQBand
{
    bool m_bOn = false;
    float m_fHz = 1000.0f;
    float m_fGain = 0.0f; // dB; of a cut its order, which is 1 for every 6 dB per octave
    float m_fQ = 0.7071f;

    bool operator==(TEQBand const&) const = default;
    bool IsHeard() const { return m_bOn && m_fGain != 0.0f; }
};
using TEQBands = std::array<TEQBand, kNumEQBands>;

// Second-order sections that make a band; frequencies in Hz. None for a band that is off.
struct TEQSections
{
    static constexpr long kMost = 4;
    long m_lCount = 0;
    TBiquadParams m_aParams[kMost];
};
TEQSections SectionsOfEQBand(long lBand, TEQBand const& band);

// The gain of a band at one frequency, if its filters run at the sample rate dFs. On any thread.
float EQMagnitude(long lBand, TEQBand const& band, double dFs, float fHz);

// Frequencies at which curves are drawn and responses designed
class CEQGrid
{
public:
    CEQGrid(std::vector<float> vFreqs, double dFs);

    void SetRate(double dFs); // of the filters
    long Count() const { return long(m_vFreqs.size()); }
    float const* Freqs() const { return m_vFreqs.data(); }
    void Multiply(long lBand, TEQBand const& band, float* pMagnitudes) const; // by the band's magnitudes

private:
    const std::vector<float> m_vFreqs;
    std::vector<double> m_vSines;
    double m_dFs = 0.0;
};
}
