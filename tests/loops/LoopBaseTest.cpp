/*
 * Drives the loop engine's base class, its command ring and its playback groups directly, without
 * a plug-in around them. An engine subclass opens inherited methods and writes the host's news
 * into a string, while a song object publishes a transport state and then has the engine refresh
 * its time, so a state must be set before an engine is asked where the song is. Transport state
 * and command gate are global; what a test changes there it puts back.
 */
#include "framework/TestTransport.h"
#include "loops/LoopBaseFX.h"
#include "loops/PlaybackGroups.h"
#include "platform/Notifications.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace {
class CTestEngine : public CLoopBaseFX
{
public:
    explicit CTestEngine(long lChannels = 1) : CLoopBaseFX(48000.0f, lChannels, 512, false, nullptr) {}
    void Reset() override {}
    void HostClockStarted(long l) override { m_sNews += "start " + std::to_string(l) + " "; }
    void HostClockStopped(long l) override { m_sNews += "stop " + std::to_string(l) + " "; }
    void HostTempoDidChange(float a, float b) override
    {
        m_sNews += "tempo " + std::to_string(int(a)) + " " + std::to_string(int(b)) + " ";
    }
    using CLoopBaseFX::AntiClickPlaybackFadeIn;
    using CLoopBaseFX::FramesMissed;
    using CLoopBaseFX::MayTakeCommands;
    using CLoopBaseFX::RenderAntiClickStartingFadeIn;
    using CLoopTimeHelpers::FrameOfNextPoint;

    std::string m_sNews;
};

struct TSong
{
    TSong() { m_State.bPlaying = true; }
    ~TSong() { ResetTransportState(); }
    // lPosition counts frames and dQuarters says where the song is; they are independent, so a
    // test can move one and leave the other. SetTransportState has to come before TimeRefresh, or
    // the engine would see the state of the block before.
    void At(CTestEngine& engine, double dQuarters, long lPosition, long lFrames = 512)
    {
        m_State.lPosition = lPosition;
        m_State.lSongPosition = std::llround(dQuarters * kSongUnitsPerQuarter);
        SetTransportState(m_State);
        engine.TimeRefresh(lPosition, lFrames);
    }
    TransportState m_State;
};

class CTestClient : public CPlaybackGroupClient
{
public:
    explicit CTestClient(std::string& sLog, char const* pName) : m_sLog(sLog), m_sName(pName) {}
    // Leaves while the object is still a CTestClient; once the base destructor runs, the override
    // and the name it needs are gone.
    ~CTestClient() override { LeaveGroup(); }
    void DoGroupAction(CPlaybackGroupClient*, int iAction, float, long long) override
    {
        m_sLog += m_sName + std::to_string(iAction) + " ";
    }
    CLoopBaseFX* GetLoopEngine() const override { return nullptr; }

private:
    std::string& m_sLog;
    std::string m_sName;
};
}

TEST_CASE("Commands from several threads arrive, and each thread's in order")
{
    CLooperCommandRing ring;
    for (int i = 0; i < 1024; ++i)
        CHECK(ring.Send(kPlayCommand));
    CHECK(!ring.Send(kStopCommand)); // full: refused, nothing is overwritten
    while (ring.Receive() == kPlayCommand) {
    }
    CHECK(ring.IsEmpty());

    constexpr int kCount = 20000;
    // The threads send separate ranges, 1 to 20000 and 100001 to 120000, so the value tells the
    // reader who sent it. A refused Send is repeated until there is room, as 20000 commands are
    // far more than the 1024 that fit.
    const auto send = [&](int iBase) {
        for (int i = 1; i <= kCount; ++i)
            while (!ring.Send(eLooperCommand(iBase + i)))
                std::this_thread::yield();
    };
    std::thread a(send, 0), b(send, 100000);
    int iA = 0, iB = 0, iWrong = 0;
    // Each sender's values must come in steps of one: after 100007 comes 100008. The counter moves
    // on even when a value is wrong, so the loop still ends after 40000 commands.
    while (iA + iB < 2 * kCount)
        if (const int i = ring.Receive(); i != kNoCommand)
            iWrong += i > 100000 ? i != 100000 + ++iB : i != ++iA;
    a.join();
    b.join();
    CHECK(iWrong == 0);
    CHECK(ring.Receive() == kNoCommand);
}

