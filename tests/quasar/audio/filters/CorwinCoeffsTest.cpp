/*
 * Checks coefficient calculators by evaluating their transfer functions directly, without running
 * audio. The two Gain overloads turn coefficients into the magnitude at f, a fraction of the
 * sample rate, so 0.5 is the highest frequency there is. Smoothers are checked for where they end,
 * mappings for map and unmap undoing each other.
 */
#include "quasar/audio/filters/CorwinCoeffs.h"
#include "quasar/audio/filters/FFXMapping.h"
#include <complex>
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;

static double Gain(const FFXCorwinBiquadCoeffs& coeffs, double f)
{
    // z is one sample of delay, the z^-1 of the usual notation.
    const auto z = std::polar(1.0, -2.0 * M_PI * f);
    const auto& c = coeffs.m_c;
    // c[0] scales the zeros' side as a whole. The feedback terms c[3] and c[4] have the sign with
    // which they are added to the output, hence the minus in the denominator.
    return std::abs(double(c[0]) * (1.0 + double(c[1]) * z + double(c[2]) * z * z) /
                    (1.0 - double(c[3]) * z - double(c[4]) * z * z));
}
static double Gain(const FFXCorwinOnePoleOneZeroCoeffs& coeffs, double f)
{
    const auto z = std::polar(1.0, -2.0 * M_PI * f);
    const auto& c = coeffs.m_c;
    // Another order than in the biquad: the pole comes before the zero.
    return std::abs(double(c[0]) * (1.0 + double(c[2]) * z) / (1.0 - double(c[1]) * z));
}

TEST_CASE("Coefficient calculators: gains where the designs fix them")
{
    FFXCorwinBiquadCoeffs b;
    const auto check = [&](double f, double dGain, double dTolerance = 1e-3) {
        CAPTURE(f);
        // The 0.01 leaves room for rounding where the wanted gain is 0.
        CHECK(std::abs(Gain(b, f) - dGain) < dTolerance * (dGain + 0.01));
    };
    b.cook(FFXCorwinBiquadCoeffs::kLowPass, 0.1f, 2.0f);
    check(0.0, 1.0);
    check(0.1, 2.0);
    b.cook(FFXCorwinBiquadCoeffs::kHighPass, 0.1f, 2.0f);
    check(0.5, 1.0);
    check(0.1, 2.0);
    b.cook(FFXCorwinBiquadCoeffs::kBandPass, 0.2f, 4.0f);
    check(0.2, 1.0);
    b.cook(FFXCorwinBiquadCoeffs::kAllPass, 0.25f, 0.5f); // no share of the input comes through at once
    check(0.1, 1.0);
    b.cook(FFXCorwinBiquadCoeffs::kLowPass, 0.0f, 1.0f);
    check(0.1, 0.0);
    // A type outside the known ones has to let the signal through.
    b.cook(7, 0.1f, 1.0f);
    check(0.2, 1.0);
    b.cookShelf(0.05f, 2.0f, 1.0f);
    check(0.0, 4.0);
    // Halfway between the ends in decibels: sqrt(4 * 1) = 2.
    check(0.05, 2.0);
    check(0.5, 1.0);
    b.cookShelf(0.05f, 2.0f, -1.0f);
    check(0.0, 1.0);
    check(0.5, 4.0);
    for (const float g : { 4.0f, 0.25f }) {
        b.cookPeaking(0.05f, 1.0f, g);
        check(0.0, 1.0);
        check(0.05, double(g));
        // A width of one octave puts the square root of the gain half an octave to each side.
        check(0.05 * M_SQRT1_2, std::sqrt(double(g)), 0.03);
        check(0.05 * M_SQRT2, std::sqrt(double(g)), 0.03);
    }
    b.cookPeaking(0.05f, 1.0f, 1.0f);
    check(0.05, 1.0);

    FFXCorwinOnePoleOneZeroCoeffs o;
    o.cookShelf(0.3, 0.05, 0.6, 0.9);
    CHECK(std::abs(Gain(o, 0.0) - 0.3) < 1e-4);
    CHECK(std::abs(Gain(o, 0.05) - 0.6) < 1e-4);
    CHECK(std::abs(Gain(o, 0.5) - 0.9) < 1e-4);
    o.cookReverbShelf(0.5, 0.1, 1.0, 4.0, 0.1); // decays of 2, 1 and 0.25 seconds, every 0.1 seconds
    // Gain per pass is 0.001^(0.1 / decay), 60 dB over one decay: 0.708, 0.501 and 0.063.
    CHECK(std::abs(Gain(o, 0.0) - std::pow(0.001, 0.05)) < 1e-3);
    CHECK(std::abs(Gain(o, 0.1) - std::pow(0.001, 0.1)) < 1e-3);
    CHECK(std::abs(Gain(o, 0.5) - std::pow(0.001, 0.4)) < 1e-3);
    o.cookLowshelf(0.1f, 0.0f);
    CHECK(Gain(o, 0.0) == 1.0);
}

TEST_CASE("Coefficient smoothers arrive, whatever the way")
{
    for (const float f : { 0.001f, 0.1f, 0.4f }) {
        FFXCorwinBiquadCoeffs b;
        b.cook(FFXCorwinBiquadCoeffs::kLowPass, f, 5.0f);
        FFXCorwinBiquadCoeffsSmoother smoother;
        smoother.interpolateTo(b, 100);
        for (int i = 0; i < smoother.m_steps; ++i)
            smoother.step();
        for (int i = 0; i < 5; ++i)
            CHECK(std::abs(smoother.coeffs().m_c[i] - b.m_c[i]) < 1e-4f);
    }
}

TEST_CASE("Mappings go there and back")
{
    const FFXMappingLinear linear(-3.0f, 5.0f);
    const FFXMappingExpon expon(20.0f, 20000.0f);
    const FFXMappingPower power(0.5f, 3.0f, 2.5f);
    // A third of the way in octaves: 20 * 1000^(1/3) = 200.
    CHECK(std::abs(expon.map(1.0f / 3.0f) - 200.0f) < 0.01f);
    for (const FFXMapping* p : { (const FFXMapping*)&linear, (const FFXMapping*)&expon, (const FFXMapping*)&power })
        for (const float x : { 0.0f, 0.3f, 1.0f })
            CHECK(std::abs(p->unmap(p->map(x)) - x) < 1e-5f);
}
