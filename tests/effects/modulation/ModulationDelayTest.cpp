/*
 * Tests two modulated delays, CModulationDelay and the smaller CModDelay, with impulses, tones and
 * noise. Most cases start from the settings of Chorus, change a few and hand them to Play, which
 * builds a new effect, sets it, resets it and runs the sound through. Cases that need another
 * sample rate, a change during play or state kept between two sounds build the effect themselves.
 * Results are judged by the place and size of a delayed impulse, by power and phase over short
 * windows, or by the largest jump or bend.
 */
#include "effects/modulation/ModDelay.h"
#include "effects/modulation/ModulationDelay.h"
#include "Knobs.h"
#include <doctest/doctest.h>
#include <stdexcept>

using TSettings = CModulationDelay::TSettings;

// A common starting point with half the sound delayed; fields not named here keep their defaults.
static TSettings Chorus() { return { .m_fMix = 50, .m_fDelay = 10, .m_fWidth = 10, .m_Rates = { 0.5f, 1, 0.5f, 1 } }; }

static TSound Play(const TSettings& settings, const TSound& sound, std::vector<long> vBlocks = { 512 },
                   TAudioBusFormat eFormat = kBusStereo)
{
    const long lChannels = NumChannelsForFormat(eFormat);
    // The number of inputs comes from the sound and that of the outputs from the format, so two
    // channels can also be spread over a surround bus.
    CModulationDelay fx(48000.0f, long(sound.size()), lChannels, 512, 200.0f, eFormat, true);
    fx.Coefficients(settings);
    fx.Reset();
    return Run(fx, sound, vBlocks);
}

