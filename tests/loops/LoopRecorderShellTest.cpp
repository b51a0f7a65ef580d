/*
 * Drives a loop recorder plug-in through its controls and audio blocks and checks what is heard,
 * shown, reported to the host and written to disk. THome gives a test a folder of its own, and
 * CRecorder wraps one plug-in instance with helpers to turn controls, feed constant input and save
 * or load settings. A control is turned first and a following Play carries it into the audio, so
 * the order of these calls is part of what is tested. Input is a constant level, which lets the
 * last output sample tell which layers are sounding: 0.1 with 0.2 over it gives 0.3. Times are in
 * frames, and at 120 BPM a bar of four beats has 96000 of them.
 */
#include "Sound.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "framework/ViewDataSourceBase.h"
#include "loops/LoopRecorderShell.h"
#include "loops/WaveformDataSource.h"
#include "platform/FilePathStorage.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include "platform/Preferences.h"
#include "platform/SystemServices.h"
#include <doctest/doctest.h>
#include <atomic>
#include <fstream>
#include <iterator>
#include <thread>

namespace fs = std::filesystem;
CPlugInShell* NewInstanceCLoopRecorderShell();

namespace {
// The tests declare this before their recorders, so it is destroyed after them and the folder
// outlives the plug-ins that write into it.
struct THome : CTestHome
{
    THome() : CTestHome("Music")
    {
        PrefsUseMemoryStore();
        // Drops alerts left by an earlier test, as later checks count them exactly.
        TakeAlerts();
    }
    fs::path Loops() const { return fs::path(HostDataFolder()) / "Tape Loops"; }
    // Answers 0 when the folder is missing, because a directory_iterator would throw there. Tests
    // rely on this before the first save and after they move the folder away.
    size_t CountLoops() const
    {
        return fs::exists(Loops()) ? size_t(std::distance(fs::directory_iterator(Loops()), fs::directory_iterator()))
                                   : 0;
    }
};

class CRecorder : public CTestPlugIn
{
public:
    // Make has to be static, since it runs while the base class is being constructed, before the
    // recorder itself exists. Patch start is sent here, so a test that sends kHostStopsPatch ends
    // a running patch.
    explicit CRecorder(bool bLive = true) : CTestPlugIn(Make(bLive), 0)
    {
        Turn(kRecHost, kHostStartsPatch);
        // With this value the input isn't mixed into what Play answers: a loop of 0.4 played with
        // 0.2 coming in is still expected to read 0.4.
        Turn(kRecMonitor, 2.0f);
    }
    static CPlugInShell* Make(bool bLive)
    {
        // The flag is static and so shared by all instances. It is raised just for the creation
        // and lowered again, otherwise the next plug-in made would see it too.
        CRuntimeFeatures::m_bLiveContext = bLive;
        CPlugInShell* const p = NewInstanceCLoopRecorderShell();
        CRuntimeFeatures::m_bLiveContext = false;
        return p;
    }
    CLoopRecorderShell& Shell() { return static_cast<CLoopRecorderShell&>(**this); }
    // Sets the control at once, without running audio. Several turns can therefore fall between
    // two blocks, which many tests below need.
    void Turn(long lIndex, float fValue) { Shell().GetController(int(lIndex))->SetValue(fValue); }
    // Constant input; answers the level at the end
    float Play(long lFrames, float fInput = 0.0f)
    {
        // Works in whole blocks of 480 frames, and calls Idle after a block when the frames left,
        // that block included, are a multiple of 2400. Play(4800) runs ten blocks and idles twice,
        // with 4800 and 2400 left. Play(480) and Play(1440) don't idle at all, and Play(0) runs
        // nothing and answers the last sample of the block before.
        for (; lFrames > 0; lFrames -= 480) {
            std::fill(m_vIn[0].begin(), m_vIn[0].end(), fInput);
            Run(480);
            if (lFrames % 2400 < 480)
                Shell().Idle();
        }
        return m_vOut[0][479];
    }
    // Ends 4800 frames into playback, so the play position after it is known: with a loop of 48000
    // frames a tenth has gone by.
    void Record(float fLevel, long lFrames) // a new loop, which then plays
    {
        Turn(kRecRecord, 1.0f);
        Play(lFrames, fLevel);
        Turn(kRecPlay, 1.0f);
        Play(4800);
    }
    std::vector<char> Save() { return SettingOf(Shell()); }
    std::string SavedLoop() // how a setting names its file
    {
        const std::vector<char> v = Save();
        // The first 4292 bytes are the whole setting when there is no loop; what follows describes
        // the loop file. Comparing this tail shows whether two settings name the same file,
        // whatever their control values are.
        return std::string(v.begin() + 4292, v.end());
    }
    long Load(std::vector<char> const& v, long lFlags = 0)
    {
        return Shell().SetSettings(v.data(), long(v.size()), lFlags, nullptr);
    }
};
}

