/*
 * Tests the matching engine itself, without controllers or settings. Spectra come in by learning
 * from sound, by handing in curves or by reading files, and the resulting filter is checked as it
 * is drawn, as it is heard, or both. Where curves are handed in, the expected gains can be worked
 * out by hand from a slope and a flat line. Files are read in the background, so those tests call
 * DoIdleTasks() until the engine is done.
 */
#include "Engine.h"
#include "NoiseFile.h"
#include "dsp/filters/BiquadChainFX.h"
#include "dsp/filters/BiquadChainResponse.h"
#include "platform/Progress.h"
#include <doctest/doctest.h>
#include <chrono>
#include <thread>

using M = CMatchEQFX;

TEST_CASE("Match EQ: noise gets the colour of other noise, in every phase")
{
    // 20 seconds for each channel, with seeds of their own so that the channels aren't copies of
    // each other.
    const TSound noise = { Noise(960000, 0.1f, 1), Noise(960000, 0.1f, 2) };
    CBiquadChainFX color(48000.0f, 2, 512, 3, false);
    const struct
    {
        long m_lType;
        float m_fHz, m_fdB;
    } aBands[] = { { eBQPeak, 1000, 10 }, { eBQLowShelf2, 150, -8 }, { eBQHighShelf2, 8000, 6 } };
    for (int b = 0; b < 3; ++b) {
        color.GetChain()->SetType(-1, b, aBands[b].m_lType, false);
        color.GetChain()->SetFrequency(-1, b, aBands[b].m_fHz, false);
        color.GetChain()->SetGaindB(-1, b, aBands[b].m_fdB, true);
    }
    // The response of the chain that colours the noise, which is the curve the match has to find.
    CBiquadChainResponse curve(color.GetChain(), 2, 20.0f, 20000.0f);
    CEngine eq(2);
    // The reference is coloured and the current sound is plain, so their difference is the colour
    // alone.
    eq.Learn(M::kLearnReference, Run(color, noise));
    eq.Learn(M::kLearnCurrent, noise);
    eq.Coefficients(M::kSmoothing, 1.0f);
    eq.Coefficients(M::kMatch, 1.0f);
    const struct
    {
        M::EPhase m_ePhase;
        long m_lDelay;
    } aPhases[] = { { M::kLinear, 1536 }, { M::kMinimal, 512 }, { M::kZeroLatency, 0 } };
    for (const auto& phase : aPhases) {
        CAPTURE(long(phase.m_ePhase));
        eq.Coefficients(M::kPhase, float(phase.m_ePhase));
        // The phase decides the latency, and the delay told to the host has to follow each change
        // at once.
        CHECK(eq.GetDelay() == phase.m_lDelay);
        // Only the shapes count: 1 kHz stands for the level
        const double dLevel = eq.HeardAt(1000.0f) - double(curve.GetEQValueAtFreq(-1, 1000.0f));
        for (const float fHz : { 40.0f, 150.0f, 400.0f, 3000.0f, 8000.0f, 18000.0f }) {
            CAPTURE(fHz);
            CHECK(std::abs(eq.HeardAt(fHz) - double(curve.GetEQValueAtFreq(-1, fHz)) - dLevel) < 0.5);
            CHECK(std::abs(eq.HeardAt(fHz) - double(eq.FilterAt(fHz))) < 0.25); // drawn in steps of 2 %
        }
    }
}

// A reference that rises by 12 dB an octave over a flat current spectrum. The filter is 0 dB on average: at 632 Hz.
static float Slope(float fHz) { return fHz > 0.0f ? 12.0f * std::log2(fHz / 1000.0f) : -60.0f; }
// The level of -30 dB itself drops out, because the filter is centred on its average.
static float Flat(float) { return -30.0f; }
// Fades the filter in from 200 to 400 Hz and out from 15 to 24 kHz. 100 Hz lies outside and gets 0
// dB, while 10 kHz lies between the two and keeps its full gain.
static const std::vector<std::pair<M::EParam, float>> kEase = { { M::kEaseInLow, 200 },
                                                                { M::kEaseInHigh, 400 },
                                                                { M::kEaseOutLow, 15000 },
                                                                { M::kEaseOutHigh, 24000 },
                                                                { M::kFadeExtremes, 1 } };

