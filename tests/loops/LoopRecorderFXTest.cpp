/*
 * Drives the loop recorder block by block through a simulated song and checks the sound it plays,
 * the lengths it settles on and the files it stores. CRig computes the input from the frame
 * number, publishes the transport state, lets the engine process one block in place and appends
 * the result to m_vOut, which the tests then compare with sums, levels or the input itself. A
 * command takes effect in a block that follows it, so the tests run on before they judge it. The
 * transport state is shared by the whole program, hence each rig sets it before every block and
 * resets it at the end.
 */
#include "Sound.h"
#include "TempSoundFile.h"
#include "loops/LoopRecorderFX.h"
#include "platform/MusicalContext.h"
#include <doctest/doctest.h>
#include <functional>
#include <memory>
#include <tuple>

namespace {
// At the rig's usual 120 beats a minute a quarter has 24000 frames, which is why this number and
// its multiples turn up in nearly every test.
constexpr float kFs = 48000.0f;

// The engine in a song; what it records is a function of the frame, what it plays is kept
class CRig
{
public:
    // With bLive false the engine goes on with the song by itself: after the song has stopped it
    // is armed to play and needs no further command, whereas a live one stays stopped until it is
    // told to play.
    explicit CRig(bool bLive = true, float fFs = kFs, long lChannels = 1)
        : m_pEngine(std::make_unique<CLoopRecorderFX>(fFs, lChannels, 4096, bLive, nullptr)), m_fFs(fFs),
          m_vOut(size_t(lChannels))
    {
        // In thousandths of a beat per minute: 60000 * 48000 / 120000 gives 24000 frames for a
        // quarter.
        m_Song.lTempo = 120000;
        m_pEngine->SetMonitoringMode(CLoopRecorderFX::kMonitorOff);
        m_pEngine->SetPatchActive(true);
        m_pEngine->Reset();
        Run(4096); // the monitor is silent from here on
        // From here on an index into m_vOut[0] is also the frame number that m_Input gets, as long
        // as m_bKeep stays true. Both have to start from zero together, or Out() and the input
        // could not be compared. m_dQuarters needs no reset, since it moves only while the song
        // plays.
        m_vOut[0].clear();
        m_lPosition = 0;
    }
    // Without this the next test would begin with the song of this one, because the transport
    // state is not a part of the rig.
    ~CRig() { ResetTransportState(); }
    // So "rig->" reaches the engine and "rig." the song around it.
    CLoopRecorderFX* operator->() { return m_pEngine.get(); }

    // Splits the time into blocks of lBlock, the last one shorter if need be: Run(1000, 480) makes
    // 480, 480 and 40. Changes to m_Song, m_Input or m_dQuarters between two calls thus take
    // effect exactly at the frame where the call before ended.
    void Run(long lFrames, long lBlock = 512)
    {
        // The body sets n before the loop's step subtracts it.
        for (long n; lFrames > 0; lFrames -= n) {
            n = std::min(lFrames, lBlock);
            m_Song.lPosition = m_lPosition;
            m_Song.lSongPosition = std::llround(m_dQuarters * kSongUnitsPerQuarter);
            // A bar in quarters: 6/8 gives 3.0 and 7/8 gives 3.5.
            const double dBar = 4.0 * double(m_Song.lNumerator) / double(m_Song.lDenominator);
            // Bars are counted from quarter 0 in the present metre, so quarter 7.5 in 3/4 has its
            // bar start at 6. The 1e-9 catches rounding in the sum of many blocks: 11.9999999999
            // must count as the bar line at 12, not as the end of the bar before it.
            m_Song.lBarStart = std::llround(std::floor(m_dQuarters / dBar + 1e-9) * dBar * kSongUnitsPerQuarter);
            SetTransportState(m_Song);
            std::vector<std::vector<float>> v(m_vOut.size(), std::vector<float>(size_t(n)));
            std::vector<float*> vp;
            for (size_t c = 0; c < v.size(); ++c) {
                // Without an input the buffer keeps its zeros. With one, all channels get the same
                // signal, since the function knows only the frame.
                for (long i = 0; i < n && m_Input; ++i)
                    v[c][size_t(i)] = m_Input(m_lPosition + i);
                vp.push_back(v[c].data());
            }
            // Input and output are the same memory, so the input is gone after Process. As the
            // monitor is off, what remains is what the loop plays.
            TProcessInfo info(m_lPosition, n, vp.data(), vp.data());
            m_pEngine->Process(&info);
            // Called between two blocks and on the same thread, so new buffers come at the same
            // point in every run.
            m_pEngine->AllocateMoreBuffersIfNeccesary();
            for (size_t c = 0; c < v.size() && m_bKeep; ++c)
                m_vOut[c].insert(m_vOut[c].end(), v[c].begin(), v[c].end());
            m_lPosition += n;
            // A block of 480 frames is 480 * 120000 / (60000 * 48000) = 0.02 quarters. The hidden
            // part of the tempo moves the song but is not in the state that is published, just as
            // when a host rounds the tempo it reports.
            m_dQuarters +=
                m_Song.bPlaying ? double(n) * (double(m_Song.lTempo) + m_dNotTold) / (60000.0 * double(m_fFs)) : 0.0;
        }
    }
    // One block more, so that the command is carried out before the input changes
    void Tell(std::initializer_list<eLooperCommand> commands)
    {
        // The length command gets no block of its own, so that it is carried out together with the
        // one behind it: { kEstablishLengthCommand, kRecordOffCommand } takes 64 frames, not 128.
        // Tests that count frames have to allow for these 64, mostly by subtracting m_lPosition
        // from their goal.
        for (eLooperCommand e : commands) {
            m_pEngine->SendCommand(e);
            if (e != kEstablishLengthCommand)
                Run(64);
        }
    }
    // The index counts what was kept, which is the frame number only if m_bKeep was never off.
    float Out(long lFrame) const { return m_vOut[0][size_t(lFrame)]; }

    std::unique_ptr<CLoopRecorderFX> m_pEngine;
    // The tests set tempo, metre, cycle and bPlaying here. Run overwrites the positions and the
    // bar start with each block, so setting those has no effect; to move the song, change
    // m_dQuarters.
    TransportState m_Song;
    double m_dQuarters = 0.0, m_dNotTold = 0.0; // of the tempo, beyond thousandths
    // Goes on while the song stands, unlike m_dQuarters. After a stop or a jump the two no longer
    // belong together.
    long m_lPosition = 0;
    float m_fFs;
    // Stays in force until it is replaced, also through Tell. It gets the frame since the rig
    // began, not since the recording did.
    std::function<float(long)> m_Input;
    TSound m_vOut;
    // Off for long runs: an hour has 172.8 million frames, which would take about 690 MB.
    bool m_bKeep = true;
};

float Level(CRig& rig, long lFrames) // of what plays from now on
{
    // Only the new part is looked at. The time moves on by lFrames and the input stays silent
    // afterwards, so a test that goes on recording must set it again. Some calls ignore the result
    // and merely let a short fade pass.
    const size_t uFrom = rig.m_vOut[0].size();
    rig.m_Input = nullptr;
    rig.Run(lFrames);
    return Peak(rig.m_vOut[0], uFrom);
}
}

