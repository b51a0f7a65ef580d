/*
 * Tests the modulation plug-ins from outside, through their parameters and their sound. PlayFrom
 * sets values, places the transport and collects one output channel, so that runs from two places
 * of a song can be laid over each other. The other plug-in tests set a parameter and read what
 * became of those that depend on it. The tremolo's picture is tested without a plug-in, from the
 * data it returns. The order of calls matters, since setting one value can rewrite another.
 */
#include "Sound.h"
#include "effects/modulation/TremoloGraph.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kAmpEffect = 24, kAmpSync = 27, kAmpSpeed, kOldAmpEffect = 29, kOldAmpSync = 32, kOldAmpSpeed };
enum : int { kChorusMix = 1, kChorusDMode = 4 };
enum : int { kDelayRate1L = 4, kDelayPhase = 11, kDelayRate1R = 15, kDelayStereo = 17 };
enum : int { kFlangerIntensity = 2, kFlangerRate, kFlangerRateSync = 5, kFlangerPhaseMode, kFlangerRandomSeed };
// A name without a number is one above the name before it, so kModelerSweepMax is 9 and
// kModelerRate1R is 40. A name put in between would shift those that follow.
enum : int {
    kModelerSweepMin = 8, kModelerSweepMax, kModelerPredelay, kModelerWidth, kModelerRate1L = 39, kModelerRate1R
};
enum : int {
    kPhaserRate1 = 1, kPhaserLfoMix = 3, kPhaserFloor = 5, kPhaserCeiling, kPhaserIntensity = 16, kPhaserSync1 = 19
};
enum : int { kRotorCabinet = 2, kRotorDeflector, kRotorMicDistance = 7, kRotorMicPosition = 9, kRotorHornMic };
enum : int {
    kShifterFrequency = 2, kShifterMode = 8, kShifterMix = 12, kShifterLfoToMix = 14, kShifterLfoOn = 21,
    kShifterLfoSync, kShifterLfoRate, kShifterLfoSmoothing = 25
};
enum : int { kTremoloRate = 2, kTremoloSync = 9 };

CPlugInShell* NewInstanceCChorusShell();
CPlugInShell* NewInstanceCFlangerShell();
CPlugInShell* NewInstanceCFrequencyShifterShell();
CPlugInShell* NewInstanceCGuitarAmp2Shell();
CPlugInShell* NewInstanceCGuitarAmpShell();
CPlugInShell* NewInstanceCModulationDelayShell();
CPlugInShell* NewInstanceCModulationModelerShell();
CPlugInShell* NewInstanceCPhaserShell();
CPlugInShell* NewInstanceCPhaserShell_34();
CPlugInShell* NewInstanceCRotorShell();
CPlugInShell* NewInstanceCTremoloShell();

// Plays the same noise at every place of the song, so that a place tells the sound
static std::vector<float> PlayFrom(CPlugInShell* pPlugIn, long lStart, long lFrames,
                                   std::vector<std::pair<int, float>> vValues)
{
    CTestPlugIn plugIn(pPlugIn);
    // The list is applied in its order. Where a case has both a sync switch and a rate, the switch
    // comes first, because it may convert the rate it finds, as the tremolo's does.
    for (const auto& [iParam, fValue] : vValues)
        plugIn->CtrlSetValue(iParam, fValue);
    plugIn->Reset();
    plugIn.m_Transport.JumpTo(double(lStart) / 24000.0);
    plugIn.m_Transport.Play();
    // The noise begins with the song and is read from lStart on. Both runs of the test ask for
    // 96000 frames in all, 0 + 96000 and 48480 + 47520, so a frame of the song has the same sample
    // in both.
    const std::vector<float> vNoise = Noise(size_t(lStart + lFrames), 0.5f);
    std::vector<float> vOut;
    // lFrames has to be a multiple of 480: blocks are copied whole, and the last one would
    // otherwise read beyond the noise.
    for (long i = 0; i < lFrames; i += 480) {
        for (auto& v : plugIn.m_vIn)
            std::copy_n(vNoise.data() + lStart + i, 480, v.data());
        plugIn.Run(480);
        vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + 480);
    }
    return vOut;
}

