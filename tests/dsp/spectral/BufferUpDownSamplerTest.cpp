/*
 * Checks the up/down sampler against a direct sum over its own taps, then the shape of a half-band
 * filter, its latency and plain zero stuffing. Both directions run in turn on one sampler, so the
 * state of one must not disturb the other.
 */
#include "Sound.h"
#include "dsp/spectral/BufferUpDownSampler.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <vector>

TEST_CASE("Up/down sampler: filters by its taps, whatever the block lengths")
{
    for (int iTaps : { 11, 59, 9, 1, 128 }) {
        CAPTURE(iTaps);
        CBufferUpDownSampler sampler(0, iTaps, 60.0f);
        const float* const c = sampler.GetCoeffs();
        float fSum = 0.0f;
        for (int t = 0; t < iTaps; ++t)
            fSum += c[t];
        CHECK(fSum == doctest::Approx(1.0f).epsilon(1e-4));

        std::vector<float> in = Noise(1400), down(700), up(2800);
        int iDone = 0;
        // Lengths run 2, 6, 14, 30 and so on, all even, so iDone / 2 is exact and each call down
        // yields n / 2 samples.
        for (int iBlock = 2; iDone < 1400; iBlock = iBlock * 2 + 2) { // the last ones are longer than a chunk
            const int n = std::min(iBlock, 1400 - iDone);
            // Just the middle one of three channels has buffers; the null pointers on either side
            // must be tolerated.
            float* apIn[3] = { nullptr, in.data() + iDone, nullptr };
            float* apDown[3] = { nullptr, down.data() + iDone / 2, nullptr };
            float* apUp[3] = { nullptr, up.data() + 2 * iDone, nullptr };
            sampler.DownSampleBuffers(3, n, apIn, apDown);
            sampler.UpSampleBuffers(3, n - 1, apIn, apUp); // odd lengths too
            apIn[1] += n - 1;
            apUp[1] += 2 * (n - 1);
            sampler.UpSampleBuffers(3, 1, apIn, apUp);
            iDone += n;
        }
        double dWorst = 0.0;
        for (int i = 0; i < 2800; ++i) {
            double dUp = 0.0, dDown = 0.0;
            for (int t = 0; t < iTaps; ++t) {
                if (i >= t && !((i - t) & 1))
                    dUp += 2.0 * c[t] * in[size_t(i - t) / 2];
                if (i < 700 && 2 * i >= t)
                    dDown += double(c[t]) * in[size_t(2 * i - t)];
            }
            KeepLargest(dWorst, dUp - up[size_t(i)]);
            if (i < 700)
                KeepLargest(dWorst, dDown - down[size_t(i)]);
        }
        CHECK(dWorst < 2e-6);
    }
}

TEST_CASE("Up/down sampler: half-band taps, latency, zeros between samples")
{
    CBufferUpDownSampler sampler(0, 59, 60.0f);
    const float* const c = sampler.GetCoeffs();
    CHECK(c[29] == doctest::Approx(0.49993).epsilon(1e-4));
    for (int t = 1; t <= 29; ++t) {
        CHECK(c[29 - t] == doctest::Approx(c[29 + t]));
        // In a half-band filter, taps at an even distance from the centre are exactly 0.
        CHECK((t % 2 || c[29 - t] == 0.0f));
    }
    CHECK((sampler.GetLatency(true) == 30 && sampler.GetLatency(false) == 15));
    float aIn[2] = { 1, 2 }, aOut[4];
    float* pIn = aIn;
    float* pOut = aOut;
    sampler.UpSampleBuffersWithoutFiltering(1, 2, &pIn, &pOut);
    CHECK((aOut[0] == 0.0f && aOut[1] == 2.0f && aOut[2] == 0.0f && aOut[3] == 4.0f));
}
