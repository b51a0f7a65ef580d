/*
 * Puts a small shell with four parameters into a test host and checks its set-up, blocks, fades,
 * gain, settings and reports. The shell's behaviour lies in replaceable hooks, so a case can act
 * from inside a set-up, a block, a reset, a load or a catch-up. The shell notes what it is told as
 * text, and the test host keeps its own reports; taking either empties it, so a case clears them
 * before the step it looks at. Fades are read from the outer samples of blocks of four frames.
 */
#include "SettingOf.h"
#include "TestHost.h"
#include "params/CTRLMenu.h"
#include "params/ScaleControllers.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include "platform/SystemServices.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <barrier>
#include <chrono>
#include <cmath>
#include <cstring>
#include <functional>
#include <mutex>
#include <stdexcept>
#include <thread>

// Ids start at 1, but slot 0 counts too: kCount is 5, and a stored setting has five values for
// four parameters.
enum : int { kLevel = 1, kMuted, kMode, kLink, kCount };
static constexpr TParamEntry kModes[] = { { "Off" }, { "Soft" }, { "Hard" } };
// In the linear rows one position is one unit, so positions and values in the checks below are the
// same numbers. Only kMuted asks for a soft mute.
static constexpr TParamRow kParams[] = {
    { kLevel, EParamKind::Linear, "Level", "Lev",  "%", 0.0f, 100.0f, 100, 50.0f },
    { kMuted, EParamKind::Linear, "Muted", "Mut",  "",  0.0f, 10.0f,  10,  0.0f, "%f", { .softMute = true } },
    { kMode,  EParamKind::Menu,   "Mode",  "Mode", "",  0.0f, 0.0f,   0,   0.0f, "%f", { .sharedMenu = kModes } },
    { kLink,  EParamKind::Linear, "Link",  "Link", "%", 0.0f, 100.0f, 100, 0.0f },
};

// A parameter follows another one
class CFollow final : public CDEPDependency
{
public:
    CFollow(CPlugInShell* pShell, int iFrom, int iTo)
        : CDEPDependency(pShell), m_pFrom(pShell->GetController(iFrom)), m_iTo(iTo)
    {
        // Registration happens only here. When the parameter is replaced, the shell has to carry
        // it over to the new one.
        m_pFrom->AddDependency(this, CCTRLController::kUpdateRules);
    }
    ~CFollow() override
    {
        // The pointer is null once the parameter was replaced by nothing, and then there is nobody
        // to sign off from.
        if (m_pFrom)
            m_pFrom->RemoveDependency(this);
    }
    void UpdateRequest(long lIndex, long lPosition, long, EventSource eSource) override
    {
        // The target is looked up by its id on each update, so it may be replaced or missing; only
        // the source is held by pointer.
        if (CCTRLController* p = m_pShell->GetController(m_iTo))
            p->SetFaderPosition(lPosition, CCTRLController::kModeRule, this, lIndex, eSource, false);
    }
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew) override
    {
        // Replacements of other parameters are told here too and must leave the source alone.
        m_pFrom = m_pFrom == pOld ? pNew : m_pFrom;
    }

private:
    CCTRLController* m_pFrom;
    int m_iTo;
};

// Puts out a constant, and notes which parameters it was told of: "3 " for what people see, "3=50 " for its engine
class CTestShell final : public CPlugInShell
{
public:
    CTestShell() : CPlugInShell("Test Shell", "Test", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(777), 0, s_pUtilityPath, nullptr);
    }
    long OnSetup() override
    {
        AddControllers(kParams);
        // Needs the parameters to be in place, because the constructor of CFollow fetches its
        // source from the shell at once.
        NewDependency(std::make_unique<CFollow>(this, kLevel, kLink));
        // Runs when parameters and rule already exist, so a hook that fails or throws leaves a
        // half-made set-up to be cleared away.
        if (m_fnSetup)
            if (const long lStatus = m_fnSetup())
                return lStatus;
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        for (long c = 0; c < NumOutputChannels(); ++c)
            std::fill_n(pInfo->m_ppOutputs[c], pInfo->m_lFrames, m_fOut);
        if (m_fnExecute)
            m_fnExecute();
    }
    void OnReset() override
    {
        if (m_fnReset)
            m_fnReset();
    }
    void OnCatchUp() override
    {
        if (m_fnCatchUp)
            m_fnCatchUp();
    }
    void OnOffline(bool bOffline) override { m_sChanges += bOffline ? "bounce " : "live "; }
    void ControlChange(long lIndex) override { m_sChanges += std::to_string(lIndex) + " "; }
    void EngineChange(long lIndex, float fValue) override
    {
        m_sChanges += std::to_string(lIndex) + "=" + std::to_string(std::lround(fValue)) + " ";
    }
    long GetNumControllers() const override { return kCount; }
    CStoredSetting MakeSetting() override
    {
        CStoredSetting setting = PlainSetting();
        // Without a note no record is added, and the size stays that of the header and the values.
        if (!m_sNote.empty())
            setting.AddRecord(kNote, m_sNote.data(), m_sNote.size());
        return setting;
    }
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // Comes before the base class reads anything, so a case can act in the middle of a load.
        if (m_fnLoad)
            m_fnLoad();
        return CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
    }
    long OnSetNonPSTSettings(void const*, long, long, __KolxDictionary*) override
    {
        // Calls the hook without looking whether there is one: a case that loads another format
        // has to set m_fnLoad, as an empty std::function throws.
        m_fnLoad();
        return 0;
    }
    void OnSettingDidChange() override
    {
        if (m_fnLoaded)
            m_fnLoaded();
    }
    std::string Take() { return std::exchange(m_sChanges, {}); }

    std::function<long()> m_fnSetup;
    std::function<void()> m_fnLoad, m_fnLoaded, m_fnExecute, m_fnReset, m_fnCatchUp;
    float m_fOut = 1.0f;
    std::string m_sChanges, m_sNote;
    static constexpr uint32_t kNote = 0x4E4F5445;
};

