#pragma once

inline namespace vxdsp {

// One second-order section: H(z) = direct + (b0 + b1/z + b2/z^2) / (1 + a1/z + a2/z^2)
struct TCoreCoeffs
{
    double direct = 0.0, a1 = 0.0, a2 = 0.0, b0 = 0.0, b1 = 0.0, b2 = 0.0;
};

// The analog prototype 1 / (1 + ai s + bi s^2)
struct TPrototype
{
    double ai, bi;
};

// Settings and projects store these numbers
enum EBiquadType : long {
    eBQLowPass = 0,  // designed from the prototype, as are eBQHighPass and eBQBandPass2
    eBQBandPass = 1, // 0 dB at the centre
    eBQHighPass = 2,
    eBQPeakBandOnly = 3, // a peak without its direct path
    eBQPeak = 4,
    eBQHighShelf1 = 5,
    eBQHighShelf2 = 6, // Q is the shelf slope
    eBQLowShelf1 = 7,
    eBQLowShelf2 = 8,
    eBQLowPass1 = 9,
    eBQHighPass1 = 10,
    eBQAllPass1 = 11, // its corner lies at 1.5537 times the frequency
    eBQAllPass2 = 12,
    eBQBandPass2 = 13, // s / (1 + ai s + bi s^2)
    eBQHighShelfMirrored = 14,
    eBQResonator = 15, // on the unit circle, for Goertzel analysis
    eBQResonatorBandPass = 16,
    eBQNotch = 17
};

struct TBiquadParams
{
    long m_lType = eBQLowPass; // anything unknown is silent
    double m_dFreq = 0.0;      // frequency divided by the sample rate
    double m_dQ = 1.0;
    double m_dGain = 1.0;                   // linear, for the whole section
    double m_dGaindB = 0.0;                 // for peaks and shelves
    TPrototype m_Proto{ 1.2872f, 0.4142f }; // critically damped
    // Of second-order shelves; 0: the limit of equalisers, lower for larger boosts and cuts
    double m_dMaxSlope = 0.0;
};

TCoreCoeffs DesignBiquad(const TBiquadParams& params);

// Magnitudes at n frequencies: the table holds n sines and n cosines of the angle per sample, then n sines and n
// cosines of twice the angle
void FillSineTable(double dFs, const float* pfFreqs, long lCount, double* pdTable);
void ApplyMagnitude(const TCoreCoeffs& c, const double* pdTable, const float* pIn, float* pOut, long lCount);

// The prototype for a Q: with its resonance at the corner or, for low Q, with the given attenuation in dB there
TPrototype PrototypeForQ(float fQ, float fAttenuation);
// The prototype for poles of the given Q, with its -3 dB point at fRatio times the corner
TPrototype PrototypeForPoles(float fQ, float fRatio);

// One section of a low or high pass of order 1, 2, 3, 4, 6 or 8 that fResonance morphs: 0.5 critically damped, 0.7071
// Butterworth, above it resonant
struct TButterworthSection
{
    bool m_bFirstOrder;
    double m_dPower;    // power gain at the corner
    TPrototype m_Proto; // for a second-order section

    // Factor for a first-order section's corner, which gives it the right gain at the frequency
    double FrequencyScale(bool bLowPass) const;
};
// False: no such section
bool MorphedButterworth(float fResonance, int iOrder, int iSection, TButterworthSection& section);
}