// The take has no song to go by, so its frames are kept as they are and the tempo follows from
// them: 4 beats in 48512 frames make 240 * 48000 / 48512, about 237.5.
TEST_CASE("A free take becomes a loop that meets itself without a click")
{
    CRig rig;
    const std::vector<float> vIn = Noise(200000, 0.3f);
    // The noise goes on for 960 frames, or 20 ms, behind the end, since the loop's start is
    // blended with what would have come next.
    rig.m_Input = [&](long i) { return i < 48512 + 960 ? vIn[size_t(i)] : 0.0f; };
    rig->RecordOnCommand();
    rig.Run(48512);
    rig->EstablishLoopLengthCommand();
    rig->RecordOffCommand();
    rig.Run(3 * 48512);
    CHECK(rig->looperLength() == 4);
    CHECK(rig->GetTempo() == doctest::Approx(240.0 * 48000.0 / 48512.0));
    // With the monitor off nothing is heard until the take is over.
    CHECK(Peak(rig.m_vOut[0], 0, 48512) == 0.0f);
    // From the second time on the start has what came behind the end: a sine would go on
    CHECK(Largest(1000, 48512, [&](size_t i) { return rig.Out(long(i) + 48512) - vIn[i]; }) < 1e-6f);
    // At the seam itself the blend consists wholly of the continuation, so the step from the last
    // frame to this one is the one that the input had.
    CHECK(rig.Out(2 * 48512) == doctest::Approx(vIn[48512]));
    // Once the blend is in the loop, the rounds must be equal to the last bit, hence the
    // comparison with zero.
    CHECK(Largest(0, 48512, [&](size_t i) { return rig.Out(long(i) + 2 * 48512) - rig.Out(long(i) + 3 * 48512); }) ==
          0.0f);

    // A period has 480 frames: 22050 hold 45.94 of them and would jump at the seam without a
    // blend, 336000 hold 700 and 52800 hold 110.
    for (long lTake : { 22050L, 48000L * 7, 52800L }) { // a whole number of periods of 100 Hz, or not
        CRig sine;
        sine.m_Input = [](long i) { return 0.5f * float(std::sin(2.0 * M_PI * 100.0 * double(i) / 48000.0)); };
        sine->RecordOnCommand();
        sine.Run(lTake);
        sine->EstablishLoopLengthCommand();
        sine->RecordOffCommand();
        sine.Run(2 * lTake);
        // The greatest second difference of a sine is its amplitude times the square of its angle
        // per frame, here about 8.6e-5. A click would exceed that many times over, so the limit
        // below leaves room for the blend and still finds it.
        const float fSmooth = 0.5f * float(std::pow(2.0 * M_PI * 100.0 / 48000.0, 2));
        CHECK(LargestBend(sine.m_vOut[0], size_t(lTake) + 1000) < 4.0f * fSmooth + 3e-4f);
    }
}

TEST_CASE("In time with the song a take is as long as the player meant it")
{
    struct TCase
    {
        eLooperQuantizeType eSnap;
        long lNumerator, lDenominator;
        double dQuarters; // recorded
        // In units of the denominator, whereas dQuarters is in quarters: 6.1 quarters in 6/8 are
        // 12.2 eighths and become 12.
        long lBeats;
    };
    // Who is a little late gets the length just passed, who is later or early gets the next one:
    // 16.4 quarters become 16, but 16.6 become 20 and 15.7 become 16. With beats the border lies
    // lower, between 0.2 and 0.3. A take of 0.4 quarters has no bar to fall back to, so it gets no
    // length yet and goes on.
    for (const TCase& c : { TCase{ kSnapBar, 4, 4, 16.4, 16 },
                            { kSnapBar, 4, 4, 16.6, 20 },
                            { kSnapBar, 4, 4, 15.7, 16 },
                            { kSnapBeat, 4, 4, 3.2, 3 },
                            { kSnapBeat, 4, 4, 3.3, 4 },
                            { kSnapBar, 3, 4, 6.3, 6 },
                            { kSnapBar, 6, 8, 6.1, 12 },
                            { kSnapBar, 4, 4, 0.4, 0 } }) {
        // All cases share one TEST_CASE, so after a failure only the captured values tell which
        // one it was.
        CAPTURE(c.dQuarters);
        CRig rig(false);
        rig.m_Song.bPlaying = true;
        rig.m_Song.lNumerator = c.lNumerator;
        rig.m_Song.lDenominator = c.lDenominator;
        rig->SetNumerator(c.lNumerator);
        rig->SetDenominator(c.lDenominator);
        rig->SetSyncMode(kSyncToHost);
        rig->SetQuantizeMode(c.eSnap);
        rig.m_Input = [](long i) { return i % 24000 == 0 ? 1.0f : 0.01f; };
        rig->RecordOnCommand();
        rig.Run(long(24000.0 * c.dQuarters), 480);
        // Recording is not switched off here, so the engine must still record after the length is
        // settled, and also where there is none yet.
        rig->EstablishLoopLengthCommand();
        rig.Run(480, 480);
        CHECK(rig->GetLoopLength() == c.lBeats);
        CHECK(rig->isRecording());
    }
}

TEST_CASE("Until somebody chooses a metre, a take has bars of the song")
{
    struct TCase
    {
        long lNumerator, lDenominator;
        double dQuarters;   // recorded
        long lBeats, lFree; // with "Sync" and without
    };
    // In these cases a beat is a quarter if the take has a whole number of quarters: two bars of
    // 6/8 last 6.0 and give 6. One bar of 7/8 lasts 3.5, which is 7 eighths with the song's metre
    // and 4 beats without it.
    for (const TCase& c : { TCase{ 4, 4, 8.0, 8, 8 },
                            { 3, 4, 6.0, 6, 6 },
                            { 6, 8, 6.0, 6, 6 },
                            { 2, 4, 2.0, 2, 2 },
                            { 7, 8, 7.0, 7, 7 },
                            { 7, 8, 3.5, 7, 4 } }) // half a beat is left over
        for (eLooperQuantizeType eSnap : { kSnapOff, kSnapBar, kSnapMarker }) {
            CAPTURE(c.lNumerator);
            CAPTURE(c.dQuarters);
            for (eSyncMode eSync : { kSyncToHost, kSyncOff }) {
                CRig rig;
                rig.m_Song.bPlaying = true;
                rig.m_Song.lNumerator = c.lNumerator;
                rig.m_Song.lDenominator = c.lDenominator;
                rig->SetSyncMode(eSync);
                rig->SetQuantizeMode(eSnap);
                rig.m_Input = [](long) { return 0.1f; };
                rig->RecordOnCommand();
                rig.Run(long(24000.0 * c.dQuarters), 480);
                rig.Tell({ kEstablishLengthCommand, kRecordOffCommand });
                CHECK(rig->GetLoopLength() == (eSync == kSyncOff ? c.lFree : c.lBeats));
            }
        }
}

TEST_CASE("A first take has the bars that it was begun in, whatever comes behind it")
{
    // The metre changes at quarter 12. Takes from quarter 4 have two bars of four behind them by
    // then, so they stay at 8 although they end 0.1 quarters into the new metre. The one from 11.7
    // is an upbeat to the new bars and gets two bars of three.
    for (const auto& [dStart, lNumerator, lBeats] : { std::tuple(4.0, 3L, 8L), { 4.0, 5, 8 }, { 11.7, 3, 6 } }) {
        CAPTURE(dStart);
        CAPTURE(lNumerator);
        CRig rig;
        rig->SetSyncMode(kSyncToHost);
        rig.m_Song.bPlaying = true;
        rig.m_Input = [](long) { return 0.1f; };
        rig.Run(long(24000.0 * dStart), 480);
        rig->RecordOnCommand();
        rig.Run(12 * 24000 - rig.m_lPosition, 480);
        // As the rig counts bars from quarter 0, quarter 12 is a bar line in 3/4, but in 5/4 it
        // lies within the bar from 10 to 15.
        rig.m_Song.lNumerator = lNumerator;
        rig.Run(dStart < 8.0 ? 2400 : 6 * 24000, 480);
        rig.Tell({ kEstablishLengthCommand, kRecordOffCommand });
        CHECK(rig->GetLoopLength() == lBeats);
    }
}