TEST_CASE("On a stage the buttons record a loop, layer it, take layers back and clear it")
{
    const THome home;
    CRecorder recorder;
    recorder.Turn(kRecPlayStop, 1.0f); // there is nothing to play
    recorder.Play(4800);
    CHECK(recorder->CtrlValue(kRecPlayStop) == 0.0f);

    recorder.Turn(kRecRecord, 1.0f);
    recorder.Play(48000, 0.1f);
    CHECK(recorder->CtrlValue(kRecNoLength) == 1.0f);
    // Letting go of the button closes the first take at 48000 frames. The 0.2 that follows is a
    // layer over its first half, 24000 frames long.
    recorder.Turn(kRecRecord, 0.0f); // becomes the loop, and recording goes on
    recorder.Play(24000, 0.2f);
    CHECK(recorder->CtrlValue(kRecRecord) == 1.0f);
    CHECK(recorder->CtrlValue(kRecLength) == 4.0f);
    CHECK(recorder.Shell().Engine().frameModulo() == 48000); // from button to button
    recorder.Turn(kRecRecord, 0.0f);
    // Playback has come to 24000 + 36000 = 60000 frames, which is 12000 into the second pass. That
    // lies in the layered half, so 0.1 + 0.2 is heard; the other half would give 0.1.
    CHECK(recorder.Play(36000) == doctest::Approx(0.3f));
    CHECK(recorder->CtrlValue(kRecPlayStop) == 1.0f);
    recorder.Turn(kRecUndo, 1.0f);
    CHECK(recorder.Play(4800) == doctest::Approx(0.1f));
    // The mouse goes down before the value changes and comes up after 2.5 seconds, which makes
    // this press a held one. The press before it had no mouse state and took back a single layer.
    recorder->GetController(kRecUndo)->ChangeMouseState(true, nullptr, -1);
    recorder.Turn(kRecUndo, 1.0f);
    MainLoop::Advance(2.5); // held, it clears
    recorder->GetController(kRecUndo)->ChangeMouseState(false, nullptr, -1);
    CHECK(recorder.Play(9600) == 0.0f);
    recorder.Turn(kRecStop, 1.0f);
    recorder.Play(4800);
    CHECK(recorder->CtrlValue(kRecLength) == 0.0f);
}

TEST_CASE("With the song a recording waits for it, and goes on with it")
{
    const THome home;
    CRecorder recorder(false);
    recorder.Turn(kRecSnap, 2.0f);
    recorder.m_Transport.Play();
    recorder.Play(4800);
    recorder.Turn(kRecRecord, 1.0f); // from the next bar on
    recorder.Play(4800);
    recorder.Turn(kRecRecord, 0.0f); // or not
    // The bar line at 96000 frames is crossed here with input present, so a recording that was
    // still armed would fill the buffer.
    recorder.Play(96000, 0.1f);
    CHECK(recorder.Shell().Engine().isBufferEmpty());
    recorder.m_Transport.Stop();
    recorder.m_Transport.JumpTo(0.0);
    recorder.Play(480);
    MainLoop::Advance(1.0);
    // Four beats are 96000 frames at 120 BPM. The two bars played below go twice around this loop,
    // 0.1 on 0.1, hence the 0.2 that is expected.
    recorder.Turn(kRecLength, 4.0f); // as long as that, whenever it ends
    recorder.m_Host.TakeReports();
    recorder.Turn(kRecRecord, 1.0f);
    CHECK(recorder.m_Host.TakeReports().find("-9994:6") != std::string::npos); // the song is to start
    recorder.Play(24000, 0.1f);
    // Audio blocks alone must not start the take: the transport still stands, so the recorder
    // stays armed and the 24000 frames of input are not kept.
    CHECK(recorder.Shell().Engine().transportMode() == kLooperArmedToRecord);
    recorder.m_Transport.Play();
    recorder.Play(2 * 96000, 0.1f);
    recorder.Turn(kRecRecord, 0.0f);
    CHECK(recorder.Play(48000) == doctest::Approx(0.2f));
    CHECK(recorder->CtrlValue(kRecLength) == 4.0f);
    recorder.m_Transport.Stop();
    CHECK(recorder.Play(4800) == 0.0f);
    // Beat 8 is the start of a bar and a multiple of the loop's four beats, so the loop has to be
    // heard again after a jump while stopped.
    recorder.m_Transport.JumpTo(8.0);
    recorder.m_Transport.Play();
    CHECK(recorder.Play(48000) == doctest::Approx(0.2f));
}

