#pragma once

// Takes a stereo stream from one rate to another in pieces: a curve through four samples, behind a low pass when the
// rate falls
class CStereoResampler
{
public:
    static constexpr long kMaxIn = 512;

    void SetRates(double dIn, double dOut); // and Reset
    void Reset();
    // Up to kMaxIn frames; answers how many there are now, which varies by one from piece to piece. Equal rates copy.
    long Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames);

private:
    void LowPass(float* pLeft, float* pRight, long lFrames);

    double m_dStep = 1.0, m_dPhase = 0.0; // in input frames; where the next output lies in the history
    double m_aCoeff[3] = {};              // b0, a1, a2
    double m_aaState[2][2] = {};
    float m_aaHistory[2][4 + kMaxIn] = {}; // the last four samples, and the piece at hand
};
