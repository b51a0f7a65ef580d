/*
 * Plays files through whole loop players and recorders, block by block, and judges them by the
 * samples they put out. The sound files are made of levels, ramps, clicks or noise, so the output
 * itself tells which place of the file is heard. Controls are turned and the transport is moved
 * between blocks, and the blocks that follow show the effect. Play ends with an idle call; tests
 * that must do without one use Run. Groups reach across instances, so several players get their
 * blocks in turn, as in one host.
 */
#include "FailingDrive.h"
#include "Sound.h"
#include "TempSoundFile.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "framework/ViewDataSourceBase.h"
#include "loops/LoopPlayerShell.h"
#include "loops/LoopRecorderShell.h"
#include "loops/RAMPlayer.h"
#include "loops/WaveformDataSource.h"
#include "platform/AudioChunks.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include <doctest/doctest.h>
#include <atomic>
#include <cstring>
#include <deque>
#include <fstream>
#include <functional>
#include <thread>
#include <tuple>

CPlugInShell* NewInstanceCLoopPlayerShell();
CPlugInShell* NewInstanceCLoopRecorderShell();

namespace {
// Answers the plug-in's file requests from a script: a dialog adds its title to m_sTitles, runs
// m_WhileOpen as if the user were listening to files, and then takes the next of m_vAnswers. An
// empty queue stands for a dialog that is called off.
class CFileHost : public CTestHost
{
public:
    CAudioDataProvider* OpenDiskStream(CFileRef const& file) override { return new CRAMPlayer(file); }
    bool OpenFileDialog(long, long, char const* pTitle, TPreviewCallback preview, void* pContext,
                        CFileRef* pInOut) override
    {
        m_sTitles += std::string(pTitle) + " ";
        if (m_WhileOpen)
            m_WhileOpen(
                [=](CFileRef file, int iFlags) { return preview(pContext, &file, eAudioFileDialogFlags(iFlags)); });
        if (m_vAnswers.empty())
            return false;
        pInOut->Set(m_vAnswers.front());
        m_vAnswers.pop_front();
        return true;
    }
    std::function<void(std::function<int(CFileRef, int)>)> m_WhileOpen;
    std::deque<CFileRef> m_vAnswers;
    std::string m_sTitles;
};

class CPlayer : public CTestPlugIn
{
public:
    // Leaves the song running and the patch started. Both matter: with the song standing or the
    // patch stopped, the start button alone brings no sound.
    explicit CPlayer(long lMaxFrames = 512) : CTestPlugIn(NewInstanceCLoopPlayerShell(), 0, 48000.0f, lMaxFrames)
    {
        m_pPlugIn->SetHost(&m_FileHost);
        m_Transport.Play();
        Turn(kPlayerHost, kHostStartsPatch);
    }
    // m_FileHost belongs to this class and is destroyed before the base class is, so the plug-in
    // that was given its address has to go first.
    ~CPlayer() { m_pPlugIn.reset(); }
    CLoopPlayerShell& Shell() { return static_cast<CLoopPlayerShell&>(**this); }
    void Turn(long lIndex, float fValue) { Shell().GetController(int(lIndex))->SetValue(fValue); }
    void Load(CFileRef const& file) { Shell().SetUsedFiles({ file }, {}, false); }
    // Returns exactly lFrames samples of the first channel. The last block is shortened to fit:
    // 60000 frames in blocks of 512 end with one of 96. Callers keep lBlock within the
    // constructor's lMaxFrames. With lFrames 0 no block runs, but the idle call still does.
    std::vector<float> Play(long lFrames, long lBlock = 480)
    {
        std::vector<float> v;
        v.reserve(size_t(lFrames));
        for (long n; long(v.size()) < lFrames; v.insert(v.end(), m_vOut[0].data(), m_vOut[0].data() + n)) {
            n = std::min(lBlock, lFrames - long(v.size()));
            Run(n);
        }
        Shell().Idle();
        return v;
    }
    std::vector<char> Save() { return SettingOf(Shell()); }
    long LoadSetting(std::vector<char> const& v) { return Shell().SetSettings(v.data(), long(v.size()), 0, nullptr); }
    CFileHost m_FileHost;
};

// A file that knows its beats
struct TBeatFile : TTempSoundFile
{
    // The base class writes the sound first, then the chunk is added to that file. The beats go
    // into a single byte, so a count must stay below 256; the largest here is 152.
    TBeatFile(const std::vector<float>& v, uint32_t uBeats, long lRate = 48000) : TTempSoundFile(v, lRate)
    {
        uint8_t aTags[84] = {};
        aTags[3] = 1;
        aTags[7] = uint8_t(uBeats);
        CAudioFileIO(m_Ref, 0).AddChunk(FourCC("basc"), aTags, sizeof aTags, true);
    }
};

// A short click on every beat
std::vector<float> Clicks(size_t uFrames, size_t uBeats)
{
    // Multiplying before dividing keeps beats between frames from drifting: 118763 frames with 4
    // beats give clicks at 0, 29690, 59381 and 89072. A click rises from zero to about 0.79 within
    // six frames and then decays, a steep attack without a jump.
    std::vector<float> v(uFrames);
    for (size_t b = 0; b < uBeats; ++b)
        for (size_t i = 0; i < 200; ++i)
            v[b * uFrames / uBeats + i] = (1.0f - std::exp(-0.5f * float(i))) * std::exp(-0.03f * float(i));
    return v;
}

// Lists the frames where the sound exceeds fLevel, but none within 2000 frames of the last one
// listed. The 200 frames of a click so count once, while beats, at least 18000 frames apart in
// these tests, stay separate.
std::vector<long> Onsets(const std::vector<float>& v, float fLevel = 0.5f)
{
    std::vector<long> vOnsets;
    for (long i = 0; i < long(v.size()); ++i)
        if (v[size_t(i)] > fLevel && (vOnsets.empty() || i - vOnsets.back() > 2000))
            vOnsets.push_back(i);
    return vOnsets;
}
}

TEST_CASE("A loop follows the song in every mode, and stays on its beats")
{
    const TBeatFile file(Clicks(118763, 4), 4, 44100); // 89.1 beats a minute
    for (int iMode = kPliantSlicer; iMode <= kPliantPolyphonic; ++iMode) {
        CAPTURE(iMode);
        CPlayer player;
        player.Load(file.m_Ref);
        player.Turn(kPlayerSync, 1.0f);
        player.Turn(kPlayerMode, float(iMode));
        player.Turn(kPlayerCycle, 1.0f);
        player.Turn(kPlayerSwitchStart, 1.0f);
        // The host tells a rounded tempo: the song is a little faster
        TransportState song = { .lTempo = 127300, .bPlaying = true };
        if (iMode % 2) { // both count quarters, in every metre
            song.lNumerator = 6;
            song.lDenominator = 8;
        }
        // The song moves by this exact length while lTempo says 127.3. Over a minute the two drift
        // apart by about nine frames, three times what is allowed below, so a loop that goes by
        // the tempo alone and ignores the song's position fails.
        const double dBeat = 60.0 * 48000.0 / 127.3004;
        std::vector<float> v;
        while (v.size() < 48000 * 60) {
            song.lPosition = long(v.size());
            song.lSongPosition = std::llround(double(v.size()) / dBeat * kSongUnitsPerQuarter);
            SetTransportState(song);
            TProcessInfo info(song.lPosition, 480, player.m_vpIn.data(), player.m_vpOut.data(), nullptr);
            // Execute is called directly because position and song position are written by hand
            // for each block; the player's own m_Transport stays out of it.
            player->Execute(&info);
            v.insert(v.end(), player.m_vOut[0].data(), player.m_vOut[0].data() + 480);
        }
        const std::vector<long> vOnsets = Onsets(v, 0.3f);
        REQUIRE(vOnsets.size() > 120);
        // Measured from the first onset, so a delay that all clicks share doesn't count, only
        // drift and uneven spacing.
        const float fLargest = Largest(
            0, vOnsets.size(), [&](size_t i) { return float(double(vOnsets[i] - vOnsets[0]) - double(i) * dBeat); });
        CHECK(fLargest <= 3.0f);
        ResetTransportState();
    }
}

TEST_CASE("Loops lead into themselves without a click, also those that are badly cut")
{
    struct TCase
    {
        char m_acWhat[20];
        size_t m_uCut;
        float m_fTempo, m_fBend;
    };
    // The largest second difference of a sine of amplitude 0.5 at 220 Hz, about 0.00041. The table
    // allows multiples of it: a sine sped up from 120 to 133 bends 1.23 times as much, the square
    // of 133 / 120, which 1.5 still lets through.
    const float fPure = 0.5f * std::pow(2.0f * float(M_PI) * 220.0f / 48000.0f, 2.0f);
    for (const TCase& c :
         { TCase{ "seamless", 0, 120, 1.01f }, { "faster", 0, 133, 1.5f }, { "badly cut", 50, 120, 4.0f } })
        for (int iMode : { -1, int(kPliantSpeed), int(kPliantPolyphonic) }) {
            CAPTURE(c.m_acWhat);
            CAPTURE(iMode);
            std::vector<float> v = Sine(96000, 220.0f, 0.5f);
            // Two seconds hold 440 whole periods, so the uncut file joins its own start. Without
            // its first 50 frames it begins close to the sine's peak but still ends near zero, a
            // step of about 0.5 at the seam.
            v.erase(v.begin(), v.begin() + long(c.m_uCut));
            const TBeatFile file(v, 4);
            CPlayer player;
            player.m_Transport.SetTempo(double(c.m_fTempo));
            player.Load(file.m_Ref);
            player.Turn(kPlayerSync, iMode >= 0);
            player.Turn(kPlayerMode, float(std::max(iMode, 0)));
            player.Turn(kPlayerCycle, 1.0f);
            player.Turn(kPlayerSwitchStart, 1.0f);
            // Seven seconds pass the seam of the two-second loop three times. The first 4800
            // frames are left out because the start fades in; the last second must be near full
            // level, so that silence can't pass for smoothness.
            const std::vector<float> out = player.Play(48000 * 7);
            CHECK(LargestBend(out, 4800) < c.m_fBend * fPure);
            CHECK(Peak(out, 48000 * 6) > 0.45f);
        }
}

TEST_CASE("A new tempo counts at once, without a click, and the loop stays on the song's beats")
{
    const TBeatFile file(Clicks(96000, 4), 4);
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerSync, 1.0f);
    player.Turn(kPlayerCycle, 1.0f);
    player.Turn(kPlayerSwitchStart, 1.0f);
    double dBeats = 0.0, dLargest = 0.0;
    // dBeats adds up the beats that the song has passed: 96000 frames are 4 beats at 120 and 3 at
    // 90. An onset's place in beats less the nearest whole beat, turned back into frames, is how
    // far its click is off.
    for (double dTempo : { 120.0, 90.0, 91.0, 92.0, 160.0, 120.0 }) {
        player.m_Transport.SetTempo(dTempo);
        const double dBeat = 60.0 * 48000.0 / dTempo;
        const long lFrames = dTempo == 91.0 ? 480 : 96000; // a tempo that glides
        for (long l : Onsets(player.Play(lFrames), 0.3f)) {
            const double d = dBeats + double(l) / dBeat;
            KeepLargest(dLargest, (d - std::round(d)) * dBeat);
        }
        dBeats += double(lFrames) / dBeat;
    }
    CHECK(dLargest <= 3.0);

    const TBeatFile tone(Sine(96000, 220.0f, 0.5f), 4);
    player.Load(tone.m_Ref);
    player.Turn(kPlayerMode, float(kPliantSpeed));
    player.Turn(kPlayerSync, 1.0f);
    player.Play(480);
    player.Turn(kPlayerSwitchStart, 1.0f);
    player.Play(20000);
    // Each 480 frames bring a new tempo, from 120 up to 169. A tone played 169 / 120 times as fast
    // bends by about 0.0008, so the limit of 0.002 allows for the higher tone but not for a step.
    for (int i = 0; i < 50; ++i) {
        player.m_Transport.SetTempo(120.0 + i);
        CHECK(LargestBend(player.Play(480)) < 0.002f);
    }
}