TEST_CASE("Who ends a first recording a little early gets a loop without a hole")
{
    struct TCase
    {
        eLooperQuantizeType m_eSnap;
        long m_lLength;  // chosen before
        double m_dEarly; // beats
        // Sent while the rest of the loop is still to be recorded; a stop or an undo calls that
        // off, so the hole remains.
        eLooperCommand m_eThen;
        // Whether the input of the next round fills what was missing at the end.
        bool m_bFull;
    };
    // Without a snap 0.07 beats count as a slip and 1.5 do not. Snapped to bars 1.5 are filled up
    // too, but of 8 beats that were chosen before, 3.95 missing ones are too many.
    for (const TCase& c : { TCase{ kSnapOff, 0, 0.07, kNoCommand, true },
                            { kSnapOff, 0, 1.5, kNoCommand, false }, // that was meant
                            { kSnapBar, 0, 1.5, kNoCommand, true },
                            { kSnapOff, 8, 0.07, kNoCommand, true },
                            { kSnapBar, 8, 1.5, kNoCommand, true },
                            { kSnapBar, 8, 3.95, kNoCommand, false },
                            { kSnapBar, 0, 1.5, kStopCommand, false },
                            { kSnapBar, 0, 1.5, kUndoCommand, false } })
        for (bool bFromSong : { false, true }) {
            CAPTURE(c.m_eSnap);
            CAPTURE(c.m_lLength);
            CAPTURE(c.m_dEarly);
            CRig rig;
            rig->SetSyncMode(kSyncToHost);
            rig->SetQuantizeMode(c.m_eSnap);
            rig->SetPlayFromMode(bFromSong);
            rig->SetLength(c.m_lLength);
            rig.m_Song.bPlaying = true;
            rig.m_Input = [](long) { return 0.1f; };
            rig.Run(4 * 24000, 480);
            rig->RecordOnCommand();
            rig.Run(long(24000.0 * (8.0 - c.m_dEarly)), 480);
            rig.Tell({ kEstablishLengthCommand, kRecordOffCommand });
            rig.Run(480, 480);
            // For 1.5 beats that is 0.1 * 6.5 * 24000 = 15600, where a full loop would have 19200.
            // The 544 frames run since the command could add 54 at most, which the tolerance of
            // one per cent takes in.
            const float fSaved = 0.1f * float(8.0 - c.m_dEarly) * 24000.0f; // all but the rest is there at once
            float fSum = 0.0f;
            std::vector<float> v(8 * 24000);
            float* const apTo[] = { v.data() };
            rig->GetNewestLoop().m_Sound.Read(0, apTo, long(v.size()));
            for (float f : v)
                fSum += f;
            CHECK(fSum == doctest::Approx(fSaved).epsilon(0.01));
            if (c.m_eThen != kNoCommand)
                rig.Tell({ c.m_eThen, kPlayCommand });
            // The input is still there for a whole round, so that the missing part can be recorded
            // where it belongs. Then it is silent for two, and the last of these shows the
            // finished loop.
            rig.Run(8 * 24000);
            rig.m_Input = nullptr;
            rig.Run(2 * 8 * 24000);
            std::vector<float> const& vOut = rig.m_vOut[0];
            const auto [itLeast, itMost] = std::minmax_element(vOut.end() - 8 * 24000, vOut.end());
            // Approx adds 1 to the value before it multiplies by epsilon, so 0.01 allows about
            // 0.01 here, for the expected 0.0 as well as for 0.1.
            CHECK(*itLeast == doctest::Approx(c.m_bFull ? 0.1f : 0.0f).epsilon(0.01));
            CHECK(*itMost == doctest::Approx(0.1f).epsilon(0.01));
        }
}

TEST_CASE("A loop comes back where it was recorded in the song")
{
    // The process number keeps test runs that go on side by side from sharing a file.
    const CFileRef file(
        (std::filesystem::temp_directory_path() / ("place-" + std::to_string(getpid()) + ".aif")).c_str());
    const std::vector<float> vIn = Noise(40 * 24000, 0.3f);
    enum { kSong, kPlay, kReverseTwice, kFile };
    // In frames, 4.04 is 960 behind the bar line and 3.94 is 1440 before it.
    for (double dStart : { 4.0, 4.04, 3.94, 7.5 }) // the second bar, by hand, and an upbeat
        for (int iWay : { kSong, kPlay, kReverseTwice, kFile }) {
            CAPTURE(dStart);
            CAPTURE(iWay);
            CRig rig, other;
            for (CRig* p : { &rig, &other }) {
                (*p)->SetSyncMode(kSyncToHost);
                (*p)->SetPlayFromMode(1);
                p->m_Song.bPlaying = true;
            }
            rig.m_Input = [&](long i) { return vIn[size_t(i)]; };
            rig.Run(long(24000.0 * dStart), 480);
            rig->RecordOnCommand();
            rig.Run(8 * 24000, 480);
            rig->EstablishLoopLengthCommand();
            rig->RecordOffCommand();
            rig.Run(17 * 24000 - rig.m_lPosition);
            rig.m_Input = nullptr;
            if (iWay == kReverseTwice) {
                rig.Tell({ kPlayReverseCommand });
                rig.Run(30000);
                rig.Tell({ kPlayReverseCommand });
            } else if (iWay == kSong) {
                // m_dQuarters stands during these 9600 frames while m_lPosition goes on, so from
                // here on the song position must be used to find the place in vIn.
                rig.m_Song.bPlaying = false;
                rig.Run(9600);
                rig.m_Song.bPlaying = true;
                rig->PlayCommand();
            } else if (iWay == kPlay) {
                rig.Tell({ kStopCommand, kPlayCommand });
            } else {
                REQUIRE(rig->ExportTapeLoop(file) == 0);
                CHECK(other->ImportFile(file, true) == CLoopRecorderFX::kImported);
                other->PlayCommand();
                // The other rig has played nothing, so the place of the loop can come only from
                // the file.
                other.m_dQuarters = 17.0;
            }
            CRig& player = iWay == kFile ? other : rig;
            player.Run(4800);
            // Eight quarters back is the same place in the loop. After the import the song stands
            // at 17.2, so the comparison begins with quarter 9.2, or vIn[220800]. Up to quarter 17
            // the song ran from zero without a stop, therefore quarters times 24000 are indices
            // into vIn. The 4800 frames before let the fades pass.
            const size_t uNow = player.m_vOut[0].size(),
                         uSung = size_t(std::lround((player.m_dQuarters - 8.0) * 24000.0));
            player.Run(24000);
            CHECK(Largest(0, 24000, [&](size_t i) { return player.m_vOut[0][uNow + i] - vIn[uSung + i]; }) < 1e-4f);
        }
    std::filesystem::remove(file.ExpandedPath());
}

TEST_CASE("A loop that begins as the song's cycle does has its place there, not behind the cycle")
{
    for (const auto& [eSnap, lBefore] : { std::pair(kSnapOff, 1440L), { kSnapBar, 100 } }) { // frames
        CAPTURE(eSnap);
        CRig rig;
        rig->SetSyncMode(kSyncToHost);
        rig->SetQuantizeMode(eSnap);
        rig->SetPlayFromMode(1);
        rig.m_Song.bPlaying = rig.m_Song.bCycling = true;
        rig.m_Song.lCycleEnd = std::llround(12.0 * kSongUnitsPerQuarter);
        // Depends on the song's place instead of the frame, so that the loop shows where it lies:
        // 0.1 in the first bar of the cycle and 0.2 behind it. It changes between blocks only,
        // because m_dQuarters does.
        rig.m_Input = [&](long) { return rig.m_dQuarters < 4.0 ? 0.1f : 0.2f; };
        rig.Run(12 * 24000 - lBefore, 480);
        rig->RecordOnCommand();
        // In the second case the cycle ends after 100 of these frames, so the song is reported
        // 1340 frames beyond it before it jumps. In the first it ends with the last of them.
        rig.Run(1440, 480); // some hosts jump with the next block
        rig.m_dQuarters -= 12.0;
        rig.Run(8 * 24000 - 1440, 480);
        rig->EstablishLoopLengthCommand();
        rig->RecordOffCommand();
        rig.Run(24000, 480);
        rig.m_Song.bPlaying = false;
        rig.Run(9600);
        rig.m_Input = nullptr;
        rig.m_Song.bPlaying = true;
        rig.m_dQuarters = 0.0;
        rig->PlayCommand();
        rig.Run(7 * 24000);
        // Seven quarters after a start at zero, six back is quarter 1 and one back is quarter 6. A
        // loop that were placed behind the cycle would not have the two levels there.
        CHECK(rig.Out(long(rig.m_vOut[0].size()) - 6 * 24000) == doctest::Approx(0.1f));
        CHECK(rig.Out(long(rig.m_vOut[0].size()) - 1 * 24000) == doctest::Approx(0.2f));
    }
}

