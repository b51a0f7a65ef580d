/*
 * Measures a waveshaper that splits the sound at two crossovers, from the outside: noise or tones
 * go through Run, and the output is compared with the delayed input or taken apart into single
 * partials. The first case leaves the bands unshaped and checks their sum and delay; the second
 * shapes one band and looks for its third harmonic. New settings are followed by a Reset before
 * the next measurement.
 */
#include "effects/distortion/MBWaveShaperFX.h"
#include "../dynamics/Run.h"
#include "dsp/Units.h"
#include <doctest/doctest.h>

using P = CMBWaveShaperFX;

TEST_CASE("Multiband waveshaper: wires add up to the input, also when one of them oversamples")
{
    for (bool bOversampling : { false, true })
        for (bool bMinPhase : { false, true }) {
            CAPTURE(bOversampling);
            CAPTURE(bMinPhase);
            P fx(48000.0f, 2, 512);
            fx.Coefficients(P::kLowMidHz, 200.0f);
            fx.Coefficients(P::kMidHighHz, 5000.0f);
            fx.Coefficients(P::kMinPhase, bMinPhase);
            // Band settings lie in groups of kPerBand, counted from 1, so only the second band
            // runs at twice the rate. The other bands must come out just as late, or the sum would
            // no longer match the input.
            fx.Coefficients(2 * P::kPerBand + P::kOversampling, bOversampling ? 2.0f : 1.0f);
            fx.Reset();
            const size_t uLate = size_t(fx.GetProcessDelay());
            CHECK(long(uLate) == P::DelayAt(48000.0f, bMinPhase, bOversampling));
            const std::vector<float> vIn = Noise(12000, 0.5f), vOut = Run(fx, { vIn, vIn }, { 512, 100 })[1];
            if (!bMinPhase)
                CHECK(Largest(6000, 12000, [&](size_t i) { return vOut[i] - vIn[i - uLate]; }) < 0.01f);
            else // an all-pass
                for (double f : { 0.002, 0.01, 0.05, 0.2 }) {
                    // An all-pass turns phases, so only magnitudes can be compared. The tones are
                    // 96, 480, 2400 and 9600 Hz, on both sides of each crossover, and each has
                    // whole periods in 6000 frames.
                    const double dOut = std::abs(Partial(vOut.data() + 6000, 6000, f)),
                                 dIn = std::abs(Partial(vIn.data() + 6000 - uLate, 6000, f));
                    CHECK(dOut / dIn == doctest::Approx(1.0).epsilon(0.1));
                }
        }
}

TEST_CASE("Multiband waveshaper: only its band is shaped, and the filters behind take away what lies outside")
{
    P fx(48000.0f, 1, 512);
    const auto set = [&](int iBand, long lParameter, float f) { fx.Coefficients(iBand * P::kPerBand + lParameter, f); };
    fx.Coefficients(P::kLowMidHz, 200.0f);
    fx.Coefficients(P::kMidHighHz, 5000.0f);
    for (int b = 1; b <= P::kBands; ++b)
        set(b, P::kFilterOffset, b < 3 ? 1.0f : -1.0f);
    set(1, P::kType, CWaveShaper::kTanh);
    set(1, P::kInputScale, 0.5f);
    const auto partials = [&](float fHz) { // the tone itself and its third harmonic
        fx.Reset();
        const std::vector<float> v = Run(fx, { Sine(14400, fHz, 0.5f) })[0];
        return std::pair(std::abs(Partial(v.data() + 4800, 9600, fHz / 48000.0)),
                         std::abs(Partial(v.data() + 4800, 9600, 3.0 * fHz / 48000.0)));
    };
    CHECK(partials(100.0f).second > 0.01);
    CHECK(partials(1000.0f).second < 0.001);
    const double dHarmonic = partials(180.0f).second;
    fx.Coefficients(P::kPostFilter, 1.0f);
    CHECK(partials(180.0f).second < 0.7 * dHarmonic); // 540 Hz, above the filter's 400
    // SetBandLevel counts bands from 0, unlike the parameters: 1 is the middle band here, the one
    // that holds 1000 Hz.
    fx.SetBandLevel(1, GainFromDb(-6.0f));
    CHECK(partials(1000.0f).first == doctest::Approx(0.5 * GainFromDb(-6.0f)).epsilon(0.03));
}