TEST_CASE("Jumps that follow each other faster than they fade don't click")
{
    const TTempSoundFile file(Sine(96000, 220.0f, 0.5f));
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerCycle, 1.0f);
    player.Turn(kPlayerSwitchStart, 1.0f);
    std::vector<float> out = player.Play(4800);
    // A jump every 64 frames, or 1.3 ms. The pieces are joined to one sound so that the bend is
    // measured across their borders, too, which is where the jumps are.
    for (int i = 0; i < 20; ++i) {
        player.Turn(kPlayerPlace, 0.1f + 0.037f * float(i));
        const std::vector<float> v = player.Play(64, 64);
        out.insert(out.end(), v.begin(), v.end());
    }
    CHECK(LargestBend(out, 100) < 0.003f);
}

TEST_CASE("Without a cycle a file plays to its last frame, once, and then stands at its start")
{
    std::vector<float> v(50000, 0.25f);
    const TTempSoundFile file(v);
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerSwitchStart, 1.0f);
    for (long lBlock : { 64, 512 }) {
        const std::vector<float> out = player.Play(60000, lBlock);
        CHECK(out[49000] == doctest::Approx(0.25f));
        // Ten frames before the end there is still sound, from frame 50000 on exact silence, and
        // no step reaches 0.01: the fade lies within the file without cutting it short.
        CHECK(out[49990] > 0.0f);
        CHECK(Peak(out, 50000) == 0.0f);
        CHECK(LargestJump(out, 100) < 0.01f);
        player.Play(480);
        CHECK(player->CtrlValue(kPlayerSwitchStart) == 0.0f);
        CHECK(player->CtrlValue(kPlayerPlace) == 0.0f);
        // For the second round "here" must do the same as "start", since a file that has ended
        // stands at place 0.
        player.Turn(kPlayerSwitchHere, 1.0f);
    }
}

TEST_CASE("Starts and stops wait for beats and bars, and for a bar that is counted in")
{
    const TBeatFile file(std::vector<float>(96000, 0.25f), 4);
    struct TCase
    {
        float m_fSnap, m_fCountIn, m_fMetronome;
        long m_lStart;
        long m_lNumerator = 4, m_lDenominator = 4; // of the song
        long m_lPlay = 4800;
        bool m_bPatchStarts = false;
    };
    // A quarter is 24000 frames, a 4/4 bar 96000, and the button mostly comes at frame 4800. Snap
    // 1 waits for the next beat, 2 for the next bar. Counting in takes one full bar from the next
    // bar line on, so the sound starts at 2 * 96000. In 7/8 a beat is an eighth, 12000 frames, and
    // a bar 84000.
    for (const TCase& c : { TCase{ 0, 0, 0, 4800 },
                            { 1, 0, 0, 24000 },
                            { 2, 0, 0, 96000 },
                            { 0, 1, 0, 2 * 96000 },
                            { 0, 1, 1, 2 * 96000 },
                            { 0, 1, 0, 2 * 96000, 4, 4, 24000 }, // right on a beat
                            { 0, 1, 0, 2 * 96000, 4, 4, 60000, true },
                            { 2, 0, 0, 72000, 3, 4 },
                            { 0, 1, 0, 2 * 72000, 3, 4 },
                            { 1, 0, 0, 12000, 7, 8 },
                            { 2, 1, 0, 2 * 84000, 7, 8 } }) {
        CAPTURE(c.m_lStart);
        CAPTURE(c.m_fMetronome);
        CPlayer player;
        player.Load(file.m_Ref);
        player.Turn(kPlayerSnap, c.m_fSnap);
        player.Turn(kPlayerCountIn, c.m_fCountIn);
        player.Turn(kPlayerMetronome, c.m_fMetronome);
        player.Turn(kPlayerCycle, 1.0f);
        player.Turn(kPlayerOnPatchChange, c.m_bPatchStarts);
        player.Turn(kPlayerOnPlay, c.m_bPatchStarts);
        player.m_Transport.SetMetre(c.m_lNumerator, c.m_lDenominator);
        std::vector<float> v = player.Play(c.m_lPlay);
        player.m_FileHost.TakeReports();
        player.Turn(c.m_bPatchStarts ? kPlayerHost : kPlayerSwitchStart, 1.0f); // kHostStartsPatch
        // Blocks of 499 frames don't divide a beat, so starts fall inside blocks and must be
        // placed by the frame.
        const std::vector<float> rest = player.Play(3 * 96000 - c.m_lPlay - 480, 499);
        v.insert(v.end(), rest.begin(), rest.end());
        // Bounds lateness only, with 16 frames for the fade to become audible; the next check sees
        // to it that nothing comes early. If nothing sounds at all, find_if returns the end of v,
        // far beyond the limit.
        CHECK(std::find_if(v.begin(), v.end(), [](float f) { return f > 0.001f; }) - v.begin() - c.m_lStart <= 16);
        CHECK(Peak(v, 0, size_t(c.m_lStart)) == 0.0f);
        const std::string sReports = player.m_FileHost.TakeReports();
        const bool bClicks = c.m_fCountIn > c.m_fMetronome; // the host, meanwhile
        CHECK((sReports.find("-9997:6") != std::string::npos) == bClicks);
        CHECK((sReports.find("-9996:6") != std::string::npos) == bClicks);
    }

    CPlayer jumped; // counts in to a bar of the new place, also before the first beat there
    jumped.Load(file.m_Ref);
    jumped.Turn(kPlayerCountIn, 1.0f);
    jumped.Turn(kPlayerCycle, 1.0f);
    jumped.Play(31200);
    // Quarter 6.5 lies in the bar from 4 to 8, so the bar from 8 to 12 is counted in. From 6.5 to
    // 12 there are 5.5 * 24000 = 132000 frames, of which 480 have passed when the button comes.
    jumped.m_Transport.JumpTo(6.5);
    jumped.Play(480);
    jumped.Turn(kPlayerSwitchStart, 1.0f);
    const std::vector<float> vJumped = jumped.Play(6 * 24000);
    const long lBegins =
        std::find_if(vJumped.begin(), vJumped.end(), [](float f) { return f > 0.001f; }) - vJumped.begin();
    CHECK(std::abs(lBegins - (132000 - 480)) <= 16); // quarter 12

    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerCycle, 1.0f);
    player.Turn(kPlayerSwitchStart, 1.0f);
    player.Turn(kPlayerSnap, 2.0f);
    player.Play(48000);
    player.Turn(kPlayerStopBeforeSnap, 1.0f);
    const std::vector<float> v = player.Play(96000);
    CHECK(v[47990] == doctest::Approx(0.25f));
    CHECK(Peak(v, 48300) == 0.0f);

    CPlayer empty; // nothing begins that the host could count in
    empty.m_Transport.Stop();
    empty.Play(480);
    empty.Turn(kPlayerCountIn, 1.0f);
    empty.m_FileHost.TakeReports();
    empty.Turn(kPlayerPlay, 1.0f);
    CHECK(empty.m_FileHost.TakeReports().find("-9997") == std::string::npos);
}

TEST_CASE("The host's song and patches start it, and it goes on after a reset")
{
    // A ramp from 0 to 1, so a sample tells its place: frame 24000 of 96000 has 0.25.
    std::vector<float> v(96000);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(i) / 96000.0f;
    const TTempSoundFile file(v);
    CPlayer player;
    player.Load(file.m_Ref);
    player.m_Transport.Stop();
    player.Play(480);
    player.m_FileHost.TakeReports();
    MainLoop::Advance(1.0); // another player may just have asked
    player.Turn(kPlayerSwitchStart, 1.0f);
    CHECK(player.m_FileHost.TakeReports().find("-9994:6") != std::string::npos); // the song is to start
    // A start that is pressed while the song stands is kept, not lost: it stays silent for now and
    // comes when the song plays, even with a reset in between.
    CHECK(Peak(player.Play(4800)) == 0.0f);
    player.m_Transport.Play();
    player->Reset(); // as hosts do when they start
    CHECK(player.Play(24000).back() == doctest::Approx(0.25f));

    player->Reset();
    player.m_Transport.Stop();
    player.Play(480);
    player.Turn(kPlayerHost, kHostContinuesSong);
    player.m_Transport.Play();
    // 0.25 and another 9600 of 96000 frames: the file goes on where the reset caught it instead of
    // beginning anew.
    CHECK(player.Play(9600).back() == doctest::Approx(0.35f));

    const struct
    {
        long m_lOption;
        float m_fCommand;
    } aCases[] = { { kPlayerOnPlay, 3 }, { kPlayerOnPatchChange, 5 }, { kPlayerOnPatchChange, 1 } };
    // The host's command must sound with its option on and stay silent with it off. The player is
    // stopped before each round and the option cleared after it, so no round depends on the one
    // before.
    for (const auto& c : aCases)
        for (float fOption : { 0.0f, 1.0f }) {
            CAPTURE(c.m_fCommand);
            player.Turn(kPlayerStop, 1.0f);
            player.Play(4800);
            player.Turn(c.m_lOption, fOption);
            player.Turn(kPlayerHost, c.m_fCommand);
            CHECK((Peak(player.Play(4800)) > 0.0f) == (fOption != 0.0f));
            player.Turn(c.m_lOption, 0.0f);
        }
    player.Turn(kPlayerHost, kHostStopsPatch);
    player.Play(4800);
    player.Turn(kPlayerSwitchStart, 1.0f);
    CHECK(Peak(player.Play(4800)) == 0.0f);
}

