#pragma once

namespace QuasarAudioLib2 {

// Half the spectrum of a frame; the other half mirrors it, because frames are real. Between the steps, the imaginary
// part of bin 0 holds the real part of the middle bin, as transforms want it.
struct Spectrum
{
    // kMaxBins: above bin 0. kSize: with the middle bin, and room for lanes
    static constexpr int kMaxBins = 1024, kSize = kMaxBins + 8;
    void clear(int iBins)
    {
        for (int i = 0; i < iBins; ++i)
            m_aRe[i] = m_aIm[i] = 0.0f;
    }
    alignas(32) float m_aRe[kSize], m_aIm[kSize];
};
}