TEST_CASE("A loop keeps time with its song for an hour")
{
    for (double dNotTold : { 0.0, 0.4 }) {
        CRig rig(false);
        rig.m_bKeep = false;
        rig.m_Song.bPlaying = true;
        rig.m_Song.lTempo = 121337; // no beat falls on a whole frame
        rig.m_dNotTold = dNotTold;
        // About 189884.37 frames. A loop of whole frames would lose 0.37 in each round, which is
        // some 340 frames after the 910 rounds of an hour. The 0.4 thousandths that the tempo does
        // not tell make another 570, so the engine has to follow the song's position and not the
        // tempo alone.
        const double dLoop = 8.0 * 60000.0 * 48000.0 / (121337.0 + dNotTold);
        rig->SetSyncMode(kSyncToHost);
        rig->SetQuantizeMode(kSnapBar);
        rig.m_Input = [](long i) { return i == 30000 ? 1.0f : 0.0f; };
        rig->RecordOnCommand();
        rig.Run(long(dLoop), 4096);
        rig->EstablishLoopLengthCommand();
        rig->RecordOffCommand();
        rig.Run(4096, 4096);
        rig.m_Input = nullptr;
        rig.Run(48000L * 3600 - rig.m_lPosition, 4096);
        rig.m_bKeep = true;
        // Nothing was kept so far, so m_vOut begins with this frame and not with zero.
        const long lFrom = rig.m_lPosition;
        rig.Run(long(dLoop) + 1, 4096);
        const auto& v = rig.m_vOut[0];
        const long lClick = lFrom + std::max_element(v.begin(), v.end()) - v.begin();
        // The click went in at frame 30000, so its distance from there must be a whole number of
        // loops, to within one frame.
        const double dPasses = std::round((double(lClick) - 30000.0) / dLoop);
        CHECK(dPasses > 900.0);
        CHECK(std::abs(double(lClick) - 30000.0 - dPasses * dLoop) <= 1.0);
    }
}

TEST_CASE("Recording starts on the bar line, to the frame, and after a count-in with the bar behind it")
{
    struct TCase
    {
        bool m_bCountIn, m_bConcertTempo; // with the latter nobody counts
        eLooperQuantizeType m_eSnap;
    };
    for (const TCase& c : { TCase{ false, false, kSnapBar }, { true, false, kSnapBar }, { true, true, kSnapOff } }) {
        const bool bCountIn = c.m_bCountIn && !c.m_bConcertTempo;
        CAPTURE(bCountIn);
        CRig rig(false);
        rig.m_Song.bPlaying = true;
        rig.m_dQuarters = 1.0;
        rig->SetSyncMode(kSyncToHost);
        rig->SetQuantizeMode(c.m_eSnap);
        rig->SetCountIn(c.m_bCountIn);
        rig->SetShouldSetConcertTempoAfterRecord(c.m_bConcertTempo);
        // The song begins at quarter 1 and the next bar line is quarter 4.
        const long lBar = 3 * 24000; // from here to the next one
        rig.m_Input = [&](long i) { return i >= lBar ? 0.5f : 0.0f; };
        rig->RecordOnCommand();
        long lClickStart = 0, lClickEnd = 0, lStart = 0;
        // Here l is the position before each block, so an event is noted up to 441 frames early,
        // which the limits below allow for. Zero stands for "not yet", and the loop ends with the
        // block in which recording begins.
        for (long l = 0; l < 300000 && !lStart; l += 441) {
            rig.Run(441, 441);
            lClickStart = rig->TakeCountInStart() ? l : lClickStart;
            lClickEnd = rig->TakeCountInEnd() ? l : lClickEnd;
            lStart = rig->transportMode() == kLooperRecording ? l : 0;
        }
        // A count-in takes a whole bar from the bar line on, so recording begins at 168000 instead
        // of 72000.
        const long lExpected = lBar + (bCountIn ? 4 * 24000 : 0);
        CHECK(std::abs(lStart - lExpected) <= 441);
        if (bCountIn) {
            // The click must be asked for less than a beat ahead of its bar, and ended in the last
            // half beat before recording, so that it does not sound on the first beat of the take.
            CHECK((lClickStart > lBar - 24000 && lClickStart < lBar));
            CHECK((lClickEnd > lExpected - 12000 - 441 && lClickEnd < lExpected));
        }
        rig.Run(4 * 24000 - 441);
        rig->EstablishLoopLengthCommand();
        rig->RecordOffCommand();
        rig.Run(1000);
        CHECK(rig->GetLoopLength() == 4);
        // The start was noticed only to the block of 441 frames, yet the loop has exactly one bar.
        CHECK(rig->frameModulo() == 4 * 24000);
    }
}

TEST_CASE("A count-in lasts one bar, also where a block is longer than half a beat")
{
    // A sixteenth has 6000 frames and half of it fewer than a block of 4096, so an engine that
    // looks once in a block could miss it. The eight starts shift the blocks against the beats.
    for (int iPhase = 0; iPhase < 8; ++iPhase) {
        CAPTURE(iPhase);
        CRig rig(false);
        rig.m_Song.bPlaying = true;
        rig.m_Song.lNumerator = 12;
        rig.m_Song.lDenominator = 16;
        rig.m_dQuarters = 0.25 * double(iPhase); // bars of three
        rig->SetSyncMode(kSyncToHost);
        rig->SetCountIn(true);
        rig->RecordOnCommand();
        // Frames to the bar line at quarter 6, where the counted bar ends. For phase 2 these are
        // 132000: after 31 blocks, or 126976 frames, it still waits, and after three more, at
        // 139264, it records.
        const long lBar = 2 * 72000 - 6000 * iPhase;
        rig.Run((lBar / 4096 - 1) * 4096, 4096);
        CHECK(rig->transportMode() == kLooperWaitingToRecord);
        rig.Run(3 * 4096, 4096);
        CHECK(rig->transportMode() == kLooperRecording);
    }
}

TEST_CASE("While the song stands, a bar is counted from the button on")
{
    for (long lBlock : { 441L, 4096L }) {
        CRig rig;
        rig->SetCountIn(true);
        // The louder part is what comes during the count-in; it must not get into the loop.
        rig.m_Input = [](long i) { return i < 96000 ? 0.5f : 0.1f; };
        rig->RecordOnCommand();
        // The click ends half a beat before the recording, at 84000. This goes to 84001 less one
        // block, and the next two blocks lead past that frame.
        rig.Run(96000 - 11999 - lBlock, lBlock);
        CHECK(rig->TakeCountInStart());
        CHECK(!rig->TakeCountInEnd());
        rig.Run(2 * lBlock, lBlock);
        CHECK(rig->TakeCountInEnd()); // before the next click
        // The three runs add up to 192000 frames: a bar of counting and a bar of recording.
        rig.Run(96000 + 11999 - lBlock, lBlock);
        rig->EstablishLoopLengthCommand();
        rig->RecordOffCommand();
        CHECK(Level(rig, 200000) == doctest::Approx(0.1f));
        CHECK(rig->frameModulo() == 96000);
    }
    CRig fast; // half a beat is shorter than a block
    fast.m_Song.lNumerator = 6;
    fast.m_Song.lDenominator = 8;
    // A quarter has 12000 frames now, so an eighth has 6000 and the bar 36000.
    fast.m_Song.lTempo = 240000;
    fast->SetCountIn(true);
    fast->RecordOnCommand();
    fast.Run(36000 + 4096, 4096);
    CHECK(fast->transportMode() == kLooperRecording);
    CHECK(fast->TakeCountInEnd());
}