TEST_CASE("The song brings a file in where it was told to last")
{
    std::vector<float> v(96000 * 4);
    // The ramp begins at 0.1, so that the file's first frames differ from silence. It rises by 0.5
    // in eight seconds, 1/16 a second, which place turns back: 0.225 is second 2.
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = 0.1f + float(i) / float(2 * v.size());
    const TTempSoundFile file(v), other(v);
    CPlayer saved;
    saved.Load(other.m_Ref);
    const std::vector<char> vOther = saved.Save();
    constexpr double kSilent = -1.0;
    // Plays one block and reads its last frame, 479 frames or just under 0.01 s behind the point
    // where the file came in. The checks allow for that much even where 0.0 is expected.
    const auto place = [](CPlayer& player) { // seconds
        const float f = player.Play(480).back();
        return f == 0.0f ? kSilent : 16.0 * (double(f) - 0.1);
    };

    // It played when the host reset it
    struct TReset
    {
        char m_acWhat[32];
        std::function<void(CPlayer&)> m_Meanwhile;
        double m_dBegin;
    };
    // m_dBegin is where the song must bring the file in after m_Meanwhile: 2.0 is where the reset
    // caught it, 4.0 the middle that was chosen since, and kSilent means that the event has
    // cancelled the return.
    const TReset aResets[] = {
        { "nothing", [](CPlayer&) {}, 2.0 },
        { "\"Stop\"", [](CPlayer& p) { p.Turn(kPlayerStop, 1.0f); }, kSilent },
        { "another patch", [](CPlayer& p) { p.Turn(kPlayerHost, kHostStopsPatch); }, kSilent },
        { "another group", [](CPlayer& p) { p.Turn(kPlayerStopBeforeSnap, 1.0f); }, kSilent },
        { "its patch again", [](CPlayer& p) {
            p.Turn(kPlayerHost, kHostStopsPatch);
            p.Play(480);
            p.Turn(kPlayerHost, kHostStartsPatch);
        }, 2.0 },
        { "another place", [](CPlayer& p) { p.Turn(kPlayerPlace, 0.5f); }, 4.0 },
        { "\"Play from Start\"", [](CPlayer& p) { p.Turn(kPlayerPlay, 1.0f); }, 0.0 },
        { "its setting again", [](CPlayer& p) { p.LoadSetting(p.Save()); }, kSilent },
        { "another setting", [&](CPlayer& p) { p.LoadSetting(vOther); }, kSilent },
        { "another file", [&](CPlayer& p) { p.Load(other.m_Ref); }, kSilent },
    };
    // A pass with 0 frames runs no block, so the event is also tried directly after the stop and
    // directly before the song's start, when its commands may still be waiting for a block.
    for (const TReset& c : aResets)
        for (const auto& [lReset, lFrames] : { std::pair(480, 480), { 480, 0 }, { 0, 480 } }) { // before and after it
            CAPTURE(c.m_acWhat);
            CAPTURE(lReset);
            CAPTURE(lFrames);
            CPlayer player;
            player.Load(file.m_Ref);
            player.Turn(kPlayerSwitchStart, 1.0f);
            player.Play(96000);
            player->Reset();
            player.m_Transport.Stop();
            player.Play(lReset);
            c.m_Meanwhile(player);
            player.Play(lFrames);
            player.Turn(kPlayerHost, kHostContinuesSong);
            player.m_Transport.Play();
            CHECK(place(player) == doctest::Approx(c.m_dBegin).epsilon(0.01).scale(1.0));
        }

    // Or it would start with the song anyway, from where "Play from" says
    for (const long lButton : { kPlayerPlay, kPlayerSwitchHere, kPlayerStop })
        for (const float fPlayFrom : { 0.0f, 1.0f })
            for (const long lLater : { 0, 1440 }) {
                CAPTURE(lButton);
                CAPTURE(fPlayFrom);
                CAPTURE(lLater);
                CPlayer player;
                player.Load(file.m_Ref);
                player.Turn(kPlayerOnPlay, 1.0f);
                player.Turn(kPlayerPlayFrom, fPlayFrom);
                player.m_Transport.Stop();
                player.Turn(kPlayerPlace, 0.5f);
                player.Play(480);
                player.Turn(lButton, 1.0f);
                player.Play(lLater);
                player.Turn(kPlayerHost, kHostStartsSong);
                player.m_Transport.Play();
                // "Play" settles on the start and "here" on the chosen middle, second 4 of 8,
                // whatever "Play from" says. Only after "Stop" does "Play from" decide, with 1 for
                // the start. An lLater of 1440 gives the button three blocks before the song's
                // command comes, 0 gives it none.
                const bool bFromStart = lButton == kPlayerPlay || (lButton == kPlayerStop && fPlayFrom == 1.0f);
                CHECK(place(player) == doctest::Approx(bFromStart ? 0.0 : 4.0).epsilon(0.01).scale(1.0));
            }

    // A patch as well, also when it was left a moment ago
    for (const long lAway : { 0, 4800 }) {
        CAPTURE(lAway);
        CPlayer player;
        player.Load(file.m_Ref);
        player.Turn(kPlayerPlayFrom, 1.0f);
        player.Turn(kPlayerOnPatchChange, 1.0f);
        player.Turn(kPlayerPlace, 0.5f);
        player.Turn(kPlayerSwitchHere, 1.0f);
        player.Play(4800);
        player.Turn(kPlayerHost, kHostStopsPatch);
        player.Play(lAway);
        player.Turn(kPlayerHost, kHostStartsPatch);
        // It was at about second 4.1 when the patch stopped. It still has to begin at 0, even when
        // stop and start come without a block between them.
        CHECK(place(player) == doctest::Approx(0.0).epsilon(0.01).scale(1.0));
    }

    // And another setting's file where the song is, also in place of one that plays
    saved.Turn(kPlayerPlayFrom, 3.0f);
    saved.Turn(kPlayerOnPatchChange, 1.0f);
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerSwitchStart, 1.0f);
    player.Play(96000);
    player.LoadSetting(saved.Save());
    player.Turn(kPlayerHost, kHostSelectsPatch);
    // With 3 for "Play from" the new file joins where the song is: 96000 frames have passed, so at
    // second 2.
    CHECK(place(player) == doctest::Approx(2.0).epsilon(0.01).scale(1.0));
}

TEST_CASE("A patch that is selected again begins its file anew, at the point that everything waits for")
{
    std::vector<float> v(96000 * 4);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = 0.1f + float(i) / float(2 * v.size());
    const TBeatFile file(v, 16);
    for (float fSnap : { 0.0f, 2.0f }) {
        CAPTURE(fSnap);
        CPlayer player;
        player.Load(file.m_Ref);
        player.Turn(kPlayerSync, 1.0f);
        player.Turn(kPlayerSnap, fSnap);
        player.Turn(kPlayerOnPatchChange, 1.0f);
        player.Turn(kPlayerHost, kHostSelectsPatch);
        player.Play(96000 + 48000);
        for (float fCommand : { 2.0f, 1.0f, 5.0f }) {
            player.Turn(kPlayerHost, fCommand);
            player.Play(480);
        }
        player.Play(48000 - 3 * 480);
        // With snap 2 the commands wait for the bar line at frame 192000, so 4800 frames have
        // played at the end and the level is 0.106. Without snap 52320 frames have played since
        // the new start, 0.168. A file that had simply gone on would be at 0.356.
        const float fSince = fSnap == 0.0f ? 52800.0f - 480.0f : 4800.0f;
        CHECK(player.Play(4800).back() == doctest::Approx(0.1f + fSince / 768000.0f).epsilon(0.01));
    }
}

TEST_CASE("With a cycle every file goes round, also the next one")
{
    const TTempSoundFile file(std::vector<float>(24000, 0.25f)), next(std::vector<float>(24000, 0.25f));
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerCycle, 1.0f);
    player.Play(480);
    player.Load(next.m_Ref);
    player.Turn(kPlayerOnPatchChange, 1.0f);
    player.Turn(kPlayerHost, kHostStartsPatch);
    player.Play(60000);
    CHECK(player.Play(480).back() == doctest::Approx(0.25f));
}

TEST_CASE("Without markers it steps from where it stands by eight bars or 20 seconds")
{
    // 152 beats in 608000 frames are 4000 frames a beat, half a second at this rate. The other
    // file has no beats and is measured in seconds.
    const TBeatFile bars(std::vector<float>(38 * 4 * 4000, 0.1f), 152, 8000);
    const TTempSoundFile seconds(std::vector<float>(70 * 8000, 0.1f), 8000);
    struct TCase
    {
        TTempSoundFile const& m_File;
        double m_dLength, m_dBar, m_dFrom;
        long m_lButton;
        double m_dTo;
    };
    // Eight bars are 32 beats in 4/4 and 24 in 3/4. They count from the start of the bar: from 50,
    // in the bar that begins at 48, "Next" goes to 80.
    for (const TCase& c : { TCase{ bars, 152, 4, 32, kPlayerNext, 64 },
                            { bars, 152, 4, 48, kPlayerNext, 80 },
                            { bars, 152, 4, 48, kPlayerPrevious, 16 },
                            { bars, 152, 4, 50, kPlayerNext, 80 },
                            { bars, 152, 3, 33, kPlayerNext, 57 },
                            { seconds, 70, 1, 23, kPlayerNext, 43 },
                            { seconds, 70, 1, 23, kPlayerPrevious, 3 } }) {
        CAPTURE(c.m_dFrom);
        CPlayer player;
        player.Load(c.m_File.m_Ref);
        // An m_dBar of 1 marks the file that is measured in seconds; length, start and goal are
        // beats otherwise. The control holds a fraction of the length, so beat 64 of 152 reads as
        // 0.421.
        player.Turn(kPlayerSync, c.m_dBar > 1 ? 1.0f : 0.0f);
        player.m_Transport.SetMetre(long(c.m_dBar), 4); // the song's
        player.Play(480);
        player.Shell().Seek(c.m_dFrom);
        player.Turn(c.m_lButton, 1.0f);
        CHECK(double(player->CtrlValue(kPlayerPlace)) * c.m_dLength == doctest::Approx(c.m_dTo).epsilon(0.001));
    }
}

TEST_CASE("The user fades it out and back in, and starts it anew meanwhile")
{
    const TTempSoundFile file(std::vector<float>(96000, 0.25f));
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerCycle, 1.0f);
    player.Turn(kPlayerFadeTime, 1.0f);
    player.Turn(kPlayerSwitchStart, 1.0f);
    player.Play(4800);
    player.Turn(kPlayerFadeOut, 1.0f);
    // The fade lasts a second, and the level goes with the square of what is left of it: after
    // 24000 of 48000 frames half is left, so the file's 0.25 is multiplied by 0.5 * 0.5.
    CHECK(player.Play(24000).back() == doctest::Approx(0.25f * 0.25f).epsilon(0.01));
    CHECK(player->CtrlValue(kPlayerFadeOut) == 1.0f);
    player.Turn(kPlayerFadeOut, 0.0f); // back
    CHECK(player.Play(50000).back() == doctest::Approx(0.25f));
    CHECK(player.Shell().Engine().transportMode() == kLooperPlaying);
    CHECK(player->CtrlValue(kPlayerFadeOut) == 0.0f);
    player.Turn(kPlayerFadeOut, 1.0f);
    player.Play(24000);
    player.Turn(kPlayerPlace, 0.5f); // the fade goes on there
    // 36000 frames of the fade have passed, a quarter is left, and its square is 0.0625. The jump
    // has neither ended the fade nor begun it anew.
    CHECK(player.Play(12000).back() == doctest::Approx(0.25f * 0.0625f).epsilon(0.01));
    player.Turn(kPlayerFadeOut, 0.0f);
    player.Turn(kPlayerStop, 1.0f);
    player.Play(480);
    player.Turn(kPlayerPlay, 1.0f);
    CHECK(player.Play(480).back() == doctest::Approx(0.25f));
    player.Turn(kPlayerFadeOut, 1.0f);
    player.Play(48480);
    CHECK(player.Play(480).back() == 0.0f);
    CHECK(player.Shell().Engine().transportMode() == kLooperStopped);
}

