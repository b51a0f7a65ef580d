/*
 * Sends a sine through an up-sampler and on through a down-sampler, and compares what comes back
 * with the same sine shifted by the latency of both. The test itself counts how many low-rate
 * samples each high-rate block needs, and both samplers have to agree with that count.
 */
#include "Sound.h"
#include "dsp/spectral/UpDownSampler.h"
#include <doctest/doctest.h>
#include <cmath>
#include <stdexcept>

TEST_CASE("Up- and down-sampler: a tone goes up and comes back at its level, for blocks of changing odd lengths")
{
    for (long lRatio : { 2L, 3L, 4L })
        for (long lMode : { 0L, 1L, 2L }) {
            CAPTURE(lRatio);
            CAPTURE(lMode);
            CProcData low(256, 48000.0f, 8L), high(256, 48000.0f * float(lRatio), 8L);
            CUpSampler up(low, high, nullptr, 7, lMode);
            CDownSampler down(high, low, nullptr, 7, lMode);
            float aIn[256], aHigh[256], aOut[256];
            up.SetInput(0, aIn);
            up.SetOutput(0, aHigh);
            down.SetInput(0, aHigh);
            down.SetOutput(0, aOut);
            long lIn = 0, lOut = 0, lHigh = 0;
            // Latencies count in high-rate samples; divided by the ratio they may be fractions of
            // a low-rate one, which a sine can still be compared at.
            const double dLatency = double(up.GetLatency() + down.GetLatency()) / double(lRatio);
            double dWorst = 0.0;
            for (int i = 0; i < 120; ++i) {
                const long n = i % 2 ? 61 : 97 + i % 7;
                high.BeginBlock(n);
                // The low-rate total is the high-rate total over the ratio, rounded up, less what
                // was already fed. At ratio 2 a first block of 97 needs 49; the next, of 61, needs
                // 79 - 49 = 30.
                const long lNeeded = (lHigh + n + lRatio - 1) / lRatio - lIn;
                for (long k = 0; k < lNeeded; ++k)
                    aIn[k] = float(std::sin(0.1 * double(lIn + k)));
                lIn += lNeeded;
                lHigh += n;
                CHECK(up.ProcessAndGetLength() == n);
                const long lGot = down.ProcessAndGetLength();
                CHECK(lGot == lNeeded);
                for (long k = 0; k < lGot; ++k, ++lOut)
                    if (lOut > 500)
                        KeepLargest(dWorst, aOut[k] - std::sin(0.1 * (double(lOut) - dLatency)));
            }
            CHECK(dWorst < 0.02);
            up.SetUsed(false);
            CHECK(up.ProcessAndGetLength() == 0);
        }
    CProcData none(0, 48000.0f, 8L);
    CHECK_THROWS_AS(CDownSampler(none, none, nullptr, 7, 0), std::invalid_argument);
}

TEST_CASE("Up- and down-sampler: a reset takes up changed rates")
{
    CProcData low(256, 48000.0f, 8L), high(256, 96000.0f, 8L);
    CDownSampler down(high, low, nullptr, 7, 1);
    float aHigh[256] = {}, aOut[256];
    down.SetInput(0, aHigh);
    down.SetOutput(0, aOut);
    high.SetFs(192000.0f);
    down.Reset();
    high.BeginBlock(64);
    // The ratio is now 192000 / 48000 = 4, so 64 samples give 16; the old ratio would give 32.
    CHECK(down.ProcessAndGetLength() == 16);
}