TEST_CASE("A setting brings its loop back, and no save takes another one's loop")
{
    const THome home;
    CRecorder a, b;
    const std::vector<char> vEmpty = a.Save();
    CHECK(vEmpty.size() == 4292);
    CHECK(home.CountLoops() == 0);

    a.Turn(kRecNumerator, 3.0f);
    a.Turn(kRecFadeTime, 7.0f);
    a.Record(0.1f, 48000);
    b.Record(0.4f, 48000);
    const std::vector<char> vA = a.Save(), vB = b.Save();
    // Both loops were made and saved within a moment, so their file names must differ by more than
    // the time. Saving an unchanged loop once more has to give identical bytes and no further
    // file.
    CHECK(home.CountLoops() == 2); // in the same second
    CHECK(a.Save() == vA);
    CHECK(home.CountLoops() == 2);
    float fValue = 0.0f;
    CHECK(a->GetValueFromSetting(vA.data(), long(vA.size()), kRecFadeTime, fValue));
    CHECK(fValue == 7.0f);

    a.Turn(kRecRecord, 1.0f);
    a.Play(48000, 0.2f);
    // Asks for the setting in the middle of a take and throws the answer away. The save below must
    // still end with three files, one each for vA, vB and vLayered.
    a.Shell().GetSettings(nullptr, nullptr); // a file that no setting names
    a.Turn(kRecRecord, 0.0f);
    a.Play(24000);
    CHECK(a->IsSettingDirty());
    const std::vector<char> vLayered = a.Save();
    CHECK(home.CountLoops() == 3);
    CHECK(a.Load(vLayered) == 0); // it is all there: the loop plays on
    CHECK(a.Play(480) == doctest::Approx(0.3f));
    a.Turn(kRecRecord, 1.0f);
    // This layer covers a quarter of the 48000 frames and is in no saved setting.
    a.Play(12000, 0.2f);
    CHECK(a.Load(vLayered) == 0); // a layer that no setting has goes, however short it is
    a.Play(480);
    a.Turn(kRecPlay, 1.0f);
    // Ten steps of 4800 frames make one full pass of the loop, so a leftover of the 12000 frame
    // layer would show up in some of them as 0.5.
    for (int i = 0; i < 10; ++i)
        CHECK(a.Play(4800) == doctest::Approx(0.3f).epsilon(0.01));
    // Loads a setting into a new recorder and answers the level it plays. The file name has to
    // survive a save made before any block has run, and loading and playing must not mark the
    // setting as changed.
    const auto level = [](std::vector<char> const& vSetting) {
        CRecorder fresh;
        CHECK(fresh.Load(vSetting) == 0);
        CHECK(fresh.SavedLoop() == std::string(vSetting.begin() + 4292, vSetting.end())); // before anything plays
        fresh.Turn(kRecPlay, 1.0f);
        const float f = fresh.Play(24000);
        CHECK(!fresh->IsSettingDirty());
        return f;
    };
    CHECK(level(vA) == doctest::Approx(0.1f).epsilon(0.01));
    CHECK(level(vB) == doctest::Approx(0.4f).epsilon(0.01));
    CHECK(level(vLayered) == doctest::Approx(0.3f).epsilon(0.01));
    b.Turn(kRecClear, 1.0f);
    b.Play(9600);
    CHECK(b.Save().size() == 4292);
    // The clear was already saved as a setting without a loop, yet the older setting must still
    // find its file. Clearing therefore may not delete the file from disk.
    CHECK(b.Load(vB) == 0); // the host takes the clear back
    b.Turn(kRecPlay, 1.0f);
    CHECK(b.Play(24000) == doctest::Approx(0.4f).epsilon(0.01));
    CHECK(b.Save().size() == vB.size());

    std::vector<CFileRef> vFiles;
    CHECK(a->GetUsedFiles(vA.data(), vFiles) == 1);
    // vFiles still holds the entry of the call before, which the next line and the end of this
    // test use.
    CHECK(a->GetUsedFiles(vEmpty.data(), vFiles) == 0);
    CHECK(vFiles[0].Exists());

    // A loop that can't be found is named by the next setting too
    fs::rename(home.Loops(), home.Loops().string() + " gone");
    CRecorder lost;
    // Loading succeeds although the file is missing. The name is kept, so saving the song again
    // doesn't lose the reference, and no alert comes up.
    CHECK(lost.Load(vA) == 0);
    lost.Play(4800);
    CHECK(lost.SavedLoop() == std::string(vA.begin() + 4292, vA.end()));
    CHECK(home.CountLoops() == 0);
    CHECK(TakeAlerts().empty());
    fs::create_directory(home.Loops());
    // Now a file with the right name exists but can't be read as sound. That does raise an alert,
    // and loading the same setting a second time must not raise another.
    std::ofstream(vFiles[0].GetPath()) << "no sound";
    CHECK(lost.Load(vA) == 0);
    CHECK(lost.Load(vA) == 0); // an undo
    CHECK(TakeAlerts().size() == 1);
    // Points the reference at the copy in the renamed folder and hands it back. The loop then
    // plays without the setting being loaded again.
    vFiles[0].Set((home.Loops().string() + " gone/" + fs::path(vFiles[0].GetPath()).filename().string()).c_str());
    lost->SetUsedFiles(vFiles, {}, false);
    lost.Turn(kRecPlay, 1.0f);
    CHECK(lost.Play(24000) == doctest::Approx(0.1f).epsilon(0.01));
}

TEST_CASE("A loop keeps its metre and plays on when a setting without one is loaded")
{
    const THome home;
    CRecorder preset, recorder;
    // These values go into a setting without a loop. The first load shows that the recorder takes
    // them over, so the second one proves that the loop is what protects the metre.
    preset.Turn(kRecNumerator, 6.0f);
    preset.Turn(kRecDenominator, 8.0f);
    recorder.Play(4800);
    CHECK(recorder.Load(preset.Save()) == 0);
    CHECK(recorder->CtrlValue(kRecNumerator) == 6.0f); // there is no loop yet
    recorder.Turn(kRecNumerator, 3.0f);
    recorder.Record(0.4f, 96000);
    // Read back after recording and not assumed to be 3, because the check is that the load
    // changes nothing.
    const float fNumerator = recorder->CtrlValue(kRecNumerator), fDenominator = recorder->CtrlValue(kRecDenominator);
    CHECK(recorder.Load(preset.Save()) == 0);
    CHECK(recorder.Play(24000) == doctest::Approx(0.4f).epsilon(0.01));
    CHECK(recorder->CtrlValue(kRecNumerator) == fNumerator);
    CHECK(recorder->CtrlValue(kRecDenominator) == fDenominator);
}