TEST_CASE("It plays from marker to marker, waits for them, and steps between them")
{
    // Each second has a level of its own
    std::vector<float> v(48000 * 8);
    // The first second has level 0.1 and the eighth 0.8, so ten times a sample is the number of
    // the second, counted from 1.
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = 0.1f * float(1 + i / 48000);
    const TBeatFile file(v, 16);
    CPlayer player;
    player.Load(file.m_Ref);
    CLoopPlayerShell& shell = player.Shell();
    const auto notify = [&](long lCode, double dPosition, char const* pName) {
        const KolxReleaseScope scope;
        VXPlugInUserDataCpp_Dictionary data;
        data.SetValueForKey(KolxLend(KolxNumberWithFloat(float(dPosition))), "position");
        data.SetValueForKey(KolxLend(KolxStringCreate(pName)), "name");
        shell.Notify(lCode, data);
    };
    // doctest runs this body from the top for each SUBCASE, so each one gets a new player with
    // just these three markers.
    notify(CLoopPlayerShell::kNewsAddMarker, 2.0, "Verse");
    notify(CLoopPlayerShell::kNewsAddMarker, 4.0, "Chorus");
    notify(CLoopPlayerShell::kNewsAddMarker, 6.0, "Coda");
    // The file's start counts as a place to go to as well. The control is one ahead of MarkerText:
    // "Verse" is text 1 but value 2, and "Coda" is value 4.
    CHECK(player->CtrlGetRange(kPlayerGotoMarker) == 4);
    CHECK(shell.MarkerText(2) == "Chorus");
    const auto at = [&] { return std::lround(10.0f * player.Play(480).back()); }; // the second that plays

    SUBCASE("A cycle lasts from marker to marker")
    {
        player.Turn(kPlayerCycle, 1.0f);
        player.Turn(kPlayerGotoMarker, 2.0f);
        player.Turn(kPlayerSwitchHere, 1.0f);
        // "Verse" lasts from 2.0 to 4.0, the third and fourth second. at() itself plays 480 frames
        // and the next call fills them up to 48000, so the rounds stay in step with the seconds.
        for (int i = 0; i < 5; ++i) {
            CHECK(at() == 3);
            player.Play(48000 - 480);
            CHECK(at() == 4);
            player.Play(48000 - 480);
        }
        CHECK(shell.MarkerText(long(player->CtrlValue(kPlayerCurrentMarker))) == "Verse");
        CHECK(shell.MarkerText(long(player->CtrlValue(kPlayerUpcomingMarker))) == "Verse");
        player.Turn(kPlayerNext, 1.0f);
        CHECK(at() == 5);
        player.Play(96000);
        CHECK(at() == 5);
    }
    SUBCASE("A jump waits for the next marker")
    {
        player.Turn(kPlayerSnap, 3.0f);
        player.Turn(kPlayerSwitchStart, 1.0f);
        player.Play(24000);
        player.Turn(kPlayerGotoMarker, 4.0f); // "Coda"
        CHECK(at() == 1);
        player.Play(48000 - 480);
        CHECK(at() == 2);
        const std::vector<float> out = player.Play(24000);
        // 72480 frames have played, so the marker at 96000 is 23520 frames ahead. The second
        // second, 0.2, goes on until there, and two frames behind it "Coda" must already be heard
        // at 0.7.
        CHECK(out[23520 - 300] == doctest::Approx(0.2f).epsilon(0.1));
        CHECK(out[23520 + 2] == doctest::Approx(0.7f).epsilon(0.1));
        CHECK(shell.Engine().isPlaying());
    }
    SUBCASE("Back goes to the start of the part, and pressed again one further")
    {
        player.Turn(kPlayerGotoMarker, 4.0f);
        player.Turn(kPlayerSwitchHere, 1.0f);
        player.Play(48000);
        CHECK(at() == 8);
        // The first press goes to the start of "Coda". The others follow before the main loop's
        // clock has been advanced, so each goes one marker further back instead of returning to
        // the part just reached. At the file's start it stays.
        for (long lExpected : { 7, 5, 3, 1, 1 }) {
            player.Turn(kPlayerPrevious, 1.0f);
            CHECK(at() == lExpected);
        }
        MainLoop::Advance(1.0);
        player.Turn(kPlayerNext, 1.0f);
        CHECK(at() == 3);
    }
    SUBCASE("Steps count from the place that was chosen last")
    {
        player.Turn(kPlayerSwitchStart, 1.0f);
        CHECK(at() == 1);
        player.Turn(kPlayerNext, 1.0f);
        CHECK(at() == 3);
        player.Turn(kPlayerReturn, 1.0f);
        CHECK(at() == 1);
        player.Turn(kPlayerNext, 1.0f);
        CHECK(at() == 3);
        player.Turn(kPlayerNext, 1.0f);
        player.Turn(kPlayerPlace, 3.5f / 8.0f);
        CHECK(at() == 4);
        for (long lExpected : { 3, 1 }) {
            player.Turn(kPlayerPrevious, 1.0f);
            CHECK(at() == lExpected);
        }
        // Also while a step waits for its bar
        player.Turn(kPlayerPlace, 2.5f / 8.0f);
        at();
        // From here on steps wait for a bar line, yet each counts from the goal of the one before:
        // "Verse" to "Chorus", back to "Verse", back to the start. A place below 0.25 is before
        // second 2, where "Verse" begins.
        player.Turn(kPlayerSnap, 2.0f);
        for (long lButton : { kPlayerNext, kPlayerPrevious, kPlayerPrevious })
            player.Turn(lButton, 1.0f);
        player.Play(96000);
        CHECK(player->CtrlValue(kPlayerPlace) < 0.25f);
    }
    SUBCASE("A cycle that is switched on goes round the part that comes next, and not before it does")
    {
        player.Turn(kPlayerSnap, 2.0f);
        player.Turn(kPlayerPlace, 5.0f / 8.0f);
        player.Turn(kPlayerSwitchHere, 1.0f);
        player.Play(24000);
        player.Turn(kPlayerGotoMarker, 2.0f); // "Verse"
        player.Turn(kPlayerCycle, 1.0f);
        // Jump and cycle wait together for the bar line at frame 96000. Until then the old part
        // goes on; after it the two seconds of "Verse" go round.
        CHECK(at() == 6);
        player.Play(96000 - 24000);
        for (int i = 0; i < 5; ++i) {
            CHECK(at() == 3);
            player.Play(48000 - 480);
            CHECK(at() == 4);
            player.Play(48000 - 480);
        }
    }
    SUBCASE("A setting begins at its start and cycles its own part, whatever played before")
    {
        player.Turn(kPlayerSync, 1.0f);
        player.Turn(kPlayerMode, float(kPliantSpeed));
        player.Turn(kPlayerCycle, 1.0f);
        player.Turn(kPlayerOnPatchChange, 1.0f);
        const std::vector<char> vSetting = player.Save();
        const TTempSoundFile before(std::vector<float>(48000 * 8, 0.05f));
        CPlayer fresh, used;
        used.Load(before.m_Ref);
        used.Turn(kPlayerPlace, 0.5f);
        used.Turn(kPlayerSwitchHere, 1.0f);
        used.Play(4800);
        // One player has never had a file, the other was in the middle of a different one. Both
        // must begin at the first second and turn back at "Verse" after two. Samples are taken in
        // the middle of a second, away from the seams.
        for (CPlayer* p : { &fresh, &used }) {
            p->Turn(kPlayerHost, kHostStopsPatch);
            p->LoadSetting(vSetting);
            p->Turn(kPlayerHost, kHostStartsPatch);
            for (long lExpected : { 1, 2, 1, 2 })
                CHECK(std::lround(10.0f * p->Play(48000)[24000]) == lExpected);
        }
    }
    SUBCASE("It plays as if it had run since the song's start")
    {
        player.m_Transport.JumpTo(2.0 * 11.25); // quarters: 3.25 s of the second pass
        player.Turn(kPlayerSwitchRelative, 1.0f);
        CHECK(at() == 4);
        player.Play(48000);
        CHECK(at() == 5);
    }
}

TEST_CASE("What begins at a bar has its first hit, also when the bar falls between frames or the file ends there")
{
    const TBeatFile hits(Clicks(96000, 4), 4), sound(std::vector<float>(96000, 0.25f), 4);
    CPlayer player;
    player.Load(hits.m_Ref);
    player.Turn(kPlayerSync, 1.0f);
    player.Turn(kPlayerSnap, 2.0f);
    player.m_Transport.SetTempo(121.337);
    player.Play(480);
    player.Turn(kPlayerSwitchRelative, 1.0f);
    const std::vector<float> out = player.Play(96000, 64);
    // The bar line lies at frame 94942.2 of the song, of which 480 frames have passed. Within 20
    // frames the click must exceed 0.7, close to its peak of 0.79, so the start must not fade its
    // attack away.
    const long lBar = long(96000 * 120.0 / 121.337) - 480;
    CHECK(Peak(out, 0, size_t(lBar - 1)) == 0.0f);
    CHECK(Peak(out, size_t(lBar), size_t(lBar + 20)) > 0.7f);

    CPlayer once;
    once.Load(sound.m_Ref);
    once.Turn(kPlayerSnap, 2.0f);
    once.Turn(kPlayerSwitchStart, 1.0f);
    once.Play(48000, 64);
    // Pressed half-way, it waits for frame 96000, where the one-bar file also ends. Sound 4800
    // frames later means that the new start has won over the end.
    once.Turn(kPlayerPlay, 1.0f); // anew, at the next bar
    CHECK(once.Play(52800, 64).back() == doctest::Approx(0.25f));
}

TEST_CASE("A place that was asked for counts when more is asked for at once, by one player or by its group")
{
    std::vector<float> v(96000);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(i) / 96000.0f;
    const TBeatFile file(v, 4);
    CPlayer a, b;
    for (CPlayer* p : { &a, &b }) {
        p->Load(file.m_Ref);
        p->Turn(kPlayerSync, 1.0f);
        p->Turn(kPlayerMode, float(kPliantSpeed));
        p->Turn(kPlayerGroup, 1.0f);
        p->Play(480);
    }
    // Ten blocks move a player by 4800 of 96000 frames, 0.05 on the ramp. Run is used instead of
    // Play, so the second player has to follow without idle calls.
    const auto play = [&](float fExpected) {
        for (CPlayer* p : { &a, &b }) {
            for (int i = 0; i < 10; ++i)
                p->Run(480);
            CHECK(p->m_vOut[0][479] == doctest::Approx(fExpected).epsilon(0.01));
        }
    };
    a.Turn(kPlayerSwitchStart, 1.0f);
    play(0.05f);
    // Place and cycle are turned before the next block. The second must not cancel the first: the
    // jump to 0.5 has to happen, plus 0.05 for the ten blocks.
    a.Turn(kPlayerPlace, 0.5f);
    a.Turn(kPlayerCycle, 1.0f);
    play(0.55f);
    a.Turn(kPlayerSwitchHere, 1.0f); // it plays already
    play(0.6f);
}

TEST_CASE("A place that is chosen right behind the end of the file stays, in the whole group")
{
    const TTempSoundFile file(std::vector<float>(48000, 0.25f));
    CPlayer a, b;
    for (CPlayer* p : { &a, &b }) {
        p->Load(file.m_Ref);
        p->Turn(kPlayerGroup, 1.0f);
        p->Play(480);
    }
    a.Turn(kPlayerSwitchStart, 1.0f);
    // 52800 frames are more than the file's 48000, so it has ended, but no idle call has dealt
    // with that yet. The one that comes later must not put the place back to 0 over the 0.5 chosen
    // meanwhile.
    for (int i = 0; i < 110; ++i)
        for (CPlayer* p : { &a, &b })
            p->Run(480); // and no idle pass
    a.Turn(kPlayerPlace, 0.5f);
    for (CPlayer* p : { &a, &b }) {
        p->Play(480);
        CHECK((*p)->CtrlValue(kPlayerPlace) == doctest::Approx(0.5f));
    }
}

TEST_CASE("A group plays along from where the song is")
{
    std::vector<float> v(96000);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(i) / 96000.0f;
    const TTempSoundFile file(v);
    CPlayer a, b;
    for (CPlayer* p : { &a, &b }) {
        p->Load(file.m_Ref);
        p->Turn(kPlayerGroup, 1.0f);
        p->Play(24000);
    }
    a.Turn(kPlayerSwitchRelative, 1.0f);
    // The song is at frame 24000 when the button comes, so 24000 frames later both must be
    // half-way through the file. A start from its beginning would give 0.25.
    for (CPlayer* p : { &a, &b })
        CHECK(p->Play(24000).back() == doctest::Approx(0.5f));
}

TEST_CASE("Players of a group start in the same block and go to the same places; another group stops")
{
    const TTempSoundFile file(Noise(96000, 0.5f));
    CPlayer a, b, other;
    for (CPlayer* p : { &a, &b, &other }) {
        p->Load(file.m_Ref);
        p->Turn(kPlayerCycle, 1.0f);
        p->Turn(kPlayerGroup, p == &other ? 2.0f : 1.0f);
        p->Play(480);
    }
    other.Turn(kPlayerSwitchStart, 1.0f);
    other.Play(4800);
    CHECK(Peak(other.Play(480)) > 0.1f);
    a.Turn(kPlayerSwitchStart, 1.0f);
    // With noise even a shift by one frame makes a difference, so exactly 0 means that both play
    // the same frames of the file at the same time.
    const auto same = [&] {
        const std::vector<float> vA = a.Play(9600), vB = b.Play(9600);
        CHECK(Peak(vA, 4800) > 0.1f);
        CHECK(Difference(vA, vB) == 0.0f);
    };
    same();
    CHECK(b->CtrlValue(kPlayerSwitchStart) == 1.0f);
    other.Play(4800);
    CHECK(Peak(other.Play(480)) == 0.0f);
    a.Turn(kPlayerPlace, 0.5f);
    same();
    b.Turn(kPlayerSwitchStart, 0.0f);
    for (CPlayer* p : { &a, &b }) {
        p->Play(4800);
        CHECK(Peak(p->Play(480)) == 0.0f);
    }
}

TEST_CASE("Players of a group start together when the button comes between their blocks, however long those are")
{
    const TTempSoundFile file(Noise(96000, 0.5f));
    for (const bool bReset : { false, true }) { // else they have had blocks before
        CAPTURE(bReset);
        CPlayer a(4096), b(4096);
        for (CPlayer* p : { &a, &b }) {
            p->Load(file.m_Ref);
            p->Turn(kPlayerGroup, 1.0f);
            p->Play(4096, 4096);
            if (bReset)
                (*p)->Reset();
        }
        // Puts this player one block ahead: the button comes after its block and before the
        // other's block for the same frames. That one must stay silent, or the other player would
        // start 4096 frames early.
        a.Play(4096, 4096);
        a.Turn(kPlayerSwitchStart, 1.0f);
        CHECK(Peak(b.Play(4096, 4096)) == 0.0f);
        CHECK(Difference(a.Play(8192, 4096), b.Play(8192, 4096)) == 0.0f);
    }
}

