#pragma once

inline namespace vxdsp {

// Converts a stereo stream from one sample rate to another, in pieces: a curve through four samples, after a low pass
// if the rate falls
class CStereoResampler
{
public:
    static constexpr long kMaxIn = 512;

    void SetRates(double dIn, double dOut); // also resets
    void Reset();
    // Takes up to kMaxIn frames; answers the number of output frames, which varies by one from piece to piece. Equal
    // rates: copies.
    long Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames);

private:
    void LowPass(float* pLeft, float* pRight, long lFrames);

    double m_dStep = 1.0, m_dPhase = 0.0; // input frames per output frame; the next output's position in the history
    double m_aCoeff[3] = {};              // b0, a1, a2
    double m_aaState[2][2] = {};
    float m_aaHistory[2][4 + kMaxIn] = {}; // the last four samples, and the piece at hand
};
}
