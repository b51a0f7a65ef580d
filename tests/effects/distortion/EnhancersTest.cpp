// What adds to the top or the bottom of a sound
#include "effects/distortion/BassEnhancer.h"
#include "effects/distortion/Exciter.h"
#include "effects/distortion/SubBass.h"
#include "../dynamics/Run.h"
#include <doctest/doctest.h>

// Looks at the second half alone, when filters and envelopes have settled. The frequency is taken
// relative to 48000 Hz, the rate of all effects here.
static double LevelAt(const std::vector<float>& v, double dHz)
{
    return std::abs(Partial(v.data() + v.size() / 2, long(v.size() / 2), dHz / 48000.0));
}

TEST_CASE("Exciter: overtones of what lies above the frequency, little that folds, and nothing from silence")
{
    CExciter fx(48000.0f, 1, 1);
    const auto play = [&](float fHz, float fColor, float fHarmonics, float fDry) {
        CHECK(fx.Coefficients(1000.0f, fColor, fHarmonics, fDry) == 0);
        fx.Reset();
        return Run(fx, { Sine(19200, fHz, 0.5f) }, { 512, 63 })[0];
    };
    // A square makes the second harmonic, a symmetric cube the third
    CHECK(LevelAt(play(3000.0f, 0.0f, 100.0f, 0.0f), 6000.0f) > 0.1);
    // A color of 1 gives the cube: of 3000 Hz it leaves nothing at 6000 and puts the third
    // harmonic at 9000, the reverse of what the square above is tested for.
    const std::vector<float> vCube = play(3000.0f, 1.0f, 100.0f, 0.0f);
    CHECK((LevelAt(vCube, 6000.0f) < 1e-4 && LevelAt(vCube, 9000.0f) > 0.01));
    // 50 Hz lies far below the 1000 Hz where the effect begins, so its second harmonic must hardly
    // appear.
    CHECK(LevelAt(play(50.0f, 0.0f, 100.0f, 0.0f), 100.0f) < 0.005);
    // 15 kHz: the third harmonic would be heard at 3 kHz
    CHECK(LevelAt(play(15000.0f, 1.0f, 100.0f, 0.0f), 3000.0f) < 0.01);
    CHECK(Difference(play(3000.0f, 0.0f, 0.0f, 1.0f), Sine(19200, 3000.0f, 0.5f)) < 1e-6f);
    // Runs on without Reset from what the last sine left behind. That may ring out in the first
    // half; from frame 24000 on the output has to be exactly zero.
    CHECK(Peak(Run(fx, { std::vector<float>(48000) })[0], 24000) == 0.0f);
    // The picture: the curve hears 1 - |low-pass| of its frequency
    CHECK(CExciter::GetResponse(COnePole::Weight(1000.0f, 48000.0f), float(2.0 * M_PI * 1000.0 / 48000.0)) ==
          doctest::Approx(20.0 * std::log10(1.0 - std::sqrt(0.5))).epsilon(1e-3));
}

TEST_CASE("Sub bass: the pitch over a whole number")
{
    CSubBass fx(48000.0f, 1, 1);
    // 80 Hz over 1, 2 and 4 gives 80, 40 and 20 Hz. The other two pitches must stay below a tenth
    // of the wanted one, so a divider that misses a period now and then is noticed.
    for (const auto& [fRatio, fHz] : { std::pair(1.0f, 80.0f), { 2.0f, 40.0f }, { 4.0f, 20.0f } }) {
        CAPTURE(fRatio);
        fx.Coefficients(0.0f, 100.0f, fRatio, 2.0f, 80.0f, 0.4f, 59.0f, 0.4f, 100.0f);
        fx.Reset();
        const std::vector<float> v = Run(fx, { Sine(96000, 80.0f, 0.5f) }, { 512, 77 })[0];
        CHECK(LevelAt(v, fHz) > 0.2);
        for (float f : { 20.0f, 40.0f, 80.0f })
            CHECK((f == fHz || LevelAt(v, f) < 0.1 * LevelAt(v, fHz)));
    }
    // A smaller ratio while the count is past it
    fx.Coefficients(0.0f, 100.0f, 8.0f, 2.0f, 80.0f, 0.4f, 59.0f, 0.4f, 100.0f);
    // 3900 frames are 6.5 periods of 80 Hz, so with a ratio of 8 the count is well past 2 when the
    // ratio drops to 2. It must find its way back and give 40 Hz.
    Run(fx, { Sine(3900, 80.0f, 0.5f) });
    fx.Coefficients(0.0f, 100.0f, 2.0f, 2.0f, 80.0f, 0.4f, 59.0f, 0.4f, 100.0f);
    CHECK(LevelAt(Run(fx, { Sine(96000, 80.0f, 0.5f) })[0], 40.0f) > 0.2);
    CHECK_THROWS(CSubBass(48000.0f, 1, 2));
}

TEST_CASE("Bass enhancer: its share of the sound, its limits, and overtones of the bass")
{
    CProcData data(512, 48000.0f, 32L);
    CBassEnhancer fx(data, 2, nullptr, 0.0f, 0.0f);
    const auto play = [&](long lMode, float fAmount, float fHz, float fLevel) {
        fx.SetMode(lMode);
        fx.SetAmount(fAmount);
        fx.Reset();
        TSound sound(2, Sine(96000, fHz, fLevel));
        // Works in place: input and output are the same memory. Blocks of 500 stay within the 512
        // frames given to data and divide 96000 evenly, so no tail is left unprocessed. The
        // pointers move with each block and must be set before Process.
        for (long i = 0; i + 500 <= 96000; i += 500) {
            for (long c = 0; c < 2; ++c) {
                fx.SetInput(c, sound[size_t(c)].data() + i);
                fx.SetOutput(c, sound[size_t(c)].data() + i);
            }
            data.BeginBlock(500);
            fx.Process();
        }
        return sound[1];
    };
    // With an amount of 0 each mode must hand the sound through unchanged.
    for (long lMode : { 0L, 1L, 2L })
        CHECK(Difference(play(lMode, 0.0f, 100.0f, 0.5f), Sine(96000, 100.0f, 0.5f)) < 1e-6f);
    // Clipping holds for the whole sound, whereas the limiter may overshoot at first and is judged
    // only from frame 48000 on, with a little room.
    CHECK(Peak(play(CBassEnhancer::kClipped, 1.0f, 50.0f, 0.9f)) == doctest::Approx(1.0f));
    CHECK(Peak(play(CBassEnhancer::kLimited, 1.0f, 50.0f, 0.9f), 48000) < 1.05f);
    CHECK(Peak(play(CBassEnhancer::kLimited, 1.0f, 50.0f, 0.1f), 48000) > 0.12f); // boosted
    const std::vector<float> v = play(CBassEnhancer::kHarmonics, 1.0f, 50.0f, 0.9f);
    // 150 Hz is the third harmonic of the 50 Hz tone, which the input doesn't contain.
    CHECK(LevelAt(v, 150.0) > 0.002);
}