TEST_CASE("Letting go of a button keeps nobody of the group waiting")
{
    const TTempSoundFile file(Noise(96000, 0.5f));
    CPlayer a(4096), b(4096);
    for (CPlayer* p : { &a, &b }) {
        p->Load(file.m_Ref);
        p->Turn(kPlayerGroup, 1.0f);
        p->Play(4096, 4096);
    }
    b.Play(4096, 4096);
    // The other player is a block ahead now. The button is held for two blocks, of which the
    // second sounds, and released before the other has had that second block. It must still give
    // the same samples there.
    a->GetController(kPlayerPlay)->ChangeMouseState(true, nullptr, -1);
    a.Turn(kPlayerPlay, 1.0f);
    a.Play(4096, 4096);
    const std::vector<float> vA = a.Play(4096, 4096);
    a->GetController(kPlayerPlay)->ChangeMouseState(false, nullptr, -1);
    CHECK(Peak(vA) > 0.1f);
    CHECK(Difference(vA, b.Play(4096, 4096)) == 0.0f);
}

TEST_CASE("A group that the song tells to play begins on that bar line, also those who have had their block already")
{
    std::vector<float> v(8 * 24000); // tells how many beats it has played
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = 0.1f + 0.8f * float(i) / float(v.size());
    const TBeatFile file(v, 8);
    const CTestHome home("Music");
    for (const bool bRecorders : { false, true })
        for (const bool bSongStarts : { false, true })
            for (const int iBefore : { 0, 1 }) // whose block automation comes before
                for (const long lBlock : { 480L, 700L }) {
                    CAPTURE(bRecorders);
                    CAPTURE(bSongStarts);
                    CAPTURE(iBefore);
                    CAPTURE(lBlock);
                    CFileHost host;
                    CTestPlugIn a(bRecorders ? NewInstanceCLoopRecorderShell() : NewInstanceCLoopPlayerShell(), 0,
                                  48000.0f, lBlock),
                        b(NewInstanceCLoopPlayerShell(), 0, 48000.0f, lBlock);
                    CTestPlugIn* const apAll[] = { &a, &b };
                    // Recorder and player number their controls differently, so both indices are
                    // passed. Values go in as the host's automation, which may fall between the
                    // blocks of two plug-ins.
                    const auto turn = [&](CTestPlugIn& p, long lRecorder, long lPlayer, float fValue) {
                        p->GetController(int(&p == &a && bRecorders ? lRecorder : lPlayer))
                            ->SetValue(fValue, CCTRLController::kModeHost, nullptr, -1, kSourceAutomation);
                    };
                    for (CTestPlugIn* p : apAll) {
                        p->m_pPlugIn->SetHost(&host);
                        p->m_Transport.SetTempo(120.0);
                        if (!bSongStarts)
                            p->m_Transport.Play();
                        turn(*p, kRecHost, kPlayerHost, kHostStartsPatch);
                        if (p == &a && bRecorders)
                            static_cast<CLoopRecorderFX*>(static_cast<CLoopRecorderShell&>(**p).GetLoopEngine())
                                ->ImportFile(file.m_Ref);
                        else
                            (*p)->SetUsedFiles({ file.m_Ref }, {}, false);
                        turn(*p, kRecSync, kPlayerSync, 1.0f);
                        turn(*p, kRecSnap, kPlayerSnap, float(kSnapBar));
                        // Both shall begin at the file's start, which is 0 for the recorder but 1
                        // for the player.
                        turn(*p, kRecPlayFrom, kPlayerPlayFrom, p == &a && bRecorders ? 0.0f : 1.0f);
                        turn(*p, kRecGroup, kPlayerGroup, 1.0f);
                    }
                    // In a running song the button comes in the block that holds the bar line at
                    // frame 96000. With 480 frames that is block 200, which begins on the line;
                    // with 700 it is block 137, which begins at 95900 and has the line at its
                    // frame 100.
                    const long lPress = bSongStarts ? 20 : 96000 / lBlock, lEnd = lPress + 60000 / lBlock;
                    for (long l = 0; l <= lEnd; ++l)
                        for (int i = 0; i < 2; ++i) {
                            // With iBefore 1 the first plug-in has had this block already and the
                            // bar line with it. It has to come in later, as far into the file as
                            // the line then lies behind.
                            if (l == lPress && i == iBefore)
                                turn(a, kRecPlay, kPlayerPlay, 1.0f);
                            if (l == lPress && bSongStarts)
                                apAll[i]->m_Transport.Play();
                            apAll[i]->Run(lBlock);
                        }
                    // Beats since the bar line: the whole position if the song has just started,
                    // else what exceeds the first bar's four. The tolerance is about 0.007 beats
                    // or 170 frames, so a plug-in that plays a block behind fails.
                    const double dBeats = a.m_Transport.Position() - (bSongStarts ? 0.0 : 4.0);
                    for (CTestPlugIn* p : apAll)
                        CHECK((p->m_vOut[0][size_t(lBlock) - 1] - 0.1f) * 10.0f ==
                              doctest::Approx(dBeats).epsilon(0.002));
                }
}

TEST_CASE("The song's \"Play\" counts again where the file has just ended, without idle calls, too")
{
    const TBeatFile file(std::vector<float>(96000, 0.25f), 4);
    for (const long lBlock : { 128L, 480L, 1000L, 2048L }) {
        CAPTURE(lBlock);
        CPlayer player(lBlock);
        player.Load(file.m_Ref);
        player.Turn(kPlayerSync, 1.0f);
        player.Turn(kPlayerSnap, float(kSnapBar));
        for (long l = 0; l < 3 * 96000; l += lBlock) {
            // Both sides round up to whole bars, before and behind the block. They differ if a bar
            // line lies on the block's first frame or inside it: with 1000 frames the block at
            // 96000 counts, the one at 95000, which ends on the line, doesn't.
            if ((l + 95999) / 96000 != (l + lBlock + 95999) / 96000) // the block holds a bar line
                player->CtrlSetFaderPosition(kPlayerSwitchStart, 1, kSourceAutomation);
            player.Run(lBlock);
            // The file is one bar long and ends just where the button comes again. Sound in the
            // middle of the bar means that each press was taken although the player still counted
            // as playing.
            if (l % 96000 > 24000 && l % 96000 < 72000)
                CHECK(player.m_vOut[0][0] == doctest::Approx(0.25f));
        }
    }
}

TEST_CASE("A hit at a marker has its attack, and what stands on a marker is shown there")
{
    std::vector<float> v(175231), chord = Sine(96000, 110.0f, 0.3f); // beats fall between frames
    for (size_t b = 0; b < 32; ++b)
        for (size_t i = 0; i < 2000; ++i)
            v[size_t(std::ceil(double(b) * 175231.0 / 32.0)) + i] = 0.9f * std::exp(-0.002f * float(i));
    const TBeatFile hits(v, 32);
    const TTempSoundFile plain(chord);
    CPlayer player;
    const auto mark = [&](float fPosition) {
        const KolxReleaseScope scope;
        VXPlugInUserDataCpp_Dictionary data;
        data.SetValueForKey(KolxLend(KolxNumberWithFloat(fPosition)), "position");
        player->Notify(CLoopPlayerShell::kNewsAddMarker, data);
    };
    player.Load(hits.m_Ref);
    player.Turn(kPlayerSync, 1.0f);
    for (const float f : { 4.0f, 12.0f })
        mark(f);
    player.Turn(kPlayerGotoMarker, 3.0f);
    player.Play(480);
    char aText[40];
    player->CtrlGetValueString(kPlayerPosition, aText, sizeof aText, player->CtrlGetFaderPosition(kPlayerPosition));
    CHECK(std::string(aText) == "  4.1");
    CHECK(player->CtrlValue(kPlayerFromMarker) < 0.01f);
    player.Turn(kPlayerSync, 0.0f);
    player.Turn(kPlayerGotoMarker, 3.0f);
    player.Turn(kPlayerSwitchHere, 1.0f);
    // The hit begins at 0.9 and falls below 0.75 after some 90 frames, so the start has to be
    // close to full level within 60.
    CHECK(Peak(player.Play(480), 0, 60) > 0.75f);

    player.Load(plain.m_Ref); // within a chord the fade stays as long
    mark(1.0f);
    player.Turn(kPlayerGotoMarker, 2.0f);
    player.Turn(kPlayerSwitchHere, 1.0f);
    CHECK(LargestBend(player.Play(4800)) < 0.0005f);
}

TEST_CASE("A fade-out that has ended stays silent when playing begins anew at once")
{
    const TTempSoundFile file(Sine(96000, 100.0f, 0.25f));
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerFadeTime, 0.0f);
    player.Turn(kPlayerSwitchStart, 1.0f);
    // After 5000 frames the sine stands at about 0.125, so an unfaded cut would bend the sound far
    // more than 0.005. Both pieces are joined below so that the border between fade and new start
    // is measured, too.
    player.Play(5000);
    player.Turn(kPlayerFadeOut, 1.0f);
    std::vector<float> out = player.Play(256, 64);
    player.Turn(kPlayerPlay, 1.0f);
    const std::vector<float> rest = player.Play(4800, 64);
    out.insert(out.end(), rest.begin(), rest.end());
    CHECK(LargestBend(out) < 0.005f);
}

TEST_CASE("A recorder starts the players of its group, and stops the others")
{
    const TTempSoundFile file(std::vector<float>(96000, 0.25f));
    const CTestHome home("Music");
    CPlayer player;
    CTestPlugIn recorder(NewInstanceCLoopRecorderShell(), 0);
    const auto turn = [&](long lIndex, float fValue) { recorder->GetController(int(lIndex))->SetValue(fValue); };
    player.Load(file.m_Ref);
    player.Turn(kPlayerGroup, 1.0f);
    turn(1, 1.0f);  // the patch starts
    turn(8, 1.0f);  // its group
    turn(35, 1.0f); // plays
    CHECK(player.Play(4800).back() == doctest::Approx(0.25f));
    player.Turn(kPlayerGroup, 2.0f);
    turn(35, 0.0f);
    turn(35, 1.0f);
    player.Play(4800);
    CHECK(player.Play(480).back() == 0.0f);
}

