/*
 * Compares two phasers with formulas for the allpass stages they are made of. With the sweep at
 * rest a phaser is a fixed filter, so an impulse sent through it gives its response, which
 * ResponseAt reads at single frequencies and Stage predicts. Other cases let the sweep run and
 * compare the sound with itself: shifted in time, against the other side, or in other block
 * lengths. The last one turns knobs during a low sine and looks for clicks.
 */
#include "effects/modulation/DovuvoduzPhaserFX.h"
#include "effects/modulation/UnivibePhaserFX.h"
#include "Knobs.h"
#include <doctest/doctest.h>

static constexpr float kFs = 48000.0f;

static std::vector<float> Impulse()
{
    std::vector<float> v(32768);
    v[100] = 1.0f;
    return v;
}

// One stage that turns by 90 degrees where its time is one half sample
static std::complex<double> Stage(double dTime, double dFrequency)
{
    // Follows from replacing s in (1 - sRC) / (1 + sRC) by the bilinear transform, where dTime is
    // 2 RC times the sample rate. The level stays 1; the phase goes from 0 at 0 Hz to 180 degrees
    // at half the sample rate.
    const double a = (1.0 - dTime) / (1.0 + dTime);
    // A delay by one sample at this frequency, which is given as a fraction of the sample rate.
    const std::complex<double> z = std::polar(1.0, -2.0 * M_PI * dFrequency);
    return (a + z) / (1.0 + a * z);
}

TEST_CASE("Univibe: the lamp turns each stage as its resistor and capacitor would")
{
    using FX = CUnivibePhaserFX;
    for (const float fOffset : { -1.0f, 0.0f, 0.7f }) {
        FX fx(kFs, 1, 512);
        fx.Coefficients(FX::kIntensity, 0.5f);
        // Without range the lamp stands still where the offset puts it. A moving filter would have
        // no single response to compare.
        fx.Coefficients(FX::kRange, 0.0f);
        fx.Coefficients(FX::kOffset, fOffset);
        fx.Reset();
        const std::vector<float> out = Run(fx, { Impulse() })[0];
        // Offsets of -1, 0 and 0.7 are light of 0, 0.5 and 0.85. They multiply the 4700 ohms by
        // about 5.92, 1.81 and 0.79: the brighter the lamp, the lower the resistance and the
        // higher the frequency where the stages turn.
        const double dLight = 0.5 + 0.5 * double(fOffset), dDark = std::pow(10.0, 0.7721433 - 1.0271503 * dLight);
        for (const double f : { 50.0, 300.0, 1000.0, 5000.0 }) {
            std::complex<double> stages = 1.0;
            for (const double dFarad : { 15e-9, 220e-9, 470e-9, 4.7e-9 })
                stages *= Stage(4700.0 * dFarad * 2.0 * 48000.0 * dDark, f / 48000.0);
            // The impulse sits at frame 100, and dividing by this takes the turn from that wait
            // out of the response.
            const auto place = std::polar(1.0, -2.0 * M_PI * 100.0 * f / 48000.0);
            CHECK(std::abs(ResponseAt(out, f / 48000.0) / place - (0.5 + 0.5 * stages)) < 2e-3);
        }
    }
}

TEST_CASE("Univibe: sweeps four times as fast as its rate, the right side ahead, in any block length")
{
    using FX = CUnivibePhaserFX;
    const auto play = [](std::vector<long> vBlocks) {
        FX fx(kFs, 2, 512);
        fx.Coefficients(FX::kIntensity, 0.5f);
        fx.Coefficients(FX::kRange, 1.0f);
        fx.Coefficients(FX::kRate, 1.0f);
        fx.Coefficients(FX::kStereoWidth, 0.5f);
        fx.Reset();
        return Run(fx, TSound(2, Sine(48000, 400.0f, 0.5f)), vBlocks);
    };
    const TSound out = play({ 512 });
    // A rate of 1 gives four sweeps a second, 12000 frames each. That is also 100 periods of the
    // 400 Hz tone, so a difference can come only from the sweep. The last index reaches exactly
    // the end at 48000.
    CHECK(Largest(6000, 36000, [&](size_t i) { return out[0][i + 12000] - out[0][i]; }) < 2e-3f);
    // A stereo width of 0.5 puts the right side half a sweep, 6000 frames, ahead.
    CHECK(Largest(6000, 36000, [&](size_t i) { return out[0][i + 6000] - out[1][i]; }) < 2e-3f);
    // Guards the two checks above, which a phaser that doesn't sweep at all would pass too.
    CHECK(Largest(6000, 36000, [&](size_t i) { return out[0][i + 6000] - out[0][i]; }) > 0.1f);
    CHECK(Difference(out, play({ 100, 1, 37 })) < 1e-3f);
}