TEST_CASE("A loop starts with the song's next loop, or where the song is in it")
{
    for (bool bFromSong : { false, true }) {
        CRig rig(false);
        rig->SetSyncMode(kSyncToHost);
        rig->SetPlayFromMode(bFromSong);
        rig.m_Song.bPlaying = true;
        rig.m_Input = [](long i) { return i < 96000 ? 0.1f : 0.3f; }; // four beats of each
        rig->RecordOnCommand();
        rig.Run(192000, 480);
        rig->EstablishLoopLengthCommand();
        rig->RecordOffCommand();
        rig.Run(480);
        rig->StopCommand();
        // The song is at beat 11.02, which is 3.02 in the loop that began with beat 8. One beat
        // later a loop that follows the song is in its louder half, while one that waits for the
        // song's next loop is silent until beat 16.
        rig.Run(24000 * 3); // the fourth beat of a loop
        rig->SetQuantizeMode(bFromSong ? kSnapOff : kSnapMarker);
        rig->PlayCommand();
        rig.Run(24000);
        CHECK(Level(rig, 10000) == doctest::Approx(bFromSong ? 0.3f : 0.0f)); // from the fifth beat on
        rig.Run(24000 * 4 - 10000 + 1000);
        CHECK(Level(rig, 10000) == doctest::Approx(0.1f));
    }
}

TEST_CASE("Asked to play while it runs, a loop sounds on until its point and begins anew there, with what was recorded")
{
    struct TCase
    {
        char m_acWhat[24];
        eLooperQuantizeType m_eSnap;
        // m_bStopping asks for a stop just before the play command, m_bRecords lets a silent layer
        // be recorded when that comes.
        bool m_bCountIn, m_bStopping, m_bRecords;
        double m_dAnew; // quarters, from beat 9.5 on
    };
    for (const TCase& c : { TCase{ "at once", kSnapOff, false, false, false, 9.5 },
                            { "at the beat", kSnapBeat, false, false, false, 10.0 },
                            { "at the bar", kSnapBar, false, false, false, 12.0 },
                            { "instead of a stop", kSnapBar, false, true, false, 12.0 },
                            { "counted in", kSnapBeat, true, false, false, 12.0 },
                            { "recording", kSnapBar, false, false, true, 12.0 } })
        for (long lBlock : { 64L, 512L }) {
            CAPTURE(c.m_acWhat);
            CRig rig(false);
            rig->SetSyncMode(kSyncToHost);
            rig.m_Song.bPlaying = true;
            rig.m_Input = [](long i) { return 0.01f * float(i / 24000 + 1); }; // each beat has its own level
            rig->RecordOnCommand();
            rig.Run(8 * 24000);
            rig->EstablishLoopLengthCommand();
            rig->RecordOffCommand();
            rig.m_Input = nullptr;
            rig.Run(12000);
            rig->SetQuantizeMode(c.m_eSnap);
            rig->SetCountIn(c.m_bCountIn);
            if (c.m_bRecords)
                rig.Tell({ kRecordOnCommand });
            // Tell has used up 64 frames, and the play command must come at beat 9.5 in all cases.
            rig.Run(24000 - (c.m_bRecords ? 64 : 0));
            if (c.m_bStopping)
                rig->SendCommand(kPatchStoppingCommand);
            // No block lies between the stop and this, so the stop is still waiting for its bar
            // when it is replaced.
            rig->PlayCommand();
            rig.Run(12 * 24000, lBlock);
            // A quarter of a beat away from every edge, where the levels change and fades may run.
            for (double dBeat = 9.75; dBeat < 20.0; dBeat += 0.5) {
                // Up to the new beginning the old round goes on: with 12.0 beat 11.75 is 3.75 in
                // the loop and has 0.04. From then on the loop counts from there, so beat 12.25 is
                // 0.25 and has 0.01.
                const double dSince = dBeat < c.m_dAnew ? dBeat : dBeat - c.m_dAnew;
                CAPTURE(dBeat);
                CHECK(rig.Out(long(dBeat * 24000.0)) ==
                      doctest::Approx(0.01f * float(long(std::fmod(dSince, 8.0)) + 1)).epsilon(0.001));
            }
            CHECK(rig->transportMode() == kLooperPlaying);
        }
    // One that fades out is not cut off by it, whichever was asked first
    for (bool bFadesFirst : { true, false }) {
        CAPTURE(bFadesFirst);
        CRig rig(false);
        rig->SetSyncMode(kSyncToHost);
        rig->SetQuantizeMode(kSnapBar);
        rig->SetFadeTime(4.0f);
        rig.m_Song.bPlaying = true;
        rig.m_Input = [](long) { return 0.4f; };
        rig->RecordOnCommand();
        rig.Run(4 * 24000);
        rig->EstablishLoopLengthCommand();
        rig->RecordOffCommand();
        rig.Run(48000);
        bFadesFirst ? rig->FadeOutCommand() : rig->PlayCommand();
        rig.Run(512);
        bFadesFirst ? rig->PlayCommand() : rig->FadeOutCommand();
        rig.Run(2 * 48000);
        // The fade takes 4 seconds from beat 6 on, and 2 seconds later the gain is the square of a
        // half: 0.4 * 0.25.
        CHECK(rig.Out(6 * 24000 + 2 * 48000) == doctest::Approx(0.1f).epsilon(0.05)); // half way
    }
}

TEST_CASE("The click of a loop that was to begin anew ends when that is called off")
{
    for (eLooperCommand eCommand : { kRecordOnCommand, kFadeOutCommand, kPatchStoppingCommand }) {
        CAPTURE(int(eCommand));
        CRig rig;
        rig->SetSyncMode(kSyncToHost);
        rig.m_Song.bPlaying = true;
        rig.m_Input = [](long) { return 0.1f; };
        rig->RecordOnCommand();
        rig.Run(4 * 24000);
        rig.Tell({ kEstablishLengthCommand, kRecordOffCommand });
        rig->SetCountIn(true);
        rig->SetCountInAnew(true);
        rig->PlayCommand();
        rig.Run(5 * 24000); // it counts the bar that begins with beat 8
        CHECK(rig->TakeCountInStart());
        // The result is thrown away: an earlier end must not be taken for the one that the command
        // below has to cause.
        rig->TakeCountInEnd();
        rig.Tell({ eCommand });
        CHECK(rig->TakeCountInEnd());
    }
}

// Layers of constant value are told apart by their sum
TEST_CASE("Every pass that adds something can be undone and redone, quiet ones too")
{
    CRig rig;
    const auto layer = [&](float fValue, long lFrames) {
        rig->RecordOnCommand();
        rig.m_Input = [=](long) { return fValue; };
        // The input still sounds for a round after recording is off, which must not add to the
        // layer.
        rig.Run(lFrames);
        rig->RecordOffCommand();
        rig.Run(24000);
        rig.m_Input = nullptr;
    };
    rig.m_Input = [](long) { return 0.1f; };
    rig->RecordOnCommand();
    rig.Run(24000);
    rig->EstablishLoopLengthCommand();
    rig->RecordOffCommand();
    rig.Run(48000);
    layer(0.2f, 24000);
    layer(0.008f, 24000); // -42 dB
    // Each call runs one whole round, so the peak is the sum of all layers at its loudest place.
    // The tolerance is about 0.0013, fine enough to tell 0.308 from 0.3.
    const auto shown = [&] { return doctest::Approx(Level(rig, 24000)).epsilon(0.001); };
    CHECK(shown() == 0.308f);
    rig.Tell({ kUndoCommand });
    // 300 frames are 6 ms, enough for the short fade of the undo; without them the next peak would
    // still have the old layer in it.
    Level(rig, 300);
    CHECK(shown() == 0.3f);
    rig.Tell({ kUndoCommand });
    Level(rig, 300);
    CHECK(shown() == 0.1f);
    rig.Tell({ kUndoCommand, kUndoCommand }); // there is nothing more: the loop stays
    CHECK(shown() == 0.1f);
    // One more than there are layers to bring back, so the last must do nothing.
    rig.Tell({ kRedoCommand, kRedoCommand, kRedoCommand });
    Level(rig, 300);
    CHECK(shown() == 0.308f);

    // In the middle of a pass its beginning goes, and recording goes on
    rig->RecordOnCommand();
    rig.m_Input = [](long) { return 0.4f; };
    rig.Run(12000);
    rig->UndoCommand();
    // The rest of the pass is silent. If the first half of it had survived the undo, the sum would
    // be 0.708 there.
    rig.m_Input = nullptr;
    rig.Run(24000);
    CHECK(shown() == 0.308f);
    CHECK(rig->transportMode() == kLooperRecording);

    rig.Tell({ kStopCommand, kUndoCommand });
    CHECK(Level(rig, 5000) < 0.3f);
    CHECK(Level(rig, 5000) == 0.0f);
    CHECK(rig->GetNewestLoop().m_lFrames == 24000);
}

