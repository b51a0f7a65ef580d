/*
 * Plays the bass through its plug-in shell and measures the sound: pitch, level, stereo width and
 * voices in use. The last case goes round the shell and drives the voices block by block to read
 * the graph of the string. Each run builds its own instance, so parameters set in one don't reach
 * the next.
 */
#include "../Player.h"
#include "instruments/bass/ModelledBass.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCModelledBassShell();

// Equal temperament with key 69 at 440 Hz: key 40 gives 440 * 2^(-29/12), about 82.4 Hz.
static double Hz(int iKey) { return 440.0 * std::exp2((iKey - 69) / 12.0); }

TEST_CASE("Modelled bass: all its ways to play are in tune, and notes end")
{
    for (float fVoices : { 0.0f, 1.0f, 5.0f })
        for (float fFs : { 44100.0f, 96000.0f }) {
            CAPTURE(fVoices);
            CAPTURE(fFs);
            CTestPlugIn plugIn(NewInstanceCModelledBassShell(), 0, fFs);
            plugIn->CtrlSetValue(kBassVoices, fVoices);
            plugIn->Reset();
            // The keys overlap: with "legato" the string is fretted anew or bent
            const TSound out = PlayNotes(plugIn, { { 0.0, 0.6, 40 }, { 0.5, 0.6, 52 }, { 1.0, 0.6, 50 } }, 2.5);
            // CentsOff reads 0.3 seconds from each start, while one key alone is held: 0.15 to
            // 0.45 ends before key 52 enters at 0.5, and 1.15 begins after that key's end at 1.1.
            for (const auto& [dFrom, iKey] : { std::pair(0.15, 40), { 0.65, 52 }, { 1.15, 50 } })
                CHECK(std::abs(CentsOff(out[0], dFrom, Hz(iKey), double(fFs))) < 2.0);
            CHECK(Peak(out[0], out[0].size() - 4800) < 1e-6f);
            CHECK(plugIn->GetNumUsedVoices() == 0);
        }
}

TEST_CASE("Modelled bass: five strings sound together, with unison two to a note and on either side")
{
    CTestPlugIn plugIn(NewInstanceCModelledBassShell(), 0, 48000.0f);
    plugIn->CtrlSetValue(kBassVoices, 5.0f);
    plugIn->Reset();
    // The notes would end at 1.0, past the 0.2 seconds played, so no note-off is sent and all five
    // keys are still held at the count.
    PlayNotes(plugIn, { { 0.0, 1.0, 28 }, { 0.0, 1.0, 35 }, { 0.0, 1.0, 40 }, { 0.0, 1.0, 44 }, { 0.0, 1.0, 47 } },
              0.2);
    CHECK(plugIn->GetNumUsedVoices() == 5);
    plugIn->CtrlSetValue(kBassUnison, 1.0f);
    // The five held strings have to go here, or they would add to the two counted below.
    plugIn->Reset();
    const TSound out = PlayNotes(plugIn, { { 0.0, 1.0, 40 } }, 0.5);
    CHECK(plugIn->GetNumUsedVoices() == 2);
    CHECK(Difference(out[0], out[1]) > 0.1f * Peak(out));
}

TEST_CASE("Modelled bass: objects on the string, pickups and their phase are heard")
{
    const struct { long m_lParam; float m_fValue; } aCases[] = {
        { kBassPhase, 1.0f }, { kBassPickupA, 0.6f }, { kBassPickupZSigma, 6.0f }, { kBassObject1 + kObjectType, 4.0f },
        { kBassObject2 + kObjectType, 15.0f }, { kBassObject2 + kObjectPosition, 0.6f },
        { kBassObject1 + kObjectStrength, 1.0f }, { kBassObject1 + kObjectVariation + 1, 0.7f },
    };
    const auto play = [](long lParam, float fValue) {
        CTestPlugIn plugIn(NewInstanceCModelledBassShell(), 0, 48000.0f);
        // Set in the plain run as well, so it can't by itself account for a difference. It comes
        // before the case's own parameter, which thus has the last word.
        plugIn->CtrlSetValue(kBassObject2, 1.0f);
        plugIn->CtrlSetValue(lParam, fValue);
        plugIn->Reset();
        return PlayNotes(plugIn, { { 0.0, 1.0, 40 } }, 0.5)[0];
    };
    const std::vector<float> vPlain = play(kBassTune, 0.0f);
    for (const auto& c : aCases) {
        CAPTURE(c.m_lParam);
        CHECK(Difference(play(c.m_lParam, c.m_fValue), vPlain) > 0.1f * Peak(vPlain));
    }
}

TEST_CASE("Modelled bass: an editor sees how strings swing")
{
    CProcData procData(64, 48000.0f, 1L);
    CModelledBassBackplane bass(procData);
    std::vector<float> vLeft(64), vRight(64), vGraph(544);
    float* apOut[] = { vLeft.data(), vRight.data() };
    bass.ForAll([](CModelledBassVoice& string) {
        string.m_String.SetNumElements(100);
        string.SetObjectPosition(0, 0.5f);
        string.m_aObjects[0].SetStrength(1.0f);
    });
    bass.Reset();
    // Nothing has been started yet, so there is no string to draw.
    CHECK(bass.GetStringGraphData(-2, vGraph.data(), 544) == 0);
    bass.Start(1, 0.0f, 33.0f, 1.0f, CSynthDefines::kStartAttack);
    for (int i = 0; i < 2; ++i) {
        procData.BeginBlock(64);
        bass.Process(nullptr, apOut);
    }
    for (long lSelector : { 1L, -2L }) {
        CHECK(bass.GetStringGraphData(lSelector, vGraph.data(), 544) == 100);
        CHECK(Peak(vGraph, 0, 100) > 1e-3f);
        // The strings were given 100 elements; a buffer of 99 yields 0 rather than a shortened
        // graph.
        CHECK(bass.GetStringGraphData(lSelector, vGraph.data(), 99) == 0);
    }
    // Unlike the selectors above, -1 fills the length asked for, not one value per element. Index
    // 150 is half of 300, as object 0 stands at 0.5.
    CHECK(bass.GetStringGraphData(-1, vGraph.data(), 300) == 300);
    CHECK(std::abs(vGraph[150]) > 1e-4f);
    CHECK(bass.GetStringGraphData(0, vGraph.data(), 544) == 0);
}