TEST_CASE("While the engine rests, buttons leave the loop alone that is loaded after them")
{
    const THome home;
    CRecorder other;
    other.Record(0.4f, 48000);
    const std::vector<char> vOther = other.Save();
    for (bool bOther : { false, true })
        for (long lButton : { kRecClear, kRecFadeOut, kRecReverse, kRecRecord }) {
            CAPTURE(lButton);
            CRecorder recorder;
            recorder.Turn(kRecRecord, 1.0f);
            recorder.Play(24000, 0.4f);
            // The first half is 0.4 and the second 0.1, so a loop that was reversed by mistake
            // would begin with 0.1 and be noticed.
            recorder.Play(24000, 0.1f);
            recorder.Turn(kRecPlay, 1.0f);
            recorder.Play(4800);
            const std::vector<char> vBefore = recorder.Save();
            recorder.Turn(kRecStop, 1.0f);
            recorder.Play(4800);
            // No block runs between this press and the load. The press is still waiting when the
            // new loop arrives, and must not be carried out on it.
            recorder.Turn(lButton, 1.0f);
            CHECK(recorder.Load(bOther ? vOther : vBefore) == 0);
            float afPairs[2];
            // Looks at the first beat before any block has run. The loop has four beats in 48000
            // frames, so this is frames 0 to 12000, inside the half with 0.4.
            recorder.Shell().overviewData(0.0f, 1.0f, 1, afPairs);
            CHECK(afPairs[0] == doctest::Approx(0.4f).epsilon(0.01));
            recorder.Play(480);
            recorder.Turn(kRecPlay, 1.0f);
            // Input of 0.2 is fed while playing to catch a record button that was kept. The next
            // 48000 frames lead once around to the same place, where a recorded layer would give
            // 0.6.
            CHECK(recorder.Play(12000, 0.2f) == doctest::Approx(0.4f).epsilon(0.01));
            CHECK(recorder.Play(48000) == doctest::Approx(0.4f).epsilon(0.01));
            recorder.Shell().overviewData(0.0f, 1.0f, 1, afPairs);
            CHECK(afPairs[0] == doctest::Approx(0.4f).epsilon(0.01));
        }
}

TEST_CASE("A take that is saved while it goes on comes back in time with the song")
{
    const THome home;
    CRecorder recorder(false), other(false);
    recorder.m_Transport.Play();
    recorder.Turn(kRecRecord, 1.0f);
    // 230400 frames are 2.4 bars of 96000, so the take is saved in the middle of a bar. The loaded
    // loop must still have a length of whole bars, and the recorder it came from must go on
    // recording.
    recorder.Play(230400, 0.1f); // more than two bars
    CHECK(other.Load(recorder.Save()) == 0);
    other.m_Transport.Play();
    other.Turn(kRecPlay, 1.0f);
    CHECK(other.Play(4800) == doctest::Approx(0.1f).epsilon(0.01));
    CHECK(other.Shell().Engine().frameModulo() % 96000 == 0);
    CHECK(other.Shell().Engine().GetTempo() == doctest::Approx(120.0));
    CHECK(recorder.Shell().Engine().isRecording());
}

TEST_CASE("When a loop can't be written it stays, the old file too, and the next save tries again")
{
    const THome home;
    CRecorder recorder;
    recorder.Record(0.1f, 48000);
    const std::string sFirst = recorder.SavedLoop();
    // A plain file takes the folder's name, so the next loop can't be written, while the earlier
    // one lies untouched in the renamed folder.
    fs::rename(home.Loops(), home.Loops().string() + " aside");
    std::ofstream(home.Loops()) << "a file where the folder should be";
    recorder.Turn(kRecRecord, 1.0f);
    recorder.Play(48000, 0.2f);
    recorder.Turn(kRecRecord, 0.0f);
    recorder.Play(24000);
    // SavedLoop makes a save, so this line is the attempt that fails. The setting falls back on
    // the last file that was written, and one alert is raised.
    CHECK(recorder.SavedLoop() == sFirst);
    CHECK(TakeAlerts().size() == 1);
    CHECK(TakeLog().back().starts_with("The loop could not be saved.")); // no handler shows it
    CHECK(recorder.Play(4800) == doctest::Approx(0.3f));
    // The setting has to stay dirty, as the new layer exists in memory and in no file.
    CHECK(recorder->IsSettingDirty());

    fs::remove(home.Loops());
    fs::rename(home.Loops().string() + " aside", home.Loops());
    // The same call as above now succeeds and gives a new name. The first file is kept, which
    // makes two.
    CHECK(recorder.SavedLoop() != sFirst);
    CHECK(TakeAlerts().empty());
    CHECK(home.CountLoops() == 2);
}

TEST_CASE("Damaged settings do no harm, older ones are filled up")
{
    const THome home;
    CRecorder recorder;
    recorder.Record(0.1f, 48000);
    const std::vector<char> vGood = recorder.Save();
    // Answers a copy of the good setting with four bytes replaced, leaving vGood as it is for the
    // next case.
    const auto changed = [&](size_t uAt, uint32_t uValue) {
        std::vector<char> v = vGood;
        std::memcpy(v.data() + uAt, &uValue, 4);
        return v;
    };
    // The four bytes at 4296 are the length of the data that follows at 4300. The cases are none,
    // too short, and two that reach far beyond the end of the buffer, the last being -1 when read
    // as signed. The controls should still load, and no file is to be listed.
    for (uint32_t uLength : { 0u, 7u, 0x7FFFFFFFu, 0xFFFFFFFFu }) {
        std::vector<CFileRef> vFiles;
        CHECK(recorder->GetUsedFiles(changed(4296, uLength).data(), vFiles) == 0);
        CHECK(recorder.Load(changed(4296, uLength)) == 0);
    }
    CHECK(recorder.Load(changed(8, 0x10000000)) != 0); // more values than there are
    CHECK(recorder.Load(changed(4, 15)) != 0);         // another version
    CHECK(recorder.Load(changed(4, 16)) == 0);
    // Turned on first, so that the 0 after the load shows that loading has set the switch and not
    // just left it alone.
    recorder.Turn(kRecConcertTempo, 1.0f);
    CHECK(recorder.Load(changed(8, 40)) == 0);
    CHECK(recorder->CtrlValue(kRecConcertTempo) == 0.0f);

    std::vector<unsigned char> vSwapped(vGood.size()), vBack(vGood.size());
    recorder->SwapSettingsData(vSwapped.data(), reinterpret_cast<unsigned char const*>(vGood.data()),
                               long(vGood.size()));
    // Swapping twice must give back the original from byte 24 on. The bytes from 4300 on must come
    // through a single swap unchanged, as they aren't numbers that depend on byte order.
    recorder->SwapSettingsData(vBack.data(), vSwapped.data(), long(vGood.size()));
    CHECK(std::equal(vBack.begin() + 24, vBack.end(), reinterpret_cast<unsigned char const*>(vGood.data()) + 24));
    CHECK(std::memcmp(vSwapped.data() + 4300, vGood.data() + 4300, vGood.size() - 4300) == 0);
}