class CShellRun : public CTestPlugIn
{
public:
    // The base class has set the shell up by now; the notices of that are dropped, so cases start
    // with an empty note.
    CShellRun() : CTestPlugIn(new CTestShell) { Shell().Take(); }
    CTestShell& Shell() { return static_cast<CTestShell&>(*m_pPlugIn); }
    void Ends(float fFirst, float fLast) // a block of 4 frames, by its outer samples
    {
        // Takes the first sample from one channel and the last from the other, so both are looked
        // at. A fade out over four frames runs 0.75, 0.5, 0.25, 0 and a fade in 0.25, 0.5, 0.75,
        // 1.
        Run(4);
        CHECK(m_vOut[0][0] == doctest::Approx(fFirst));
        CHECK(m_vOut[1][3] == doctest::Approx(fLast));
    }
};

TEST_CASE("A plug-in is set up once, and again only after a try that failed")
{
    CTestHost host;
    CTestShell shell;
    const auto Setup = [&](float fFs = 48000.0f, long lMaxFrames = 64) {
        return shell.Setup(fFs, lMaxFrames, 0, VXDSPPlugIn::kNormalQuality);
    };
    // The checks have an order: first the host (-1005), then the layout (-1001), then the sample
    // rate (-1007) and the block length (-1008). Each step here removes one obstacle and meets the
    // next.
    CHECK(Setup() == -1005);
    shell.SetHost(&host);
    CHECK(Setup() == -1001); // no layout
    CHECK(shell.SelectIOConfiguration(0));
    for (float fFs : { 0.0f, 100.0f, -48000.0f, INFINITY, NAN }) {
        CAPTURE(fFs);
        CHECK(Setup(fFs) == -1007);
    }
    for (long lMaxFrames : { 0L, -1L, 8193L }) {
        CAPTURE(lMaxFrames);
        CHECK(Setup(48000.0f, lMaxFrames) == -1008);
    }
    shell.m_fnSetup = [] { return -1001L; };
    CHECK(Setup() == -1001);
    TProcessInfo block;
    CHECK(shell.Execute(&block) == -1001); // a host that overlooked it hears of it here
    // An exception doesn't leave Setup but becomes the status 1.
    shell.m_fnSetup = []() -> long { throw std::runtime_error("no"); };
    CHECK(Setup() == 1);
    CHECK_FALSE(shell.IsSetUp());
    // kLevel is already in use when the hook runs, and kCount, 5, lies just beyond the highest id,
    // 4.
    for (int iIndex : { int(kLevel), int(kCount) }) { // taken, and one that the shell doesn't count
        shell.m_fnSetup = [&] {
            shell.AddController(iIndex, 0.0f, new CCTRLController("Forgotten", &shell));
            return 0L;
        };
        TakeLog();
        CHECK(Setup() == 1);
        CHECK(TakeLog().at(0).starts_with("Test Shell can't be set up: parameter " + std::to_string(iIndex)));
    }
    shell.m_fnSetup = nullptr;
    CHECK(Setup() == 0);
    // Each failed try that reached OnSetup had made a CFollow of its own; only the one of the last
    // try may be there.
    CHECK(shell.GetNumDependencies() == 1); // nothing of the failed tries is left
    CHECK(shell.CtrlValue(kLevel) == 50.0f);
    CHECK(Setup() == 0);
    // Called again, the set-up with arguments answers 0, while the one without them says -1003.
    CHECK(shell.CPlugInShell::Setup() == -1003);
}

TEST_CASE("A block longer than the set-up was told is played in pieces, and the song moves on with them")
{
    CShellRun run;
    run.AllowBlocksOf(1100);
    run.m_Transport.Play();
    std::vector<long> vPieces;
    run.Shell().m_fnExecute = [&] {
        const long lPosition = run->GetLastBlockPosition();
        const CMusicalContext song(lPosition, 1, 48000.0f);
        // 24000 frames at 48 kHz are half a second and make one quarter note, so the piece that
        // starts at 367 must see the song about 0.0153 quarters in.
        CHECK(double(song.lBlockStart) / kSongUnitsPerQuarter == doctest::Approx(double(lPosition) / 24000.0));
        vPieces.push_back(lPosition);
    };
    CHECK(run.Run(1100) == 0);
    // The 1100 frames are shared out evenly as 367, 367 and 366, with no short rest at the end.
    CHECK(vPieces == std::vector<long>{ 0, 367, 734 }); // none is too short for a fade
    for (auto const& v : run.m_vOut)
        CHECK(v == std::vector<float>(1100, 1.0f));
    // A negative length is no error, but nothing is played: the number of pieces stays at three.
    CHECK(run.Run(-1) == 0);
    CHECK(vPieces.size() == 3);
}