TEST_CASE("Modulated delay: a sound that stands still is delayed as set, and mixed as set")
{
    const struct
    {
        char m_aWhat[40];
        float m_fMix, m_fDelay, m_fCross;
        // The delay setting isn't in milliseconds: 10 leads to frame 110, where 10 ms would be
        // 480, and 0 still leaves 5 frames.
        size_t m_uFrame; // of the middle of the delayed impulse
        float m_fDry, m_fWet, m_fOther;
    } aCases[] = {
        { "half and half", 50, 10, 0, 110, 0.5f, 0.5f, 0 },
        { "dry", 0, 10, 0, 110, 1, 0, 0 },
        { "delayed only", 100, 10, 0, 110, 0, 1, 0 },
        { "no shorter than this", 100, 0, 0, 5, 0, 1, 0 },
        { "the other side taken away", 50, 10, 100, 110, 0.5f, 0.5f, -0.25f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TSound in(2, std::vector<float>(400));
        // Only the left side gets the impulse, so whatever the right one plays has crossed over.
        in[0][0] = 1.0f;
        TSettings s = Chorus();
        // With all rates at 0 the sweep rests, and the impulse comes out at one fixed place.
        s.m_Rates = {};
        s.m_fMix = c.m_fMix;
        s.m_fDelay = c.m_fDelay;
        s.m_fOutputCrossMix = c.m_fCross;
        const TSound out = Play(s, in);
        CHECK(out[0][0] == doctest::Approx(c.m_fDry));
        // The tap spreads an impulse over three frames, with 0.75 in the middle and 0.125 beside
        // it. Half and half thus gives 0.375 at frame 110 and 0.0625 at 111. With full cross mix
        // the right side shows -0.25 times 0.75, about -0.19.
        CHECK(out[0][c.m_uFrame] == doctest::Approx(0.75f * c.m_fWet)); // the tap is a little smoothed
        CHECK(out[0][c.m_uFrame + 1] == doctest::Approx(0.125f * c.m_fWet));
        CHECK(out[1][c.m_uFrame] == doctest::Approx(0.75f * c.m_fOther));
    }
}

TEST_CASE("Modulated delay: the sweep neither dulls the treble nor adds to it")
{
    TSettings s = Chorus();
    s.m_fMix = 100;
    for (const double dHz : { 5000.0, 10000.0 }) {
        CAPTURE(dHz);
        const TSound out = Play(s, TSound(2, Sine(96000, float(dHz), 1.0f)));
        double dLeast = 9.0, dMost = 0.0;
        // Windows of 480 frames hold 50 periods of 5000 Hz or 100 of 10000 Hz, so the power hardly
        // depends on where a window starts. For a sine with peaks at 1 it is 1. The first 4800
        // frames are left out as the start.
        for (size_t i = 4800; i + 480 <= 96000; i += 480) {
            double dPower = 0.0;
            for (size_t k = i; k < i + 480; ++k)
                dPower += 2.0 / 480.0 * double(out[0][k]) * double(out[0][k]);
            dLeast = std::min(dLeast, dPower);
            dMost = std::max(dMost, dPower);
        }
        CHECK(dMost / dLeast < 1.02); // 0.1 dB
    }
}

TEST_CASE("Modulated delay: sweeps as wide and as fast at high sample rates")
{
    TSettings s = Chorus();
    s.m_fMix = 100;
    s.m_fWidth = 130; // 1415 samples at 48 kHz
    s.m_Rates = { 5, 1, 5, 1 };
    std::vector<float> av[3];
    for (int i = 0; i < 3; ++i) {
        // The rates are 48, 96 and 192 kHz, and each sound lasts one second.
        const float fFs = float(48000 << i);
        CModulationDelay fx(fFs, 1, 1, 512, 100.0f, 1, true);
        fx.Coefficients(s);
        fx.Reset();
        av[i] = Run(fx, { Sine(size_t(48000) << i, 50.0f, 1.0f, fFs) })[0];
        // Frame k at 48 kHz is frame 2k or 4k at the higher rates, so the same moments are
        // compared.
        CHECK(Largest(4800, 48000, [&](size_t k) { return av[i][k << i] - av[0][k]; }) < 0.01f);
    }
}

// The second delay undoes the first one's movement
TEST_CASE("Modulated delay: fully de-warbled sound keeps its pitch")
{
    TSettings s = Chorus();
    s.m_fMix = 100;
    s.m_fWidth = 5;
    s.m_Rates = { 1, 1, 1, 1 };
    const std::vector<float> vSine = Sine(48000, 1000.0f, 1.0f);
    // The run without de-warbling must fail the limit. It shows that the sweep is wide enough to
    // be noticed at all.
    for (const bool bDeWarble : { false, true }) {
        s.m_bDeWarble = bDeWarble;
        const TSound out = Play(s, TSound(2, vSine));
        double dTurns = 0.0; // the phase against the sine: constant for a constant delay
        const std::complex<double> first = Partial(&out[0][24000], 480, 1.0 / 48.0);
        // Ten periods of 1 kHz fit into each window. Its phase is taken relative to the first
        // window, so a constant delay drops out and only movement is left. The limit of 0.05
        // radians is about 0.4 frames.
        for (size_t i = 24000; i + 480 <= 48000; i += 480)
            KeepLargest(dTurns, std::arg(Partial(&out[0][i], 480, 1.0 / 48.0) / first));
        CHECK((dTurns < 0.05) == bDeWarble);
    }
}

TEST_CASE("Modulated delay: the same sound in any block length, mono to surround")
{
    TSettings s = Chorus();
    s.m_fDelay = 2;
    s.m_fFeedback = 70;
    s.m_fLfoMix = 30;
    s.m_fVolumeMod = 30;
    // Feedback, filters, allpass and volume are all on, since each keeps state that a block border
    // could disturb.
    s.m_bDeWarble = s.m_bAllpass = true;
    s.m_fLowCut = 100;
    s.m_fHighCut = 8000;
    s.m_Rates.m_fLfo1L = 3;
    const TSound noise{ Noise(9600, 0.5f, 1), Noise(9600, 0.5f, 2) };
    for (const TAudioBusFormat eFormat : { kBusStereo, kBus51 }) {
        const TSound expected = Play(s, noise, { 512 }, eFormat);
        // Two silent outputs would also be equal, so the sound must be there first.
        CHECK(Peak(expected) > 0.1f);
        CHECK(Difference(expected, Play(s, noise, { 1, 300, 33, 64 }, eFormat)) < 1e-3f);
    }
}

TEST_CASE("Modulated delay: the volume follows a waveform that jumps without a click")
{
    for (const long lWave : { CPolyLfo::kFallingRamp, CPolyLfo::kBipolarSquare, CPolyLfo::kSampleAndHold }) {
        CAPTURE(lWave);
        TSound aOut[2];
        for (int i = 0; i < 2; ++i) {
            CModulationDelay fx(48000.0f, 1, 1, 512, 200.0f, 1, true);
            // The input is a constant 1 and fully delayed, so moving the tap changes nothing and
            // the output is the volume curve itself.
            fx.Coefficients({ .m_fMix = 100, .m_Rates = { 20, 0, 20, 0 }, .m_fVolumeMod = 100 });
            fx.SetParameter(ModulationDelay::kLfo1Wave, float(lWave));
            fx.Reset();
            // The first run uses blocks of 32 frames and the second 512, which shows whether the
            // volume's smoothing depends on the block length.
            aOut[i] = Run(fx, { std::vector<float>(48000, 1.0f) }, { i ? 512 : 32 });
        }
        CHECK(Difference(aOut[0], aOut[1]) < 1e-3f);
        CHECK(LargestJump(aOut[0][0], 1000) < 0.01f);
        // A volume that stands still would pass the check for jumps; this one makes sure that it
        // moves.
        CHECK(Largest(1000, 48000, [&](size_t i) { return aOut[0][0][i] - aOut[0][0][1000]; }) > 0.3f);
    }
}

TEST_CASE("Modulated delay: no click when anything is turned")
{
    TSettings chorus = Chorus();
    CModulationDelay fx(48000.0f, 2, 2, 512, 200.0f, 2, true);
    const struct
    {
        char m_aWhat[20];
        // A plain function pointer is enough, as the lambdas capture nothing. Each spreads a value
        // from 0 to 1 over its knob's range; switches flip at 0.5.
        void (*m_pTurn)(TSettings& s, float f);
    } aKnobs[] = {
        { "mix", [](TSettings& s, float f) { s.m_fMix = 100 * f; } },
        { "delay", [](TSettings& s, float f) { s.m_fDelay = 100 * f; } },
        { "width", [](TSettings& s, float f) { s.m_fWidth = 50 * f; } },
        { "rate", [](TSettings& s, float f) { s.m_Rates.m_fLfo1L = 10 * f; } },
        { "LFO mix", [](TSettings& s, float f) { s.m_fLfoMix = 100 * f; } },
        { "feedback", [](TSettings& s, float f) { s.m_fFeedback = 99 * f; } },
        { "volume", [](TSettings& s, float f) { s.m_fVolumeMod = 100 * f; } },
        { "de-warble", [](TSettings& s, float f) { s.m_bDeWarble = f > 0.5f; } },
        { "allpass", [](TSettings& s, float f) { s.m_bAllpass = f > 0.5f; } },
        { "cross mix", [](TSettings& s, float f) { s.m_fOutputCrossMix = f > 0.5f ? 100.0f : 0.0f; } },
        { "low cut", [](TSettings& s, float f) { s.m_fLowCut = 20 + 480 * f; } },
        { "phase", [](TSettings& s, float f) { s.m_fPhaseSpread = 180 * f; } },
    };
    for (const auto& knob : aKnobs) {
        CAPTURE(knob.m_aWhat);
        // One effect serves all knobs. BendOfKnob sets the chorus and resets before it plays, so
        // no knob inherits the last one's state.
        CHECK(BendOfKnob(fx, chorus, knob.m_pTurn) < 0.004f); // the sine's own is 0.0003
    }
}

TEST_CASE("Modulated delay: in surround the sweep starts at each speaker's own place")
{
    TSettings s = Chorus();
    s.m_fMix = 100;
    s.m_fWidth = 100;
    // At 0.001 Hz the sweep hardly moves within the 0.1 seconds played, so differences between
    // channels come from where they start.
    s.m_Rates = { 0.001f, 1, 0.001f, 1 };
    const TSound out = Play(s, TSound(6, Sine(4800, 100.0f, 0.5f)), { 512 }, 5);
    CHECK(Difference(out[0], out[1]) < 0.01f); // in a circle, left and right mirror each other
    CHECK(Difference(out[0], out[2]) > 0.1f);
}

TEST_CASE("Modulated delay: full feedback stays bounded, and a bad sample passes")
{
    CModulationDelay fx(48000.0f, 1, 1, 512, 200.0f, 1, true);
    TSettings s = Chorus();
    s.m_fFeedback = 100;
    fx.Coefficients(s);
    fx.Reset();
    std::vector<float> v = Sine(48000, 441.0f, 0.5f);
    CHECK(Peak(Run(fx, { v })[0]) < 50.0f);
    // The effect isn't reset after the first sound, and with full feedback a NaN that got into the
    // delay line would keep circulating. The check starts at frame 10000, long after both bad
    // samples.
    v[100] = NAN;
    v[200] = INFINITY;
    const std::vector<float> out = Run(fx, { v })[0];
    CHECK(Peak(out, 10000) < 50.0f);
}

TEST_CASE("Modulated delay: after a dry stretch the delayed sound is there at once, without a click")
{
    CModulationDelay fx(48000.0f, 1, 1, 512, 200.0f, 1, true);
    TSettings s = Chorus();
    s.m_fDelay = 10;
    s.m_fMix = 0;
    fx.Coefficients(s);
    const TSound tone{ Sine(24000, 300.0f, 0.5f) };
    const TSound out = Run(fx, tone, { 64 }, [&](long lFrame) {
        // Blocks have 64 frames, so the first one to start at 12000 or later is at 12032. The
        // checks allow for this: the dry part ends at 12000.
        s.m_fMix = lFrame < 12000 ? 0 : 100;
        fx.Coefficients(s);
    });
    // At a mix of 0 the input must come through bit for bit, hence the comparison with exactly 0.
    CHECK(Largest(0, 12000, [&](size_t i) { return out[0][i] - tone[0][i]; }) == 0.0f);
    CHECK(LargestJump(out[0]) < 1.5f * LargestJump(tone[0]));
    // The delay line has to be filled during the dry stretch too, or there would be a gap here.
    // The 200 frames cover more than one period of 300 Hz, 160 frames, and so contain a peak.
    CHECK(Peak(out[0], 14000, 14200) > 0.4f);
}

TEST_CASE("Synth chorus: begins behind a single sample, and tells when settings are out of range")
{
    CModDelay fx(48000.0f, 2, 2, 512, nullptr);
    CModDelay::TSettings s{ .m_fMix = 100 };
    CHECK(fx.Coefficients(s) == 0);
    fx.Reset();
    TSound in(2, std::vector<float>(100));
    in[0][0] = 1.0f;
    // The middle of the smoothed tap lies two frames behind the impulse and carries its 0.75.
    CHECK(Run(fx, in)[0][2] == doctest::Approx(0.75f));

    s.m_fDepth = 100;
    s.m_Rates.m_fLfo1L = 1;
    fx.Coefficients(s);
    CHECK(fx.RegionGate() == 5 * 1088 + 7); // 1000 samples at 44.1 kHz and the base delay
    s.m_fFeedback = -100;
    // A feedback of -100 is out of range, and the result that isn't 0 says so.
    CHECK(fx.Coefficients(s) == 1005);
    CHECK_THROWS_AS(CModDelay(48000.0f, 3, 3, 512, nullptr), std::invalid_argument);
}

// From a single sample on, where there are too few of them for the best interpolation
TEST_CASE("Synth chorus: a sweep through the shortest delays has no steps, in any block length")
{
    CModDelay::TSettings s{ .m_fMix = 100, .m_fDepth = 1, .m_Rates = { 2, 0, 2, 0 }, .m_fFeedback = 50 };
    const TSound sine(2, Sine(48000, 300.0f, 0.5f));
    TSound aOut[2];
    for (int i = 0; i < 2; ++i) {
        CModDelay fx(48000.0f, 2, 2, 512, nullptr);
        fx.Coefficients(s);
        fx.Reset();
        // Blocks of 7 and 500 frames against 512 put the borders at different points of the sweep.
        aOut[i] = Run(fx, sine, i ? std::vector<long>{ 7, 500 } : std::vector<long>{ 512 });
    }
    CHECK(Difference(aOut[0], aOut[1]) < 1e-5f);
    // The moving delay bends the sine somewhat by itself, so the limit is a multiple of the
    // input's own bend. The first 200 frames, where the sound sets in, don't count.
    CHECK(LargestBend(aOut[0][0], 200) < 2.5f * LargestBend(sine[0]));
}