TEST_CASE("A round that is recorded a little beside the loop is one layer")
{
    const struct
    {
        long m_lStart, m_lEnd; // frames behind the loop's start and end; a beat has 24000
        // The border lies between 5900 and 7000 frames, about a quarter of a beat: what hangs over
        // less belongs to the round, more makes a second layer.
        long m_lLayers;
    } aCases[] = { { 0, 480, 1 },       { 1440, 1440, 1 }, { -480, 5900, 1 }, { -5900, -480, 1 },
                   { -1440, 480, 1 },   { 0, 7000, 2 },    { -7000, 0, 2 },   { -480, 96480, 2 }, // two rounds
                   { -480, -95520, 1 }, { 0, -95520, 1 } }; // only some milliseconds in all
    for (const auto& c : aCases) {
        CAPTURE(c.m_lStart);
        CAPTURE(c.m_lEnd);
        CRig rig;
        rig.m_Input = [](long) { return 0.1f; };
        rig->RecordOnCommand();
        rig.Run(96000, 480);
        rig.Tell({ kEstablishLengthCommand, kRecordOffCommand });
        rig.m_Input = nullptr;
        rig.Run(2 * 96000 + c.m_lStart - rig.m_lPosition, 20);
        rig.m_Input = [](long) { return 0.2f; };
        rig->RecordOnCommand();
        rig.Run(3 * 96000 + c.m_lEnd - rig.m_lPosition, 20);
        rig->RecordOffCommand();
        rig.m_Input = nullptr;
        rig.Run(24000);
        // Each undo must take something away, and after the last only the loop is left. Too few
        // layers fail in here, too many at the check behind it.
        for (long l = 0; l < c.m_lLayers; ++l) {
            CHECK(Level(rig, 96000) > 0.101f);
            rig.Tell({ kUndoCommand });
            rig.Run(480);
        }
        CHECK(Level(rig, 96000) == doctest::Approx(0.1f));
    }
}

TEST_CASE("A loop that is cleared while it runs fades, and what is recorded then can be undone")
{
    CRig rig;
    rig.m_Input = [](long) { return 0.1f; };
    rig->RecordOnCommand();
    rig.Run(24000, 480);
    rig->EstablishLoopLengthCommand(); // recording goes on
    // A second layer of 0.1, so the loop that is cleared has a level of 0.2.
    rig.Run(24000, 480);
    rig.m_Input = [](long) { return 0.4f; };
    rig->ClearCommand();
    const size_t uClear = rig.m_vOut[0].size();
    rig.Run(24000, 480);
    CHECK(rig.Out(long(uClear) + 2400) == doctest::Approx(0.25f * 0.2f).epsilon(0.01)); // half way, squared
    // The fade lasts 4800 frames. The 0.4 that is recorded meanwhile is heard only in the next
    // round.
    CHECK(Peak(rig.m_vOut[0], uClear + 4800) == 0.0f);
    CHECK(Level(rig, 24000) == doctest::Approx(0.4f));
    rig.Tell({ kRecordOffCommand, kUndoCommand });
    Level(rig, 1024);
    CHECK(Level(rig, 48000) == 0.0f);
    rig.Tell({ kStopCommand });
    CHECK(!rig->isLengthEstablished());
}

TEST_CASE("A first take begins with its recording, whatever was done with the empty loop before")
{
    CRig rig;
    // The second time the loop was cleared, turned round, stopped and played before, and none of
    // that may move the start of the take.
    for (int i = 0; i < 2; ++i) {
        rig.m_Input = [](long) { return 0.1f; };
        rig->RecordOnCommand();
        rig.Run(24000);
        rig->EstablishLoopLengthCommand();
        rig->RecordOffCommand();
        CHECK(Level(rig, 24000) == doctest::Approx(0.1f));
        CHECK(rig->frameModulo() == 24000);
        rig->ClearCommand();
        rig.Run(9600);
        rig.Tell({ kPlayReverseCommand, kStopCommand, kPlayCommand });
        rig.Run(9600);
    }
}

TEST_CASE("What was recorded stays when the song stands, stops or the loop is stopped")
{
    // The ways are a stop command while the song stands, a song that stops, and a song that stops
    // with an engine that is not live.
    for (int iWay = 0; iWay < 3; ++iWay) {
        CAPTURE(iWay);
        CRig rig(iWay != 2);
        rig.m_Song.bPlaying = iWay > 0;
        rig.m_Input = [](long) { return 0.1f; };
        rig->RecordOnCommand();
        rig.Run(24000);
        rig->EstablishLoopLengthCommand(); // recording goes on
        rig.m_Input = [](long) { return 0.2f; };
        // Half a round, so after a new start the first 12000 frames have 0.3 and the rest 0.1. An
        // unfinished pass must not be lost by the stop.
        rig.Run(12000);
        if (iWay == 0)
            rig->StopCommand();
        rig.m_Song.bPlaying = false;
        rig.Run(1000);
        CHECK(rig->transportMode() == (iWay == 2 ? kLooperArmedToPlay : kLooperStopped));
        CHECK(Level(rig, 1000) == 0.0f);
        rig.m_Song.bPlaying = true;
        if (iWay != 2)
            rig->PlayCommand();
        rig.Run(300);
        // Measured up to frame 11300 of the loop, and below from 12300 to 22300, so neither range
        // touches the middle.
        CHECK(Level(rig, 11000) == doctest::Approx(0.3f));
        rig.Run(1000);
        CHECK(Level(rig, 10000) == doctest::Approx(0.1f));
    }
}

TEST_CASE("Starting, stopping, undoing, reversing and clearing don't click, in blocks of any length")
{
    const float fBend = 0.25f * float(std::pow(2.0 * M_PI * 200.0 / 48000.0, 2)); // of the loop's sine
    for (const auto& [lBlock, eSync, lTempo] : { std::tuple(64L, kSyncOff, 120000L),
                                                 { 512, kSyncOff, 120000 },
                                                 { 4096, kSyncOff, 120000 },
                                                 { 64, kSyncToHost, 120000 },
                                                 { 4096, kSyncToHost, 120000 },
                                                 { 512, kSyncToHost, 121000 } }) { // the loop ends between frames
        CAPTURE(lBlock);
        CAPTURE(lTempo);
        CRig rig;
        rig.m_Song.lTempo = lTempo;
        rig.m_Input = [](long i) { return 0.25f * float(std::sin(2.0 * M_PI * 200.0 * double(i) / 48000.0)); };
        rig.m_Song.bPlaying = true;
        rig->SetSyncMode(eSync); // then the take is a little too long
        rig->SetQuantizeMode(eSync == kSyncOff ? kSnapOff : kSnapBeat);
        // Lambdas could not capture a structured binding by name before C++20, so lBlock is copied
        // into a variable of its own.
        const auto run = [&, lBlock = lBlock](long lFrames) { rig.Run(lFrames, lBlock); };
        rig->RecordOnCommand();
        run(49152);
        rig->EstablishLoopLengthCommand();
        run(49152); // and a second layer
        for (eLooperCommand e :
             { kRecordOffCommand, kUndoCommand, kPlayReverseCommand, kRedoCommand, kStopCommand, kPlayCommand,
               kRecordOnCommand, kPlayReverseCommand, kUndoCommand, kStopCommand, kPlayCommand, kClearCommand }) {
            rig->SendCommand(e);
            // No multiple of the loop's length, so the commands fall on different places in it,
            // and for blocks of 4096 the last one is short.
            run(12288 + 1024);
        }
        run(49152);
        CHECK(Peak(rig.m_vOut[0], rig.m_vOut[0].size() - 1000) == 0.0f);
        // A fade of 5 ms bends a little itself
        CHECK(LargestBend(rig.m_vOut[0]) < 4.0f * fBend + 4e-4f);
    }
}