TEST_CASE("Plug-ins hear the song that was published for their block, on whichever thread they play")
{
    CShellRun run;
    long lTempo = 0;
    run.Shell().m_fnExecute = [&] { lTempo = GetTransportState().lTempo; };
    const auto publish = [](long lPosition, long lItsTempo) {
        TransportState state;
        state.lPosition = lPosition;
        state.lTempo = lItsTempo;
        SetTransportState(state);
    };
    // Joins at once, so the calls happen in the order in which they are written, though on
    // different threads.
    const auto elsewhere = [](auto... call) { std::thread(call...).join(); };
    // The hook stores the tempo that the plug-in sees inside its block, and that is the result.
    const auto play = [&](long lPosition) {
        run.m_lPosition = lPosition;
        run.Run(4);
        return lTempo;
    };
    publish(0, 90000);
    // Both songs are for position 0. The thread that plays has published one itself, and that one
    // counts.
    elsewhere(publish, 0, 60000); // a bounce, also from the start
    CHECK(play(0) == 90000);
    CHECK(play(4) == 90000);      // the second half of the host's block
    elsewhere(publish, 8, 91000); // the next block begins on another thread
    // The newest song is for 512, but the block at 8 must get the one for its own position.
    elsewhere(publish, 512, 60000);
    CHECK(play(8) == 91000);
    CHECK(play(12) == 91000);
    elsewhere([&] { CHECK(play(8) == 91000); });
    publish(16, 92000);
    CHECK(play(16) == 92000);

    // A song that is published only when it changes, and a bounce that overtakes it
    std::barrier turn(2);
    // The two threads meet three times. The other one publishes for 20, this one plays 20, the
    // other one moves on to 512, and then this one plays 24 and must still have its own 92000.
    std::thread bounce([&] {
        publish(20, 60000);
        turn.arrive_and_wait();
        turn.arrive_and_wait();
        publish(512, 60000);
        turn.arrive_and_wait();
    });
    turn.arrive_and_wait();
    play(20);
    turn.arrive_and_wait();
    turn.arrive_and_wait();
    CHECK(play(24) == 92000);
    bounce.join();

    elsewhere(publish, 28, 95000);
    CHECK(play(28) == 95000);
    // After two seconds the old songs no longer count; otherwise the 95000 for the same position
    // 28 could stand in the way of the new 96000.
    MainLoop::Advance(2.0);
    elsewhere(publish, 28, 96000); // the next song begins where the last one ended
    CHECK(play(28) == 96000);

    publish(16, 92000);
    elsewhere(publish, 20, 93000);
    // Outside a block, a thread that has lately published a song gets its own, even if another
    // thread's is newer.
    CHECK(GetTransportState().lTempo == 92000); // for a knob that is turned before the next block
    MainLoop::Advance(2.0);
    elsewhere(publish, 24, 94000);
    CHECK(GetTransportState().lTempo == 94000); // this thread no longer plays
    // The state is shared by the program, so what this case published must not reach the ones
    // after it.
    ResetTransportState();
}

TEST_CASE("A block that meets a reset is silent, and a reset that meets a block is ignored")
{
    CShellRun run;
    int iResets = 0;
    run.Shell().m_fnReset = [&] {
        ++iResets;
        // Plays a block from inside the reset, which has to be silent from end to end.
        run.Ends(0.0f, 0.0f);
    };
    // The opposite nesting: this reset comes from inside a block and must not reach the hook, so
    // iResets stays 0.
    run.Shell().m_fnExecute = [&] { run->Reset(); };
    run.Ends(1.0f, 1.0f);
    CHECK(iResets == 0);
    run->Reset();
    CHECK(iResets == 1);
    run.Ends(1.0f, 1.0f);
}

TEST_CASE("A bounce catches up around each block, and whoever is told of it may play and call idle")
{
    CShellRun run;
    int iTimes = 0;
    // Plays and idles from inside the catch-up. If either started another catch-up, this would
    // call itself without end, and iTimes would show it.
    run.Shell().m_fnCatchUp = [&] {
        ++iTimes;
        run.Ends(1.0f, 1.0f);
        run->Idle();
    };
    run->Idle();
    CHECK(iTimes == 1);
    run.Run(4);
    CHECK(iTimes == 1);
    // From now on a block catches up before and after itself: one block takes the count from 1 to
    // 3, where a live block added nothing.
    run->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    run.Run(4);
    CHECK(iTimes == 3);
}

TEST_CASE("An engine hears of a bounce, also of one that the host has spoken of before the set-up")
{
    const auto say = [](CPlugInShell& shell, bool b) {
        shell.SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), b ? kKolxTrue : kKolxFalse);
    };
    // Made apart from CTestPlugIn, which sets it up and takes it over, so that the key can be set
    // before that.
    auto* const pShell = new CTestShell;
    say(*pShell, true);
    CHECK(pShell->Take() == "");
    CTestPlugIn run(pShell);
    CHECK(pShell->Take().ends_with("bounce 1=50 2=0 3=0 4=0 ")); // before its first reset
    say(*run, false);
    CHECK(pShell->Take() == "live ");
}

TEST_CASE("A bounce doesn't wait for ever for a host that answers when it has ended")
{
    CShellRun run;
    run->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    run.Shell().m_fnCatchUp = [&] {
        run.Shell().m_fnCatchUp = nullptr;
        // The catch-up can't return before this thread has played its 100 blocks. A block that
        // waited without limit for the catch-up to end would therefore never finish.
        std::thread([&] {
            for (int i = 0; i < 100; ++i)
                run.Ends(1.0f, 1.0f);
        }).join();
    };
    run->Idle();
}