TEST_CASE("Loopers of a group start in the same block, and stop the other groups")
{
    const THome home;
    CRecorder a, b, other;
    for (CRecorder* p : { &a, &b, &other }) {
        p->Record(0.1f, 48000);
        p->Turn(kRecStop, 1.0f);
        p->Play(4800);
    }
    a.Turn(kRecGroup, 1.0f);
    b.Turn(kRecGroup, 1.0f);
    other.Turn(kRecGroup, 2.0f);
    other.Turn(kRecPlayStop, 1.0f);
    CHECK(other.Play(4800) == doctest::Approx(0.1f));
    a.Turn(kRecPlayStop, 1.0f);
    // The partner's button follows within the call, before either of them has run a block. That is
    // what lets both begin in the same one.
    CHECK(b->CtrlValue(kRecPlayStop) == 1.0f);
    a.Play(480);
    // The plug-ins are run by turns, as a host would do within one block, and must give the same
    // samples. The looper of group 2 has to fall silent.
    b.Play(480);
    CHECK(a.m_vOut[0] == b.m_vOut[0]);
    CHECK(a.Play(4800) == doctest::Approx(0.1f));
    CHECK(other.Play(4800) == 0.0f);
    b.Play(4800);
    // One of them was stopped: with the next "Play" they go together again
    for (long lButton : { long(kRecPlay), long(kRecPlayStop) }) {
        CAPTURE(lButton);
        // Leaving the group lets this one play on while the other is stopped, so their positions
        // drift apart. After it rejoins, the press on the other must bring both to one position.
        a.Turn(kRecGroup, 0.0f);
        b.Turn(kRecStop, 1.0f);
        a.Play(9600);
        b.Play(9600);
        a.Turn(kRecGroup, 1.0f);
        b.Turn(lButton, 1.0f);
        for (int i = 0; i < 4; ++i) {
            a.Play(480);
            b.Play(480);
        }
        CHECK(a.Shell().Engine().PlaybackPositionAsFraction() == b.Shell().Engine().PlaybackPositionAsFraction());
        // Two loopers that both stand at 0 would pass the check above, so this makes sure that
        // they are moving.
        CHECK(a.Shell().Engine().PlaybackPositionAsFraction() > 0.0);
    }
    b.Play(4800);
    a.Play(480);
    // One has finished its block and the other has not. The stop must still give both the same
    // output in the block that follows.
    a.Turn(kRecStop, 1.0f); // between their blocks
    b.Play(480);
    a.Play(480);
    b.Play(480);
    CHECK(a.m_vOut[0] == b.m_vOut[0]);
    b.Turn(kRecHost, kHostStopsPatch); // its patch stops: it hears nothing more
    a.Turn(kRecReverse, 1.0f);
    CHECK(b->CtrlValue(kRecReverse) == 0.0f);
}

TEST_CASE("The host is asked for its metronome, its count-in and its transport")
{
    const THome home;
    struct TCase
    {
        long lIndex;
        float fValue;
        char const* pRequests;
    };
    CRecorder recorder(false);
    recorder.m_Transport.Stop();
    recorder.Play(480);
    // One recorder goes through all the rows, so their order counts: the count-in turned on in the
    // third row is still on when recording starts in the fourth. The strings end in a space
    // because one is added after each number.
    for (const TCase& c : { TCase{ kRecMetronome, 1, "-9998 -9995 " },
                            { kRecMetronome, 0, "-9999 " },
                            { kRecCountIn, 1, "" },
                            { kRecRecord, 1, "-9997 -9994 " },
                            { kRecStop, 1, "-9996 " },
                            { kRecPlayFrom, 0, "" },
                            { kRecRecord, 1, "-9997 -9995 " } }) {
        CAPTURE(c.lIndex);
        MainLoop::Advance(1.0);
        // Lets the button go before the reports are cleared, so that a row which turns it on is a
        // real change and nothing from the reset is counted.
        recorder.Turn(kRecRecord, 0.0f);
        recorder.m_Host.m_vReports.clear();
        recorder.Turn(c.lIndex, c.fValue);
        std::string s;
        for (auto const& report : recorder.m_Host.m_vReports)
            if (report.m_lID < -1)
                s += std::to_string(report.m_lID) + " ";
        CHECK(s == c.pRequests);
    }

    // A loop that runs records at once
    CRecorder loop;
    loop.Record(0.1f, 48000);
    loop.Turn(kRecCountIn, 1.0f);
    loop.m_Host.TakeReports();
    loop.Turn(kRecRecord, 1.0f);
    CHECK(loop.m_Host.TakeReports().find("-9997") == std::string::npos);

    // A first take may set the song's tempo
    CRecorder stage;
    stage.Turn(kRecConcertTempo, 1.0f);
    stage.Turn(kRecRecord, 1.0f);
    // 120000 frames are 2.5 seconds at 48 kHz. Taken as four beats this gives 4 * 60 / 2.5 = 96
    // BPM, the tempo checked below.
    stage.Play(120000, 0.1f);
    stage.m_Host.TakeReports();
    stage.Turn(kRecRecord, 0.0f);
    stage.Play(4800);
    CHECK(stage.m_Host.TakeReports().find("-9993:6 -9994:6 ") != std::string::npos);
    CHECK(stage->CtrlValue(kRecTempo) == doctest::Approx(96.0));
    CHECK(stage.Shell().Engine().transportMode() == kLooperArmedToPlay);
}