TEST_CASE("What is done shortly before or after the loop's end leaves no edge in what was recorded")
{
    using TStep = std::pair<long, eLooperCommand>; // frames since the one before
    const struct
    {
        char aWhat[40];
        std::vector<TStep> steps; // from the second frame of the loop on, which lasts 24000
    } aCases[] = {
        { "undone when a pass has just begun",
          { { 9000, kRecordOnCommand }, { 15064, kUndoCommand }, { 9000, kRedoCommand } } },
        { "turned round shortly before the end", { { 9000, kRecordOnCommand }, { 14864, kPlayReverseCommand } } },
        { "cleared while it is recorded", { { 9000, kRecordOnCommand }, { 10000, kFadeOutCommand } } },
        { "recorded for a moment", { { 9000, kRecordOnCommand }, { 128, kRecordOffCommand } } },
        { "recorded over at once", { { 128, kRecordOnCommand } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.aWhat);
        CRig rig;
        rig->SetFadeTime(2.0f);
        // The loop holds exactly 55 periods, so it has no edge of its own, and its ends lie on a
        // crest, where a bad cut would be at its loudest.
        rig.m_Input = [](long i) { return 0.25f * float(std::cos(2.0 * M_PI * 110.0 * double(i) / 48000.0)); };
        rig->RecordOnCommand();
        rig.Run(24000, 64);
        rig->EstablishLoopLengthCommand();
        rig->RecordOffCommand();
        for (const auto& [lAfter, eCommand] : c.steps) {
            rig.Run(lAfter, 64);
            rig->SendCommand(eCommand);
        }
        rig.Run(60000, 64);
        CHECK(LargestBend(rig.m_vOut[0]) < 2e-3f); // an edge makes fifty times more
    }
}

TEST_CASE("Who begins a little before the start of a loop with a set length hears no edge there behind an undo")
{
    CRig rig(false);
    rig.m_Input = [](long i) { return 0.25f * float(std::cos(2.0 * M_PI * 110.0 * double(i) / 48000.0)); };
    rig->SetSyncMode(kSyncToHost);
    rig->SetPlayFromMode(1);
    rig->SetLength(4);
    rig.m_Song.bPlaying = true;
    // 0.07 beats, or 1680 frames, before the bar line.
    rig.m_dQuarters = 3.93;
    rig->RecordOnCommand();
    // Reckoned from the bar line, two rounds of 96000 and 720 frames more, so the recording also
    // ends just behind the seam.
    rig.Run(194400); // two rounds
    rig->RecordOffCommand();
    rig.Run(4096);
    rig->UndoCommand();
    rig.Run(200000);
    // The undo has to leave the first round, otherwise silence would pass the check for edges.
    CHECK(Peak(rig.m_vOut[0], 300000) > 0.2f);
    CHECK(LargestBend(rig.m_vOut[0]) < 2e-3f);
}

TEST_CASE("Behind a clear the next recording makes a loop of its own, from the bar that was meant")
{
    struct TCase
    {
        eLooperQuantizeType m_eSnap;
        double m_dLate; // beats behind the bar line
        bool m_bClearToZero;
        long m_lGroup, m_lBeats;
    };
    // A take from beat 12 to 20 has 8 beats, also if it was begun 1440 frames late. Half a beat
    // late gives 4, as from the bar line at 16. Without m_bClearToZero, or in a group, the 4 beats
    // of the cleared loop stay.
    for (const TCase& c : { TCase{ kSnapOff, 0.0, true, 0, 8 },
                            { kSnapBar, 0.06, true, 0, 8 },
                            { kSnapBar, 0.5, true, 0, 4 },
                            { kSnapBar, 0.0, false, 0, 4 },
                            { kSnapBar, 0.0, true, 1, 4 } })
        for (long lBlock : { 48L, 480L }) {
            CAPTURE(c.m_eSnap);
            CAPTURE(c.m_dLate);
            CRig rig;
            rig->SetSyncMode(kSyncToHost);
            rig->SetQuantizeMode(c.m_eSnap);
            rig->SetGroup(c.m_lGroup);
            rig.m_Song.bPlaying = true;
            rig.m_Input = [](long i) { return i < 12 * 24000 ? 0.1f : 0.2f; };
            rig->RecordOnCommand();
            rig.Run(4 * 24000, lBlock);
            rig.Tell({ kEstablishLengthCommand, kRecordOffCommand });
            rig.Run(8 * 24000 - rig.m_lPosition, lBlock);
            rig->SetClearToZero(c.m_bClearToZero);
            rig->ClearCommand();
            rig.Run(long((12.0 + c.m_dLate) * 24000.0) - rig.m_lPosition, lBlock);
            rig->RecordOnCommand();
            rig.Run(20 * 24000 - rig.m_lPosition, lBlock);
            rig->EstablishLoopLengthCommand();
            rig->RecordOffCommand();
            rig.Run(24000, lBlock);
            CHECK(rig->GetLoopLength() == c.m_lBeats);
            if (c.m_lBeats == 8) { // from its first beat on
                rig.m_Input = nullptr;
                rig.Run(8 * 24000);
                // The input was 0.1 before beat 12, so a gap or a piece of the time before would
                // show, also where recording began late.
                CHECK(*std::min_element(rig.m_vOut[0].end() - 8 * 24000, rig.m_vOut[0].end()) > 0.19f);
            }
        }
}

TEST_CASE("A new first take has nothing to do with what was cleared before")
{
    CRig rig;
    const auto take = [&] {
        rig.m_Input = [](long) { return 0.1f; };
        rig->RecordOnCommand();
        rig.Run(24000);
    };
    take();
    rig.Tell({ kRecordOffCommand, kClearCommand });
    rig.Run(9600);
    rig.Tell({ kStopCommand });
    take();
    rig.Tell({ kUndoCommand }); // there is nothing before it
    rig.Run(12000);
    rig.Tell({ kRecordOffCommand });
    // The undo did not cut the take: 24000 frames, 64 for the undo's block and 12000 after it.
    CHECK(rig->frameModulo() == 36064);
    CHECK(Level(rig, 12000) == doctest::Approx(0.1f));
}

TEST_CASE("Backwards a loop plays what it has recorded from its end, and what is added then stays in place")
{
    CRig rig;
    const std::vector<float> vIn = Noise(30000, 0.3f);
    rig.m_Input = [&](long i) { return i < 24000 ? vIn[size_t(i)] : 0.0f; };
    rig->RecordOnCommand();
    rig.Run(24000, 480);
    rig->EstablishLoopLengthCommand();
    rig->RecordOffCommand();
    rig.Run(24000, 480);
    rig->PlayReverseCommand();
    rig.Run(24000, 480);
    // Frame 48000 + i must be the i-th from the end. The ends are left out because of the fade
    // where it turns and the blend at the seam.
    CHECK(Largest(1000, 23000, [&](size_t i) { return rig.Out(48000 + long(i)) - vIn[23999 - i]; }) < 1e-6f);
    rig->RecordOnCommand();
    rig.m_Input = [](long i) { return i == 72000 + 7000 ? 1.0f : 0.0f; };
    rig.Run(24000, 480);
    rig->RecordOffCommand();
    rig.Run(24000, 480);
    // The click was put in 7000 frames into a backward round and must come 7000 into the next one.
    // Subtracting the round before leaves just the click, and the frame beside it must be
    // unchanged.
    CHECK(rig.Out(96000 + 7000) - rig.Out(48000 + 7000) == doctest::Approx(1.0f));
    CHECK(rig.Out(96000 + 7001) == rig.Out(48000 + 7001));
}

TEST_CASE("A loop is stored as it sounds and comes back at any rate")
{
    const std::string sFolder =
        (std::filesystem::temp_directory_path() / ("loops-" + std::to_string(getpid()))).string();
    const CFileRef file((sFolder + "/new/loop.aif").c_str());
    CRig rig(true, kFs, 2);
    // Louder than full scale, so a format or a step that clips would show in the amplitude below.
    rig.m_Input = [](long i) { return 1.5f * float(std::sin(2.0 * M_PI * 100.0 * double(i) / 48000.0)); };
    rig->SetDenominator(8);
    CHECK(rig->ExportTapeLoop(file) != 0); // there is nothing yet
    rig->RecordOnCommand();
    rig.Run(96000);
    rig->EstablishLoopLengthCommand();
    rig->RecordOffCommand();
    rig.Run(4096);
    REQUIRE(rig->ExportTapeLoop(file) == 0);
    CAudioFileIO io(file, 0);
    CHECK(io.GetNumFrames() == 96000);
    CHECK(io.Info().Quarters() == 4.0);
    // A folder cannot be made below a file, so this must fail, and the good file must survive it.
    CHECK(rig->ExportTapeLoop(CFileRef((sFolder + "/new/loop.aif/below").c_str())) != 0);
    CHECK(io.Open(file, 0) == 0); // the failure has left it alone

    for (float fFs : { 48000.0f, 44100.0f }) {
        CRig other(true, fFs, 1);
        other->SetDenominator(8);
        CHECK(other->ImportFile(file) == CLoopRecorderFX::kImported);
        CHECK(!other->isBufferEmpty()); // before the first block
        CHECK(other->GetLoopLength() == 8);
        // The loop lasts 2 seconds, so at 44100 it has to be converted to 88200 frames, and from
        // two channels to one.
        CHECK(other->GetNewestLoop().m_lFrames == long(2 * fFs));
        other->PlayCommand();
        other.Run(long(4.2f * fFs));
        CHECK(other->GetTempo() == doctest::Approx(120.0));
        CHECK(std::abs(Partial(other.m_vOut[0].data() + 10000, long(2 * fFs), 100.0 / double(fFs))) ==
              doctest::Approx(1.5).epsilon(0.01)); // layers may be as loud
        const double dBend = 1.5 * std::pow(2.0 * M_PI * 100.0 / double(fFs), 2);
        CHECK(double(LargestBend(other.m_vOut[0], 1000)) < 4.0 * dBend + 3e-4);
    }

    CRig slow(false, 44100.0f), fast(false, 192000.0f);
    for (CRig* p : { &slow, &fast }) {
        (*p)->SetSyncMode(kSyncToHost);
        p->m_Song.bPlaying = true;
        p->m_Song.lTempo = 121000;
    }
    slow.m_Input = [](long) { return 0.1f; };
    slow->RecordOnCommand();
    // Four beats are 87471.07 frames, cut to 87471. A tempo worked out from these would be off by
    // about 0.0001, far more than the check allows, so the file must give the song's own 121.
    slow.Run(4 * 60 * 44100 / 121);
    slow->EstablishLoopLengthCommand();
    slow->RecordOffCommand();
    slow.Run(4096);
    REQUIRE(slow->ExportTapeLoop(file) == 0);
    CHECK(fast->ImportFile(file) == CLoopRecorderFX::kImported);
    fast.Run(4096);
    CHECK(fast->GetTempo() == doctest::Approx(121.0).epsilon(1e-9)); // the song's: it won't drift away

    rig->SetDenominator(4);
    struct TCase
    {
        size_t uFrames;
        int iResult;
        long lBeats;
    };
    // The order matters, as one rig takes all of them: the last is refused and must leave the 16
    // beats of the one before. The files say nothing of beats, and the length is chosen from their
    // duration: 2 seconds become 4 beats, 10 seconds become 16.
    for (const TCase& c : { TCase{ 255, CLoopRecorderFX::kUnusable, 0 },
                            { 256, CLoopRecorderFX::kImported, 4 },
                            { 96000, CLoopRecorderFX::kImported, 4 },
                            { 480000, CLoopRecorderFX::kImported, 16 },
                            { 48000 * 129, CLoopRecorderFX::kTooLong, 16 } }) {
        CAPTURE(c.uFrames);
        const TTempSoundFile plain(std::vector<float>(c.uFrames, 0.1f));
        CHECK(rig->ImportFile(plain.m_Ref) == c.iResult);
        if (c.lBeats)
            CHECK(rig->GetLoopLength() == c.lBeats);
    }
    CHECK(rig->ImportFile(CFileRef("/nowhere/x.aif")) == CLoopRecorderFX::kNoFile);
    std::filesystem::remove_all(sFolder);
}

TEST_CASE("A loop that is loaded while another one turns round plays forwards")
{
    std::vector<float> v(48000, 0.1f);
    // The halves differ, so the level tells the direction: forwards the first 20000 frames have
    // 0.1, backwards they would begin with 0.3.
    std::fill(v.begin() + 24000, v.end(), 0.3f);
    const TTempSoundFile file(v);
    CRig rig;
    rig.m_Input = [](long) { return 0.1f; };
    rig->RecordOnCommand();
    rig.Run(24000);
    rig->EstablishLoopLengthCommand(); // recording goes on
    rig.Run(9600);
    rig->PlayReverseCommand();
    // Just 64 frames, so that the turn is still under way when the file comes.
    rig.Run(64);
    CHECK(rig->ImportFile(file.m_Ref) == CLoopRecorderFX::kImported);
    rig.Run(4800);
    rig->PlayCommand();
    CHECK(Level(rig, 20000) == doctest::Approx(0.1f));
}

TEST_CASE("What is stored while recording goes on has no edge where it stands")
{
    CRig rig;
    rig.m_Input = [](long i) { return 0.25f * float(std::cos(2.0 * M_PI * 110.0 * double(i) / 48000.0)); };
    rig->RecordOnCommand();
    // The first run becomes the length, 60100 frames or 137.7 periods, so the seam needs a blend.
    // The others are longer than the loop and stop at different places in it.
    for (long lRun : { 60100L, 70000L, 70000L }) {
        rig.Run(lRun);
        TRecordedLoop const& loop = rig->GetNewestLoop();
        std::vector<float> v(size_t(loop.m_lFrames));
        float* const apTo[] = { v.data() };
        loop.m_Sound.Read(0, apTo, loop.m_lFrames);
        // An empty loop would have no edge either.
        CHECK(Peak(v) > 0.1f);
        // This brings the seam from the last frame to the first into the range that is checked.
        v.insert(v.end(), v.begin(), v.begin() + 10); // it repeats
        CHECK(LargestBend(v) < 2e-3f);
        rig->EstablishLoopLengthCommand(); // the first time it becomes a loop, and the next layer begins
    }
}

TEST_CASE("Its picture shows the loop, and silence as a line")
{
    CRig rig;
    rig.m_Input = [](long i) { return i < 12288 ? 1.5f : i < 18432 ? -0.2f : 0.0f; };
    rig->RecordOnCommand();
    rig.Run(24576);
    float aPairs[8];
    // 24576 frames in four columns of 6144, each as a highest and a lowest value. The first two
    // are cut to 1.0, the third reaches down to -0.2, and the silent one gets 0.005 either way so
    // that a line remains.
    rig->GetWaveformArrayWithSeconds(0.0f, 0.512f, 4, aPairs);
    const auto check = [&](std::initializer_list<float> expected) {
        CHECK(std::equal(expected.begin(), expected.end(), aPairs,
                         [](float a, float b) { return std::abs(a - b) < 1e-6f; }));
    };
    check({ 1.0f, 0.0f, 1.0f, 0.0f, 0.0f, -0.2f, 0.005f, -0.005f });
    rig->SuspendDrawing(); // a clear is on its way
    rig->GetWaveformArrayWithSeconds(0.0f, 0.5f, 1, aPairs);
    CHECK(aPairs[0] == 0.0f);
    CHECK(rig->looperLength() == 128);
}