TEST_CASE("A bounce and the main thread, which idles and saves, don't stop each other, however the host hears of news")
{
    constexpr double kStopped = 30.0; // seconds; a busy machine takes some
    struct CNewsHost : CTestHost
    {
        long NotifyAutomation(long, TAutoCallbackHint, long, EventSource) override
        {
            // In this mode the host has a single lock, held around blocks and asked for again by
            // news. It is recursive because news can come from inside a block, on the thread that
            // already has it.
            if (m_bOneLock) {
                const std::lock_guard lock(m_Lock);
                return 0;
            }
            // In the other mode, news from the bounce waits until the main loop has gone round
            // twice more. If the main thread in turn waited for the bounce, neither could go on
            // until the time limit ends it.
            if (!IsMainThread()) // which has to come by
                for (const int iFrom = m_iRounds; m_iRounds - iFrom < 2 && Seconds() < kStopped;)
                    std::this_thread::yield();
            return 0;
        }
        double Seconds() const
        {
            return std::chrono::duration<double>(std::chrono::steady_clock::now() - m_Start).count();
        }
        const std::chrono::steady_clock::time_point m_Start = std::chrono::steady_clock::now();
        std::recursive_mutex m_Lock; // around blocks and news
        std::atomic<int> m_iRounds{ 0 };
        bool m_bOneLock = false;
    };
    for (bool bOneLock : { true, false }) {
        CAPTURE(bOneLock);
        // Declared before the plug-in, so the host is still there when the plug-in is destroyed.
        CNewsHost host;
        host.m_bOneLock = bOneLock;
        CShellRun run;
        run->SetHost(&host);
        run->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
        // Reports from inside the catch-up, where the bounce and the main thread are most likely
        // to need each other.
        run.Shell().m_fnCatchUp = [&] { run->AutomationCallback(kLevel, kHintChanged, -1, kSourceLibrary); };
        std::atomic<bool> bDone{ false };
        std::thread bounce([&] {
            for (int i = 0; i < 200; ++i) {
                const std::lock_guard lock(host.m_Lock);
                run.Run(4);
            }
            bDone = true;
        });
        // The main thread idles and saves for as long as the bounce runs; the count of rounds is
        // what waiting news looks at.
        for (; !bDone; ++host.m_iRounds) {
            run->Idle();
            SettingOf(*run);
        }
        bounce.join();
        // A wait that was cut short by the limit shows here, since the host's clock has then
        // passed 30 seconds.
        CHECK(host.Seconds() < kStopped);
    }
}

TEST_CASE("An effect that let nothing through fades in when it is opened in the middle of a sound")
{
    CShellRun run;
    run.Shell().m_fOut = 0.0f;
    std::fill(run.m_vIn[0].begin(), run.m_vIn[0].end(), 0.5f);
    // A thousand frames with sound at the input but none at the output: that isn't a rest, as the
    // sound is only held back.
    for (int i = 0; i < 10; ++i)
        run.Run(100);
    run->CtrlSetFaderPosition(kMuted, 7, kSourceAutomation);
    run.Shell().m_fOut = 1.0f;
    // The change still takes a block to fade out and one to fade in, although nothing was heard
    // before it.
    run.Ends(0.75f, 0.0f);
    run.Ends(0.25f, 1.0f);
}

TEST_CASE("An engine gets the newest value of each change before the next block, and all of them at the start")
{
    // Not a CShellRun, because that one throws away the notices of the set-up, which are checked
    // here.
    CTestPlugIn run(new CTestShell);
    CTestShell& shell = static_cast<CTestShell&>(*run);
    CHECK(shell.Take().ends_with("1=50 2=0 3=0 4=0 ")); // set up, while nothing plays
    run.Run(4);
    CHECK(shell.Take() == "");
    for (long lPosition : { 20L, 30L, 40L })
        run->CtrlSetFaderPosition(kLink, lPosition, kSourceUser);
    run->CtrlSetFaderPosition(kMode, 2, kSourceAutomation);
    // People see every step, in the order of the changes. The engine gets each parameter once,
    // with its last value, and here 3 comes before 4 although 4 was moved first.
    CHECK(shell.Take() == "4 4 4 3 ");
    run.Run(4);
    CHECK(shell.Take() == "3=2 4=40 ");
    run->CtrlSetFaderPosition(kLink, 5, kSourceUser);
    shell.Take();
    run->Reset();
    // A reset brings the engine what is still waiting, and only that: the other parameters aren't
    // sent again.
    CHECK(shell.Take() == "4=5 ");
}

