#pragma once

inline namespace vxdsp {

enum class EModelCurve : unsigned char {
    Soft,   // rounds early, like tubes and tape
    Firm,   // linear for longer
    Hard,   // clips
    Octave, // mostly rectified
};

// A model's signal path: low cut, peak, compressor, gain, curve, peak, high cut. Frequencies in Hz, 0 for none; gains
// in dB.
struct TEffectModelRow
{
    int m_iModel;
    float m_fLowCut, m_fPeak, m_fPeakGain;
    float m_fSlope, m_fThreshold; // slope 0: no compressor; 1: a limiter
    // Gain into the curve; what a control of 1 adds to it, or takes off a compressor's threshold
    float m_fGain, m_fGainRange;
    float m_fBias; // makes the curve asymmetric
    EModelCurve m_eCurve;
    float m_fBody, m_fBodyGain, m_fHighCut;
};

const TEffectModelRow* FindEffectModelRow(int iModel); // null: there is none
}