TEST_CASE("The host's commands start and clear as the menus say, and the older switch counts too")
{
    const THome home;
    struct TCase
    {
        long lMenu;
        float fValue, fCommand;
        eLooperTransportMode eMode;
        bool bEmpty;
    };
    // A row gives a menu and its value, the command sent, and the state expected afterwards. Two
    // rows share a menu value and differ in the command, which shows that the menu answers to one
    // and not to the other.
    for (const TCase& c : { TCase{ kRecWhenClockStarts, 0, 3, kLooperStopped, false },
                            { kRecWhenClockStarts, 1, 3, kLooperStopped, true },
                            { kRecWhenClockStarts, 2, 3, kLooperRecording, true },
                            { kRecWhenClockStarts, 4, 3, kLooperPlaying, false },
                            { kRecWhenClockStarts, 4, 4, kLooperStopped, false },
                            { kRecClearOnStart, 1, 3, kLooperStopped, true },
                            { kRecWhenSelected, 3, 5, kLooperRecording, false } }) {
        CAPTURE(c.fValue);
        CRecorder recorder;
        recorder.Record(0.1f, 48000);
        recorder.Turn(kRecStop, 1.0f);
        recorder.Play(4800);
        recorder.Turn(c.lMenu, c.fValue);
        recorder.Turn(kRecHost, c.fCommand);
        recorder.Play(4800);
        CHECK(recorder.Shell().Engine().transportMode() == c.eMode);
        // A recorder that is recording is left out here, so bEmpty has no effect in those rows.
        if (c.eMode != kLooperRecording)
            CHECK(recorder.Shell().Engine().isBufferEmpty() == c.bEmpty);
    }
}

TEST_CASE("In a bounce, which hardly calls idle, the song's buttons and long takes are as they are live")
{
    const THome home;
    for (const bool bBounce : { false, true }) {
        CAPTURE(bBounce);
        CRecorder recorder(false);
        const KolxReleaseScope scope;
        recorder->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), bBounce ? kKolxTrue : kKolxFalse);
        recorder.Turn(kRecSnap, float(kSnapBar));
        recorder.m_Transport.Play();
        // Runs whole bars, as 200 blocks of 480 frames are 96000. Idle is called after every fifth
        // block when live and not at all in a bounce, so work that waits for Idle would make the
        // two runs differ.
        const auto play = [&](long lBars, float fInput) {
            for (long l = 0; l < 200 * lBars; ++l) {
                std::fill(recorder.m_vIn[0].begin(), recorder.m_vIn[0].end(), fInput);
                recorder.Run(480);
                if (!bBounce && l % 5 == 0)
                    recorder->Idle();
            }
            return recorder.m_vOut[0][0];
        };
        // Goes in as automation and not through Turn, the way a song moves the buttons while it is
        // rendered.
        const auto press = [&](long lButton) { recorder->CtrlSetFaderPosition(lButton, 1, kSourceAutomation); };
        press(kRecRecord);
        play(14, 0.1f);
        press(kRecStop);
        play(1, 0.0f);
        press(kRecPlayStop);
        CHECK(play(13, 0.0f) == doctest::Approx(0.1f));
        for (const float fLevel : { 0.2f, 0.4f }) { // layers
            press(kRecRecord);
            play(14, 0.1f);
            press(kRecPlay);
            // The second level is lowered by 0.1, so the values expected are 0.2 and then 0.3: one
            // more layer of 0.1 each time.
            CHECK(play(13, 0.0f) == doctest::Approx(fLevel + (fLevel > 0.3f ? -0.1f : 0.0f)));
        }
    }
}

TEST_CASE("A take behind a cleared one has a length of its own, and begins in the block of the clear")
{
    const THome home;
    CRecorder recorder(false);
    recorder.Turn(kRecSnap, float(kSnapBar));
    recorder.m_Transport.Play();
    recorder.Turn(kRecRecord, 1.0f);
    recorder.Play(2 * 96000, 0.1f);
    recorder.Turn(kRecRecord, 0.0f); // goes on over it
    recorder.Play(4800);
    recorder.Turn(kRecClear, 1.0f);
    // Together with the 4800 frames above this completes a bar, so that the command further down
    // falls on a bar line.
    recorder.Play(96000 - 4800);
    recorder.Turn(kRecStop, 1.0f);
    recorder.Play(96000);
    CHECK(recorder->CtrlValue(kRecLength) == 0.0f);
    recorder.Turn(kRecWhenSelected, float(CLoopRecorderFX::kClearAndRecord));
    recorder.Turn(kRecHost, kHostSelectsPatch); // clears and records, on the bar line
    // Four bars of four beats give the 16 checked below. The cleared loop was two bars long, and a
    // length kept from it would show here as 8.
    recorder.Play(4 * 96000, 0.1f);
    CHECK(recorder.Shell().Engine().PlaybackPositionInBeats() == doctest::Approx(16.0));
    recorder.Turn(kRecPlay, 1.0f);
    CHECK(recorder.Play(96000) == doctest::Approx(0.1f));
    CHECK(recorder->CtrlValue(kRecLength) == 16.0f);
}