TEST_CASE("A soft-muted change comes between a block that fades out and one that fades in")
{
    CShellRun run;
    run.Ends(1.0f, 1.0f);
    run->CtrlSetFaderPosition(kMuted, 7, kSourceUser);
    run->CtrlSetFaderPosition(kLevel, 20, kSourceUser);
    // The rule moves kLink along with kLevel, hence the 4 after the 1.
    CHECK(run.Shell().Take() == "2 1 4 "); // what people see at once
    run.Run(0);                            // no frames to fade in
    CHECK(run.Shell().Take() == "");
    // The block still plays with the old soft-muted value and fades out; the new one, 2=7, is
    // applied last, when nothing sounds any more.
    run.Ends(0.75f, 0.0f);
    CHECK(run.Shell().Take() == "1=20 4=20 2=7 "); // notes of that block have the others
    run.Ends(0.25f, 1.0f);
    run.Ends(1.0f, 1.0f);

    // After a jump, or a reset, nothing sounded that could be faded out
    run->CtrlSetFaderPosition(kMuted, 3, kSourceUser);
    // A position that doesn't follow the last block is a jump. The change is then applied at once,
    // with no block in between to fade out.
    run.m_lPosition += 1000;
    run.Run(4);
    CHECK(run.Shell().Take() == "2 2=3 ");
    run->CtrlSetFaderPosition(kMuted, 4, kSourceUser);
    run->Reset();
    CHECK(run.Shell().Take() == "2 2=4 ");
    run.Ends(1.0f, 1.0f);
}

TEST_CASE("What begins after a rest begins with its gain, and fades out for no soft-muted change")
{
    CShellRun run;
    run->SetOutputGain(0.5f);
    run.Run(4);
    run.Shell().m_fOut = 0.0f;
    run.Run(4);
    run->SetOutputGain(1.0f);
    run.Shell().m_fOut = 1.0f;
    // One silent block isn't a rest yet, so the gain glides from 0.5 to 1 in steps of 0.125 and
    // the first sample is 0.625.
    run.Ends(0.625f, 1.0f); // a wave has such moments, too
    run.Shell().m_fOut = 0.0f;
    // A thousand silent frames with a silent input are a rest: after it the new gain holds from
    // the first sample, and the soft-muted change needs no fade.
    for (int i = 0; i < 10; ++i)
        run.Run(100);
    run->SetOutputGain(0.25f);
    run->CtrlSetFaderPosition(kMuted, 7, kSourceAutomation);
    run.Shell().m_fOut = 1.0f;
    run.Ends(0.25f, 0.25f);
    CHECK(run.Shell().Take().ends_with("2=7 "));
    run->SetOutputGain(1.0f); // it rings on
    // The plug-in sounds again, so the gain glides once more: from 0.25 in steps of 0.1875, first
    // to 0.4375.
    run.Ends(0.4375f, 1.0f);
}

