/*
 * Feeds whole signals through SimpleLimit in blocks and compares the output with the input moved
 * by the limiter's latency. Quiet sound has to come through unchanged, loud sound has to stay near
 * the threshold, and the block length must not matter.
 */
#include "quasar/audio/effects/SimpleLimit.h"
#include <algorithm>
#include <cmath>
#include <doctest/doctest.h>
#include <vector>

using namespace QuasarAudioLib2;

// Works in place, with a shorter last block where the length doesn't divide evenly. Both vectors
// need the same length and iBlock has to be positive, or the loop never ends.
static void Run(SimpleLimit& limit, std::vector<float>& vLeft, std::vector<float>& vRight, int iBlock)
{
    for (size_t i = 0; i < vLeft.size(); i += size_t(iBlock))
        limit.process(&vLeft[i], &vRight[i], int(std::min(size_t(iBlock), vLeft.size() - i)));
}

TEST_CASE("Output limiter: quiet sound is only delayed, and by what it tells")
{
    for (double dAttack : { 0.0, 1.0, 23.0, 500.0 }) {
        SimpleLimit limit;
        limit.setAttack(dAttack);
        std::vector<float> vLeft(4000), vRight(4000);
        for (size_t i = 0; i < vLeft.size(); ++i)
            vLeft[i] = 0.9f * std::sin(0.1f * float(i)), vRight[i] = -0.5f;
        const std::vector<float> vIn = vLeft;
        Run(limit, vLeft, vRight, 64);
        const size_t uDelay = size_t(limit.getLatency());
        CHECK(vLeft[uDelay - 1] == 0.0f);
        // Exact equality: below the threshold not even a rounding of the gain is allowed.
        for (size_t i = uDelay; i < vLeft.size(); ++i)
            REQUIRE(vLeft[i] == vIn[i - uDelay]);
    }
}

TEST_CASE("Output limiter: peaks stay below the threshold, and it lets go afterwards")
{
    SimpleLimit limit;
    limit.setThresh(-0.5);
    limit.initRuntime();
    const float fThreshold = std::pow(10.0f, -0.5f / 20.0f);
    std::vector<float> vLeft(44100), vRight(44100);
    for (size_t i = 0; i < vLeft.size(); ++i) {
        const float fGain = i < 22050 ? 4.0f : 0.5f;
        vLeft[i] = fGain * std::sin(0.3f * float(i));
        vRight[i] = 0.25f * vLeft[i];
    }
    const std::vector<float> vIn = vLeft;
    // NaN goes in first, then 256 samples of silence, more than the delay of 44, to flush it out
    // before anything is measured.
    std::vector<float> vBad(128, NAN), vSilence(256);
    Run(limit, vBad, vBad, 64);
    Run(limit, vSilence, vSilence, 64);
    Run(limit, vLeft, vRight, 64);
    float fLoudest = 0.0f;
    for (size_t i = 0; i < vLeft.size(); ++i) {
        fLoudest = std::max(fLoudest, std::abs(vLeft[i]));
        // This fails on NaN as well, which std::max above would pass over.
        REQUIRE(std::abs(vRight[i] - 0.25f * vLeft[i]) < 1e-6f); // both channels alike
    }
    CHECK(fLoudest < fThreshold * 1.02f);
    CHECK(fLoudest > fThreshold * 0.9f);
    // After half the signal at 0.5 the gain has to be back at 1, leaving only the delay of 44
    // samples.
    CHECK(std::abs(vLeft.back() - vIn[vIn.size() - 1 - 44]) < 1e-6f);
}

TEST_CASE("Output limiter: blocks of any length sound the same")
{
    std::vector<float> vFirst;
    for (int iBlock : { 64, 1, 37, 1024 }) {
        SimpleLimit limit;
        std::vector<float> vLeft(5000), vRight(5000);
        // The level switches every 700 samples, which no block length here but 1 divides, so the
        // gain has to move in the middle of blocks. The 64-sample run comes first and serves as
        // the reference.
        for (size_t i = 0; i < vLeft.size(); ++i)
            vLeft[i] = (i / 700 % 2 ? 2.0f : 0.3f) * std::sin(0.05f * float(i));
        Run(limit, vLeft, vRight, iBlock);
        if (vFirst.empty())
            vFirst = vLeft;
        for (size_t i = 0; i < vLeft.size(); ++i)
            REQUIRE(std::abs(vLeft[i] - vFirst[i]) < 1e-6f);
    }
}