TEST_CASE("What waits for the song begins with it, whether that starts at once or later")
{
    const THome home;
    enum EThen { kNothing, kStops, kLetsGo }; // before the song starts
    for (const bool bLoop : { true, false })
        for (const long lButton : { kRecPlay, kRecRecord })
            for (const EThen eThen : { kNothing, kStops, kLetsGo })
                for (int iMenu = CLoopRecorderFX::kDoNothing; iMenu <= CLoopRecorderFX::kPlay; ++iMenu) {
                    CAPTURE(bLoop);
                    CAPTURE(lButton);
                    CAPTURE(int(eThen));
                    CAPTURE(iMenu);
                    CRecorder atOnce(false), later(false);
                    // Both recorders get the same presses. The pause runs three blocks for one and
                    // none for the other, as Play(0) does nothing, so in one of them the presses
                    // are still waiting together when the song starts.
                    for (CRecorder* p : { &atOnce, &later }) {
                        const auto pause = [&] { p->Play(p == &later ? 1440 : 0); };
                        p->m_Transport.Play();
                        if (bLoop)
                            p->Record(0.3f, 96000);
                        p->Turn(kRecStop, 1.0f);
                        p->m_Transport.Stop();
                        p->Play(4800);
                        p->Turn(kRecWhenClockStarts, float(iMenu));
                        p->Turn(lButton, 1.0f);
                        pause();
                        // Before the song starts the user either presses stop or lets the record
                        // button go, or does neither.
                        if (eThen != kNothing)
                            p->Turn(eThen == kStops ? kRecStop : kRecRecord, eThen == kStops ? 1.0f : 0.0f);
                        pause();
                        p->Turn(kRecHost, kHostStartsSong);
                        p->m_Transport.Play();
                        p->Play(4800);
                    }
                    // Which state comes out depends on the menu and the buttons; the rule tested
                    // here is that the pause makes no difference to it.
                    CHECK(atOnce.Shell().Engine().transportMode() == later.Shell().Engine().transportMode());
                    CHECK(atOnce.Shell().Engine().isBufferEmpty() == later.Shell().Engine().isBufferEmpty());
                    if (lButton == kRecPlay && eThen == kNothing && iMenu != CLoopRecorderFX::kClear)
                        CHECK(atOnce.Shell().Engine().isBufferEmpty() != bLoop);
                }
}

TEST_CASE("Buttons stay as they were pressed until the next block, and go out with the patch")
{
    const THome home;
    CRecorder recorder;
    recorder.Record(0.3f, 48000);
    const auto press = [&](long lButton, float fValue) {
        recorder.Turn(lButton, fValue);
        recorder.m_Host.TakeReports();
        // The first two rounds call Idle before any block has run, the third after one. The
        // display must neither jump back while the press is waiting nor change when it is carried
        // out.
        for (int i = 0; i < 3; ++i) {
            recorder.Shell().Idle();
            CHECK(recorder->CtrlValue(int(lButton)) == fValue);
            if (i > 0)
                recorder.Run(480);
        }
        // The control already has its value, so reporting it again would look to the host like a
        // second move.
        CHECK(recorder.m_Host.TakeReports().find(std::to_string(lButton) + ":") == std::string::npos);
    };
    press(kRecRecord, 1.0f);
    press(kRecRecord, 0.0f);
    press(kRecPlayStop, 0.0f);
    press(kRecPlayStop, 1.0f);
    press(kRecFadeOut, 1.0f);
    recorder.Turn(kRecHost, kHostStopsPatch); // the patch stops, and nothing is processed any more
    // No block will come to update the state, so Idle alone has to put out the play button.
    recorder.Shell().Idle();
    CHECK(recorder->CtrlValue(kRecPlayStop) == 0.0f);
}

TEST_CASE("Lengths and positions read as bars and beats")
{
    const THome home;
    CRecorder recorder(false);
    recorder.Turn(kRecNumerator, 3.0f);
    // Asks for the text of a position without moving the control.
    const auto text = [&](long lIndex, long lPosition) {
        char ac[32];
        recorder->GetController(int(lIndex))->MapFaderPosToString(ac, sizeof ac, lPosition);
        return std::string(ac);
    };
    CHECK(text(kRecLength, 0) == "--");
    // Lengths count from zero: 12 beats in bars of three are 4 bars and 0 beats. In bars of four,
    // 7 beats are 1 bar and 3.
    CHECK(text(kRecLength, 12) == "4.0");
    recorder.Turn(kRecNumerator, 4.0f);
    CHECK(text(kRecLength, 7) == "1.3");
    // Positions count from one. The end of the range reads as 64 beats, which is bar 17, beat 1 in
    // bars of four. In bars of three it is 21 bars and 1 beat, hence 22.2 below.
    CHECK(text(kRecPosition, 1000000000) == "17.1");
    CHECK(text(kRecTime, 1000000000) == " 17.1");
    recorder.m_Transport.SetMetre(6, 8); // bars of three quarters, in which takes are counted, too
    recorder.Play(480);
    CHECK(text(kRecLength, 7) == "2.1");
    CHECK(text(kRecPosition, 1000000000) == "22.2");
    recorder.m_Transport.SetMetre(4, 4);
    recorder.Play(480);
    CRecorder stage;
    stage.Turn(kRecSync, 1.0f);
    stage.Turn(kRecLength, 8.0f);
    CHECK(stage.Shell().GetLength() == 8.0f);
    stage.Turn(kRecSync, 0.0f); // then the first take decides
    CHECK(stage->CtrlValue(kRecLength) == 0.0f);
    CHECK(stage.Shell().GetLength() == 128.0f);
    // Bars are turned into beats in 4/4, so "2.1" is 2 * 4 + 1 = 9 and "3:2" is 14. For text that
    // can't be read the call answers false and leaves the position at its -1.
    for (const auto& [pText, lBeats] : { std::pair("2.1", 9L),
                                         { "2", 8 },
                                         { "0.3", 3 },
                                         { "3:2", 14 },
                                         { "3,2", 14 },
                                         { "3;2", 14 },
                                         { "3 2", 14 },
                                         { "--", 0 },
                                         { "x", -1 } }) {
        CAPTURE(pText);
        long lPosition = -1;
        CHECK(recorder->GetController(kRecLength)->MapStringToFaderPos(pText, lPosition) == (lBeats >= 0));
        CHECK(lPosition == lBeats);
    }
}