TEST_CASE("A recorder's \"Play\" begins the players anew that run with it, but the end of its first take doesn't")
{
    std::vector<float> v(8 * 24000);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(i) / float(v.size());
    const TBeatFile file(v, 8);
    const CTestHome home("Music");
    for (const float fPlayFrom : { 0.0f, 1.0f }) { // its start, or where the song is
        CAPTURE(fPlayFrom);
        CPlayer player;
        CTestPlugIn recorder(NewInstanceCLoopRecorderShell(), 0);
        recorder.m_Transport.Play();
        const auto turn = [&](long lIndex, float fValue) { recorder->GetController(int(lIndex))->SetValue(fValue); };
        // Gives recorder and player their blocks in turn, the recorder first, at 24000 frames a
        // beat. The result is the player's place in its file as a fraction, at the last frame.
        const auto play = [&](double dBeats) {
            for (long lFrames = long(24000.0 * dBeats); lFrames > 0; lFrames -= 480) {
                recorder.Run(480);
                player.Run(480);
            }
            return double(player.m_vOut[0][479]);
        };
        const auto recorded = [&] {
            return static_cast<CLoopRecorderShell&>(*recorder).Engine().PlaybackPositionAsFraction();
        };
        turn(kRecHost, kHostStartsPatch);
        turn(kRecSync, 1.0f);
        turn(kRecSnap, 2.0f);
        turn(kRecPlayFrom, fPlayFrom);
        turn(kRecGroup, 1.0f);
        player.Load(file.m_Ref);
        player.Turn(kPlayerSync, 1.0f);
        player.Turn(kPlayerSnap, 2.0f);
        player.Turn(kPlayerCycle, 1.0f);
        player.Turn(kPlayerSwitchStart, 1.0f);
        // The player runs alone for 3.5 beats. The recording waits for the bar line at beat 4 and
        // is ended at beat 12, so it has eight beats.
        play(3.5);
        player.Turn(kPlayerGroup, 1.0f);
        turn(kRecRecord, 1.0f);
        play(8.5);
        turn(kRecPlay, 1.0f); // eight beats from the second bar on
        // At beat 12.5 the player is 4.5 beats into its second round and so wasn't moved, while
        // the new loop is half a beat old.
        CHECK(play(0.5) == doctest::Approx(4.5 / 8.0).epsilon(0.01));
        CHECK(recorded() == doctest::Approx(0.5 / 8.0).epsilon(0.01));
        play(5.0);
        turn(kRecPlay, 1.0f);
        // "Play" comes at beat 17.5, counts from beat 20 and is checked at 20.5. From the start
        // both are at 0.5 then. Where the song is, 20.5 less two rounds of eight gives 4.5.
        const double dAnew = (fPlayFrom == 0.0f ? 0.5 : 4.5) / 8.0;
        CHECK(play(3.0) == doctest::Approx(dAnew).epsilon(0.01));
        CHECK(recorded() == doctest::Approx(dAnew).epsilon(0.01));
        // A loop that is where the song is doesn't move, nor does what the player plays along with it
        play(4.0);
        player.Turn(kPlayerPlay, 1.0f); // from its start
        play(4.0);
        turn(kRecPlay, 1.0f);
        // The check is at beat 32.5. With fPlayFrom 0 both began anew at 32. With 1 the player has
        // gone on since beat 28, which makes 4.5 beats, and the recorder stays with the song,
        // whose fifth round has just begun.
        CHECK(play(4.0) == doctest::Approx(dAnew).epsilon(0.01));
        CHECK(recorded() == doctest::Approx(0.5 / 8.0).epsilon(0.01));
        // The host's click ends, too, when what it counts in with goes meanwhile
        turn(kRecPlayFrom, 0.0f);
        turn(kRecCountIn, 1.0f);
        player.Turn(kPlayerStop, 1.0f);
        play(0.5);
        turn(kRecPlay, 1.0f);
        play(4.0);
        player.Turn(kPlayerHost, kHostStopsPatch); // its patch stops
        recorder.m_Host.TakeReports();
        turn(kRecPlay, 1.0f);
        play(0.5);
        CHECK(recorder.m_Host.TakeReports().find("-9996") != std::string::npos);
    }
}

TEST_CASE("With \"Count In\" on, \"Play\" begins all of a group on the same bar line")
{
    enum EState { kStands, kRuns, kStops, kGetsFile }; // the last two in the block of "Play"
    constexpr long kSongRuns = -1;
    struct TCase
    {
        char m_acWhat[40];
        bool m_bPlayer; // goes with the recorder that is told; else another recorder
        EState m_eTold, m_eOther;
        float m_fSync;
        double m_dTold;    // quarters
        long m_lSongLater; // blocks until the song starts
        double m_dBegin;
        double m_dCycle = 0.0; // the song plays so many quarters again and again
    };
    std::vector<float> v(8 * 24000); // tells how many beats it has played
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(i) / float(v.size());
    const TBeatFile file(v, 8);
    const CTestHome home("Music");
    // Pressed at 2.5 or 3.9, the count fills the bar from 4 to 8, so the group begins at 8 as soon
    // as one of them needs a start. If both run with the song, only the next beat is waited for,
    // 3. A song that starts at 0 counts through its first bar and begins at 4.
    for (const TCase& c : { TCase{ "just before a bar line", true, kStands, kStands, 1.0f, 3.9, kSongRuns, 8.0 },
                            { "the one that is told runs", true, kRuns, kStands, 1.0f, 2.5, kSongRuns, 8.0 },
                            { "the other one runs", true, kStands, kRuns, 1.0f, 2.5, kSongRuns, 8.0 },
                            { "both run, so nobody counts", true, kRuns, kRuns, 0.0f, 2.5, kSongRuns, 3.0 },
                            { "one stops", true, kRuns, kStops, 1.0f, 2.5, kSongRuns, 8.0 },
                            { "one gets a file", false, kRuns, kGetsFile, 1.0f, 2.5, kSongRuns, 8.0 },
                            { "the song cycles", true, kStands, kStands, 1.0f, 2.5, kSongRuns, 8.0, 4.0 },
                            { "the song starts at once", true, kStands, kStands, 1.0f, 0.0, 0, 4.0 },
                            { "it starts in the middle of a bar", true, kStands, kStands, 1.0f, 2.5, 3, 8.0 },
                            { "it starts more than a bar later", true, kStands, kStands, 0.0f, 0.0, 250, 4.0 },
                            { "both run while it stands", false, kRuns, kRuns, 0.0f, 0.0, 3, 4.0 },
                            { "one stops, and it starts", false, kStands, kStops, 0.0f, 0.0, 1, 4.0 } }) {
        CAPTURE(c.m_acWhat);
        // Set just while the two plug-ins are made and put back at once, so that it doesn't reach
        // the instances of other tests.
        CRuntimeFeatures::m_bLiveContext = true; // recorders may run without the song
        CTestPlugIn told(NewInstanceCLoopRecorderShell(), 0),
            other(c.m_bPlayer ? NewInstanceCLoopPlayerShell() : NewInstanceCLoopRecorderShell(), 0);
        CRuntimeFeatures::m_bLiveContext = false;
        CFileHost host;
        other->SetHost(&host);
        const auto isPlayer = [&](CTestPlugIn const& p) { return &p == &other && c.m_bPlayer; };
        const auto turn = [&](CTestPlugIn& p, long lRecorder, long lPlayer, float fValue) {
            p->GetController(int(isPlayer(p) ? lPlayer : lRecorder))->SetValue(fValue);
        };
        const auto load = [&](CTestPlugIn& p) {
            if (isPlayer(p))
                p->SetUsedFiles({ file.m_Ref }, {}, false);
            else
                static_cast<CLoopRecorderFX*>(static_cast<CLoopRecorderShell&>(*p).GetLoopEngine())
                    ->ImportFile(file.m_Ref);
        };
        const auto run = [&](double dQuarters) {
            // A block of 480 frames is 1/50 of a quarter. A length below zero runs nothing, which
            // is what kSongRuns leads to further down.
            for (long l = std::lround(50.0 * dQuarters); l > 0; --l) {
                told.Run(480);
                other.Run(480);
            }
        };
        const bool bSongRuns = c.m_lSongLater == kSongRuns;
        for (CTestPlugIn* p : { &told, &other }) {
            bSongRuns ? p->m_Transport.Play() : p->m_Transport.JumpTo(c.m_dTold);
            p->m_Transport.SetCycle(0.0, c.m_dCycle);
            turn(*p, kRecHost, kPlayerHost, kHostStartsPatch);
            load(*p);
            turn(*p, kRecSync, kPlayerSync, c.m_fSync);
        }
        run(1.0);
        // These starts come before snap, "Count In" and the group are turned on, so they neither
        // wait for a count nor pull the other plug-in along.
        for (CTestPlugIn* p : { &told, &other })
            if ((p == &told ? c.m_eTold : c.m_eOther) != kStands)
                turn(*p, kRecPlay, kPlayerPlay, 1.0f);
        run(bSongRuns ? c.m_dTold - 1.0 : 1.0);
        for (CTestPlugIn* p : { &told, &other }) {
            turn(*p, kRecSnap, kPlayerSnap, float(kSnapBeat));
            turn(*p, kRecCountIn, kPlayerCountIn, 1.0f);
            turn(*p, kRecGroup, kPlayerGroup, 1.0f);
        }
        if (c.m_eOther == kStops)
            turn(other, kRecStop, kPlayerStop, 1.0f);
        if (c.m_eOther == kGetsFile)
            load(other);
        // No block has run since the stop or the new file, so the start meets them in the same
        // one. The plug-in that is told is a recorder in each case, so the player's index 0 is
        // never used.
        turn(told, kRecPlay, 0, 1.0f);
        run(0.02 * double(c.m_lSongLater));
        told.m_Transport.Play();
        other.m_Transport.Play();
        // Runs to half a beat behind the expected start. In the cycling song the position is still
        // 2.5 here, so six quarters are run, although the song jumps back at 4. The ramp covers
        // eight beats, so eight times a sample is the beats played, 0.5.
        run(c.m_dBegin + 0.5 - told.m_Transport.Position());
        CHECK(8.0f * told.m_vOut[0][479] == doctest::Approx(0.5).epsilon(0.05));
        CHECK(8.0f * other.m_vOut[0][479] == doctest::Approx(0.5).epsilon(0.05));
    }
}

TEST_CASE("Files that can't be played are told of, and leave the one that plays alone")
{
    const KolxReleaseScope scope;
    const TTempSoundFile file(std::vector<float>(96000, 0.25f)), tooShort(std::vector<float>(100, 0.25f)),
        failing(std::vector<float>(96000, 0.5f));
    const std::string sDamaged = file.m_sPath + ".damaged.wav";
    std::ofstream(sDamaged) << "RIFF but nothing else";
    const auto uFailing = std::filesystem::file_size(failing.m_sPath);
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerCycle, 1.0f);
    player.Turn(kPlayerSwitchStart, 1.0f);
    player.Play(4800);
    TakeAlerts();
    // A global, put back to kNeverFails right after the loop, or files opened further down could
    // fail as well.
    s_lDriveFails = 100000;
    for (std::string const& sPath : { sDamaged, tooShort.m_sPath, failing.m_sPath }) {
        CAPTURE(sPath);
        player.m_FileHost.m_vAnswers = { CFileRef(sPath.c_str()) };
        player.Turn(kPlayerActions, 0.0f); // "Open File..."
        const std::vector<AlertRecord> vAlerts = TakeAlerts();
        REQUIRE(vAlerts.size() == 1);
        CHECK(vAlerts[0].header.find("Playback") == std::string::npos); // a text, not its key
        CHECK(player.Play(4800).back() == doctest::Approx(0.25f));
        CHECK(player.Shell().FileName(true) == std::filesystem::path(file.m_sPath).filename());
    }
    s_lDriveFails = kNeverFails;
    CHECK(std::filesystem::file_size(failing.m_sPath) == uFailing);         // nothing was stored that isn't true
    player.m_FileHost.m_vAnswers = std::deque(3, CFileRef("/nowhere.wav")); // asks for another one, but not for ever
    player.m_FileHost.m_sTitles.clear();
    player.Turn(kPlayerActions, 0.0f);
    // Three answers were queued but only two dialogs opened: after the second missing file it
    // gives up.
    CHECK(player.m_FileHost.m_sTitles == "Load audio file Load audio file ");
    CHECK(player.Play(4800).back() == doctest::Approx(0.25f));
    player.Turn(kPlayerActions, 1.0f); // "Remove File"
    CHECK(player.Play(4800).back() == 0.0f);

    CPlayer song;
    song.Load(file.m_Ref);
    const std::vector<char> vSetting = song.Save();
    // The setting names a path whose file is now damaged. Loading the setting still returns 0 both
    // times, but only one alert comes for the two.
    std::filesystem::copy_file(sDamaged, file.m_sPath, std::filesystem::copy_options::overwrite_existing);
    TakeAlerts();
    for (int i = 0; i < 2; ++i) // an undo loads it again
        CHECK(player.LoadSetting(vSetting) == 0);
    CHECK(TakeAlerts().size() == 1);
    std::filesystem::remove(sDamaged);
}

TEST_CASE("One file after the other starts at once and can be stopped")
{
    CPlayer player;
    player.Turn(kPlayerCycle, 1.0f);
    for (float fLevel : { 0.1f, 0.2f, 0.3f, 0.4f }) {
        const TTempSoundFile file(std::vector<float>(48000, fLevel));
        player.Load(file.m_Ref);
        // Both presses wait for the same block as the new file. Taken in their order they end in a
        // start, and the level tells that it is the new file that starts.
        player.Turn(kPlayerSwitchStart, 0.0f);
        player.Turn(kPlayerSwitchStart, 1.0f); // in the block that takes the file
        CHECK(player.Play(4800).back() == doctest::Approx(fLevel));
    }
    player.Turn(kPlayerStop, 1.0f);
    CHECK(player.Play(4800).back() == 0.0f);
}

