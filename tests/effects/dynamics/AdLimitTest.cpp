#include "effects/dynamics/AdLimit.h"
#include "Run.h"
#include <doctest/doctest.h>

TEST_CASE("Adaptive limiter: loud half-waves end at full scale, quiet ones stay as they are")
{
    for (const float fLookahead : { 20.0f, 50.0f }) {
        CAPTURE(fLookahead);
        CAdLimit fx(48000.0f, 1, 512, true);
        CHECK(fx.Coefficients(0, 0, 0, 0, fLookahead, 48000, 0) == 0);
        fx.Reset();
        std::vector<float> v = Sine(48000, 100.0f, 2.0f);
        for (size_t i = 24000; i < v.size(); ++i)
            v[i] *= 0.25f;
        const std::vector<float> out = Run(fx, { v })[0];
        const auto uDelay = size_t(fx.GetProcessDelay());
        CHECK(uDelay == size_t(fLookahead * 48.0f));
        CHECK(Peak(out, 4000, 20000) == doctest::Approx(1.0f).epsilon(1e-4));
        float fError = 0.0f;                            // after the overload the curve is straight again
        for (size_t i = 24000 + 480; i + uDelay < out.size(); ++i)
            KeepLargest(fError, out[i + uDelay] - v[i]);
        CHECK(fError < 1e-6f);
    }
}

TEST_CASE("Adaptive limiter: half-waves longer than the look-ahead neither clip nor jump, in any block length")
{
    const std::vector<float> v = Sine(48000, 8.0f, 3.0f);
    const auto play = [&](std::vector<long> vBlocks) {
        CAdLimit fx(48000.0f, 1, 512, false);
        fx.Coefficients(0, 0, 0, 0, 20, 48000, 0);
        fx.Reset();
        return Run(fx, { v }, vBlocks);
    };
    const TSound out = play({ 512 });
    CHECK(Difference(out, play({ 1, 100, 33 })) < 1e-6f);
    CHECK(Peak(out[0]) <= 1.0f);
    CHECK(LargestJump(out[0]) < 0.005f);
}

TEST_CASE("Adaptive limiter: true peaks switch on and off without a click; the latency stays")
{
    CAdLimit fx(48000.0f, 2, 512, true);
    fx.Coefficients(0, 0, -1, 0, 50, 48000, 0);
    fx.Reset();
    const std::vector<float> v = Sine(16384, 100.0f, 0.5f);
    TSound all(1);
    for (int i = 0; i < 4; ++i) {
        fx.Coefficients(0, 0, -1, 0, 50, 48000, float(i % 2));
        const TSound out = Run(fx, { v, v });
        all[0].insert(all[0].end(), out[0].begin(), out[0].end());
    }
    float fJump = 0.0f;
    for (size_t i = 1; i < all[0].size(); ++i)
        if (i % 16384 > 4 && (i - 2400) % 16384 > 4)    // where the sound itself starts again
            KeepLargest(fJump, all[0][i] - all[0][i - 1]);
    CHECK(fJump < 0.013f);
    for (size_t i = 10000; i < 16384; ++i)
        REQUIRE(std::abs(all[0][16384 + i] - 0.8912509f * v[i - 2400]) < 1e-3f);
}

TEST_CASE("Adaptive limiter: true peaks switch at the same time in blocks of any length")
{
    const std::vector<float> v = Sine(4800, 1000.0f, 2.0f);
    const auto play = [&](std::vector<long> vBlocks) {
        CAdLimit fx(48000.0f, 1, 512, true);
        fx.Coefficients(0, 0, 0, 0, 20, 48000, 0);
        fx.Reset();
        Run(fx, { v }, vBlocks);
        fx.Coefficients(0, 0, 0, 0, 20, 48000, 1);
        return Run(fx, { v }, vBlocks);
    };
    CHECK(Difference(play({ 512 }), play({ 32, 77 })) < 1e-4f);
}

TEST_CASE("Adaptive limiter: another look-ahead doesn't click while half-waves are bent")
{
    CAdLimit fx(48000.0f, 1, 512, false);
    fx.Coefficients(0, 0, 0, 0, 50, 48000, 0);
    fx.Reset();
    std::vector<float> v = Sine(96000, 90.0f, 1.5f), v2 = Sine(96000, 223.0f, 1.0f), out;
    std::transform(v.begin(), v.end(), v2.begin(), v.begin(), std::plus<>());       // every half-wave has its own peak
    for (size_t i = 0; i < v.size(); i += 9600) {
        const std::vector<float> part = Run(fx, { { v.begin() + long(i), v.begin() + long(i) + 9600 } })[0];
        out.insert(out.end(), part.begin(), part.end());
        fx.Coefficients(0, 0, 0, 0, 20.0f + float(i % 37), 48000, 0);
    }
    CHECK(LargestJump(out, 4800) < 0.06f);
}