TEST_CASE("Modulation in time with the song sounds the same wherever the song starts")
{
    CRuntimeFeatures::ConfigureForTryout();
    // A case holds the function and not a plug-in, since it is played twice and the second run
    // must not inherit anything from the first. The tremolo needs no switch: its negative rate is
    // a note value.
    const struct
    {
        char m_aWhat[20];
        CPlugInShell* (*m_pNew)();
        std::vector<std::pair<int, float>> m_vValues; // a sweep of two bars, or of a quarter
    } aCases[] = {
        { "flanger",
          NewInstanceCFlangerShell,
          { { kFlangerRateSync, 1 }, { kFlangerRate, 2 }, { kFlangerIntensity, 30 } } },
        { "fast flanger",
          NewInstanceCFlangerShell,
          { { kFlangerRateSync, 1 }, { kFlangerRate, 0.25f }, { kFlangerIntensity, 30 } } },
        { "phaser", NewInstanceCPhaserShell, { { kPhaserSync1, 1 }, { kPhaserRate1, 2 }, { kPhaserLfoMix, 0 } } },
        { "tremolo", NewInstanceCTremoloShell, { { kTremoloRate, -14 } } },
        // Its mix swings, towards silence
        { "shifter",
          NewInstanceCFrequencyShifterShell,
          { { kShifterFrequency, 0 },
            { kShifterMode, 0 },
            { kShifterMix, 0.5f },
            { kShifterLfoToMix, 0.5f },
            { kShifterLfoOn, 1 },
            { kShifterLfoSync, 1 },
            { kShifterLfoRate, 0.25f },
            { kShifterLfoSmoothing, 1 } } },
        { "amp", NewInstanceCGuitarAmp2Shell, { { kAmpEffect, 1 }, { kAmpSync, 1 }, { kAmpSpeed, 1 } } },
        { "older amp", NewInstanceCGuitarAmpShell, { { kOldAmpEffect, 1 }, { kOldAmpSync, 1 }, { kOldAmpSpeed, 2 } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // Frame 48480 is position 2.02, where neither a sweep of two bars nor one of a quarter
        // begins. A sweep that started anew with the transport would be out of step with the long
        // run.
        const std::vector<float> vAll = PlayFrom(c.m_pNew(), 0, 96000, c.m_vValues),
                                 vLater = PlayFrom(c.m_pNew(), 48480, 47520, c.m_vValues);
        // Two silent runs would agree as well, so there must be sound where they are compared,
        // from 48480 + 20000 = 68480 on.
        CHECK(Peak(vAll, 70000) > 0.1f);
        // Once what smooths the sweep has settled
        CHECK(Largest(20000, 47520, [&](size_t i) { return vLater[i] - vAll[i + 48480]; }) < 0.02f);
    }
}

TEST_CASE("Modulation plug-ins: parameters that lead others")
{
    CTestPlugIn chorus(NewInstanceCChorusShell());
    CHECK(chorus->ControllerEnabled(kChorusMix));
    chorus->CtrlSetValue(kChorusDMode, 100.0f); // D-Mode has a mix of its own
    CHECK(!chorus->ControllerEnabled(kChorusMix));

    CTestPlugIn mothwing(NewInstanceCPhaserShell_34());
    mothwing->CtrlSetValue(kPhaserIntensity, 100.0f); // the intensity opens the sweep
    CHECK(mothwing->CtrlValue(kPhaserFloor) == doctest::Approx(20.0f));
    mothwing->CtrlSetValue(kPhaserIntensity, 0.0f);
    CHECK(mothwing->CtrlValue(kPhaserFloor) == mothwing->CtrlValue(kPhaserCeiling));

    CTestPlugIn delay(NewInstanceCModulationDelayShell());
    delay->CtrlSetValue(kDelayRate1L, 2.0f);
    CHECK(delay->CtrlValue(kDelayRate1R) == doctest::Approx(2.0f)); // linked rates
    delay->CtrlSetValue(kDelayStereo, 1.0f);
    delay->CtrlSetValue(kDelayRate1L, 5.0f);
    CHECK(delay->CtrlValue(kDelayRate1R) == doctest::Approx(2.0f));
    CHECK(!delay->ControllerEnabled(kDelayPhase)); // no phase between free oscillators
    // Linking again carries the left rate over to the right, so 5 replaces the 2 that was kept.
    delay->CtrlSetValue(kDelayStereo, 0.0f);
    CHECK(delay->CtrlValue(kDelayRate1R) == doctest::Approx(5.0f));

    CTestPlugIn modeler(NewInstanceCModulationModelerShell());
    modeler->CtrlSetValue(kModelerPredelay, 2.0f); // ms, and the combs that belong to them
    modeler->CtrlSetValue(kModelerWidth, 8.0f);
    // A comb's frequency is one over its delay: 1000 / 2 ms is 500 Hz, and 1000 / (2 + 8) ms is
    // 100 Hz. The width adds to the predelay and so sets the lower end.
    CHECK(modeler->CtrlValue(kModelerSweepMax) == doctest::Approx(500.0f).epsilon(0.01));
    CHECK(modeler->CtrlValue(kModelerSweepMin) == doctest::Approx(100.0f).epsilon(0.01));
    modeler->CtrlSetValue(kModelerRate1L, 3.0f);
    CHECK(modeler->CtrlValue(kModelerRate1R) == modeler->CtrlValue(kModelerRate1L));
}

TEST_CASE("Surround: new random phases are a command, after which the menu stands on random")
{
    CTestPlugIn flanger(NewInstanceCFlangerShell(), 30);
    REQUIRE(flanger->NumOutputChannels() > 2);
    const float fSeed = flanger->CtrlValue(kFlangerRandomSeed);
    // Position 5 is the command: it draws another seed, and the menu then reads 1 instead of 5, so
    // that choosing the command again is a change again.
    flanger->CtrlSetFaderPosition(kFlangerPhaseMode, 5, kSourceUser);
    CHECK(flanger->CtrlValue(kFlangerRandomSeed) != fSeed);
    CHECK(flanger->CtrlValue(kFlangerPhaseMode) == 1.0f);
}

TEST_CASE("Tremolo: the sync switch turns rates into note values and back")
{
    CRuntimeFeatures::ConfigureForTryout();
    CTestPlugIn tremolo(NewInstanceCTremoloShell());
    // A rate in Hz has a note value only at some tempo, so a block runs with the transport playing
    // before anything is converted.
    tremolo.m_Transport.Play();
    tremolo.Run(64);
    tremolo->CtrlSetValue(kTremoloRate, 2.0f); // Hz, at 120 quarters a minute
    CHECK(tremolo->CtrlValue(kTremoloSync) == 0.0f);
    tremolo->CtrlSetValue(kTremoloSync, 1.0f);
    CHECK(tremolo->CtrlValue(kTremoloRate) == -14.0f); // 1/4
    tremolo->CtrlSetValue(kTremoloSync, 0.0f);
    CHECK(tremolo->CtrlValue(kTremoloRate) == doctest::Approx(2.0f).epsilon(0.02));
    // 2.2 Hz lies beside the quarter's 2 Hz and is no note value at this tempo. The exact
    // comparison holds only if the old rate comes back, not one worked out from the note.
    tremolo->CtrlSetValue(kTremoloRate, 2.2f);
    const float fRate = tremolo->CtrlValue(kTremoloRate);
    for (float fSync : { 1.0f, 0.0f })
        tremolo->CtrlSetValue(kTremoloSync, fSync);
    CHECK(tremolo->CtrlValue(kTremoloRate) == fRate); // the switch was only tried

    // Settings bring what fits together, also a rate of 0
    for (const float fRate : { 0.0f, -14.0f, 2.0f }) {
        tremolo->CtrlSetValue(kTremoloRate, fRate);
        const float fSet = tremolo->CtrlValue(kTremoloRate);
        const std::vector<char> vSetting = SettingOf(*tremolo);
        tremolo->CtrlSetValue(kTremoloRate, 5.0f);
        REQUIRE(tremolo->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        CHECK(tremolo->CtrlValue(kTremoloRate) == fSet);
        // A rate of 0 or below goes with the switch on, 2 Hz with it off, though nothing here sets
        // the switch itself.
        CHECK((tremolo->CtrlValue(kTremoloSync) != 0.0f) == (fRate <= 0.0f));
    }
}

TEST_CASE("Tremolo: the picture has two cycles of every speaker but the LFE, from left to right")
{
    // Two cycles in 200 points are 100 points each. A symmetry of 30 makes 30 of them loud, which
    // gives the 60 counted below, with two points of leeway for the edges.
    const auto pGraph = MakeTremoloGraph({ .m_fDepth = 100, .m_fRate = 1, .m_fSymmetry = 30 }, 5, 200);
    REQUIRE(pGraph);
    auto const* const pChannels = KolxCast<__KolxArray>(pGraph->Get("channels"));
    REQUIRE(pChannels->Count() == 5);
    auto const* const pLevels = KolxCast<__KolxData>(KolxCast<__KolxDictionary>(pChannels->At(0))->Get("y"));
    REQUIRE(pLevels->Length() == 800);
    auto const* const pY = static_cast<float const*>(pLevels->Bytes());
    long lLoud = 0;
    for (long i = 0; i < 200; ++i)
        lLoud += pY[i] > 0.5f;
    CHECK(std::abs(lLoud - 60) <= 2);
    const auto pStereo = MakeTremoloGraph({ .m_fDepth = 100, .m_fRate = 1, .m_fSymmetry = 30 }, 2, 200);
    auto const* const pStarts = KolxCast<__KolxArray>(pStereo->Get("offsetX")); // where the loud parts begin
    REQUIRE(pStarts->Count() == 2);
    CHECK(KolxCast<__KolxNumber>(pStarts->At(0))->Double() == 0.0);
    CHECK(!MakeTremoloGraph({}, 5, 0));
}

TEST_CASE("Rotor Cabinet: only what the cabinet's microphones have can be set")
{
    CTestPlugIn rotor(NewInstanceCRotorShell());
    // One plug-in goes through the rows in turn. The first two differ in the microphone position
    // alone, which opens the deflector; the third changes the cabinet and gets the distance in
    // place of the horn's microphone.
    const struct
    {
        float m_fCabinet, m_fMicPosition;
        bool m_bDeflector, m_bMicDistance, m_bHornMic;
    } aCases[] = { { 20, 0, false, false, true }, { 20, 1, true, false, true }, { 1, 0, true, true, false } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fCabinet);
        rotor->CtrlSetValue(kRotorCabinet, c.m_fCabinet);
        rotor->CtrlSetValue(kRotorMicPosition, c.m_fMicPosition);
        CHECK(rotor->ControllerEnabled(kRotorDeflector) == c.m_bDeflector);
        CHECK(rotor->ControllerEnabled(kRotorMicDistance) == c.m_bMicDistance);
        CHECK(rotor->ControllerEnabled(kRotorHornMic) == c.m_bHornMic);
    }
}