TEST_CASE("Match EQ: what the settings make of the difference")
{
    // Unchanged, the filter is 12 * log2(f / 632), where 632 is sqrt(20 * 20000), the middle of
    // the audible range on a logarithmic scale. That gives 47.8 dB at 10 kHz and -31.9 dB at 100
    // Hz. An amount of 5 leaves 2.39 dB, which the boost limit's default knee already bends to
    // 2.36, but a knee of 6 doesn't.
    const struct { char m_aWhat[40]; std::vector<std::pair<M::EParam, float>> m_vSettings; float m_fHz, m_fExpected; } aCases[] = {
        { "as it is",                       {},                                                     10000, 47.8f },
        { "half of it",                     { { M::kAmount, 50 } },                                 10000, 23.9f },
        { "backwards",                      { { M::kAmount, -100 } },                               10000, -47.8f },
        { "boosts up to 12 dB",             { { M::kLimitBoost, 1 } },                              10000, 12.0f },
        { "small ones nearly stay",         { { M::kLimitBoost, 1 }, { M::kAmount, 5 } },           10000, 2.36f },
        { "below the knee they do",         { { M::kLimitBoost, 1 }, { M::kBoostKnee, 6 }, { M::kAmount, 5 } }, 10000, 2.39f },
        { "cuts are no boosts",             { { M::kLimitBoost, 1 } },                              100,   -31.9f },
        { "cuts down to 6 dB",              { { M::kLimitCut, 1 }, { M::kCutMax, 6 } },             100,   -6.0f },
        { "nothing beyond the extremes",    kEase, 100, 0.0f },
        { "all between them",               kEase, 10000, 47.8f },
        { "off",                            { { M::kMatch, 0 } },                                   10000, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // A new engine for each case, so that no setting is left over from the one before.
        CEngine eq;
        eq.Hand(M::kReference, Slope);
        eq.Hand(M::kCurrent, Flat);
        eq.Coefficients(M::kMatch, 1.0f);
        // Set after the match is on, so each one has to act on a filter that is already in use.
        for (const auto& [eParam, fValue] : c.m_vSettings)
            eq.Coefficients(eParam, fValue);
        CHECK(std::abs(eq.FilterAt(c.m_fHz) - c.m_fExpected) < 0.3f);
    }
}

TEST_CASE("Match EQ: channels on their own, together, and the LFE's left alone")
{
    CEngine eq(3);
    const std::vector<float> vHz = eq.GetSpecData(M::kCurrent, true)->m_vHz;
    std::vector<float> steep, flat(vHz.size());
    for (float fHz : vHz)
        steep.push_back(Slope(fHz));
    // Only the first channel rises, so whatever slope the others show comes from the link.
    float const* apReference[] = { steep.data(), flat.data(), flat.data() };
    eq.SetSpecData(M::kReference, 3, long(vHz.size()), vHz.data(), apReference);
    eq.Coefficients(M::kMatch, 1.0f);
    // Linked channels get the same filter, though their references differ.
    CHECK(eq.FilterAt(10000, 0) == doctest::Approx(eq.FilterAt(10000, 2)));
    eq.Coefficients(M::kLink, 0.0f);
    // 12 * log2(10) = 39.86 dB between 1 and 10 kHz. A difference of two points is used because it
    // doesn't depend on the level the filter is centred on.
    CHECK(eq.FilterAt(10000, 0) - eq.FilterAt(1000, 0) == doctest::Approx(39.86f).epsilon(0.01));
    CHECK(eq.FilterAt(10000, 1) - eq.FilterAt(1000, 1) == doctest::Approx(0.0f));
    eq.SetChannelIsLFE(0, true);
    eq.Coefficients(M::kBypassLFE, 1.0f);
    // Exactly 0, as the channel with the steep reference is now left out of the match.
    CHECK(eq.FilterAt(10000, 0) == 0.0f);
    CHECK(std::abs(eq.HeardAt(10000, 0)) < 0.01);

    CHECK_THROWS_WITH(CEngine(17), "Match EQ: channel issue");
    // 16 channels are the most an engine takes. The last one can be read too, and without spectra
    // its filter is flat.
    CHECK(CEngine(16).FilterAt(1000, 15) == 0.0f);
}

TEST_CASE("Match EQ: spectra that are handed in")
{
    CEngine eq(2);
    const std::vector<float> vHz = eq.GetSpecData(M::kReference, true)->m_vHz;
    const long n = long(vHz.size());
    const std::vector<float> a(vHz.size(), -10.0f), b(vHz.size(), -20.0f), c(vHz.size(), -60.0f),
        damaged(vHz.size(), NAN);
    float const* apThree[] = { a.data(), b.data(), c.data() };
    float const* apDamaged[] = { damaged.data() };
    // Answers point 50 of the reference as drawn. It asks for 100 points only, which is enough for
    // that and checks that the engine keeps to the room it is given.
    const auto Level = [&](long lChannel) {
        std::vector<float> v(vHz.size());
        CHECK(eq.GetGraphData(M::kGraphReference, lChannel, v.data(), 100) == 100); // no more than there is room for
        return v[50];
    };
    // One channel handed in goes to both channels of the engine.
    eq.SetSpecData(M::kReference, 1, n, vHz.data(), apThree);
    CHECK((Level(0) == -10.0f && Level(1) == -10.0f));
    // Three channels don't fit two, so each gets the average: (-10 - 20 - 60) / 3 = -30 dB.
    eq.SetSpecData(M::kReference, 3, n, vHz.data(), apThree);
    CHECK((Level(0) == doctest::Approx(-30.0f) && Level(1) == doctest::Approx(-30.0f)));
    // The grid is the same but ends 100 points earlier; that is no obstacle, and two channels for
    // two stay apart.
    eq.SetSpecData(M::kReference, 2, n - 100, vHz.data(), apThree); // as from a lower sample rate
    CHECK((Level(0) == -10.0f && Level(1) == -20.0f));

    // On another grid, or damaged: not applied, but kept as it came
    std::vector<float> vOther = vHz;
    for (float& f : vOther)
        f *= 1.05f;
    eq.SetSpecData(M::kReference, 1, n, vOther.data(), &apThree[2]);
    CHECK(Level(0) == -10.0f);
    // With false the engine answers the spectrum as it was handed in, with true the one it works
    // with, which is still the -10 dB from before.
    CHECK(eq.GetSpecData(M::kReference, false)->m_avSpectra[0][5] == -60.0f);
    CHECK(eq.GetSpecData(M::kReference, true)->m_avSpectra[0][5] == -10.0f);
    eq.SetSpecData(M::kReference, 1, n, vHz.data(), apDamaged);
    CHECK(Level(0) == -10.0f);
    // There is no spectrum of this number to set, and the answer is 0.
    CHECK(eq.SetSpecData(3, 1, n, vHz.data(), apThree) == 0);
    // No bell was dragged here, so there is no modification to answer.
    CHECK(eq.GetSpecData(M::kModification, false) == nullptr);
}

TEST_CASE("Match EQ: a bell that was dragged sounds on as it did")
{
    // -1 bends all channels, 0 the first one alone.
    for (const long lSelected : { -1L, 0L })
        for (const float fLink : { 0.0f, 0.5f, 1.0f }) {
            CAPTURE(lSelected);
            CAPTURE(fLink);
            CEngine eq(2);
            eq.Hand(M::kReference, Flat);
            for (const auto& [eParam, fValue] :
                 std::vector<std::pair<M::EParam, float>>{ { M::kMatch, 1 },
                                                           { M::kAmount, 50 },
                                                           { M::kLink, fLink },
                                                           { M::kSelectedChannel, float(lSelected) },
                                                           { M::kModify, M::kModifyStart },
                                                           { M::kBellFreq, 2000 },
                                                           { M::kBellGain, 6 } })
                eq.Coefficients(eParam, fValue);
            // Taken while the drag goes on, to compare with what is left after it. The bell has
            // its full 6 dB although the amount is 50, so the amount doesn't scale it.
            const float aDragged[] = { eq.FilterAt(2000, 0), eq.FilterAt(2000, 1) };
            CHECK(aDragged[0] == doctest::Approx(6.0f).epsilon(0.01));
            // A bell on one channel reaches the other by the share of the link: at 0.5 it is 3 of
            // the 6 dB.
            CHECK(aDragged[1] == doctest::Approx(lSelected < 0 ? 6.0f : 6.0f * fLink).epsilon(0.01));
            // From here on the bell is part of the stored modification. Amount and link are still
            // in force, and must not make it come out any different.
            eq.Coefficients(M::kModify, M::kModifyEnd);
            for (long c : { 0L, 1L })
                CHECK(eq.FilterAt(2000, c) == doctest::Approx(aDragged[c]).epsilon(0.01));
            CHECK(eq.UsesModification());
            eq.Coefficients(M::kMatch, 0);
            CHECK(eq.FilterAt(2000) == 0.0f);
            eq.Coefficients(M::kMatch, 1);
            CHECK(eq.FilterAt(2000) == doctest::Approx(aDragged[0]).epsilon(0.01));
            eq.Hand(M::kCurrent, Flat); // another curve to bend
            CHECK(eq.FilterAt(2000) == doctest::Approx(0.0f));
            // The engine also reports that the bell is gone, since a new current spectrum has
            // cleared it.
            CHECK(eq.TakeModificationCleared());
        }
}

TEST_CASE("Match EQ: nothing clicks while filters change")
{
    CEngine eq(2);
    eq.Hand(M::kReference, [](float fHz) { return 0.5f * Slope(fHz); });
    eq.Hand(M::kCurrent, Flat);
    eq.Coefficients(M::kMatch, 1.0f);
    // Starts with the filter in place, so that switching the match on isn't part of what is
    // measured.
    eq.Reset();
    // At 1 kHz the filter gives 6 * log2(1000 / 632), about 4 dB, and half of that at an amount of
    // 50. The bend of the output is therefore judged in proportion to its own peak, with twice the
    // bend of a plain sine allowed.
    const std::vector<float> v = Sine(192000, 1000.0f, 0.1f);
    long lStep = 0;
    const TSound out = Run(eq, { v, v }, { 512, 64 }, [&](long lFrame) {
        // A step is 9600 frames, 0.2 seconds. The callback comes once a block, so a change falls
        // on the first block that begins in a new step, and step 0 has none.
        const long lNow = lFrame / 9600;
        if (lNow == lStep)
            return;
        lStep = lNow;
        // Odd steps change the phase and even ones the amount: step 1 sets phase 0, step 2 an
        // amount of 50, step 3 phase 1, step 4 an amount of 100.
        lStep % 2 ? eq.Coefficients(M::kPhase, float(lStep / 2 % 3))
                  : eq.Coefficients(M::kAmount, lStep / 2 % 2 ? 50.0f : 100.0f);
    });
    // The level moves by some dB while filters of another delay come in
    CHECK(LargestBend(out[0], 9600) < 2.0f * LargestBend(v) / 0.1f * Peak(out[0], 9600));
}

TEST_CASE("Match EQ: spectra from files")
{
    // An empty file doesn't even start, while a cancelled one starts but leaves no spectrum. The
    // long file of that case makes it likely that there is still something to cancel.
    const struct { char m_aWhat[40]; long m_lChannels, m_lFrames; bool m_bCancel, m_bStarts, m_bLearns; } aCases[] = {
        { "one channel for both",  1, 300000, false, true,  true },
        { "six into two",          6, 20000,  false, true,  true },
        { "shorter than a window", 2, 1000,   false, true,  true },
        { "cancelled",             2, 900000, true, true,  false },
        { "empty",                 2, 0,      false, false, false },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CNoiseFile file(c.m_lChannels, c.m_lFrames);
        CEngine eq(2);
        CHECK(eq.GenerateSpectrumFromAudioFile(M::kCurrent, &file.m_File, true) == c.m_bStarts);
        if (c.m_bStarts) {
            CHECK(!eq.GenerateSpectrumFromAudioFile(M::kReference, &file.m_File, false)); // one at a time
            float fProgress = 0.0f;
            eq.GetGraphData(M::kProgressReference, 0, &fProgress, 1);
            // -1 says that nothing is being read for the reference: the reading that runs belongs
            // to the current spectrum.
            CHECK(fProgress == -1.0f);
        }
        if (c.m_bCancel)
            CancelProgressIndicator(OpenProgressIndicators().back().m_uID);
        // The reading ends only with the help of idle calls. The limit of about 10 seconds turns
        // one that hangs into a failed check.
        for (int i = 0; i < 2000 && eq.IsReadingFile(); ++i) {
            eq.DoIdleTasks();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        CHECK(!eq.IsReadingFile());
        CHECK(OpenProgressIndicators().empty());
        // This holds for the cancelled and the empty file too, not just for those that were learnt
        // from.
        CHECK(!file.Exists()); // as asked for
        CHECK((eq.GetSpecData(M::kCurrent, false) != nullptr) == c.m_bLearns);
        if (!c.m_bLearns)
            continue;
        // The second channel is the telling one: a file with one channel has to fill it as well.
        const auto pSpectrum = eq.GetSpecData(M::kCurrent, true);
        // White noise: the power of a bin goes down with the length of the window
        CHECK(pSpectrum->m_avSpectra[1][150] < -20.0f);
        CHECK(pSpectrum->m_avSpectra[1][150] > -90.0f);
    }
}

TEST_CASE("Match EQ: a spectrum that is handed in holds, whatever file was chosen before, and the next file is read")
{
    CNoiseFile longFile(2, 900000), shortFile(1, 20000);
    CEngine eq(2);
    const auto level = [&] { return eq.GetSpecData(M::kCurrent, true)->m_avSpectra[0][150]; };
    const auto read = [&] {
        for (int i = 0; i < 2000 && eq.IsReadingFile(); ++i) {
            eq.DoIdleTasks();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    };
    REQUIRE(eq.GenerateSpectrumFromAudioFile(M::kCurrent, &longFile.m_File, false));
    // 10 dB is far above what this noise can give, so level() shows whether a spectrum was handed
    // in or read.
    eq.Hand(M::kReference, [](float) { return 10.0f; });
    CHECK(eq.IsReadingFile()); // that was the other one
    // Handing in the spectrum that is being read ends the reading, and its progress indicator goes
    // with it.
    eq.Hand(M::kCurrent, [](float) { return 10.0f; });
    CHECK(OpenProgressIndicators().empty());
    // Gives a late result the chance to arrive; it must not replace the 10 dB.
    read();
    CHECK(level() == 10.0f);
    // The reading that was broken off must not block the next one, although only one can run at a
    // time.
    REQUIRE(eq.GenerateSpectrumFromAudioFile(M::kCurrent, &shortFile.m_File, false));
    read();
    CHECK(level() < -20.0f);
}
