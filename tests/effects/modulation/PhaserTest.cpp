/*
 * Tests the phaser as an effect and as a node, mostly by comparing two ways to the same sound.
 * Play makes a fresh CPhaserFX for a run, so its result can serve as the reference for an effect
 * that was cut into other blocks, left unheard or synchronised. The notches are held against a
 * formula instead, and the knobs against a limit for sudden bends in a sine.
 */
#include "effects/modulation/Phaser.h"
#include "effects/modulation/PhaserFX.h"
#include "Knobs.h"
#include <doctest/doctest.h>

using TSettings = CPhaserFX::TSettings;

static TSound Play(const TSettings& settings, const TSound& sound, std::vector<long> vBlocks = { 512 },
                   TAudioBusFormat eFormat = kBusStereo)
{
    CPhaserFX fx(48000.0f, long(sound.size()), NumChannelsForFormat(eFormat), 512, eFormat);
    fx.Coefficients(settings);
    // Reset comes after the settings. The test of the notches has its impulse at frame 0, and the
    // response fits the formula only if the filters are in their place by then.
    fx.Reset();
    return Run(fx, sound, vBlocks);
}

// The response of allpasses that stand still, from their formula
TEST_CASE("Phaser: notches lie where the stages put them")
{
    // From 100 to 6400 Hz the middle is 800 Hz when the sweep is exponential, the geometric mean.
    // Otherwise it is 100 + 0.25 * 6300 = 1675 Hz, a quarter of the way up and not half.
    for (const bool bExponential : { false, true })
        for (const float fStages : { 4.0f, 5.0f, 12.0f })
            for (const float fFeedback : { 0.0f, 60.0f }) {
                CAPTURE(fStages);
                CAPTURE(fFeedback);
                // Without a rate the sweep stands in its middle
                const double dHz = bExponential ? std::sqrt(100.0 * 6400.0) : 100.0 + 0.25 * 6300.0;
                const TSettings s{ .m_fFeedback = fFeedback,
                                   .m_fSweepStart = 100,
                                   .m_fSweepStop = 6400,
                                   .m_fStages = fStages,
                                   .m_fMix = 50,
                                   .m_bExponential = bExponential };
                std::vector<float> vImpulse(32768);
                vImpulse[0] = 1.0f;
                const std::vector<float> out = Play(s, { vImpulse }, { 512 }, 1)[0];
                // The coefficient of one allpass stage: at 800 Hz the tangent is about 0.052 and a
                // is about 0.950.
                const double a = 1.0 / (1.0 + std::tan(M_PI * dHz / 48000.0));
                for (const double f : { 50.0, 400.0, 1000.0, 2000.0, 6000.0, 15000.0 }) {
                    // One frame of delay. At low frequencies z nears 1 and a stage gives (a - 1) /
                    // (1 - a) = -1, so an odd number of stages turns the sound over, which dSign
                    // makes good.
                    const std::complex<double> z = std::polar(1.0, -2.0 * M_PI * f / 48000.0);
                    const auto stages = std::pow((a - z) / (1.0 - a * z), double(fStages));
                    // The feedback goes round with one frame of delay and a gain of 0.0099 times
                    // the setting: 0.594 at 60, and at 100 still 0.99, below 1.
                    const auto wet = stages / (1.0 - 0.0099 * double(fFeedback) * z * stages);
                    // In phase with the dry sound at low frequencies, whatever the number
                    const double dSign = long(fStages) % 2 ? -1.0 : 1.0;
                    // The difference is taken between complex numbers, so a wrong phase fails as
                    // well as a wrong level.
                    CHECK(std::abs(ResponseAt(out, f / 48000.0) - (0.5 + 0.5 * dSign * wet)) < 2e-3);
                }
            }
}

TEST_CASE("Phaser: the same sound in any block length, mono to surround")
{
    const TSettings s{ .m_fRate1 = 2,
                       .m_fRate2 = 3,
                       .m_fLfoMix = 30,
                       .m_fFeedback = 80,
                       .m_fStages = 9,
                       .m_fEnvelopeToRate = 50,
                       .m_fPhaseSpread = 90,
                       .m_fMix = 50,
                       .m_fEnvelopeDepth = 30,
                       .m_bWarmth = true,
                       .m_bFeedbackFilter = true,
                       .m_fHighCut = 5000,
                       .m_fLowCut = 100 };
    const TSound noise{ Noise(9600, 0.5f, 1), Noise(9600, 0.5f, 2) };
    for (const TAudioBusFormat eFormat : { kBusStereo, kBus716 }) {
        const TSound expected = Play(s, noise, { 512 }, eFormat);
        // Without this, an effect that gave nothing would pass the comparison below.
        CHECK(Peak(expected) > 0.1f);
        CHECK(Difference(expected, Play(s, noise, { 1, 300, 33, 64 }, eFormat)) < 1e-4f);
    }
}