TEST_CASE("Dovuvoduz: eight equal stages between the outputs, also at twice the sample rate")
{
    using FX = CDovuvoduzPhaserFX;
    for (const bool bHigh : { false, true })
        for (const float fOffset : { -0.4f, 0.3f }) {
            FX fx(kFs, 2, 512);
            fx.Coefficients(FX::kIntensity, 1.0f);
            fx.Coefficients(FX::kManual, 1.0f);
            fx.Coefficients(FX::kHighQuality, bHigh);
            fx.Coefficients(FX::kOffset, fOffset);
            fx.Coefficients(FX::kResonance, 0.3f);
            fx.Reset();
            const TSound out = Run(fx, { Impulse(), Impulse() });
            // The offset covers 20 to 20000 Hz on a logarithmic scale: -0.4 gives 159 Hz and 0.3
            // gives 1783 Hz.
            const double dFs = bHigh ? 96000.0 : 48000.0, dHz = 20.0 * std::pow(1000.0, 0.5 + 0.5 * double(fOffset));
            for (const double f : { 100.0, 1000.0, 4000.0 }) {
                const std::complex<double> peak = ResponseAt(out[1], f / 48000.0);
                REQUIRE(std::abs(peak) > 0.01);
                // The tangent makes up for the bending of frequencies by the bilinear transform,
                // so each stage turns by 90 degrees exactly at dHz. The right output is the signal
                // before the stages; dividing by it removes the resonance and the impulse's place,
                // which both outputs share.
                const auto stages = std::pow(Stage(1.0 / std::tan(M_PI * dHz / dFs), f / dFs), 8.0);
                CHECK(std::abs(ResponseAt(out[0], f / 48000.0) / peak - stages) < 0.01);
            }
        }
}

TEST_CASE("Dovuvoduz: the same sound in any block length, and without clicks")
{
    using FX = CDovuvoduzPhaserFX;
    for (const bool bHigh : { false, true }) {
        CAPTURE(bHigh);
        FX fx(kFs, 2, 512);
        fx.Coefficients(FX::kIntensity, 0.6f);
        fx.Coefficients(FX::kRange, 1.0f);
        fx.Coefficients(FX::kRate, 2.0f);
        fx.Coefficients(FX::kResonance, 0.5f);
        fx.Coefficients(FX::kHighQuality, bHigh);
        const TSound noise{ Noise(24000, 0.3f, 1), Noise(24000, 0.3f, 2) };
        fx.Reset();
        const TSound out = Run(fx, noise);
        fx.Reset();
        CHECK(Difference(out, Run(fx, noise, { 100, 1, 37 })) < 2e-3f);
        CHECK(Peak(out) > 0.1f);

        fx.Coefficients(FX::kRate, 0.1f);
        fx.Reset();
        uint32_t uRandom = 1;
        const TSound turned = Run(fx, TSound(2, Sine(96000, 200.0f, 0.3f)), { 480 }, [&](long lFrame) {
            if (lFrame % 4800 || lFrame == 0)
                return;
            uRandom = uRandom * 1664525u + 1013904223u;
            const float f = float(uRandom >> 8) * 0x1p-24f;
            const long aParams[] = { FX::kIntensity, FX::kResonance, FX::kManual, FX::kOffset, FX::kRange };
            const long lParam = aParams[lFrame / 4800 % 5];
            // Manual is a switch, so the random value is turned into 0 or 1; the others take it as
            // it is.
            fx.Coefficients(lParam, lParam == FX::kManual ? float(f > 0.5f) : f);
        });
        CHECK(LargestBend(turned[0], 4000) < 2e-3f);
    }
}