// Does nothing but note the value that its soft-muted parameters were last applied with
class CMutedShell final : public CPlugInShell
{
public:
    CMutedShell() : CPlugInShell("Muted", nullptr, nullptr, 0) {}
    long OnSetup() override
    {
        // Slot 0 stays empty, which is why GetNumControllers says 3 for two parameters.
        for (int i = 1; i < 3; ++i) {
            auto p = std::make_unique<CCTRLLinear>("Muted", "Muted", "", 0.0f, 1000.0f, 1000, this, false, "%f", 0);
            p->m_bSoftMute = true;
            AddController(i, 0.0f, std::move(p));
        }
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnExecute(TProcessInfo*) override {}
    void OnReset() override {}
    void EngineChange(long lIndex, float fValue) override { m_afApplied[lIndex] = fValue; }
    long GetNumControllers() const override { return 3; }
    // Written while the audio thread plays and read by the thread that makes the changes.
    TShared<float> m_afApplied[3];
};

TEST_CASE("No soft-muted change is lost, however it meets the block at work")
{
    CTestPlugIn run(new CMutedShell);
    CMutedShell& shell = static_cast<CMutedShell&>(*run);
    run.m_Host.m_bRecord = false;
    std::atomic<bool> bDone{ false };
    std::atomic<int> iBlocks{ 0 };
    // Blocks of one frame follow each other without a pause, so changes meet them at all sorts of
    // moments.
    std::thread audio([&] {
        for (; !bDone; ++iBlocks)
            run.Run(1);
    });
    int iLost = 0;
    for (long i = 1; i <= 3000; ++i) {
        shell.CtrlSetFaderPosition(1, i % 1000, kSourceUser);
        // The factor 7 gives the two parameters different values in nearly all rounds: for i = 150
        // they are 150 and 50. A value that went to the wrong parameter would be noticed.
        shell.CtrlSetFaderPosition(2, (i * 7) % 1000, kSourceUser);
        // Waits for four more blocks: the one at work may have begun before the changes, and a
        // soft-muted change takes a block to fade out before it is applied.
        for (const int iFrom = iBlocks; iBlocks - iFrom < 4;)
            std::this_thread::yield();
        // Reads what the engine was last given. A newer change comes only in the next round, so
        // any difference means that this one was lost.
        iLost += shell.m_afApplied[1] != float(i % 1000) || shell.m_afApplied[2] != float((i * 7) % 1000);
    }
    bDone = true;
    audio.join();
    CHECK(iLost == 0);
}

TEST_CASE("While a setting is loaded a soft-muted change waits, in silence")
{
    CShellRun run;
    run.Run(4);
    std::vector<char> vSettings = SettingOf(*run);
    // Runs in the middle of the load: the first block fades out, later ones stay silent, and the
    // engine isn't told of the 5.
    run.Shell().m_fnLoad = [&] {
        run->CtrlSetFaderPosition(kMuted, 5, kSourceUser);
        run.Ends(0.75f, 0.0f);
        run.Ends(0.0f, 0.0f);
        CHECK(run.Shell().Take() == "2 ");
    };
    CHECK(run->SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    // The load has ended, but the first block after it is still silent; by its end the engine has
    // the loaded 0, and the next block fades in.
    run.Ends(0.0f, 0.0f);
    CHECK(run.Shell().Take().find("2=0 ") != std::string::npos);
    run.Ends(0.25f, 1.0f);
}

TEST_CASE("A load ends with its notices, in order, whatever the reader does")
{
    CShellRun run;
    // The second buffer is forty zero bytes, which isn't a setting of this format and goes to the
    // reader for others.
    std::vector<char> vSettings(size_t(run->GetSettings(nullptr, nullptr))), vOther(40);
    run->GetSettings(vSettings.data(), nullptr);
    run.m_Host.TakeReports();
    int iLoads = 0;
    bool bThrows = false;
    run.Shell().m_fnLoad = [&] {
        run->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        if (bThrows)
            throw std::runtime_error("no");
    };
    run.Shell().m_fnLoaded = [&] {
        ++iLoads;
        // What the reader reports is held back to the end; a reader of its own format holds nothing back
        CHECK((run.m_Host.TakeReports().find("-1:11 ") == std::string::npos) == (iLoads <= 2));
    };
    for (const bool b : { false, true }) {
        bThrows = b;
        // A reader that throws gives the status 1, yet the notices and the mask afterwards are the
        // same as after a good load.
        CHECK(run->SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == (b ? 1 : 0));
        CHECK(run.m_Host.TakeReports() == "-1:11 ");
        CHECK(run->GetRestrictionMask() == 0xFFFFFFEF);
    }
    // bThrows is still true, so this reader fails as well; the notice of a changed setting comes
    // all the same and makes the third.
    CHECK(run->SetSettings(vOther.data(), long(vOther.size()), 0, nullptr) == 1);
    CHECK(iLoads == 3);
}

TEST_CASE("Of the settings that wait for the set-up only those are loaded that leave something")
{
    const std::vector<char> vSetting = SettingOf(*CShellRun());
    auto pShell = std::make_unique<CTestShell>();
    int iLoads = 0;
    pShell->m_fnLoad = [&] { ++iLoads; };
    constexpr long kWhole = 0, kPart = VXDSPPlugIn::kLoadSound;
    // Nothing is set up yet, so each call only keeps the setting and answers 0.
    for (long lFlags : { kWhole, kPart, kWhole, kPart })
        CHECK(pShell->SetSettings(vSetting.data(), long(vSetting.size()), lFlags, nullptr) == 0);
    CTestPlugIn run(pShell.release());
    // The second whole setting replaces all that came before it, so just this one and the part
    // after it are read.
    CHECK(iLoads == 2);
}

TEST_CASE("Before the set-up, the last setting that brought a sound is saved")
{
    using enum VXDSPPlugIn::ELoadFlags;
    constexpr long kSong = 0;
    // The state of the last setting in a case: good, with another plug-in's id, or one byte short.
    // Those before it are good.
    enum ELast { kFits, kForeign, kCutOff };
    const struct
    {
        std::vector<long> m_vLoads;
        ELast m_eLast;
        float m_fSaved; // which one, from 1 on
    } aCases[] = { { { kSong, kLoadSound }, kFits, 2.0f },
                   { { kSong, kLoadSound }, kForeign, 1.0f },
                   { { kSong, kLoadSound }, kCutOff, 1.0f },
                   { { kSong, kSong }, kForeign, 1.0f },
                   { { kSong, kSong }, kCutOff, 1.0f },
                   { { kLoadSound, kSong }, kFits, 2.0f },
                   { { kSong, kLoadSound, kLoadPlayersPart }, kFits, 2.0f } };
    for (auto const& c : aCases) {
        CShellRun run;
        auto pShell = std::make_unique<CTestShell>();
        for (size_t i = 0; i < c.m_vLoads.size(); ++i) {
            // Marks each setting with its place in the row, counted from 1; the saved level then
            // tells which one was chosen.
            run->CtrlSetValue(kLevel, float(i + 1));
            std::vector<char> v = SettingOf(*run);
            if (i + 1 == c.m_vLoads.size() && c.m_eLast == kForeign)
                ++v[offsetof(tSetHeader, plugInID)];
            if (i + 1 == c.m_vLoads.size() && c.m_eLast == kCutOff)
                v.pop_back();
            // Even a foreign or cut setting is answered with 0 here, because it is judged only
            // later.
            CHECK(pShell->SetSettings(v.data(), long(v.size()), c.m_vLoads[i], nullptr) == 0);
        }
        const std::vector<char> vSaved = SettingOf(*pShell);
        float fSaved = 0.0f;
        // Reads the level out of the saved bytes, as the shell has no parameters before its
        // set-up.
        CHECK(pShell->GetValueFromSetting(vSaved.data(), long(vSaved.size()), kLevel, fSaved));
        CHECK(fSaved == c.m_fSaved);
        if (c.m_eLast != kFits) // it is what the set-up plays, too
            CHECK(CTestPlugIn(pShell.release())->CtrlValue(kLevel) == c.m_fSaved);
    }
}

TEST_CASE("The output gain glides over one block and stays exact")
{
    CShellRun run;
    run.Run(4);
    run->SetOutputGain(0.5f);
    // The gain falls from 1 to 0.5 in four steps of 0.125 and reaches its goal with the last
    // frame: 0.875 first, 0.5 last.
    run.Ends(0.875f, 0.5f);
    run.Ends(0.5f, 0.5f);
    run->SetOutputGain2(0.5f);
    // The two gains are multiplied: 0.5 times 0.5 is 0.25, and the glide from 0.5 begins with
    // 0.4375.
    run.Ends(0.4375f, 0.25f);
    run->SetOutputGain(1.0f);
    run->SetOutputGain2(1.0f);
    run.Run(4);
    run.Run(4);
    // Compared exactly: after the glide back to 1 no rounding error may be left in the gain.
    CHECK(run.m_vOut[0][0] == 1.0f);
    run->SetOutputGain(0.0f);
    run.Run(4);
    // Infinity times zero is not a number, so with a gain of 0 the output has to be cleared rather
    // than multiplied.
    run.Shell().m_fOut = INFINITY;
    run.Run(4);
    CHECK(run.m_vOut[0][0] == 0.0f); // off is off
}

TEST_CASE("Missing buffers give silence")
{
    CShellRun run;
    run.m_vpIn[1] = nullptr;
    // A leftover value in the output, which shows whether silence is really written.
    run.m_vOut[0][0] = 5.0f;
    run.Ends(0.0f, 0.0f);
}

TEST_CASE("Settings come back in either byte order, shorter or a little longer, and damaged ones change nothing")
{
    CShellRun run;
    run->CtrlSetValue(kLevel, 30.0f);
    run->CtrlSetValue(kMode, 2.0f);
    // Comes after kLevel, whose rule has set kLink to 30. The stored pair of 30 and 80 goes
    // against the rule on purpose, for the check on loading further down.
    run->CtrlSetValue(kLink, 80.0f);
    std::vector<char> vGood(size_t(run->GetSettings(nullptr, nullptr)));
    // 24 bytes of header and five values of four bytes make 44.
    REQUIRE(vGood.size() == 24 + 4 * kCount);
    run->GetSettings(vGood.data(), nullptr);
    CHECK_FALSE(run->IsSettingDirty());
    // Copies bytes, since a char buffer needn't be aligned for a 32-bit number.
    const auto Put = [](std::vector<char>& v, size_t uOffset, uint32_t u) { std::memcpy(&v[uOffset], &u, 4); };

    struct TCase
    {
        char const* pWhat;
        std::function<void(std::vector<char>&)> fnChange;
        long lStatus;
    };
    // Four spare bytes are accepted, five are not. The count 0x40000001 times four is 4 in 32
    // bits, so a size worked out that way would seem to fit. All refused cases give the same
    // -1006.
    const TCase kCases[] = {
        { "as written", [](auto&) {}, 0 },
        { "spare bytes", [](auto& v) { v.resize(v.size() + 4); }, 0 },
        { "other byte order", [&](auto& v) {
            // Turns each four-byte word round except the one at offset 4, which isn't a single
            // number: its first two bytes are swapped as a pair, and byte 6 tells of the other
            // order.
            for (size_t i = 0; i < v.size(); i += 4)
                if (i != 4)
                    std::reverse(v.begin() + long(i), v.begin() + long(i) + 4);
            std::swap(v[4], v[5]);
            v[6] = 1;
        }, 0 },
        { "empty", [](auto& v) { v.clear(); }, -1006 },
        { "cut in the header", [](auto& v) { v.resize(20); }, -1006 },
        { "cut in the values", [](auto& v) { v.resize(v.size() - 2); }, -1006 },
        { "too long", [](auto& v) { v.resize(v.size() + 5); }, -1006 },
        { "count beyond the size", [&](auto& v) { Put(v, 8, 1000000); }, -1006 },
        { "count that wraps", [&](auto& v) { Put(v, 8, 0x40000001); }, -1006 },
        { "header size below the header", [&](auto& v) { Put(v, 0, 8); v.resize(24); }, -1006 },
        { "swapped, one byte", [](auto& v) { v[6] = 1; v.resize(1); }, -1006 },
        { "another plug-in's", [&](auto& v) { Put(v, 20, 1234); }, -1006 },
        { "another version", [](auto& v) { v[4] = 9; }, -1006 },
    };
    for (TCase const& c : kCases) {
        CAPTURE(c.pWhat);
        // The rule takes kLink to 60 as well, which is what a refused setting must leave there.
        run->CtrlSetValue(kLevel, 60.0f);
        run->CtrlSetValue(kMode, 1.0f);
        std::vector<char> v = vGood;
        c.fnChange(v);
        const std::vector<char> vExact(v); // without spare room, for the address sanitizer
        // An empty vector may have a null pointer. Another valid one is passed in its place, so
        // that the length of 0 is what gets refused.
        CHECK(run->SetSettings(vExact.data() ? vExact.data() : vGood.data(), long(vExact.size()), 0, nullptr) ==
              c.lStatus);
        const bool bLoaded = c.lStatus == 0;
        CHECK(run->CtrlValue(kLevel) == (bLoaded ? 30.0f : 60.0f));
        CHECK(run->CtrlValue(kMode) == (bLoaded ? 2.0f : 1.0f));
        CHECK(run->CtrlValue(kLink) == (bLoaded ? 80.0f : 60.0f)); // values come back as stored, whatever rules say
    }

    // An older setting ends before the last parameters: they get their defaults
    std::vector<char> vShort(vGood.begin(), vGood.begin() + 24 + 4 * 3);
    // The size and the count in the header have to agree with the shortened data: 36 bytes and
    // three values, which are slot 0, kLevel and kMuted.
    Put(vShort, 0, uint32_t(vShort.size()));
    Put(vShort, 8, 3);
    CHECK(run->SetSettings(vShort.data(), long(vShort.size()), 0, nullptr) == 0);
    CHECK(run->CtrlValue(kLevel) == 30.0f);
    CHECK(run->CtrlValue(kMode) == 0.0f);
    // A header without any values is still a valid setting and puts kLevel back to its default,
    // 50.
    vShort.resize(24);
    Put(vShort, 0, 24);
    Put(vShort, 8, 0);
    CHECK(run->SetSettings(vShort.data(), 24, 0, nullptr) == 0);
    CHECK(run->CtrlValue(kLevel) == 50.0f);
}

TEST_CASE("A host gets the setting whose size it has asked for, also if there is another one by now")
{
    CShellRun run;
    const auto noteIn = [](std::vector<char> const& v) {
        const CStoredSetting setting(v.data(), long(v.size()));
        const auto note = setting.Record(CTestShell::kNote);
        return std::string(note.begin(), note.end());
    };
    run.Shell().m_sNote = "short";
    // Asking for the size also fixes the setting: the next call that fills a buffer delivers this
    // one, so it can't run past the end of v.
    std::vector<char> v(size_t(run->GetSettings(nullptr, nullptr)));
    run.Shell().m_sNote = "a longer one";
    CHECK(run->GetSettings(v.data(), nullptr) == long(v.size()));
    CHECK(noteIn(v) == "short");
    CHECK(noteIn(SettingOf(*run.m_pPlugIn)) == "a longer one");

    CShellRun fresh; // its host has room for all settings, and never asks
    // Larger than either setting; the note is found although unused bytes follow it.
    std::vector<char> vRoom(1000);
    for (char const* pNote : { "short", "a longer one" }) {
        fresh.Shell().m_sNote = pNote;
        fresh->GetSettings(vRoom.data(), nullptr);
        CHECK(noteIn(vRoom) == pNote);
    }
}

TEST_CASE("Of a damaged setting only what it holds is read and changed")
{
    CShellRun run;
    run.Shell().m_sNote = "a note";
    const std::vector<char> vWhole = SettingOf(*run.m_pPlugIn);
    for (size_t uSize = sizeof(tSetHeader); uSize <= vWhole.size(); ++uSize) {
        const std::vector<char> vCut(vWhole.begin(), vWhole.begin() + long(uSize)); // exact, for the address sanitizer
        CStoredSetting setting(vCut.data(), long(uSize));
        // kLevel is the second value, so it needs the header and eight bytes.
        const bool bHas = uSize >= sizeof(tSetHeader) + 4 * (kLevel + 1);
        setting.Set(kLevel, 7.0f);
        // The setting has no slot kCount at any length, so this changes nothing and reading it
        // gives the fallback, -1.
        setting.Set(kCount, 7.0f);
        CHECK(setting.Get(kLevel) == (bHas ? 7.0f : CStoredSetting::kMissing));
        CHECK(setting.Get(kCount, -1.0f) == -1.0f);
        // The record lies at the end. A single missing byte makes it empty; it is never returned
        // in part.
        CHECK(setting.Record(CTestShell::kNote).size() == (uSize == vWhole.size() ? 6 : 0));
        CHECK(setting.IsWhole() == (uSize == vWhole.size()));
    }
}

TEST_CASE("Rules stay with a replaced parameter and let go of a removed one")
{
    CShellRun run;
    run->ReplaceControllerAtID(
        kLevel, 10.0f,
        std::make_unique<CCTRLLinear>("New", "New", "%", 0.0f, 100.0f, 100, &*run.m_pPlugIn, false, "%f", 0));
    // Moves the new parameter, and kLink follows: the rule was carried over without being made
    // again.
    run->CtrlSetFaderPosition(kLevel, 33, kSourceUser);
    CHECK(run->CtrlGetFaderPosition(kLink) == 33);

    const std::unique_ptr<CCTRLController> pRemoved = run->RemoveController(kLevel);
    CHECK(run->CtrlGetRange(kLevel) == 0);
    // The removed parameter still works by itself, but moving it to 50 no longer reaches kLink.
    pRemoved->SetFaderPosition(50, CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
    CHECK(run->CtrlGetFaderPosition(kLink) == 33);
}

TEST_CASE("A parameter that is hidden while somebody holds it is let go, for the host too")
{
    CShellRun run;
    CCTRLController& level = *run->GetController(kLevel);
    run.m_Host.TakeReports();
    level.ChangeMouseState(true, nullptr, -1);
    // Hidden between press and release. The end of the touch must still be reported, or the host
    // would go on believing that somebody holds it.
    level.SetFlag(CCTRLController::kFlagsInternal);
    level.ChangeMouseState(false, nullptr, -1);
    CHECK(run.m_Host.TakeReports() == "1:0 1:1 ");
}

TEST_CASE("The host hears of a change, and of what follows from it, in order")
{
    CShellRun run;
    run.m_Host.TakeReports();
    run->CtrlSetFaderPosition(kLevel, 40, kSourceUser);
    CHECK(run.m_Host.TakeReports() == "-1:8 1:3 4:3 "); // the setting is no longer the saved one
    run->CtrlSetFaderPosition(kLevel, 41, kSourceUser);
    // The setting already differs from the saved one, so the second change brings no further "-1:8
    // ".
    CHECK(run.m_Host.TakeReports() == "1:3 4:3 ");
}