TEST_CASE("A file dialog lets files be heard, at their own speed, whatever the song does")
{
    const TTempSoundFile file(std::vector<float>(96000, 0.25f)), other(Sine(44100, 441.0f, 0.5f, 44100.0f), 44100);
    CPlayer player;
    player.Load(file.m_Ref);
    player.Turn(kPlayerSwitchStart, 1.0f);
    player.Play(4800);
    player.m_Transport.Stop();
    player.m_FileHost.m_WhileOpen = [&](auto const& preview) {
        constexpr int kStart = 8, kStop = 16;
        CHECK(preview(other.m_Ref, kStart));
        player.Play(480);
        player.m_Transport.Play(); // somebody starts the song
        player.Turn(kPlayerSwitchStart, 1.0f);
        player.Play(4800);
        const std::vector<float> out = player.Play(96000); // twice over
        // The file is one second with 441 whole periods, so it loops without a seam. At 48000
        // frames a second the tone is still 441 Hz, so the 44100 were converted and not just
        // played faster. The full 0.5 also means that the player's own start hasn't taken over.
        CHECK(std::abs(Partial(out.data(), 96000, 441.0 / 48000.0)) == doctest::Approx(0.5).epsilon(0.01));
        CHECK(LargestBend(out) < 0.004f);
        CHECK(preview(file.m_Ref, kStart));
        player.Play(4800);
        CHECK(player.Play(480).back() == doctest::Approx(0.25f));
        preview(file.m_Ref, kStop);
        player.Play(4800);
        CHECK(player.Play(480).back() == 0.0f);
        player.m_Transport.Stop();
        CHECK(!preview(CFileRef("/nowhere.wav"), kStart));
        // Still sounds when the dialog closes without an answer; closing has to end it.
        preview(other.m_Ref, kStart);
    };
    player.Turn(kPlayerActions, 0.0f); // called off
    player.Play(4800);
    CHECK(player.Play(480).back() == 0.0f);
    player.m_Transport.Play();
    player.Turn(kPlayerSwitchStart, 1.0f);
    CHECK(player.Play(4800).back() == doctest::Approx(0.25f));
}

TEST_CASE("A file's tempo counts when it has one that makes sense")
{
    const struct
    {
        char m_acWhat[20];
        double m_dFirst, m_dSecond;
        double m_dBeats;
        size_t m_uAlerts;
    } aCases[] = { { "one tempo", 120, 120, 4, 0 },
                   { "two", 120, 90, 0, 1 },
                   { "two again", 120, 90, 0, 0 },
                   { "damaged", NAN, NAN, 0, 0 },
                   { "far off", 1e300, 1e300, 0, 0 } };
    CPlayer player;
    for (const auto& c : aCases) {
        CAPTURE(c.m_acWhat);
        // 96010 frames at 120 are 4.0004 beats, but the length below is exactly 4: a few frames
        // too many must not spoil the count.
        const TTempSoundFile file(std::vector<float>(96010, 0.25f));
        const TAudioFileTempo aTempi[] = { { 0, c.m_dFirst }, { 48000, c.m_dSecond } };
        char acChunk[4 + sizeof aTempi] = { 2 };
        std::memcpy(acChunk + 4, aTempi, sizeof aTempi);
        CAudioFileIO(file.m_Ref, 0).AddChunk(FourCC("TMPO"), acChunk, sizeof acChunk, true);
        TakeAlerts();
        player.m_FileHost.m_vAnswers = { file.m_Ref };
        player.Turn(kPlayerActions, 0.0f);
        // Two different tempi mean no beats and an alert, which isn't repeated for the next such
        // file. NAN and 1e300 mean no beats either, but without an alert.
        CHECK(TakeAlerts().size() == c.m_uAlerts);
        player.Turn(kPlayerSync, 1.0f);
        CHECK(player.Shell().isUsingBeats() == (c.m_dBeats > 0.0));
        if (c.m_dBeats > 0.0)
            CHECK(player.Shell().Length() == c.m_dBeats);
        player.Play(480); // the one before has stopped
        player.Turn(kPlayerSwitchStart, 1.0f);
        CHECK(player.Play(4800).back() == doctest::Approx(0.25f));
    }
}

TEST_CASE("A one-shot that somebody plays as a loop follows the song by its tempo")
{
    const TTempSoundFile file(std::vector<float>(96000, 0.25f));
    uint32_t aAcid[6] = { 1 }; // no loop, it says
    const float fTempo = 120.0f;
    // Copies the float's bits; an assignment would store the integer 120. Two seconds at 120 a
    // minute are the 4 beats expected below.
    std::memcpy(&aAcid[5], &fTempo, sizeof fTempo);
    CAudioFileIO(file.m_Ref, 0).AddChunk(FourCC("acid"), aAcid, sizeof aAcid, true);
    CPlayer player;
    player.m_FileHost.m_vAnswers = { file.m_Ref };
    player.Turn(kPlayerActions, 0.0f);
    player.Turn(kPlayerSync, 1.0f);
    REQUIRE(player.Shell().isUsingBeats());
    CHECK(player.Shell().Length() == 4.0);
}

TEST_CASE("A recording without a tempo keeps its speed with \"Sync\", and can be transposed")
{
    const TTempSoundFile file(Sine(96000, 480.0f, 0.5f));
    CPlayer player, restored;
    player.Load(file.m_Ref);
    player.m_Transport.SetTempo(97.0);
    player.Turn(kPlayerCycle, 1.0f);
    for (float fMode : { 0.0f, 3.0f, 4.0f }) {
        CAPTURE(fMode);
        player.Turn(kPlayerSync, 1.0f);
        player.Turn(kPlayerMode, fMode);
        // Twelve semitones double the frequency, so the tone has to appear at 960 Hz and vanish at
        // 480. 48000 frames hold whole periods of both, so one doesn't disturb the measurement of
        // the other.
        player.Turn(kPlayerPitchCoarse, 12.0f);
        for (CPlayer* p : { &player, &restored }) {
            if (p == &restored)
                REQUIRE(restored.LoadSetting(player.Save()) == 0);
            p->Turn(kPlayerSwitchStart, 1.0f);
            p->Play(24000);
            const std::vector<float> out = p->Play(48000);
            CHECK(std::abs(Partial(out.data(), 48000, 960.0 / 48000.0)) > 0.4);
            CHECK(std::abs(Partial(out.data(), 48000, 480.0 / 48000.0)) < 0.05);
            p->Turn(kPlayerSwitchStart, 0.0f);
            p->Play(4800);
        }
    }
}

TEST_CASE("Transposed or at another tempo, a held sound stays where the song is")
{
    std::vector<float> v = Sine(4 * 48000, 480.0f, 1.0f); // its level tells the place
    for (size_t i = 0; i < v.size(); ++i)
        v[i] *= 0.2f + 0.6f * float(i) / float(v.size());
    const TBeatFile file(v, 8);
    // The first file is written already and keeps its full beginning; only the second gets these
    // 50 ms of silence.
    std::fill_n(v.begin(), 2400, 0.0f); // as recordings begin
    const TBeatFile recording(v, 8);
    for (int i = 0; i < 8; ++i) {
        const int iMode = i % 2 ? kPliantRhythmic : kPliantSlicer;
        const float fTempo = i < 4 ? 120.0f : i < 6 ? 100.0f : 140.0f; // its own is 120
        CAPTURE(i);
        CPlayer player;
        player.m_Transport.SetTempo(double(fTempo));
        player.Load(i < 2 ? file.m_Ref : recording.m_Ref);
        player.Turn(kPlayerSync, 1.0f);
        player.Turn(kPlayerMode, float(iMode));
        player.Turn(kPlayerCycle, 1.0f);
        player.Turn(kPlayerSwitchStart, 1.0f);
        player.Play(24000);
        for (float fPitch : { 0.0f, 3.0f, -1.0f, 0.0f, 7.0f }) {
            player.Turn(kPlayerPitchCoarse, fPitch);
            for (int j = 0; j < 3; ++j) {
                // Where the loop will be 48000 frames from now, as a fraction of its 192000: after
                // two seconds at 100 it has covered 80000 frames, 0.417, so the level should be
                // 0.45. It is worked out first because Play moves m_lPosition.
                const float fPlace = std::fmod(float(player.m_lPosition + 48000) * fTempo / 120.0f / 192000.0f, 1.0f);
                CHECK(std::abs(Peak(player.Play(48000), 48000 - 480) - (0.2f + 0.6f * fPlace)) < 0.02f);
            }
        }
    }
}

TEST_CASE("A pitch that is turned after a new file was opened has nothing to do with the old one")
{
    CPlayer player;
    player.Turn(kPlayerCycle, 1.0f);
    for (float fMode : { 0.0f, 1.0f, 3.0f, 0.0f }) {
        const TBeatFile file(Sine(96000, 480.0f, 0.5f), 4);
        player.Load(file.m_Ref);
        player.Turn(kPlayerSync, 1.0f);
        player.Turn(kPlayerMode, fMode);
        player.Turn(kPlayerSwitchStart, 0.0f);
        player.Turn(kPlayerSwitchStart, 1.0f);
        player.Play(9600);
        for (float fPitch : { 3.0f, 5.0f }) {
            // From the second round on the pitch still stands at 5 when the new file comes in, and
            // is then turned while that file plays. Using anything of the old file would cost
            // level or sound.
            player.Turn(kPlayerPitchCoarse, fPitch);
            CHECK(Peak(player.Play(9600)) > 0.3f);
        }
    }
}

TEST_CASE("Another file comes with its own markers, a copy of the same one keeps what was made of them")
{
    const KolxReleaseScope scope;
    const std::vector<float> v(48000 * 8, 0.25f);
    const TTempSoundFile file(v), copy(v), other(std::vector<float>(48000 * 3, 0.25f));
    CPlayer player;
    player.Load(file.m_Ref);
    const auto mark = [&](long lCode, char const* pName) {
        VXPlugInUserDataCpp_Dictionary data;
        data.SetValueForKey(KolxLend(KolxNumberWithFloat(6.0f)), "position");
        data.SetValueForKey(KolxLend(KolxStringCreate(pName)), "name");
        player->Notify(lCode, data);
    };
    mark(CLoopPlayerShell::kNewsAddMarker, "Coda");
    player.Save();
    player.m_FileHost.TakeReports();
    mark(CLoopPlayerShell::kNewsRenameMarker, "End"); // as many as before: the host hears all the same
    CHECK(player->IsSettingDirty());
    const std::string sReports = player.m_FileHost.TakeReports();
    CHECK(sReports.find("38:11") != std::string::npos);
    CHECK(sReports.find("38:2") != std::string::npos);
    player.Load(copy.m_Ref);
    // The copy holds the same sound, so the markers stay. A path without a file leaves the player
    // empty, but the markers are back when the first file is.
    CHECK(player.Shell().MarkerText(1) == "End");
    player.Load(CFileRef((file.m_sPath + ".later.wav").c_str())); // its copy isn't there yet
    CHECK(player.Shell().isEmpty());
    player.Load(file.m_Ref);
    CHECK(player.Shell().MarkerText(1) == "End");
    const std::vector<char> vSetting = player.Save();
    player.Load(other.m_Ref);
    CHECK(player.Shell().NumMarkers() == 0);

    // A setting doesn't tell how long its file is: where all markers lie in another one, that has them
    const std::string sAway = file.m_sPath + ".away.wav";
    std::filesystem::rename(file.m_sPath, sAway);
    for (TTempSoundFile const* p : { &other, &copy }) {
        CPlayer lost;
        lost.LoadSetting(vSetting);
        CHECK(lost.Shell().isEmpty());
        lost.Load(p->m_Ref);
        // The marker at second 6 lies outside a file of 3 seconds, so that one gets none. The copy
        // is long enough and gets two, the start and "End".
        CHECK(lost.Shell().NumMarkers() == (p == &copy ? 2 : 0));
    }
    std::filesystem::remove(sAway);
}

