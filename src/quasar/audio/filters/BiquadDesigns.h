#pragma once

namespace QuasarAudioLib2 {

// A second-order section, a0 = 1:  y = b0 x + b1 x1 + b2 x2 - a1 y1 - a2 y2. Frequencies in Hz, below half the sample
// rate; bandwidths in octaves.
struct TBiquadCoeffs
{
    float b0 = 0.0f, b1 = 0.0f, b2 = 0.0f, a1 = 0.0f, a2 = 0.0f;

    bool operator==(const TBiquadCoeffs&) const = default;
    void LowPass(float fs, float f, float qOrBandwidth, bool useQ);
    void HighPass(float fs, float f, float qOrBandwidth, bool useQ);
    void Notch(float fs, float f, float qOrBandwidth, bool useQ);
    void AllPass(float fs, float f, float qOrBandwidth, bool useQ);
    void BandPass(float fs, float f, float bandwidth, float gain = 1.0f); // the gain at the peak
    void Peaking(float fs, float f, float bandwidth, float gainDb);
    // Keeps the shape of the analog peak up to half the sample rate. A cut is the inverse of the boost, unless scaleQ
    // makes high boosts broader and deep cuts narrower.
    void MatchedPeaking(float fs, float f, float bandwidth, float gainDb, bool scaleQ);
};

// Coefficients and history for owners that run the recursion themselves
class BiquadFilter
{
public:
    virtual ~BiquadFilter() = default;

    void makeLowPassFilter(float fs, float f, float qOrBandwidth, bool useQ) { m_c.LowPass(fs, f, qOrBandwidth, useQ); }
    void makeHighPassFilter(float fs, float f, float qOrBandwidth, bool useQ)
    {
        m_c.HighPass(fs, f, qOrBandwidth, useQ);
    }
    void makeNotchFilter(float fs, float f, float qOrBandwidth, bool useQ) { m_c.Notch(fs, f, qOrBandwidth, useQ); }
    void makeAllpassFilter(float fs, float f, float qOrBandwidth, bool useQ) { m_c.AllPass(fs, f, qOrBandwidth, useQ); }
    void makeBandPassFilter(float fs, float f, float bandwidth) { m_c.BandPass(fs, f, bandwidth); }
    void makePeakingEQFilter(float fs, float f, float bandwidth, float gainDb)
    {
        m_c.Peaking(fs, f, bandwidth, gainDb);
    }
    void copyFilterCoeffs(const BiquadFilter& from) { m_c = from.m_c; }
    void clear() { m_x1 = m_x2 = m_y1 = m_y2 = 0.0f; }

    TBiquadCoeffs m_c;
    float m_x1 = 0.0f, m_x2 = 0.0f, m_y1 = 0.0f, m_y2 = 0.0f;
};

struct Filter
{
    // y = b0 x + b1 x1 + b2 x2 + c0 y1 + c1 y2
    struct Coeffs
    {
        float c0 = 0.0f, c1 = 0.0f, b0 = 0.0f, b1 = 0.0f, b2 = 0.0f;

        // A shelf of slope 1 at a frequency in cycles per sample; direction 1 is a low shelf, -1 a high one
        void shelf(float normalisedFrequency, float gainDb, float direction);
    };
};

} // namespace QuasarAudioLib2
