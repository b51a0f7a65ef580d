/*
 * Plays test signals through CTubeProcFX and checks silence, loudness, block lengths and a curve
 * given in place of the tubes. Run cuts a mono signal into blocks and processes it in place, each
 * with its own TProcessInfo. Parameters are set through Proc(), where the second argument decides
 * whether they jump or glide.
 */
#include "Sound.h"
#include "effects/analog/tube/TubeProc.h"
#include <doctest/doctest.h>
#include <stdexcept>

static constexpr float kFs = 48000.0f;

static std::vector<float> Run(CTubeProcFX& fx, std::vector<float> v, long lBlock = 512)
{
    for (size_t i = 0; i < v.size(); i += size_t(lBlock)) {
        float* p = &v[i];
        // &p is a list of one channel, used for both input and output.
        TProcessInfo info(long(i), std::min(lBlock, long(v.size() - i)), &p, &p, nullptr);
        fx.Process(&info);
    }
    return v;
}

TEST_CASE("Tube stages: silence, level and limits")
{
    for (float fBias : { 0.0f, 0.5f, 1.0f }) {
        CAPTURE(fBias);
        CTubeProcFX fx(kFs, 1, 512);
        CHECK(fx.GetProcessDelay() == 48);
        fx.Proc().SetBias(fBias, true);
        // Follows the new bias, so that the silence check starts from its resting point.
        fx.Reset();
        CHECK(Peak(Run(fx, std::vector<float>(20000))) < 1e-6f);

        // A plate swings between 0.446 and 11.88 V, of 11.434 V that are full scale; the high-pass may centre that
        fx.Proc().SetDrive(40.0f, true);
        const std::vector<float> vLoud = Run(fx, Sine(48000, 100.0f, 1.0f));
        CHECK(Peak(vLoud, 24000) > 0.3f);
        CHECK(Peak(vLoud, 24000) < 1.1f);
        fx.Proc().SetLevel(-20.0f, true);
        // -20 dB is a factor of 0.1; both peaks skip the first half, where things still settle.
        CHECK(Peak(Run(fx, Sine(48000, 100.0f, 1.0f)), 24000) ==
              doctest::Approx(0.1f * Peak(vLoud, 24000)).epsilon(0.01));
    }
    CHECK_THROWS_AS(CTubeProcFX(kFs, 9, 512), std::invalid_argument);
}

TEST_CASE("Tube stages: block lengths")
{
    const std::vector<float> vNoise = Noise(9000, 0.5f);
    std::vector<float> avOut[3];
    const long aBlocks[3] = { 512, 33, 2 };
    for (size_t i = 0; i < 3; ++i) {
        CTubeProcFX fx(kFs, 1, 512);
        fx.Proc().SetDrive(12.0f, false); // glides meanwhile
        avOut[i] = Run(fx, vNoise, aBlocks[i]);
    }
    CHECK(Peak(avOut[0]) > 0.1f);
    CHECK(Difference(avOut[0], avOut[1]) < 1e-4f);
    CHECK(Difference(avOut[0], avOut[2]) < 1e-4f);
}

TEST_CASE("Tube stages: a curve instead of the tubes")
{
    std::vector<float> vCurve(101);
    // The curve runs from -0.75 to 1.25 and gives 0.25 at its middle, an offset that must not be
    // heard in silence.
    for (size_t i = 0; i < 101; ++i)
        vCurve[i] = std::pow(float(i) / 50.0f - 1.0f, 3.0f) + 0.25f;
    CTubeProcFX fx(kFs, 1, 512, vCurve);
    CHECK(Peak(Run(fx, std::vector<float>(5000))) < 1e-6f);
    // The cube of a sine is three quarters of it, less a quarter of the third harmonic
    const std::vector<float> vOut = Run(fx, Sine(48000, 750.0f, 1.0f));
    // 750 Hz is 1/64 of the sample rate, so 24000 frames hold 375 whole periods.
    CHECK(std::abs(Partial(&vOut[24000], 24000, 1.0 / 64.0)) == doctest::Approx(0.75).epsilon(0.01));
    CHECK(std::abs(Partial(&vOut[24000], 24000, 3.0 / 64.0)) == doctest::Approx(0.25).epsilon(0.01));
}