TEST_CASE("A setting brings its file and markers back, and keeps naming a file that is missing")
{
    const KolxReleaseScope scope;
    const TBeatFile file(std::vector<float>(96000, 0.25f), 4);
    CPlayer player;
    // The size without a file. What comes behind this part is what the check below compares.
    CHECK(player.Save().size() == 4356);
    player.Load(file.m_Ref);
    player.Turn(kPlayerSync, 1.0f);
    player.Turn(kPlayerPitchCoarse, 5.0f);
    player.Turn(kPlayerFadeTime, 7.0f);
    VXPlugInUserDataCpp_Dictionary data;
    data.SetValueForKey(KolxLend(KolxNumberWithFloat(2.7f)), "position");
    data.SetValueForKey(KolxLend(KolxStringCreate("Verse")), "name");
    player->Notify(CLoopPlayerShell::kNewsAddMarker, data);
    const std::vector<char> vSetting = player.Save();

    // Loads the setting, saves it again and expects the same bytes behind the first part. This
    // must hold while the file is missing, too, or saving a song then would lose its name and
    // markers.
    const auto check = [&](CPlayer& restored) {
        CHECK(restored.LoadSetting(vSetting) == 0);
        CHECK(restored->CtrlValue(kPlayerPitchCoarse) == 5.0f);
        CHECK(restored->CtrlValue(kPlayerFadeTime) == 7.0f);
        const std::vector<char> vAgain = restored.Save(); // the first part tells where it plays, too
        CHECK(std::equal(vAgain.begin() + 4356, vAgain.end(), vSetting.begin() + 4356, vSetting.end()));
    };
    CPlayer fresh, lost;
    check(fresh);
    CHECK(fresh.Shell().MarkerText(1) == "Verse");
    // Put at 2.7, the marker stands on beat 2, so the region around beat 1 ends there.
    CHECK(fresh.Shell().MarkerRegion(1.0, true).m_dEnd == doctest::Approx(2.0)); // on a beat
    fresh.Turn(kPlayerSwitchStart, 1.0f);
    CHECK(fresh.Play(4800).back() == doctest::Approx(0.25f));
    CHECK(fresh.LoadSetting(vSetting) == 0); // it is all there: nothing stops
    CHECK(fresh.Play(4800).front() == doctest::Approx(0.25f));

    std::vector<CFileRef> vFiles;
    CHECK(player->GetUsedFiles(vSetting.data(), vFiles) == 1);
    CHECK(vFiles[0] == file.m_Ref);
    const std::string sMoved = file.m_sPath + ".moved.wav";
    std::filesystem::rename(file.m_sPath, sMoved);
    check(lost);
    // No answer is queued, so the search is called off and the player stays empty. It still
    // remembers the markers: they return when the file is loaded under its new name.
    CHECK(lost.m_FileHost.m_sTitles == "Please locate ");
    CHECK(lost.Shell().isEmpty());
    lost.Load(CFileRef(sMoved.c_str()));
    CHECK(lost.Shell().MarkerText(1) == "Verse");
    std::filesystem::remove(sMoved);

    // Another program may have given it another tempo: markers stay where they sound
    const TBeatFile faster(std::vector<float>(96000, 0.25f), 8);
    std::filesystem::copy_file(faster.m_sPath, file.m_sPath);
    CPlayer later;
    CHECK(later.LoadSetting(vSetting) == 0);
    // Beat 2 of 4 is the middle of the file. With 8 beats in the same two seconds the middle is
    // beat 4.
    CHECK(later.Shell().MarkerRegion(1.0, true).m_dEnd == doctest::Approx(4.0));

    for (uint32_t uLength : { 0u, 7u, 0x7FFFFFFFu, 0xFFFFFFFFu }) { // damaged
        std::vector<char> v = vSetting;
        // Puts lengths of zero, an odd one or far more than there is right behind the fixed part.
        // Loading must still return 0 and leave the player with a file.
        std::memcpy(v.data() + 4360, &uLength, 4);
        CHECK(fresh.LoadSetting(v) == 0);
        CHECK(!fresh.Shell().isEmpty());
    }
}

TEST_CASE("Editors see waveform, markers and positions, and may drop a file")
{
    const KolxReleaseScope scope;
    std::vector<float> v(48000 * 20, 0.25f);
    std::fill(v.begin(), v.begin() + 96000, -0.5f);
    const TTempSoundFile file(v);
    CPlayer player;
    // Collects the codes of the player's news. It is declared after the player and so destroyed
    // first, which is why it is disconnected at the end.
    struct TUser : VXPlugInUser
    {
        void Notified(long lCode, void const*) override { m_sNews += std::to_string(lCode) + " "; }
        std::string m_sNews;
    } user;
    const long long llUser = player->ConnectUser(&user, true);
    VXPlugInUserDataCpp_Dictionary drop;
    drop.SetValueForKey(KolxLend(KolxNumberWithLong(0)), "targetID");
    drop.SetValueForKey(KolxLend(KolxStringCreate("file://" + file.m_sPath)), "filePath");
    CHECK(IntFromKolxNumber(player->GetProperty(MakeCustomPropertyID(CLoopPlayerShell::kPropTestDrop, 0, drop))) == 1);
    player->Notify(CLoopPlayerShell::kNewsDrop, drop);
    player.Play(480);
    player->UserIdle();
    CHECK(user.m_sNews.find("1000 ") != std::string::npos);
    const auto property = [&](long lID) { return DoubleFromKolxNumber(player->GetProperty(MakePropertyID(lID))); };
    CHECK(property(CLoopPlayerShell::kPropDisplayLength) == 20.0);
    CHECK(property(CLoopPlayerShell::kPropInSeconds) == 1.0);

    VXPlugInUserDataCpp_Dictionary request; // over the end
    request.SetValueForKey(KolxLend(KolxNumberWithFloat(18.0f)), "from");
    request.SetValueForKey(KolxLend(KolxNumberWithFloat(22.0f)), "to");
    request.SetValueForKey(KolxLend(KolxNumberWithLong(400)), "numPoints");
    request.SetValueForKey(KolxLend(KolxNumberWithLong(400)), "numPointsToDisplay");
    auto const* const pData =
        KolxCast<__KolxData>(player->GetProperty(MakeCustomPropertyID(CLoopPlayerShell::kPropWaveform, 0, request)));
    REQUIRE(pData);
    // 400 pairs of two floats, 8 bytes each. Pair 39 still shows the 0.25 of the file's end and
    // pair 41 the -0.5 of its first two seconds: beyond the end the view goes on with the start.
    REQUIRE(pData->Length() == 3200);
    float const* const pPairs = static_cast<float const*>(pData->Bytes());
    CHECK(pPairs[0] == 0.25f);
    CHECK(pPairs[2 * 39] == 0.25f);
    CHECK(pPairs[2 * 41 + 1] == -0.5f);

    const auto make = [&](VXDSPViewDataSourceType e) {
        return KolxAdopt(
            dynamic_cast<VXDSPViewDataSourceBase*>(static_cast<KolxObject*>(player->MakeViewDataSource(e))));
    };
    const auto pWaveform = make(kViewWaveform), pMarkers = make(kViewFileMarkers);
    auto& markers = dynamic_cast<VXDSPFileMarkersDataSource&>(*pMarkers);
    CHECK(markers.isEmpty()); // not asked to provide anything
    pWaveform->setShouldProvideData(true);
    pMarkers->setShouldProvideData(true);
    CHECK(dynamic_cast<VXDSPWaveformDataSource&>(*pWaveform).length() == 20.0f);
    CHECK(!markers.markerInformation());
    for (double d : { 4.0, 8.0 }) {
        VXPlugInUserDataCpp_Dictionary data;
        data.SetValueForKey(KolxLend(KolxNumberWithFloat(float(d))), "position");
        player->Notify(CLoopPlayerShell::kNewsAddMarker, data);
    }
    // Just before a marker the place already counts as the marker's: at 3.9 seconds the one at 4
    // is current, at 3.7 not yet.
    player.Turn(kPlayerPlace, 3.7f / 20.0f);
    CHECK(markers.currentMarkerPosition() == 0.0);
    player.Turn(kPlayerPlace, 3.9f / 20.0f);
    CHECK(markers.currentMarkerPosition() == 4.0);
    markers.setPlaybackPosition(6.5);
    // 6.5 lies between the markers at 4 and 8; the position goes to the earlier one.
    CHECK(property(CLoopPlayerShell::kPropPosition) == doctest::Approx(4.0));
    player->DisconnectUser(llUser);
}

TEST_CASE("Opening, editing, drawing and saving go on while it plays")
{
    const TBeatFile a(std::vector<float>(96000, 0.25f), 4), b(std::vector<float>(48000, 0.25f), 2);
    CPlayer player;
    player.Load(a.m_Ref);
    player.Turn(kPlayerCycle, 1.0f);
    const std::vector<char> vSetting = player.Save();
    std::atomic<bool> bDone{ false };
    // Plays the part of the host's audio thread: 3000 blocks, with a switch or a step every 50 and
    // another mode every 70. The checks stay on the main thread, which works on the same player
    // meanwhile.
    std::thread audio([&] {
        for (int i = 0; i < 3000; ++i) {
            if (i % 50 == 0)
                player->CtrlSetFaderPosition(i % 100 ? kPlayerSwitch : kPlayerNext, 1, kSourceAutomation);
            if (i % 70 == 0)
                player->CtrlSetFaderPosition(kPlayerMode, i / 70 % 5, kSourceAutomation);
            player.Run(480);
        }
        bDone = true;
    });
    std::vector<float> vPairs(200);
    // Goes on until the audio thread is done; bDone is atomic because both threads use it. Files
    // of 4 and 2 beats take turns every fourth pass, so lengths change under the blocks that run.
    for (int i = 0; !bDone; ++i) {
        player.Shell().overviewData(0.0f, 4.0f, 100, vPairs.data());
        player->Idle();
        if (i % 4 == 0)
            player.Load(i % 8 ? a.m_Ref : b.m_Ref);
        if (i % 16 == 0)
            CHECK(player.LoadSetting(vSetting) == 0);
    }
    // Play runs blocks on this thread, so the other one must have finished first.
    audio.join();
    player.Load(a.m_Ref);
    player.Turn(kPlayerCycle, 1.0f);
    player.Turn(kPlayerStop, 1.0f);
    player.Play(4800);
    player.Turn(kPlayerSwitchStart, 1.0f);
    CHECK(player.Play(4800).back() == doctest::Approx(0.25f));
}

TEST_CASE("\"Stopped\" counts also right before a file begins anew")
{
    const TBeatFile file(std::vector<float>(192000, 0.25f), 8);
    CPlayer player(500);
    player.Load(file.m_Ref);
    player.Turn(kPlayerSync, 1.0f);
    player.Turn(kPlayerSnap, float(kSnapBar));
    player->CtrlSetFaderPosition(kPlayerSwitchStart, 1, kSourceAutomation);
    // The file ends at frame 192000, and "Play" from 150000 waits for that same bar line. The
    // automation switches it off before the last block ahead of it, at 191500. That has to win:
    // 48000 frames later the engine must still be stopped.
    for (long l = 0; l < 240000; l += 500) {
        if (l == 150000)
            player.Turn(kPlayerPlay, 1.0f); // for the bar line at which the file ends
        if (l == 191500)
            player->CtrlSetFaderPosition(kPlayerSwitchStart, 0, kSourceAutomation);
        player.Run(500);
    }
    CHECK(player.Shell().GetLoopEngine()->transportMode() == kLooperStopped);
}

TEST_CASE("A group that waits for a bar line stays together when a button comes between its blocks there")
{
    const TBeatFile file(std::vector<float>(192000, 0.25f), 8);
    CPlayer a(500), b(500);
    for (CPlayer* p : { &a, &b }) {
        p->Load(file.m_Ref);
        p->Turn(kPlayerSync, 1.0f);
        p->Turn(kPlayerSnap, float(kSnapBar));
        p->Turn(kPlayerGroup, 1.0f);
    }
    for (long l = 0; l < 192000; l += 500) {
        if (l == 48000)
            a.Turn(kPlayerPlay, 1.0f);
        a.Run(500);
        // The block at 96000 begins on the bar line that both wait for. One player has begun anew
        // in it when its fade-out is turned on, while the other gets that command before its own
        // block there. Both still have to end up in the same mode.
        if (l == 96000)
            a.Turn(kPlayerFadeOut, 1.0f);
        b.Run(500);
    }
    CHECK(a.Shell().GetLoopEngine()->transportMode() == b.Shell().GetLoopEngine()->transportMode());
}
