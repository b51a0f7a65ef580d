#pragma once
#include <algorithm>
#include <cmath>
#include <numeric>

namespace QuasarAudioLib2 {

// The signal that a band-pass filter removes, kept for a band reject in the same rack
class BandRejectMix
{
public:
    void reset()
    {
        m_gain = -1.0f;
        clearBandRejectBuffers();
    }
    void clearBandRejectBuffers()
    {
        std::fill_n(m_left, 64, 0.0f);
        std::fill_n(m_right, 64, 0.0f);
    }
    // Adds the signal with a gliding gain. isAhead: the reject comes before the filter, so it adds what the filter
    // removed from the last block. This is feedback: it is never louder than the input, or it would build up
    void process(float gain, bool isAhead, int n, float* left, float* right)
    {
        if (isAhead) {
            const float fTaken = Energy(m_left, n) + Energy(m_right, n), fComes = Energy(left, n) + Energy(right, n);
            if (!(fTaken < 1e20f)) // NaN would stay in the feedback
                clearBandRejectBuffers();
            else if (fTaken > fComes)
                gain *= std::sqrt(fComes / fTaken);
        }
        float g = m_gain < 0.0f ? gain : m_gain;
        const float fStep = (gain - g) / float(n);
        for (int i = 0; i < n; ++i) {
            left[i] += m_left[i] * g;
            right[i] += m_right[i] * g;
            g += fStep;
        }
        m_gain = gain;
        clearBandRejectBuffers();
    }

    float m_left[64] = {}, m_right[64] = {}; // the band-pass filter adds to them

private:
    static float Energy(const float* p, int n) { return std::inner_product(p, p + n, p, 0.0f); }

    float m_gain = -1.0f; // of the last block; -1: there was none
};

} // namespace QuasarAudioLib2
