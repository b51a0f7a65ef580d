/*
 * Checks the enveloper by comparing its output with its input, shifted by the delay. A tone with
 * two sudden changes of level shows what the attack and release gains do right after a jump and
 * that the gain returns to 1 later. A fading tone and noise then show that the gain moves without
 * clicks and that neutral settings leave the samples as they were.
 */
#include "effects/dynamics/Enveloper.h"
#include "Run.h"
#include <doctest/doctest.h>

// A tone that jumps from quiet to loud and back; where the jumps are
static constexpr long kOn = 24000, kOff = 48000;
// Outside the loud part the tone has a twentieth of its level: 0.025 instead of 0.5, a step of 26
// dB. Both levels lie above a threshold of -100 and below one of 0, the two that the cases use.
static std::vector<float> Burst()
{
    std::vector<float> v = Sine(72000, 1000.0f, 0.5f);
    for (long i = 0; i < 72000; ++i)
        if (i < kOn || i >= kOff)
            v[size_t(i)] *= 0.05f;
    return v;
}

TEST_CASE("Enveloper: onsets and decays, louder and softer")
{
    const struct { char m_aWhat[40]; float m_fAttack, m_fRelease, m_fThreshold, m_fOnset, m_fDecay; } aCases[] = {
        // the change at the first peaks after each jump
        { "nothing",              0,    0,    -100, 1.0f,  1.0f },
        { "louder onset",         100,  0,    -100, 4.0f,  1.0f },
        { "softer onset",         -100, 0,    -100, 0.25f, 1.0f },
        { "longer decay",         0,    100,  -100, 1.0f,  2.0f },
        { "shorter decay",        0,    -100, -100, 1.0f,  0.5f },
        { "below the threshold",  100,  100,  0,    1.0f,  1.0f },
    };
    const std::vector<float> v = Burst();
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CEnveloper fx(48000.0f, 2, 2);
        CHECK(fx.Coefficients(20, 200, c.m_fAttack, c.m_fRelease, c.m_fThreshold, 1, 0, 48000) == 0);
        fx.Reset();
        const TSound out = Run(fx, { v, std::vector<float>(v.size(), 0.01f) }, { 512, 100, 1000 });
        // The output is read 48 samples later than the input, the 1 ms of look-ahead at 48 kHz.
        // Without that shift the onset window would begin before the jump has come out.
        const auto change = [&](long lFrom, long lTo) {
            return Peak(out[0], size_t(lFrom + 48), size_t(lTo + 48)) / Peak(v, size_t(lFrom), size_t(lTo));
        };
        const float fOnset = change(kOn + 10, kOn + 150), fDecay = change(kOff + 3000, kOff + 4000);
        // An expected 1 has to be met within 0.03. The other values are only a bound in the right
        // direction: 4 passes from 2.8 upwards, 0.25 below 0.35.
        const auto matches = [](float f, float fExpected) {
            return fExpected == 1.0f  ? std::abs(f - 1.0f) < 0.03f
                   : fExpected > 1.0f ? f > fExpected * 0.7f
                                      : f < fExpected * 1.4f;
        };
        CAPTURE(fOnset);
        CAPTURE(fDecay);
        CHECK(matches(fOnset, c.m_fOnset));
        CHECK(matches(fDecay, c.m_fDecay));
        CHECK(change(kOff - 2000, kOff - 1000) == doctest::Approx(1.0f).epsilon(0.02));
        // The other channel has the same gain
        CHECK(out[1][kOn + 100 + 48] / 0.01f == doctest::Approx(out[0][kOn + 100 + 48] / v[kOn + 100]).epsilon(1e-3));
    }
}

TEST_CASE("Enveloper: a sound that fades through the threshold doesn't click, also without a look-ahead")
{
    CEnveloper fx(48000.0f, 1, 1);
    fx.Coefficients(100, 500, 50, 100, -20, 0, 0, 48000);
    fx.Reset();
    std::vector<float> v = Sine(48000, 82.0f, 0.5f);
    // From 0.5 the envelope reaches -20 dB, the threshold, after 7000 * ln 5, about 11270 samples,
    // well inside the checked part.
    for (size_t i = 0; i < v.size(); ++i)
        v[i] *= std::exp(-float(i) / 7000.0f);
    CHECK(LargestBend(Run(fx, { v })[0], 2400) < 0.003f);
}

TEST_CASE("Enveloper: with both gains at 0 the sound passes unchanged, from the first sample after a reset on")
{
    CEnveloper fx(48000.0f, 1, 1);
    fx.Coefficients(20, 200, 0, 0, -100, 100, 0, 48000);
    fx.Reset();
    std::vector<float> v = Noise(9600, 0.5f), vOut = Run(fx, { v })[0];
    // Dropping the delay from the front and then cutting the input to the same length lines both
    // up, with the first sample still in the comparison.
    vOut.erase(vOut.begin(), vOut.begin() + fx.GetProcessDelay());
    v.resize(vOut.size());
    CHECK(Difference(vOut, v) < 1e-5f);
}
