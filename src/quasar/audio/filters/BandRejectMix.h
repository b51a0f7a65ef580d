#pragma once
#include <algorithm>

namespace QuasarAudioLib2 {

// What a band-pass filter takes away, kept for another effect in the same block
class BandRejectMix
{
public:
    void reset()
    {
        m_gain = 0.0f;
        clearBandRejectBuffers();
    }
    void clearBandRejectBuffers()
    {
        std::fill_n(m_left, 64, 0.0f);
        std::fill_n(m_right, 64, 0.0f);
    }
    void process(float gain, int n, float* left, float* right) // adds it, with the gain gliding
    {
        float g = m_gain;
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
    float m_gain = 0.0f; // of the last block
};

} // namespace QuasarAudioLib2