TEST_CASE("Engines know where beats and bars fall, in every metre")
{
    TSong song;
    CTestEngine engine;
    struct TCase
    {
        long lNumerator, lDenominator;
        double dBlock; // where a block of 512 frames begins, at 120 quarters a minute
        double dUnit;
        long lFrame;
    };
    // At 120 quarters a minute and 48000 frames a second a quarter lasts 24000 frames. A block
    // that begins at 4.0 - 100 * dFrame has the bar line at its frame 100; one that begins 512
    // frames before the line ends just short of it and gets -1.
    const double dFrame = 1.0 / 24000.0; // quarters
    for (const TCase& c : { TCase{ 4, 4, 4.0, 1.0, 0 },
                            { 4, 4, 4.0 - 100 * dFrame, 4.0, 100 },
                            { 4, 4, 3.0 - 100 * dFrame, 4.0, -1 },
                            { 4, 4, 4.0 - 512 * dFrame, 1.0, -1 },
                            { 6, 8, 3.0 - 7 * dFrame, 3.0, 7 },
                            { 3, 4, 2.0 - 7 * dFrame, 1.0, 7 } }) {
        CAPTURE(c.dBlock);
        song.m_State.lNumerator = c.lNumerator;
        song.m_State.lDenominator = c.lDenominator;
        song.At(engine, c.dBlock, 0);
        CHECK(engine.FrameOfNextPoint(c.dUnit, 512, 0.0) == c.lFrame);
    }
    // The last case left the song in 3/4, so six quarters are two bars.
    CHECK(engine.QuartersToMeasuresHost(6.0) == 2.0);

    // Every beat of a minute falls into exactly one block, at its frame; at the latter tempo half-way between two
    for (const auto& [dTempo, lBlock] : { std::pair(133.7, 441L), { 128.0, 125L } }) {
        song.m_State.lTempo = std::lround(1000.0 * dTempo);
        const double dSamplesPerBeat = 60.0 * 48000.0 / dTempo;
        long lBeats = 0;
        double dWorst = 0.0;
        for (long l = 0; l < 48000 * 60; l += lBlock) {
            song.At(engine, double(l) / dSamplesPerBeat, l, lBlock);
            // lBeats numbers the beats as they are found: one that is missed or found twice puts
            // the later ones off by a whole beat, which shows in dWorst.
            if (const long i = engine.FrameOfNextPoint(1.0, lBlock, 0.0); i >= 0)
                dWorst = std::max(dWorst, std::abs(double(l + i) - dSamplesPerBeat * double(lBeats++)));
        }
        CHECK(lBeats == std::lround(std::ceil(dTempo)));
        CHECK(dWorst <= 0.501);
    }
}

TEST_CASE("Song and file translate into each other, and the engine hears when the song starts, stops or changes speed")
{
    TSong song;
    CTestEngine engine;
    // Quarter 8 falls on frame 96000, which is second 2. Quarter 12 comes four quarters or two
    // seconds later, at second 4.
    song.At(engine, 8.0, 96000);
    CHECK(engine.BeatsToSecondsHost(12.0) == doctest::Approx(4.0));
    CHECK(engine.SecondsToBeatsHost(4.0) == doctest::Approx(12.0));
    engine.SetFileInformation(20.0, 441000, 44100.0f);
    CHECK(engine.fileOriginalTempo() == doctest::Approx(120.0));
    CHECK(engine.HostPosToFilePos(engine.FilePosToHostPos(1234.0)) == doctest::Approx(1234.0));
    engine.SetFileInformation(0.0, 441000, 44100.0f);
    CHECK(engine.fileTotalBeats() == doctest::Approx(5.0));
    engine.ClearFileTimeValues();
    CHECK(engine.fileOriginalTempo() == 120.000001);

    song.m_State.lTempo = 90000;
    song.At(engine, 8.0, 96512);
    song.m_State.bPlaying = false;
    song.At(engine, 8.0, 97024);
    CHECK(engine.m_sNews == "start 96000 tempo 120 90 stop 97024 ");
    CHECK_THROWS_AS(CTestEngine(0), std::invalid_argument);
}