TEST_CASE("Editors see the loop, where it plays, and hear of changes")
{
    const THome home;
    CRecorder recorder;
    const KolxReleaseScope scope;
    struct TUser : VXPlugInUser
    {
        void Notified(long lCode, void const*) override { m_sNews += std::to_string(lCode) + " "; }
        std::string m_sNews;
    } user;
    const long long llUser = recorder->ConnectUser(&user, true);
    auto* const pSource =
        dynamic_cast<VXDSPViewDataSourceBase*>(static_cast<KolxObject*>(recorder->MakeViewDataSource(kViewWaveform)));
    // Takes ownership of the new source before the checks that follow, so it is released however
    // the test ends.
    const auto pHeld = KolxAdopt(pSource);
    auto& source = dynamic_cast<VXDSPWaveformDataSource&>(*pSource);
    CHECK(recorder->MakeViewDataSource(kViewFileMarkers) == nullptr);
    CHECK(source.length() == 0.0f); // not asked to provide anything
    pSource->setShouldProvideData(true);
    CHECK(source.length() == 128.0f);

    recorder.Record(0.5f, 96000);
    CHECK(user.m_sNews.find("1001 ") != std::string::npos);
    const auto property = [&](long lID) { return DoubleFromKolxNumber(recorder->GetProperty(MakePropertyID(lID))); };
    CHECK(property(CLoopRecorderShell::kPropDisplayLength) == 4.0);
    // Record leaves playback 4800 frames into a loop of 96000 frames and four beats: 4800 / 96000
    // * 4 = 0.2 beats.
    CHECK(property(CLoopRecorderShell::kPropPosition) == doctest::Approx(0.2).epsilon(0.02));
    CHECK(source.currentPlaybackPosition() == doctest::Approx(0.2).epsilon(0.02));
    CHECK(KolxBoolIsTrue(recorder->GetProperty(MakePropertyID(CLoopRecorderShell::kPropPlaying))));

    // The loop is four beats long, so the range from 2 to 6 crosses its end, and the points behind
    // it must come from the beginning again.
    VXPlugInUserDataCpp_Dictionary request; // from the middle over the end
    request.SetValueForKey(KolxLend(KolxNumberWithFloat(2.0f)), "from");
    request.SetValueForKey(KolxLend(KolxNumberWithFloat(6.0f)), "to");
    request.SetValueForKey(KolxLend(KolxNumberWithLong(8)), "numPoints");
    request.SetValueForKey(KolxLend(KolxNumberWithLong(8)), "numPointsToDisplay");
    auto const* const pData = KolxCast<__KolxData>(
        recorder->GetProperty(MakeCustomPropertyID(CLoopRecorderShell::kPropWaveform, 0, request)));
    REQUIRE(pData);
    // Eight points with two floats of four bytes each.
    CHECK(pData->Length() == 64);
    float const* const pPairs = static_cast<float const*>(pData->Bytes());
    CHECK(Largest(0, 8, [&](size_t i) { return pPairs[2 * i] - 0.5f; }) < 0.01f);
    // The user was declared after the recorder and so is destroyed before it. It has to be
    // disconnected while it still exists.
    recorder->DisconnectUser(llUser);
}

TEST_CASE("Saving, loading and drawing go on while the loop is recorded and played")
{
    const THome home;
    CRecorder recorder;
    recorder.Record(0.1f, 48000);
    const std::vector<char> vSetting = recorder.Save();
    std::atomic<bool> bDone{ false };
    std::thread audio([&] {
        for (int i = 0; i < 1500; ++i) {
            // A button is pressed every 50 blocks: undo at 0, 100, 200 and so on, record off at 50
            // and 250, on at 150 and 350. Layers thus come and go while the other thread saves and
            // loads.
            if (i % 50 == 0)
                recorder->CtrlSetFaderPosition(i % 100 ? kRecRecord : kRecUndo, i % 200 != 50, kSourceAutomation);
            // The input and output buffers belong to this thread until it is joined; the loop
            // below calls nothing that fills or reads them.
            std::fill(recorder.m_vIn[0].begin(), recorder.m_vIn[0].end(), 0.01f);
            recorder.Run(480);
        }
        bDone = true;
    });
    std::vector<float> vPairs(200);
    // Goes on for as long as the audio thread runs, so the number of rounds varies. Drawing and
    // Idle come in each round, a save in every 8th and a load in every 32nd.
    for (int i = 0; !bDone; ++i) {
        recorder.Shell().overviewData(0.0f, 4.0f, 100, vPairs.data());
        recorder->Idle();
        if (i % 8 == 0)
            recorder.Save();
        if (i % 32 == 0)
            CHECK(recorder.Load(vSetting) == 0);
    }
    // Play may be used again only from here on, as it runs blocks itself and would otherwise
    // compete with the audio thread. The last load must bring back the plain 0.1, without any of
    // the layers recorded meanwhile.
    audio.join();
    recorder.Load(vSetting);
    recorder.Play(480);
    recorder.Turn(kRecPlay, 1.0f);
    CHECK(recorder.Play(24000) == doctest::Approx(0.1f).epsilon(0.01));
}
