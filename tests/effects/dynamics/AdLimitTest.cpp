/*
 * Plays sines through the adaptive limiter and checks level, delay and smoothness at the output.
 * TAdLimit fixes the rate at 48 kHz and the block size at 512, and its Set fills in the settings
 * that the cases don't vary. What comes out is late by the look-ahead, so comparisons shift the
 * input by 48 frames for each millisecond. Several cases call Set between two runs without a
 * Reset, since the change itself is what they test.
 */
#include "effects/dynamics/AdLimit.h"
#include "Run.h"
#include <doctest/doctest.h>

struct TAdLimit : CAdLimit
{
    TAdLimit(float fLookahead, bool bTruePeakCapable, long lChannels = 1)
        : CAdLimit(48000.0f, lChannels, 512, bTruePeakCapable)
    {
        // Set comes before Reset, so that the limiter starts out with these settings.
        Set(fLookahead);
        Reset();
    }
    long Set(float fLookahead, bool bTruePeak = false, float fCeiling = 0.0f)
    {
        return Coefficients({ .m_fCeiling = fCeiling, .m_fLookaheadMs = fLookahead, .m_bTruePeak = bTruePeak },
                            48000.0f);
    }
};

TEST_CASE("Adaptive limiter: loud half-waves end at full scale, quiet ones stay as they are")
{
    for (const float fLookahead : { 20.0f, 50.0f }) {
        CAPTURE(fLookahead);
        TAdLimit fx(fLookahead, true);
        CHECK(fx.Set(fLookahead) == 0);
        std::vector<float> v = Sine(48000, 100.0f, 2.0f);
        for (size_t i = 24000; i < v.size(); ++i)
            v[i] *= 0.25f;
        const std::vector<float> out = Run(fx, { v })[0];
        const auto uDelay = size_t(fx.GetProcessDelay());
        CHECK(uDelay == size_t(fLookahead * 48.0f));
        CHECK(Peak(out, 4000, 20000) == doctest::Approx(1.0f).epsilon(1e-4));
        float fError = 0.0f; // after the overload the curve is straight again
        // 480 frames are one period of 100 Hz. That much is allowed after the last loud wave; from
        // then on each frame must equal the input.
        for (size_t i = 24000 + 480; i + uDelay < out.size(); ++i)
            KeepLargest(fError, out[i + uDelay] - v[i]);
        CHECK(fError < 1e-6f);
    }
}

TEST_CASE("Adaptive limiter: half-waves longer than the look-ahead neither clip nor jump, in any block length")
{
    const std::vector<float> v = Sine(48000, 8.0f, 3.0f);
    const auto play = [&](std::vector<long> vBlocks) {
        TAdLimit fx(20, false);
        return Run(fx, { v }, vBlocks);
    };
    const TSound out = play({ 512 });
    CHECK(Difference(out, play({ 1, 100, 33 })) < 1e-6f);
    CHECK(Peak(out[0]) <= 1.0f);
    // Half a period of 8 Hz lasts 3000 frames against a look-ahead of 960. The input itself climbs
    // by at most 3 * 2 pi * 8 / 48000 = 0.0031 a frame.
    CHECK(LargestJump(out[0]) < 0.005f);
}

TEST_CASE("Adaptive limiter: true peaks switch on and off without a click; the latency stays")
{
    TAdLimit fx(50, true, 2);
    fx.Set(50, false, -1);
    fx.Reset();
    const std::vector<float> v = Sine(16384, 100.0f, 0.5f);
    TSound all(1);
    for (int i = 0; i < 4; ++i) {
        fx.Set(50, i % 2, -1);
        const TSound out = Run(fx, { v, v });
        all[0].insert(all[0].end(), out[0].begin(), out[0].end());
    }
    float fJump = 0.0f;
    // A pass of 16384 frames doesn't hold whole periods, so the input jumps at each restart and
    // the output 2400 frames later. For i below 2400 the unsigned difference wraps, but 16384 is a
    // power of two, so the remainder is still right.
    for (size_t i = 1; i < all[0].size(); ++i)
        if (i % 16384 > 4 && (i - 2400) % 16384 > 4) // where the sound itself starts again
            KeepLargest(fJump, all[0][i] - all[0][i - 1]);
    CHECK(fJump < 0.013f);
    // Looks at the second pass, where true peaks are on. The ceiling of -1 dB scales all of the
    // sound by 0.8912509, also this sine that needs no limiting.
    for (size_t i = 10000; i < 16384; ++i)
        REQUIRE(std::abs(all[0][16384 + i] - 0.8912509f * v[i - 2400]) < 1e-3f);
}

TEST_CASE("Adaptive limiter: true peaks switch at the same time in blocks of any length")
{
    const std::vector<float> v = Sine(4800, 1000.0f, 2.0f);
    const auto play = [&](std::vector<long> vBlocks) {
        TAdLimit fx(20, true);
        // This output is dropped; the run only brings the limiter into action before the switch.
        Run(fx, { v }, vBlocks);
        fx.Set(20, true);
        return Run(fx, { v }, vBlocks);
    };
    CHECK(Difference(play({ 512 }), play({ 32, 77 })) < 1e-4f);
}

TEST_CASE("Adaptive limiter: another look-ahead doesn't click while half-waves are bent")
{
    TAdLimit fx(50, false);
    // Every half-wave has its own peak
    const std::vector<float> v = Sum(Sine(96000, 90.0f, 1.5f), Sine(96000, 223.0f, 1.0f));
    std::vector<float> out;
    for (size_t i = 0; i < v.size(); i += 9600) {
        const std::vector<float> part = Run(fx, { { v.begin() + long(i), v.begin() + long(i) + 9600 } })[0];
        out.insert(out.end(), part.begin(), part.end());
        fx.Set(20.0f + float(i % 37));
    }
    // The two sines together climb by at most 0.018 + 0.029 = 0.047 a frame, so the limit leaves
    // little room for a click.
    CHECK(LargestJump(out, 4800) < 0.06f);
}