TEST_CASE("A sound on one side alone fades in too")
{
    CTestEngine engine(2);
    std::vector<float> vL(300, 0.0f), vR(300, 1.0f);
    float* apBuffers[] = { vL.data(), vR.data() };
    engine.AntiClickPlaybackFadeIn();
    engine.RenderAntiClickStartingFadeIn(apBuffers, 300, 10);
    // The fade begins at frame 10 and lasts 240 frames: zero at 10, half at 130, full at 250.
    // Silence in the left channel must not keep the right one from fading.
    CHECK(vR[9] == 1.0f);
    CHECK(vR[10] == 0.0f);
    CHECK(vR[130] == doctest::Approx(0.5f));
    CHECK(vR[250] == 1.0f);
}

TEST_CASE("Engines of a group take their commands in the same block")
{
    TSong song;
    CTestEngine a, b;
    const auto may = [&](CTestEngine& engine, long lPosition) {
        song.At(engine, 0.0, lPosition);
        return engine.MayTakeCommands(false);
    };
    g_playerAndLooperTimeToAllowCommands = kCommandsAnyTime;
    CHECK(may(a, 512));
    ++g_playerAndLooperRefCountToAllowCommands; // between the two engines' blocks
    CHECK(!may(b, 512));
    g_playerAndLooperRefCountToAllowCommands -= 1;
    g_playerAndLooperTimeToAllowCommands = kCommandsFromNextBlock;
    CHECK(may(a, 1024)); // in no group
    a.SetGroup(1);
    b.SetGroup(1);
    CHECK(!may(a, 1024));
    CHECK(!may(b, 1024));
    CHECK(may(a, 0)); // also when the song jumps back
    CHECK(may(b, 0));
    g_playerAndLooperTimeToAllowCommands = kCommandsFromNextBlock;
    CHECK(!may(a, 7)); // a host whose position stands still
    CHECK(may(a, 7));
    g_playerAndLooperTimeToAllowCommands = 7; // named when this engine had its block already
    CHECK(may(a, 71));
    CHECK(a.FramesMissed(0.0, 0.0) == 0); // the song began later: it was moved back
    // A global: left at 7, it would still gate the engines of later tests.
    g_playerAndLooperTimeToAllowCommands = kCommandsAnyTime;
}

TEST_CASE("Actions reach the own group or all others")
{
    std::string sLog;
    const auto logged = [&] { return std::exchange(sLog, ""); };
    CTestClient a(sLog, "a"), b(sLog, "b"), c(sLog, "c"), d(sLog, "d");
    a.RegisterForGroup(5);
    b.RegisterForGroup(5);
    c.RegisterForGroup(6);
    a.SendGroupAction(1, 0.0f, 0);
    CHECK(logged() == "a1 b1 ");
    a.SendMutExGroupAction(3, 0.0f, 0);
    CHECK(logged() == "c3 ");
    d.SendGroupAction(4, 0.0f, 0); // in none
    d.SendMutExGroupAction(4, 0.0f, 0);
    CHECK(logged() == "d4 ");
    b.LeaveGroup();
    a.SendGroupAction(5, 0.0f, 0);
    CHECK(logged() == "a5 ");

    TakeAlerts();
    std::vector<std::unique_ptr<CTestClient>> vMany;
    for (int i = 0; i < 129; ++i) {
        vMany.push_back(std::make_unique<CTestClient>(sLog, "x"));
        // A group takes 128 members; the next one gets -1 and causes a single alert.
        CHECK(vMany.back()->RegisterForGroup(7) == (i < 128 ? 0 : -1));
    }
    CHECK(TakeAlerts().size() == 1);
}
