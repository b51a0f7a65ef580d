/*
 * Checks three effects by when their energy arrives and how it dies away: the phase filter, the
 * modelled spring and the test reverb. Click supplies the impulse and Centre turns a response into
 * one arrival time, from which the effect's own process delay is taken off or to which it is
 * added. Parameters are set before Reset, and Reset comes before each measured Run.
 */
#include "effects/dynamics/Run.h"
#include "effects/reverb/Decay.h"
#include "effects/reverb/classic/SchroederTestReverb.h"
#include "effects/reverb/spring/SpringReverbFX.h"
#include <doctest/doctest.h>

static std::vector<float> Click(size_t uFrames)
{
    std::vector<float> v(uFrames);
    v[0] = 1.0f;
    return v;
}
// The mean frame number, weighted by the square of each sample and rounded: equal samples at 10
// and 20 give 15. It needs some sound, as silence would end in 0 / 0.
static size_t Centre(const std::vector<float>& v) // of the energy
{
    double dSum = 0.0, dAll = 0.0;
    for (size_t i = 0; i < v.size(); ++i) {
        dSum += double(i) * double(v[i]) * double(v[i]);
        dAll += double(v[i]) * double(v[i]);
    }
    return size_t(dSum / dAll + 0.5);
}

TEST_CASE("Phase filter: the skew brings the highs before the lows, or after them")
{
    for (const float fSkew : { -0.5f, 0.0f, 0.5f }) {
        CAPTURE(fSkew);
        CSchroederPhaseFX fx(48000.0f, 1);
        fx.SetSkew(fSkew);
        fx.Reset();
        const auto arrives = [&](float fHz) { // a tone burst, against its own centre
            std::vector<float> v = Sine(16000, fHz, 1.0f);
            for (size_t i = 0; i < v.size(); ++i)
                v[i] *= i < 1000 ? float(0.5 - 0.5 * std::cos(2.0 * M_PI * double(i) / 1000.0)) : 0.0f;
            // One effect serves all three tones, so the rest of the last one must go first.
            fx.Reset();
            return double(Centre(Run(fx, { v }, { 512, 100 })[0])) - double(Centre(v)) - double(fx.GetProcessDelay());
        };
        // 2048 bins, and half of the skew at most
        for (const float fHz : { 6000.0f, 12000.0f, 18000.0f })
            CHECK(std::abs(arrives(fHz) - 0.5 * double(fSkew) * 2048.0 * (1.0 - 2.0 * double(fHz) / 24000.0)) < 30.0);
    }
}

TEST_CASE("Modelled spring: echoes where the delays say, the same for all blocks, and never louder in the end")
{
    using S = CSpringReverbFX;
    const auto play = [](float fMid, float fEnds, std::vector<long> vBlocks, size_t uFrames) {
        S fx(48000.0f, 2);
        for (const S::ECoefficient e : { S::kForward1, S::kForward2, S::kBackward1, S::kBackward2 })
            fx.SetCoefficient(e, 20.0f);
        fx.SetCoefficient(S::kForwardTwang, 0.0f);
        fx.SetCoefficient(S::kBackwardTwang, 0.0f);
        fx.SetCoefficient(S::kReflectStart, fEnds);
        fx.SetCoefficient(S::kReflectMid, fMid);
        fx.SetCoefficient(S::kReflectEnd, fEnds);
        fx.Reset();
        // The click goes into the first channel only, yet both outputs must be identical.
        TSound out = Run(fx, { Click(uFrames), std::vector<float>(uFrames) }, vBlocks);
        CHECK(Difference(out[0], out[1]) == 0.0f);
        // Two forward delays of 20 ms, each 960 frames at 48 kHz.
        const long lArrives = fx.GetProcessDelay() + 2 * 960;
        CHECK(std::abs(long(Centre({ out[0].begin(), out[0].begin() + lArrives + 500 })) - lArrives) < 2);
        return out[0];
    };
    CHECK(Difference(play(0.3f, 0.8f, { 512 }, 48000), play(0.3f, 0.8f, { 1, 100, 333 }, 48000)) < 1e-6f);
    for (const float fMid : { -1.0f, 0.0f, 0.7f }) {
        // Ten seconds with ends that reflect everything, the case in which a gain slightly too
        // high would build up.
        const std::vector<float> v = play(fMid, 1.0f, { 512 }, 480000);
        CHECK(Peak(v, 400000) < 0.3f * Peak(v, 0, 48000));
    }
}

TEST_CASE("Test reverb: its combs decay in the time that is set, and without times there are none")
{
    CSchroederTestReverb fx(48000.0f, 1, 2);
    fx.SetLevels(0.0f, 1.0f, 0.0f, 1.0f);
    fx.SetNumCombFilter(8);
    fx.SetNumAllpassFilter(3);
    fx.Reset();
    // No comb time is set yet, so the output must be exactly 0.
    CHECK(Peak(Run(fx, { Click(20000) })) == 0.0f);
    fx.SetCombDelayTime_ms(30.0f);
    fx.SetParallelCombRatio(3.0f);
    fx.SetRT60Main(1.5f);
    fx.Reset();
    for (const auto& v : Run(fx, { Click(120000) }))
        CHECK(DecayTime(v, 48000.0) == doctest::Approx(1.5).epsilon(0.06));
}
