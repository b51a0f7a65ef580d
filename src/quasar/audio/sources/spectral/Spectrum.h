#pragma once

namespace QuasarAudioLib2 {

// Half the spectrum of a frame, which is all that a real one has. In transit bin 0 holds the middle bin's real part as
// its imaginary part, as transforms want it.
struct Spectrum
{
    static constexpr int kMaxBins = 1024, kSize = kMaxBins + 8; // bins above bin 0; with the middle one, for lanes
    void clear(int iBins)
    {
        for (int i = 0; i < iBins; ++i)
            m_aRe[i] = m_aIm[i] = 0.0f;
    }
    alignas(32) float m_aRe[kSize], m_aIm[kSize];
};
}
