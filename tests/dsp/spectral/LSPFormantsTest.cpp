/*
 * Runs synthetic voices of known resonances through the linear prediction and line spectral code
 * of CLSPFormants. Filters are converted to line frequencies and back, and whole tracks are
 * checked for frame count, cancelling, damaged samples and a sudden attack. The window and
 * VariCurve helpers are compared with fixed numbers. The signals are built from a fixed seed or
 * from pulses, so each run sees the same input.
 */
#include "Sound.h"
#include "dsp/spectral/FloatMatrix.h"
#include "dsp/spectral/LSPFormants.h"
#include "dsp/spectral/VariCurve.h"
#include <doctest/doctest.h>
#include <cmath>

namespace {
// Resonances at these frequencies (cycles per sample)
void Resonate(std::vector<float>& v, std::vector<double> const& vResonances)
{
    // One two-pole filter per resonance, run in place one after the other. The poles have radius
    // 0.97, so each filter is stable and rings down to a thousandth within about 230 samples.
    for (double d : vResonances) {
        double y1 = 0.0, y2 = 0.0;
        for (float& f : v) {
            const double y = f + 2.0 * 0.97 * std::cos(2.0 * M_PI * d) * y1 - 0.97 * 0.97 * y2;
            y2 = y1;
            y1 = y;
            f = float(y);
        }
    }
}

std::vector<float> Noise(size_t uLength, std::vector<double> const& vResonances)
{
    std::vector<float> v(uLength);
    // The unsigned product wraps by definition, which makes the sequence repeatable; read as
    // signed and scaled, it stays within about 0.0215.
    uint32_t uSeed = 1;
    for (float& f : v)
        f = float(int32_t(uSeed = uSeed * 1664525u + 1013904223u)) * 1e-11f;
    Resonate(v, vResonances);
    return v;
}
}

TEST_CASE("Line spectral frequencies: those of a signal rise, and lead back to its prediction filter")
{
    std::vector<float> voice = Noise(2048, { 0.03, 0.11, 0.2, 0.36 });
    for (int iOrder : { 1, 2, 3, 8, 9, 58 }) {
        CAPTURE(iOrder);
        CFloatMatrix coeffs;
        const double dError = CLSPFormants::LPCAuto(voice.data(), 0, 2048, iOrder + 1, coeffs);
        CHECK(dError > 0.0);
        const CFloatMatrix lsps = CLSPFormants::LPCToLSP(coeffs);
        REQUIRE(lsps.m_vData.size() == size_t(iOrder));
        std::vector<float> row(lsps.m_vData.begin(), lsps.m_vData.end()), back(size_t(iOrder) + 1);
        for (size_t i = 0; i < row.size(); ++i)
            CHECK((row[i] > (i ? row[i - 1] : 0.0f) && row[i] < 0.5f));
        // Odd orders work in this scratch space and even ones pass null, so both ways of calling
        // LSPToLPC are covered.
        std::vector<double> scratch(size_t(8 * iOrder + 10));
        CHECK(CLSPFormants::LSPToLPC(row.data(), back.data(), (unsigned long)(iOrder),
                                     iOrder & 1 ? scratch.data() : nullptr));
        for (size_t i = 0; i < back.size(); ++i)
            CHECK(std::abs(back[i] - coeffs(i)) < 1e-4);
    }
    // A pure resonance: 1 / (1 - 2 r cos w / z + r^2 / z^2) has its two line frequencies around w
    const CFloatMatrix lsps =
        CLSPFormants::LPCToLSP(CFloatMatrix(std::vector<double>{ 1.0, -2.0 * 0.9 * std::cos(1.0), 0.81 }));
    // The sum and difference of the filter and its mirror image have their zeros at cosines 0.4863
    // + 0.095 and 0.4863 - 0.095. That is 0.951 and 1.169 radians, one on each side of w = 1.
    CHECK(2.0 * M_PI * lsps(0) == doctest::Approx(std::acos(0.9 * std::cos(1.0) + 0.5 * (1.0 - 0.81))));
    CHECK(2.0 * M_PI * lsps(1) == doctest::Approx(std::acos(0.9 * std::cos(1.0) - 0.5 * (1.0 - 0.81))));
}

