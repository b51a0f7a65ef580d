#include "Sound.h"
#include "effects/modulation/TremoloGraph.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCChorusShell();
CPlugInShell* NewInstanceCFlangerShell();
CPlugInShell* NewInstanceCFrequencyShifterShell();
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
    for (const auto& [iParam, fValue] : vValues)
        plugIn->CtrlSetValue(iParam, fValue);
    plugIn->Reset();
    plugIn.m_Transport.JumpTo(double(lStart) / 24000.0);
    plugIn.m_Transport.Play();
    const std::vector<float> vNoise = Noise(size_t(lStart + lFrames), 0.5f);
    std::vector<float> vOut;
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
    const struct
    {
        char m_aWhat[20];
        CPlugInShell* (*m_pNew)();
        std::vector<std::pair<int, float>> m_vValues; // a sweep of two bars, or of a quarter
    } aCases[] = {
        { "flanger", NewInstanceCFlangerShell, { { 5, 1 }, { 3, 2 }, { 2, 30 } } },
        { "fast flanger", NewInstanceCFlangerShell, { { 5, 1 }, { 3, 0.25f }, { 2, 30 } } },
        { "phaser", NewInstanceCPhaserShell, { { 19, 1 }, { 1, 2 }, { 3, 0 } } },
        { "tremolo", NewInstanceCTremoloShell, { { 2, -14 } } },
        // Its mix swings, towards silence
        { "shifter",
          NewInstanceCFrequencyShifterShell,
          { { 2, 0 }, { 8, 0 }, { 12, 0.5f }, { 14, 0.5f }, { 21, 1 }, { 22, 1 }, { 23, 0.25f }, { 25, 1 } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        const std::vector<float> vAll = PlayFrom(c.m_pNew(), 0, 96000, c.m_vValues),
                                 vLater = PlayFrom(c.m_pNew(), 48480, 47520, c.m_vValues);
        CHECK(Peak(vAll, 70000) > 0.1f);
        // Once what smooths the sweep has settled
        CHECK(Largest(20000, 47520, [&](size_t i) { return vLater[i] - vAll[i + 48480]; }) < 0.02f);
    }
}

TEST_CASE("Modulation plug-ins: parameters that lead others")
{
    CTestPlugIn chorus(NewInstanceCChorusShell());
    CHECK(chorus->ControllerEnabled(1));
    chorus->CtrlSetValue(4, 100.0f); // D-Mode has a mix of its own
    CHECK(!chorus->ControllerEnabled(1));

    CTestPlugIn mothwing(NewInstanceCPhaserShell_34());
    mothwing->CtrlSetValue(16, 100.0f); // the intensity opens the sweep
    CHECK(mothwing->CtrlValue(5) == doctest::Approx(20.0f));
    mothwing->CtrlSetValue(16, 0.0f);
    CHECK(mothwing->CtrlValue(5) == mothwing->CtrlValue(6));

    CTestPlugIn delay(NewInstanceCModulationDelayShell());
    delay->CtrlSetValue(4, 2.0f);
    CHECK(delay->CtrlValue(15) == doctest::Approx(2.0f)); // linked rates
    delay->CtrlSetValue(17, 1.0f);
    delay->CtrlSetValue(4, 5.0f);
    CHECK(delay->CtrlValue(15) == doctest::Approx(2.0f));
    CHECK(!delay->ControllerEnabled(11)); // no phase between free oscillators
    delay->CtrlSetValue(17, 0.0f);
    CHECK(delay->CtrlValue(15) == doctest::Approx(5.0f));

    CTestPlugIn modeler(NewInstanceCModulationModelerShell());
    modeler->CtrlSetValue(10, 2.0f); // ms, and the combs that belong to them
    modeler->CtrlSetValue(11, 8.0f);
    CHECK(modeler->CtrlValue(9) == doctest::Approx(500.0f).epsilon(0.01));
    CHECK(modeler->CtrlValue(8) == doctest::Approx(100.0f).epsilon(0.01));
    modeler->CtrlSetValue(39, 3.0f);
    CHECK(modeler->CtrlValue(40) == modeler->CtrlValue(39));
}

TEST_CASE("Surround: new random phases are a command, after which the menu stands on random")
{
    CTestPlugIn flanger(NewInstanceCFlangerShell(), 30);
    REQUIRE(flanger->NumOutputChannels() > 2);
    const float fSeed = flanger->CtrlValue(7);
    flanger->CtrlSetFaderPosition(6, 5, kSourceUser);
    CHECK(flanger->CtrlValue(7) != fSeed);
    CHECK(flanger->CtrlValue(6) == 1.0f);
}

TEST_CASE("Tremolo: the sync switch turns rates into note values and back")
{
    CRuntimeFeatures::ConfigureForTryout();
    CTestPlugIn tremolo(NewInstanceCTremoloShell());
    tremolo.m_Transport.Play();
    tremolo.Run(64);
    tremolo->CtrlSetValue(2, 2.0f); // Hz, at 120 quarters a minute
    CHECK(tremolo->CtrlValue(9) == 0.0f);
    tremolo->CtrlSetValue(9, 1.0f);
    CHECK(tremolo->CtrlValue(2) == -14.0f); // 1/4
    tremolo->CtrlSetValue(9, 0.0f);
    CHECK(tremolo->CtrlValue(2) == doctest::Approx(2.0f).epsilon(0.02));
}

TEST_CASE("Tremolo: the picture has two cycles of every speaker but the LFE, from left to right")
{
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
    const struct
    {
        float m_fCabinet, m_fMicPosition;
        bool m_bDeflector, m_bMicDistance, m_bHornMic;
    } aCases[] = { { 20, 0, false, false, true }, { 20, 1, true, false, true }, { 1, 0, true, true, false } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fCabinet);
        rotor->CtrlSetValue(2, c.m_fCabinet);
        rotor->CtrlSetValue(9, c.m_fMicPosition);
        CHECK(rotor->ControllerEnabled(3) == c.m_bDeflector);
        CHECK(rotor->ControllerEnabled(7) == c.m_bMicDistance);
        CHECK(rotor->ControllerEnabled(10) == c.m_bHornMic);
    }
}
