/*
 * Drives the stereo and the surround compressor through their shells, as a host would: parameters
 * by number, settings as stored bytes, and audio in blocks of 512. Settings are taken from one
 * instance and loaded into another, also across layouts and from stereo to surround, and the
 * result is judged by parameter values or by the sound. Meter and curve need the main loop or
 * UserIdle to run in between, not just audio.
 */
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include <doctest/doctest.h>
#include <cstring>

// Parameters, by the numbers that songs store
enum : int { kThreshold = 1, kRatio, kAttack, kKnee = 6, kAutoGain = 8, kCircuitType = 10, kGainReduction = 26 };
enum : int { kSurroundLayout = 1, kSurroundAttack = 4, kSurroundLFERatio = 16, kSurroundDefeatGroups = 21 };
// Each channel owns four parameters in a row: channel 3 has its link at 35 and its threshold at
// 36.
static long SurroundLink(long lChannel) { return 23 + 4 * lChannel; }
static long SurroundThreshold(long lChannel) { return 24 + 4 * lChannel; }

CPlugInShell* NewInstanceCCompressorShell();
CPlugInShell* NewInstanceCSurroundCompressorShell();

// Stands in for an editor window: it keeps the bytes of the latest reply to property 1008 and
// passes over other properties.
struct TEditor : VXPlugInUser
{
    void PropertyChanged(void const* pID, void const* pValue) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() == 1008) {
            const VXPlugInUserDataCpp_Data data(pValue);
            m_vReply.assign(static_cast<char const*>(data.GetBytes()),
                            static_cast<char const*>(data.GetBytes()) + data.GetLength());
        }
    }
    std::vector<char> m_vReply;
};

TEST_CASE("the compressor shows its reduction and draws its curve; each circuit has its own controls")
{
    CTestPlugIn comp(NewInstanceCCompressorShell());
    comp->CtrlSetValue(kKnee, 0.0f); // no knee: 2:1 above -20 dB
    for (auto& v : comp.m_vIn)
        v.assign(512, 1.0f);
    MainLoop::Advance(1.1); // the timer's start
    for (int i = 0; i < 100; ++i)
        comp.Run(512);
    // The meter is read from a timer, so the main loop must move on after the audio has run.
    MainLoop::Advance(0.1);
    // Full scale is 20 dB above the threshold of -20, and 2:1 leaves half of that, so the
    // reduction is 10 dB.
    CHECK(comp->CtrlValue(kGainReduction) == doctest::Approx(10.0f).epsilon(0.05));

    TEditor editor;
    const long long llUser = comp->ConnectUser(&editor, true);
    const struct
    {
        float m_fFrom, m_fTo;
        long m_lPoints;
    } request{ -60.0f, 0.0f, 2 };
    comp->SetProperty(MakePropertyID(1008), VXPlugInUserDataCpp_Data(&request, sizeof request));
    comp->UserIdle();
    // The two curve values are read from byte 16 on, so the size has to be right before the copy.
    REQUIRE(editor.m_vReply.size() == 28);
    float aCurve[2];
    std::memcpy(aCurve, editor.m_vReply.data() + 16, sizeof aCurve);
    // The points hold gain, not output level: nothing is taken away at -60 dB and 10 dB at 0 dB, a
    // difference of 10.
    CHECK(aCurve[0] - aCurve[1] == doctest::Approx(10.0f).epsilon(0.01));
    // The editor is declared after the plug-in and is destroyed first, so it has to be
    // disconnected here.
    comp->DisconnectUser(llUser);

    comp->CtrlSetValue(kCircuitType, 8.0f);
    for (long lIndex : { 3, 4, 6, 7, 14 })
        CHECK(!comp->ControllerEnabled(lIndex));
    comp->CtrlSetValue(kCircuitType, 0.0f);
    CHECK(comp->ControllerEnabled(kAttack));
}