TEST_CASE("Formant track: frames for any length, and none when cancelled")
{
    std::vector<float> voice = Noise(3000, { 0.05, 0.2 });
    const struct
    {
        // From 1024 samples on there are (length - 1024) / 256 + 1 frames, rounded down: 1279
        // gives 1, 1280 gives 2 and 3000 gives 8. A shorter signal still gets one frame, an empty
        // one none.
        unsigned long uLength, uFrames;
    } aCases[] = { { 0, 0 }, { 1, 1 }, { 100, 1 }, { 1024, 1 }, { 1279, 1 }, { 1280, 2 }, { 3000, 8 } };
    bool bCancel = false;
    for (const auto& c : aCases) {
        CAPTURE(c.uLength);
        CLSPFormants formants(bCancel, voice.data(), c.uLength, 44100.0f, 256, 1024, 10);
        CHECK(formants.GetNumFrames() == c.uFrames);
        CHECK((formants.GetLSPFormants(0) != nullptr) == (c.uFrames > 0));
    }
    std::fill(voice.begin(), voice.end(), 0.0f);
    voice[1000] = NAN; // a damaged sample makes its frames silent, no more
    CLSPFormants silence(bCancel, voice.data(), 3000, 44100.0f, 256, 1024, 10);
    float aLPC[11];
    // Frame 3 covers samples 768 to 1791 and so contains the damaged one. Silence means the filter
    // 1, 0, 0... with no error, not NaN.
    CHECK(silence.GetLPCFormants(3, aLPC));
    CHECK((aLPC[0] == 1.0f && std::abs(aLPC[1]) < 1e-6f && *silence.GetLSPError(3) == 0.0f));
    bCancel = true;
    CLSPFormants cancelled(bCancel, voice.data(), 3000, 44100.0f, 256, 1024, 10);
    CHECK((cancelled.GetNumFrames() == 0 && !cancelled.GetLSPFormants(0) && !cancelled.GetLSPError(0)));
}

TEST_CASE("Formant track: goes straight through an attack, also out of digital silence")
{
    for (float fBefore : { 1.0f, 0.0f }) {
        CAPTURE(fBefore);
        std::vector<float> voice(40000);
        // One pulse every 64 samples, and 20032 = 313 * 64 is the loud one. The hop of 256 is a
        // multiple of 64, so steady frames all see the same pattern.
        for (size_t i = 0; i < voice.size(); i += 64)
            voice[i] = i == 20032 ? 100.0f : i < 20032 ? fBefore : 1.0f;
        Resonate(voice, { 0.05, 0.2 });
        bool bCancel = false;
        CLSPFormants formants(bCancel, voice.data(), voice.size(), 44100.0f, 256, 1024, 10);
        const auto row = [&](unsigned long f) { return formants.GetLSPFormants(f); };
        // dBend collects second differences, which are zero where three frames lie on a straight
        // line; dEarly is the movement from frame 70 to 73, before the attack.
        double dBend = 0.0, dEarly = 0.0;
        for (int m = 0; m < 10; ++m) {
            for (unsigned long f = 72; f < 82; ++f) // the attack is in frames 75 to 78
                KeepLargest(dBend, row(f - 1)[m] - 2.0 * row(f)[m] + row(f + 1)[m]);
            KeepLargest(dEarly, double(row(73)[m] - row(70)[m]));
        }
        // The error must still show the attack although the frequencies pass straight through it.
        // Frame 80 starts at 20480, when the loud pulse has died away.
        CHECK(*formants.GetLSPError(76) > 1000.0f * *formants.GetLSPError(80));
        if (fBefore > 0.0f)
            CHECK(dBend < 1e-6);
        else { // unlike before: the way there begins early, but the frames stay their own
            CHECK(dEarly > 1e-3);
            CHECK(dBend < 0.1);
        }
    }
}

TEST_CASE("Formant helpers: window, median, curve")
{
    double aWindow[5];
    CLSPFormants::FillWithBlackman(aWindow, 5);
    const double aExpected[5] = { 0, 0.13, 0.63, 0.13, 0 };
    for (int i = 0; i < 5; ++i)
        CHECK(std::abs(aWindow[i] - aExpected[i]) < 1e-12);
    VariCurve curve;
    CHECK(curve.Process(0.3) == 0.3);
    curve.SetCurve(1.0);
    CHECK(curve.Process(0.5) == doctest::Approx(1.0 - 0.5 / 51.0));
    // With a maximum given, the value is scaled to 0..1 and back: 4 of 8 is bent like 0.5.
    CHECK(curve.Process(4.0, 8.0) == doctest::Approx(8.0 * (1.0 - 0.5 / 51.0)));
    std::vector<float> in = { 0.0f, 0.5f, 1.0f }, out(3);
    curve.SetCurve(-7.0);
    curve.Process(in, out);
    // A setting of -7 gives 0.0098 in the middle, the mirror image of 0.9902 at a setting of 1,
    // and the ends stay where they are.
    CHECK((out[0] == 0.0f && out[2] == 1.0f));
    CHECK(out[1] == doctest::Approx(1.0 - 0.5 / (1.0 - 50.0 / 101.0)));
}
