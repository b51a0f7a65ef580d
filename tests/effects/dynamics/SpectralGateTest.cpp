/*
 * Plays single tones through the spectral gate and compares the output, frame by frame, with the
 * delayed input times the expected gain. That gain depends on whether the tone lies in, below or
 * above the band and, within it, on the threshold.
 */
#include "effects/dynamics/SpectralGate.h"
#include "Run.h"
#include <doctest/doctest.h>

TEST_CASE("Spectral gate: levels below and above the threshold and around the band")
{
    const float fFs = 48000.0f;
    const struct { char m_aWhat[40]; float m_fHz, m_fLevel, m_fThreshold, m_fGain; } aCases[] = {
        { "loud in the band",  1500.0f,  0.5f,  -30.0f, 1.0f },
        { "quiet in the band", 1500.0f,  0.01f, -30.0f, 0.1f },
        { "below the band",    93.75f,   0.5f,  -30.0f, 0.5f },
        { "above the band",    12000.0f, 0.5f,  -30.0f, 2.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CSpectralGate fx(fFs, 1, 1, nullptr, 512);
        // Corner frequencies are given in percent of the sample rate: 1500 Hz becomes 3.125. The
        // gains of -20, -6.0206 and 6.0206 dB are the factors 0.1, 0.5 and 2 of the table.
        CHECK(fx.Coefficients(c.m_fThreshold, -20, 0, 0.5f, 100 * 1500 / fFs, 0, 100 * 1000 / fFs, 0, -6.0206f, 6.0206f,
                              0, fFs) == 0);
        fx.Reset();
        const std::vector<float> v = Sine(9600, c.m_fHz, c.m_fLevel), out = Run(fx, { v }, { 100, 512, 3 })[0];
        float fError = 0.0f; // the tones lie on bins, so nothing spreads
        // The output is 1024 frames late; the first 2048 are left out so that the start does not
        // count.
        for (size_t i = 2048; i < v.size(); ++i)
            KeepLargest(fError, out[i] - c.m_fGain * v[i - 1024]);
        CHECK(fError < 1e-4f * c.m_fLevel);
    }
}
