#pragma once
#include <algorithm>
#include <cmath>
#include <numeric>

namespace QuasarAudioLib2 {

// What a band-pass filter takes away, kept for another effect in the same block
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
    // Adds it, with the gain gliding. Ahead of the filter that is what it took from the last block, and never louder
    // than what comes in: the filter hears it again, and the two would howl
    void process(float gain, bool isAhead, int n, float* left, float* right)
    {
        if (isAhead) {
            const float fTaken = Energy(m_left, n) + Energy(m_right, n), fComes = Energy(left, n) + Energy(right, n);
            if (!(fTaken < 1e20f)) // something damaged would go round, too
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