TEST_CASE("Phaser: no click when anything is turned")
{
    CPhaserFX fx(48000.0f, 2, 2, 0, 0);
    const TSettings settings{ .m_fRate1 = 0.2f, .m_fFeedback = 50, .m_fPhaseSpread = 90, .m_fMix = 50 };
    const struct
    {
        char m_aWhat[20];
        // Lambdas without captures fit this plain pointer. For f from 0 to 1 the mix goes from
        // -100 to 100 and the stages from 4 to 12.9, while switches turn over past 0.5.
        void (*m_pTurn)(TSettings& s, float f);
    } aKnobs[] = {
        { "mix", [](TSettings& s, float f) { s.m_fMix = 200 * f - 100; } },
        { "start", [](TSettings& s, float f) { s.m_fSweepStart = 20 + 1000 * f; } },
        { "stop", [](TSettings& s, float f) { s.m_fSweepStop = 200 + 9000 * f; } },
        { "sweep", [](TSettings& s, float f) { s.m_bExponential = f > 0.5f; } },
        { "rate", [](TSettings& s, float f) { s.m_fRate1 = 10 * f; } },
        { "LFO mix", [](TSettings& s, float f) { s.m_fLfoMix = 100 * f; } },
        { "feedback", [](TSettings& s, float f) { s.m_fFeedback = 90 * f; } },
        { "stages", [](TSettings& s, float f) { s.m_fStages = 4 + 8.9f * f; } },
        { "warmth", [](TSettings& s, float f) { s.m_bWarmth = f > 0.5f; } },
        { "filter", [](TSettings& s, float f) { s.m_bFeedbackFilter = f > 0.5f; } },
        { "phase", [](TSettings& s, float f) { s.m_fPhaseSpread = 360 * f - 180; } },
        { "envelope", [](TSettings& s, float f) { s.m_fEnvelopeDepth = 200 * f - 100; } },
    };
    for (const auto& knob : aKnobs) {
        CAPTURE(knob.m_aWhat);
        CHECK(BendOfKnob(fx, settings, knob.m_pTurn) < 0.004f); // the sine's own is 0.0003
    }
}

TEST_CASE("Phaser: it falls silent behind the sound, however much feedback it has")
{
    TSound sound{ Noise(3 * 48000, 0.1f, 1) };
    // The noise stops after half a second and the last second is checked, which leaves the
    // feedback 72000 frames to die away.
    std::fill(sound[0].begin() + 24000, sound[0].end(), 0.0f);
    for (const bool bWarmth : { false, true }) {
        const TSettings s{ .m_fRate1 = 0.2f, .m_fFeedback = 100, .m_fMix = 50, .m_bWarmth = bWarmth };
        const std::vector<float> v = Play(s, sound, { 512 }, 1)[0];
        CHECK(Largest(2 * 48000, 3 * 48000, [&](size_t i) { return v[i]; }) < 1e-3f);
    }
}

TEST_CASE("Phaser: unheard it stands still, and goes on from there in any block length")
{
    const TSound noise{ Noise(72000, 0.5f, 1) };
    TSettings s{ .m_fRate1 = 1, .m_fSweepStart = 300, .m_fSweepStop = 3000, .m_fMix = 50 };
    // The reference is a new phaser that gets the noise from frame 24000 on. It is played while
    // the mix in s is still 50; the loop below changes s.
    const std::vector<float> vExpected =
        Play(s, { std::vector(noise[0].begin() + 24000, noise[0].end()) }, { 480 }, 1)[0];
    for (const long lBlock : { 480, 96 }) {
        CPhaserFX fx(48000.0f, 1, 1, 512, 1);
        s.m_fMix = 0;
        fx.Coefficients(s);
        fx.Reset();
        const std::vector<float> v = Run(fx, noise, { lBlock }, [&](long lFrame) {
            // 24000 is 50 blocks of 480 and 250 blocks of 96, so the mix comes up at the same
            // frame in both runs.
            s.m_fMix = lFrame < 24000 ? 0 : 50;
            fx.Coefficients(s);
        })[0];
        CHECK(Largest(4800, 48000, [&](size_t i) { return v[i + 24000] - vExpected[i]; }) < 1e-3f);
    }
}

// One that follows the tempo is told where its cycle begins
TEST_CASE("Phaser: a sync point moves all channels together")
{
    const TSettings s{ .m_fRate1 = 1, .m_fSweepStart = 300, .m_fSweepStop = 3000, .m_fPhaseSpread = 90, .m_fMix = 50 };
    const TSound noise{ Noise(20000, 0.5f, 1), Noise(20000, 0.5f, 2) };
    CPhaserFX fx(48000.0f, 2, 2, 0, 0);
    fx.Coefficients(s);
    fx.Reset();
    Run(fx, noise); // somewhere in the cycle
    // At 1 Hz the first run ends after 20000 / 48000, about 0.42 of a cycle. The sync point takes
    // the sweep back to where a new phaser begins, and the spread of 90 degrees between the
    // channels has to survive it.
    fx.SetLfoSyncPoint(1, 0);
    const TSound out = Run(fx, noise), expected = Play(s, noise);
    for (size_t c = 0; c < 2; ++c)
        CHECK(Largest(10000, 20000, [&](size_t i) { return out[c][i] - expected[c][i]; }) < 1e-3f);
}

TEST_CASE("Phaser node: its input sweeps it")
{
    CProcData data(512, 48000.0f, 0.001f);
    std::vector<float> vResponses[2];
    for (int iWay = 0; iWay < 2; ++iWay) { // from 0 to 1 by the input, or standing still at the stop
        // Either way gets a node of its own, so that the second impulse meets no remains of the
        // first.
        CPhaser node(data, 2);
        std::vector<float> vIn(512), vOut(512), vSweep(512, iWay ? 0.0f : 1.0f);
        vIn[0] = 1.0f;
        node.SetInput(1, vIn.data());
        node.SetOutput(1, vOut.data());
        node.SetModulation(-1, vSweep.data());
        node.SetSweepStart(iWay ? 6000.0f : 600.0f);
        node.Reset();
        data.BeginBlock(512);
        node.Process();
        vResponses[iWay] = vOut;
    }
    CHECK(Peak(vResponses[0]) > 0.1f);
    CHECK(Difference(vResponses[0], vResponses[1]) < 1e-5f);
}
