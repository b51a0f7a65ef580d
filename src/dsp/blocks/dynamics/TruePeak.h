#pragma once

inline namespace vxdsp {

// Finds how high a signal goes between its samples, at eight points a sample below 50 kHz and four above
class CTruePeak
{
public:
    static constexpr long kTaps = 64, kDelay = kTaps / 2;

    // A limiter must miss nothing, up to the highest notes; a meter reads every tone as loud as it is
    enum EUse { kToLimit, kToMeasure };
    CTruePeak(float fFs, EUse eUse);

    // Raises pPeaks[i] to the highest magnitude between two samples: from the one kDelay before pIn[i], included, to
    // the next one, excluded. Reads kTaps - 1 samples before pIn; whole vectors may touch 7 floats behind both arrays.
    void Process(const float* pIn, float* pPeaks, long lFrames) const;

private:
    long m_lPoints;                                // between two samples
    float m_aaEven[4][kDelay], m_aaOdd[4][kDelay]; // halves of the taps up to the middle
};
}
