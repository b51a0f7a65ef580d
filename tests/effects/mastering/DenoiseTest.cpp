/*
 * Runs a tone and faint noise through two channels, first with nothing reduced and then with
 * strong reduction, in blocks of changing length.
 */
#include "effects/mastering/Denoise.h"
#include "../dynamics/Run.h"
#include "dsp/Units.h"
#include <doctest/doctest.h>

TEST_CASE("Denoiser: takes the noise and leaves the tone, 1 dB louder and as late as it says")
{
    CDenoise fx(48000.0f, 2);
    const std::vector<float> vTone = Sine(24000, 3000.0f, 0.5f), vNoise = Noise(24000, 0.001f);
    fx.Coefficients({ .m_fThreshold = -40.0f }); // nothing is taken away
    const TSound all = Run(fx, { vTone, Sum(vTone, vNoise) }, { 512, 77 });
    // 1 dB is a factor of 10^(1/20) = 1.122, so the tone of 0.5 comes out at 0.561. Output frame
    // 3000 belongs to input frame 1976.
    CHECK(Largest(3000, 24000, [&](size_t i) { return all[0][i] - 1.1220185f * vTone[i - 1024]; }) < 1e-4f);

    fx.Coefficients({ .m_fThreshold = -40.0f, .m_fReduction = -60.0f, .m_fTransition = 100.0f });
    fx.Reset();
    const TSound some = Run(fx, { Sum(vTone, vNoise), vNoise }, { 512, 77 });
    CHECK(std::abs(Partial(some[0].data() + 12000, 4800, 3000.0 / 48000.0)) == doctest::Approx(0.561).epsilon(0.01));
    CHECK(Peak(some[1], 3000) < 2e-6f);
}