TEST_CASE("a saved ratio sounds the same, wherever the fader stood")
{
    const struct
    {
        CPlugInShell* (*m_pNew)();
        long m_lRatio, m_lCircuit;
    } kPlugIns[] = { { NewInstanceCCompressorShell, 2, 10 }, { NewInstanceCSurroundCompressorShell, 7, 2 } };
    // The two plug-ins number ratio and circuit differently. Every fader position from 0 to 84 is
    // tried.
    for (auto const& [pNew, lRatio, lCircuit] : kPlugIns)
        for (long p = 0; p < 85; ++p) {
            CAPTURE(p);
            CTestPlugIn turned(pNew()), loaded(pNew());
            turned->CtrlSetValue(lCircuit, 1.0f);
            turned->CtrlSetFaderPosition(lRatio, p, kSourceUser);
            const std::vector<char> vBlob = SettingOf(*turned);
            REQUIRE(loaded->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
            for (CTestPlugIn* pPlugIn : { &turned, &loaded }) {
                for (auto& v : pPlugIn->m_vIn)
                    v.assign(512, 1.0f);
                (*pPlugIn)->Reset();
                pPlugIn->Run(512);
            }
            // Compared exactly, so the ratio has to come back from the stored setting without any
            // rounding that reaches the sound. Both instances were reset and got the same block.
            CHECK(turned.m_vOut[0] == loaded.m_vOut[0]);
        }
}

// Layouts of the surround compressor: 0 LCRS, 1 quad, 2 5.1
TEST_CASE("surround settings of other layouts and of the stereo compressor")
{
    CTestPlugIn quad(NewInstanceCSurroundCompressorShell(), 1), five(NewInstanceCSurroundCompressorShell(), 2),
        lcrs(NewInstanceCSurroundCompressorShell(), 0);
    lcrs->CtrlSetValue(kSurroundDefeatGroups, 1.0f); // faders on their own
    lcrs->CtrlSetValue(SurroundThreshold(2), -35.0f);
    lcrs->CtrlSetValue(SurroundThreshold(3), -10.0f);
    const std::vector<char> vBlob = SettingOf(*lcrs);
    CHECK(five->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    // Channels aren't copied by number: the -35 of channel 2 arrives in channel 4, and the -10 of
    // channel 3 in channel 2.
    CHECK(five->CtrlValue(SurroundThreshold(4)) == doctest::Approx(-35.0f));
    CHECK(five->CtrlValue(SurroundThreshold(2)) == doctest::Approx(-10.0f));
    CHECK(five->CtrlValue(kSurroundLayout) == 29.0f);
    const std::vector<char> vQuad = SettingOf(*quad); // which has no LFE: neither its channel nor its parameters
    CHECK(five->SetSettings(vQuad.data(), long(vQuad.size()), 0, nullptr) == 0);
    CHECK(five->CtrlValue(SurroundThreshold(5)) == doctest::Approx(-20.0f));
    CHECK(five->CtrlValue(kSurroundLFERatio) == doctest::Approx(2.0f));

    CTestPlugIn comp(NewInstanceCCompressorShell());
    comp->CtrlSetValue(kThreshold, -30.0f);
    comp->CtrlSetValue(kAttack, 40.0f);
    const std::vector<char> vStereo = SettingOf(*comp);
    CHECK(quad->SetSettings(vStereo.data(), long(vStereo.size()), 0, nullptr) == 0);
    // The stereo compressor has a single threshold, which must reach all four channels.
    for (long c = 0; c < 4; ++c)
        CHECK(quad->CtrlValue(SurroundThreshold(c)) == doctest::Approx(-30.0f).epsilon(0.03));
    CHECK(quad->CtrlValue(kSurroundAttack) == doctest::Approx(comp->CtrlValue(kAttack)));
    // Another circuit gets all values, also those that the plug-in had already
    comp->CtrlSetValue(kThreshold, -20.0f);
    comp->CtrlSetValue(kRatio, 2.0f);
    comp->CtrlSetValue(kAutoGain, 0.0f);
    comp->CtrlSetValue(kCircuitType, 4.0f);
    const std::vector<char> vVintage = SettingOf(*comp);
    CTestPlugIn fresh(NewInstanceCSurroundCompressorShell(), 1);
    CHECK(fresh->SetSettings(vVintage.data(), long(vVintage.size()), 0, nullptr) == 0);
    for (auto& v : fresh.m_vIn)
        v.assign(512, 1.0f);
    for (int i = 0; i < 200; ++i)
        fresh.Run(512);
    // 0.7 is about 3 dB below the full-scale input, so the loaded circuit must really be
    // compressing.
    CHECK(fresh.m_vOut[0][511] < 0.7f);
}

TEST_CASE("faders of a group move together, its channels get one gain")
{
    CTestPlugIn quad(NewInstanceCSurroundCompressorShell(), 1);
    quad->CtrlSetValue(SurroundThreshold(0), -10.0f);
    CHECK(quad->CtrlValue(SurroundThreshold(1)) == doctest::Approx(-10.0f));
    quad->CtrlSetValue(SurroundLink(3), -1.0f); // the last channel leaves
    quad->CtrlSetValue(SurroundThreshold(0), -35.0f);
    CHECK(quad->CtrlValue(SurroundThreshold(1)) == doctest::Approx(-35.0f));
    CHECK(quad->CtrlValue(SurroundThreshold(3)) == doctest::Approx(-10.0f));
    // Channels 1 to 3 play at -40 dB, below every threshold set here. Channel 1 can therefore only
    // be turned down through the gain that it shares with channel 0, while channel 3 has left the
    // group.
    for (size_t c = 0; c < 4; ++c)
        quad.m_vIn[c].assign(512, c == 0 ? 1.0f : 0.01f);
    for (int i = 0; i < 200; ++i)
        quad.Run(512);
    CHECK(quad.m_vOut[1][511] < 0.7f * quad.m_vOut[3][511]);

    // A lane that the song has sent with its first block keeps its fader
    const auto song = [&](long lChannel, long lPosition) {
        quad->CtrlSetFaderPosition(SurroundThreshold(lChannel), lPosition, kSourceAutomation);
    };
    // Channel 1 is still linked to channel 0, but its own lane sent 40 in the first block after
    // the Reset. So when channel 0 moves on to 30, it may not pull channel 1 along.
    quad->Reset();
    song(0, 20);
    song(1, 40);
    quad.Run(512);
    song(0, 30);
    CHECK(quad->CtrlGetFaderPosition(SurroundThreshold(1)) == 40);
}
