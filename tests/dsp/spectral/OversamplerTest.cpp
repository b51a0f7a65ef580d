/*
 * Sends noise up and down again through COversampler and compares level and phase after shifting
 * by GetLatency. Then it writes tones above the low rate's half straight into the high rate
 * buffer, where Down must remove them. Up comes before Down for each block, because Down reads the
 * buffer that Up returned.
 */
#include "Sound.h"
#include "dsp/spectral/Oversampler.h"
#include <doctest/doctest.h>

TEST_CASE("Oversampler: comes back as late as it says, and lets nothing through that would fold")
{
    for (long lFactor : { 1L, 2L, 4L, 8L }) {
        CAPTURE(lFactor);
        COversampler sampler(lFactor, 2, 100);
        const std::vector<float> vIn = Noise(6000);
        std::vector<float> vHigh, vBack(vIn.size()), vFolded(vIn.size());
        for (size_t i = 0, n = 0; i < vIn.size(); i += n) {
            // The first block has 33 frames; after it i is odd, so blocks of 100 follow until the
            // last takes the remaining 67.
            n = std::min(i % 2 ? size_t(100) : size_t(33), vIn.size() - i);
            const float* const p = sampler.Up(1, vIn.data() + i, long(n));
            vHigh.insert(vHigh.end(), p, p + long(n) * lFactor);
            sampler.Down(1, vBack.data() + i, long(n));
        }
        CHECK(vHigh.size() == vIn.size() * size_t(lFactor));
        for (double f : { 0.01, 0.1, 0.2, 0.3, 0.39 }) {
            const auto in = Partial(vIn.data() + 500, 4096, f),
                       out = Partial(vBack.data() + 500 + sampler.GetLatency(), 4096, f);
            CHECK(std::abs(out / in - 1.0) < 0.01);
        }
        // Without oversampling there is no band above half the low rate to fill.
        if (lFactor == 1)
            continue;
        sampler.Reset();
        for (double f : { 0.51, 0.6, 0.9, 0.5 * double(lFactor) - 0.05 }) { // over the low rate
            CAPTURE(f);
            for (size_t i = 0; i < vFolded.size(); i += 100) {
                // Up is called only for its buffer, which the tone overwrites. Its phase runs on
                // across blocks, and f is in cycles per low rate sample: unfiltered, 0.51 would
                // come back as 0.49.
                float* const p = sampler.Up(0, vIn.data(), 100);
                for (size_t k = 0; k < size_t(100 * lFactor); ++k)
                    p[k] = float(std::sin(2.0 * M_PI * f / double(lFactor) * double(i * size_t(lFactor) + k)));
                sampler.Down(0, vFolded.data() + i, 100);
            }
            CHECK(Peak(vFolded, 1000) < 1e-4f);
        }
    }
}
