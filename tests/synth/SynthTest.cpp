/*
 * Drives synthesizer code with MIDI events and checks what comes of them, once in terms of voices
 * and once in terms of sound. For the first kind, CTestSynth stamps events with times relative to
 * what it has played, runs the synth, and returns what CLogBackplane has written down since the
 * last run, so a whole scenario becomes a short string such as "0+60 0- ". For the second kind,
 * real plug-ins or the template synth render samples, which are checked for clicks, silence and
 * equality across block lengths. Order matters throughout: events are queued first, and take
 * effect when the next run reaches their time. Random numbers come from fixed seeds, so a failing
 * round can be repeated.
 */
#include "Sound.h"
#include "framework/TestHost.h"
#include "instruments/clavinet/ClavinetParams.h"
#include "instruments/monolith/MonolithParams.h"
#include "synth/SynthBackplane.h"
#include "synth/template/SynthTemplate.h"
#include <doctest/doctest.h>
#include <cmath>
#include <functional>
#include <limits>
#include <random>
#include <set>
#include <tuple>

// Parameters, by the numbers that songs store
enum : int { kVoices = 2, kUnison, kMidiMonoMode = 8 };

CPlugInShell* NewInstanceCSynthTemplateShell();
CPlugInShell* NewInstanceCClavinetShell();
CPlugInShell* NewInstanceCMonolithShell();

// Writes down what happens to its voices and when. A voice that is stopped or shut down is gone at once or after its
// fade, unless it rings.
class CLogBackplane : public CSynthBackplane
{
public:
    // The log is the only output of this backplane: its Process leaves the sample buffers
    // untouched, so tests built on it say nothing about sound.
    explicit CLogBackplane(CProcData& procData) : CSynthBackplane(procData, 1, 0) {}
    void Reset() override
    {
        ResetVoiceUsed();
        m_Fading.clear();
    }
    void Setup() override {}
    // A start is logged as voice, plus sign and pitch, followed by the mode if it isn't 0.
    // "0+60m1" is voice 0 starting key 60 in mode 1. In the logs below, 1 goes with a start anew
    // in place, 2 with a note tied to the one before, and 3 with a key voice that is struck again.
    void Start(long v, float, float fPitch, float, long lMode) override
    {
        m_abVoiceInUse[v] = true;
        m_Fading.erase(v);
        Log(std::to_string(v) + "+" + std::to_string(std::lround(fPitch)) + (lMode ? "m" + std::to_string(lMode) : ""));
    }
    // With m_bRings the voice stays in use after its stop, like a string that sounds on after the
    // key is up. The synth then has to fade it before another note can have it, which shows as an
    // "x".
    void Stop(long v, float) override
    {
        m_abVoiceInUse[v] = m_bRings;
        Log(std::to_string(v) + "-");
    }
    // The answer tells the synth whether a fade has begun: -1 means that there is none, and
    // nothing is logged then, so a robbed voice shows just its next start. With a fade the log
    // gets "0x", and the new note has to wait. The in-use flag isn't touched here in either case.
    long Shutdown(long v, long) override
    {
        if (!m_bFades)
            return -1;
        m_Fading.insert(v);
        Log(std::to_string(v) + "x");
        return 1;
    }
    void SetNRPN(long lNumber, long lValue) override
    {
        Log("n" + std::to_string(lNumber) + "=" + std::to_string(lValue));
    }
    void SetPitchbend(float f) override { m_fBend = f; }
    void SetVoicePitchbend(long, float f) override { m_fVoiceBend = f; }
    void FirstVoiceOn(float, long) override { m_bPlayed = true; }
    void LastVoiceOff() override { m_bPlayed = false; }
    bool SetNoteDetune(long v, float f, bool) override
    {
        Log(std::to_string(v) + "t" + std::to_string(std::lround(f)));
        return true;
    }
    void SetPolyPressure(long v, float f) override
    {
        // Pressures and controllers arrive as fractions of 1. Times 127 and rounded they become
        // MIDI values again, so that a pressure sent as 90 is logged as "0p90".
        Log(std::to_string(v) + "p" + std::to_string(std::lround(127.0f * f)));
    }
    void OnSetVoiceControlChange(long v, long lController, float f) override
    {
        Log(std::to_string(v) + "c" + std::to_string(lController) + "=" + std::to_string(std::lround(127.0f * f)));
    }
    void Process(float**, float**) override
    {
        // The clock stands at the end of the stretch just processed, which is where the next one
        // begins. Events are logged between stretches, so they bear the time from which they are
        // heard: after 16 frames a first note is logged as "@16:0+60".
        m_lTime = m_pProcData.m_lPosition + m_pProcData.m_lFrames;
        // Counted afresh from the flags, since Start, Stop and tests that write to the flags
        // directly don't keep the number up to date.
        m_lNumVoicesInUse = std::count(m_abVoiceInUse, m_abVoiceInUse + kMaxVoices, true);
    }
    void Log(const std::string& s)
    {
        if (m_bLogs)
            m_sLog += (m_bTimes ? "@" + std::to_string(m_lTime) + ":" : "") + s + " ";
    }
    // Leaves the log empty, so each check sees just what has happened since the one before.
    std::string Take() { return std::exchange(m_sLog, {}); }

    std::set<long> m_Fading;
    std::string m_sLog;
    long m_lTime = 0;
    float m_fBend = 0.0f, m_fVoiceBend = 0.0f;
    // Switches for the tests: m_bTimes puts times into the log, m_bFades lets Shutdown fade,
    // m_bLogs can be turned off for very long runs, and m_bRings keeps stopped voices in use.
    // m_bPlayed isn't a switch but a result: whether the synth has announced a first voice without
    // a last one since.
    bool m_bTimes = false, m_bFades = true, m_bLogs = true, m_bPlayed = false, m_bRings = false;
};

class CTestSynth : public CSynth
{
public:
    // The short run at the end leaves the synth at frame 16 with an empty log. Times in the tests
    // therefore count from 16: an event sent at offset 100 right after construction is due at 116.
    explicit CTestSynth(TKybdMode eMode, long lVoices = 4) : CSynth(48000.0f, 0, 1, nullptr, 512, 0.0004f)
    {
        m_lNumVoices = lVoices;
        m_lPolyphony = lVoices;
        m_eKybdMode = eMode;
        SetBackplane(new CLogBackplane(m_ProcData));
        Reset();
        Run(16);
    }
    CLogBackplane& Log() { return static_cast<CLogBackplane&>(*m_pBackplane); }
    // The offset counts from the end of what has been played, and may lie beyond the next run; the
    // event then waits in the synth.
    void Send(long lOffset, int iStatus, int i1, int i2)
    {
        TEvent event(m_lPlayed + lOffset, uint8_t(iStatus), i1, i2);
        MidiEvent(&event, false);
    }
    // Plays lFrames in blocks of lBlock, the last one shorter if need be, and returns the log of
    // that time. Run(1024, 37) makes 27 blocks of 37 frames and one of 25.
    std::string Run(long lFrames, long lBlock = 512)
    {
        std::vector<float> vOut((size_t)lBlock);
        float* pOut = vOut.data();
        for (long l = 0; l < lFrames; l += lBlock) {
            TProcessInfo info(m_lPlayed, std::min(lBlock, lFrames - l), nullptr, &pOut);
            Process(&info);
            m_lPlayed += info.m_lFrames;
        }
        return Log().Take();
    }
    long m_lPlayed = 0;
};

// Events take effect at the next multiple of 16 frames. The second note is due at 16 + 100 = 116
// and starts at 128; the release is due at 416, which is on the grid, and stays there.
TEST_CASE("Notes start on the grid of control blocks, whatever the length of the blocks")
{
    std::string sFirst;
    for (long lBlock : { 512L, 64L, 37L, 1L }) {
        CAPTURE(lBlock);
        CTestSynth synth(CSynth::kPoly);
        synth.Log().m_bTimes = true;
        synth.Send(0, 0x90, 60, 100);
        synth.Send(100, 0x90, 64, 100);
        synth.Send(400, 0x80, 60, 64);
        const std::string s = synth.Run(1024, lBlock);
        CHECK(s.substr(0, 10) == "@16:0+60 @");
        sFirst = sFirst.empty() ? s : sFirst;
        // Blocks of 37 or 1 frames cut the grid into pieces, so the later times are compared just
        // for lengths that are multiples of 16.
        if (lBlock % 16 == 0)
            CHECK(s == sFirst);
    }
    CHECK(sFirst == "@16:0+60 @128:1+64 @416:0- ");
}

// Each key is followed by a run of 512 frames, enough for a fade to end and the waiting note to
// start, so that both appear in the log of the same step. In the last case the voice is the key
// minus 21: key 24 plays voice 3, and key 19 would be voice -2, so it plays nothing.
TEST_CASE("Keyboard modes: who plays, who is robbed, who comes back")
{
    // Keys below 0: let go
    struct TCase
    {
        char const* m_pWhat;
        CSynth::TKybdMode m_eMode;
        std::vector<int> m_vKeys;
        char const* m_pLog;
    };
    const TCase kCases[] = {
        { "a free voice each, the oldest robbed after a fade",
          CSynth::kPoly,
          { 60, 62, 64, 65, 67 },
          "0+60 1+62 2+64 3+65 0x 0+67 " },
        { "the same key again, in place", CSynth::kPolyRestart, { 60, 60 }, "0+60 0+60m1 " },
        { "the same key again, after a fade", CSynth::kPolyReuse, { 60, 60 }, "0+60 0x 0+60 " },
        { "legato", CSynth::kLegato, { 60, 64, -64, -60 }, "0+60m1 0+64m2 0+60m2 0- " },
        { "mono", CSynth::kMono, { 60, 64, -64, -60 }, "0+60 0x 0+64 0- 0+60 0- " },
        { "a note that is let go while it waits",
          CSynth::kPoly,
          { 60, 62, 64, 65, 67, -67 },
          "0+60 1+62 2+64 3+65 0x 0+67 0- " },
        { "key voices", CSynth::kKeyVoices, { 21, 24, 21, -24, 19 }, "0+0 3+0 0+0m3 3- " },
    };
    for (const TCase& c : kCases) {
        CAPTURE(c.m_pWhat);
        CTestSynth synth(c.m_eMode);
        std::string s;
        for (int iKey : c.m_vKeys) {
            synth.Send(0, iKey > 0 ? 0x90 : 0x80, std::abs(iKey), 100);
            s += synth.Run(512);
        }
        CHECK(s == c.m_pLog);
    }
}

// Channel 1 lets go of a key that channel 0 has pressed, then channel 0 presses and releases it
// again. A count of presses that got out of step here would leave the voice active at the end.
TEST_CASE("Key voices: a key that another channel has let go isn't counted for good")
{
    CTestSynth synth(CSynth::kKeyVoices);
    for (int iStatus : { 0x90, 0x81, 0x90, 0x80 }) {
        synth.Send(0, iStatus, 22, 100);
        synth.Run(512);
    }
    CHECK(synth.GetNumActiveVoices() == 0);
}

// With one voice and no fades, the second note takes over the voice at 9000 while the first is
// still held. The release at 9480 belongs to the first note, whose voice is gone, so it must do
// nothing; the one at 17000 ends the second note.
TEST_CASE("A note whose end reaches into the next one of its key doesn't cut it off when its voice is gone")
{
    for (bool bLost : { false, true })         // its end: then the next one is that of the second note
        for (bool bBlocks : { true, false }) { // a synth that decides for another one has none
            CAPTURE(bLost);
            CAPTURE(bBlocks);
            CTestSynth synth(CSynth::kPoly, 1);
            synth.Log().m_bFades = false;
            // Times are absolute here. The run goes 16 frames past the event, so that a control
            // block begins at or after it: the first event, at 1000, is played within a run that
            // ends at 1016. Without blocks MidiAction handles the events directly and m_lPlayed
            // stays at 16.
            const auto Play = [&](long lTime, int iStatus) {
                synth.Send(lTime - synth.m_lPlayed, iStatus, 60, 100);
                if (bBlocks)
                    return synth.Run(lTime + 16 - synth.m_lPlayed);
                synth.MidiAction();
                return synth.Log().Take();
            };
            CHECK(Play(1000, 0x90) == "0+60 ");
            CHECK(Play(9000, 0x90) == "0+60 ");
            if (!bLost)
                CHECK(Play(9480, 0x80) == "");
            CHECK(Play(17000, 0x80) == "0- ");
        }
}

// Key 21 is held while two others are played half a million times each. Neither the number of
// notes nor a pedal that comes up may make the synth lose the held key or take its voice away.
TEST_CASE("A key that is held through a million notes still sounds until it is let go")
{
    for (CSynth::TKybdMode eMode : { CSynth::kKeyVoices, CSynth::kPoly }) {
        CTestSynth synth(eMode, 8);
        // Otherwise the log would grow by four entries in each of the 500000 turns.
        synth.Log().m_bLogs = false;
        synth.Send(0, 0x90, 21, 100);
        for (int i = 0; i < 500000; ++i) {
            synth.Send(0, 0x90, 23, 100);
            synth.Send(0, 0x90, 24, 100);
            synth.Send(16, 0x80, 23, 64);
            synth.Send(16, 0x80, 24, 64);
            synth.Run(32, 32);
        }
        synth.Log().m_bLogs = true;
        synth.Send(0, 0xB0, 64, 127); // a pedal that held nothing
        synth.Send(16, 0xB0, 64, 0);
        CHECK(synth.Run(512) == "");
        synth.Send(0, 0x80, 21, 64);
        CHECK(synth.Run(512) == "0- ");
    }
}

// Twelve voices exist but only four may sound. The four notes held by the pedal must stop counting
// once their voices have ended by themselves; otherwise the first of the next five would already
// rob one.
TEST_CASE("Notes that die away take no voice from the next ones, whether the pedal comes up or not")
{
    for (bool bUp : { false, true }) {
        CAPTURE(bUp);
        CTestSynth synth(CSynth::kKeyVoices, 12);
        synth.m_lPolyphony = 4;
        synth.Send(0, 0xB0, 64, 127);
        for (int iKey = 21; iKey < 25; ++iKey) {
            synth.Send(0, 0x90, iKey, 100);
            synth.Send(100, 0x80, iKey, 64);
        }
        CHECK(synth.Run(512) == "0+0 1+0 2+0 3+0 ");
        // Ends the four voices behind the synth's back, as a sound does that has died away: no
        // Stop is called, and none may follow when the pedal comes up.
        synth.Log().ResetVoiceUsed();
        if (bUp)
            synth.Send(0, 0xB0, 64, 0);
        for (int iKey = 26; iKey < 31; ++iKey)
            synth.Send(16, 0x90, iKey, 100);
        CHECK(synth.Run(512) == "5+0 6+0 7+0 8+0 5x 9+0 "); // the fifth robs the first
    }
}

// Channels 0 and 1 both press key 60. When channel 0 lets go and its pedal comes up, channel 1
// still holds the key, so nothing may be logged until that one is released too.
TEST_CASE("A single voice goes on after the pedal while another keyboard holds its key")
{
    for (CSynth::TKybdMode eMode : { CSynth::kMono, CSynth::kLegato, CSynth::kMonoRestart, CSynth::kLegatoRestart }) {
        CAPTURE(int(eMode));
        CTestSynth synth(eMode);
        synth.Send(0, 0x90, 60, 100);
        synth.Send(0, 0x91, 60, 100);
        synth.Send(0, 0xB0, 64, 127);
        synth.Send(16, 0x80, 60, 64);
        synth.Run(512);
        synth.Send(0, 0xB0, 64, 0);
        CHECK(synth.Run(512) == "");
        synth.Send(0, 0x81, 60, 64);
        CHECK(synth.Run(512) == "0- ");
    }
}

// Watches FirstVoiceOn and LastVoiceOff rather than the log. Sixty-four voices are needed for the
// key voices: key 64 plays voice 43.
TEST_CASE("The last note ends when the pedal comes up, unless a key is still held")
{
    for (CSynth::TKybdMode eMode : { CSynth::kPoly, CSynth::kPolyReuse, CSynth::kKeyVoices, CSynth::kMono }) {
        CAPTURE(int(eMode));
        CTestSynth synth(eMode, 64);
        // Both rounds use the same synth, so the second also shows that the first left nothing
        // behind. In the second round the release of key 64 further down comes for a key that is
        // already up, and must not matter.
        for (bool bHolds : { true, false }) {
            CAPTURE(bHolds);
            synth.Send(0, 0xB0, 64, 127);
            for (int iKey : { 60, 64 })
                synth.Send(0, 0x90, iKey, 100);
            synth.Send(16, 0x80, 60, 64);
            if (!bHolds)
                synth.Send(16, 0x80, 64, 64);
            synth.Run(512);
            CHECK(synth.Log().m_bPlayed);
            synth.Send(0, 0xB0, 64, 0);
            synth.Run(512);
            CHECK(synth.Log().m_bPlayed == bHolds);
            synth.Send(0, 0x80, 64, 64);
            synth.Run(512);
        }
    }
}

// The answer is false while nothing sounds and true once a voice has to be retuned. The call
// itself must not reach the backplane: the log stays empty until the next run, and the run after
// that shows that the voice is told just once.
TEST_CASE("A new tuning reaches the voices with the next block, not on the thread that tells it")
{
    CTestSynth synth(CSynth::kPoly);
    CHECK(!synth.NotifyTuningChanged(0));
    synth.Send(0, 0x90, 60, 100);
    CHECK(synth.Run(512) == "0+60 ");
    CHECK(synth.NotifyTuningChanged(0));
    CHECK(synth.Log().Take() == "");
    CHECK(synth.Run(512) == "0t0 ");
    CHECK(synth.Run(512) == "");
}

// With eight voices and stacks of two, the first stack takes voices from both ends: 0 and 7. When
// it is robbed, both must fade before either starts again.
TEST_CASE("Unison plays stacks, and both sides of a robbed stack fade")
{
    CTestSynth synth(CSynth::kPolyReuse, 8);
    synth.m_lUnison = 2;
    synth.Send(0, 0x90, 60, 100);
    CHECK(synth.Run(512) == "0+60 7+60 ");
    synth.Send(0, 0x90, 60, 100);
    CHECK(synth.Run(512) == "0x 7x 0+60 7+60 ");
    synth.m_lUnison = 4;
    CHECK(synth.UnisonStackVoice(1, 3) == 7);
    // Members of a stack count from 0, so 3 is the last of four and 4 lies outside, which gives
    // -1.
    CHECK(synth.UnisonStackVoice(1, 4) == -1);
}

// The controller comes at the start of the block and a new note 100 frames later. The three old
// notes must end and the new one must survive, which a synth that cleared its whole queue would
// get wrong. With 88 voices the keys also have voices of their own in the mode that needs them.
TEST_CASE("All notes off stops what sounds and keeps what comes later in the block, in every mode")
{
    for (int iMode = 0; iMode <= 7; ++iMode) {
        CAPTURE(iMode);
        CTestSynth synth(CSynth::TKybdMode(iMode), 88);
        synth.m_lPolyphony = 4;
        for (int iKey : { 50, 52, 54 })
            synth.Send(0, 0x90, iKey, 100);
        synth.Run(512);
        synth.Send(0, 0xB0, 123, 0);
        synth.Send(100, 0x90, 60, 100);
        synth.Run(1024);
        CHECK(synth.GetNumVoicesInUse() == 1);
        synth.Send(0, 0x80, 60, 64);
        synth.Run(1024);
        CHECK(synth.GetNumVoicesInUse() == 0);
    }
}

// Without fades nothing is logged for the voice that is cut off, so the start of the later note is
// the whole log. It gets voice 0 again, which shows that the voice was free by then.
TEST_CASE("All sound off keeps what comes later in the block, also where voices can't fade")
{
    CTestSynth synth(CSynth::kPoly);
    synth.Log().m_bFades = false;
    synth.Send(0, 0x90, 60, 100);
    synth.Run(512);
    synth.Send(0, 0xB0, 120, 0);
    synth.Send(100, 0x90, 64, 100);
    CHECK(synth.Run(1024) == "0+64 ");
    CHECK(synth.GetNumVoicesInUse() == 1);
}

// The pressure goes to the voice right after its start, and the other key gets 0 rather than 90.
// After the release, the next note of key 60 begins at 0 as well: a pressure lasts no longer than
// its note.
TEST_CASE("The pressure of a key that is told before its note belongs to that note")
{
    CTestSynth synth(CSynth::kPoly);
    synth.Send(0, 0xA0, 60, 90);
    synth.Send(0, 0x90, 60, 100);
    synth.Send(0, 0x90, 62, 100);
    CHECK(synth.Run(512) == "0+60 0p90 1+62 1p0 ");
    synth.Send(0, 0x80, 60, 64);
    synth.Send(32, 0x90, 60, 100);
    CHECK(synth.Run(512) == "0- 0+60 0p0 ");
}

// Each of the three ends cuts the link between the key and its voice in another way. The pressure
// of 90 must be forgotten in each case, or the next note of the key would start with it.
TEST_CASE("A key that was pressed when everything ended begins its next note at rest")
{
    const std::function<void(CTestSynth&)> aEnds[] = {
        [](CTestSynth& synth) { synth.Send(0, 0xB0, 123, 0); },
        [](CTestSynth& synth) { synth.Send(0, 0xB0, 120, 0); },
        [](CTestSynth& synth) { // another sound, then the key comes up
            synth.RestartVoices();
            synth.Send(0, 0x80, 60, 64);
        },
    };
    for (auto const& end : aEnds) {
        CTestSynth synth(CSynth::kPoly);
        synth.Send(0, 0x90, 60, 100);
        synth.Send(16, 0xA0, 60, 90);
        synth.Run(512);
        end(synth);
        synth.Run(512);
        synth.Send(0, 0x90, 60, 100);
        CHECK(synth.Run(512).ends_with("p0 "));
    }
}

// The voice is busy at first but no key holds it, so the first note has to wait for a fade. The
// gaps of 112 and 144 frames lie on either side of its end. If the second key comes earlier, it
// alone starts; if it comes later, the first has started and the second is tied to it with mode 2.
// Either way key 60 comes back when 64 is let go.
TEST_CASE("Legato: of a chord the last key sounds, also while the voice still fades for the first one")
{
    for (long lGap : { 0L, 16L, 112L, 144L, 400L }) {
        CAPTURE(lGap);
        CTestSynth synth(CSynth::kLegatoRestart);
        synth.Log().m_abVoiceInUse[0] = true; // the phrase before rings on
        synth.Send(0, 0x90, 60, 100);
        synth.Send(lGap, 0x90, 64, 100);
        CHECK(synth.Run(1024).ends_with(lGap < 128 ? "x 0+64m1 " : "x 0+60m1 0+64m2 "));
        synth.Send(0, 0x80, 64, 64);
        CHECK(synth.Run(512) == "0+60m2 ");
    }
}

// Key 60 would normally get back the voice it had, but voice 0 is already promised to key 72. It
// must rob voice 1 instead, and the second press of 72 must join the wait for voice 0 rather than
// fade a third time.
TEST_CASE("A voice that waits for a note serves one key")
{
    CTestSynth synth(CSynth::kPolyReuse, 2);
    for (int iKey : { 60, 62 })
        synth.Send(0, 0x90, iKey, 100);
    synth.Run(512);
    synth.Send(0, 0x90, 72, 100);  // takes the voice of 60
    synth.Send(32, 0x90, 60, 100); // which has to find another one
    synth.Send(64, 0x90, 72, 100); // the one that waits already
    CHECK(synth.Run(512) == "0x 1x 0+72 1+60 ");
}

// The run goes from 16 to 526. Its last control block begins at 512, and the release at 521 comes
// after that, so it is kept for the next run.
TEST_CASE("A note-off that the last block left over is not lost when the host jumps back")
{
    CTestSynth synth(CSynth::kPoly);
    synth.Send(0, 0x90, 60, 100);
    synth.Send(505, 0x80, 60, 64); // in the last, partial control block
    synth.Run(510);
    CHECK(synth.GetNumVoicesInUse() == 1);
    // By the new clock the release now lies some 100000 frames ahead. It has to be played at once
    // all the same, or the note would hang until the host got there.
    synth.m_lPlayed = -100000;
    CHECK(synth.Run(64) == "0- ");
}

// Both events are due at 616: the note is sent at 16 + 600, the release a block later at 528 + 88.
// Swapped, the release would find no note and the note would never end.
TEST_CASE("Events of one time are played in the order in which they came, also when some came blocks ahead")
{
    CTestSynth synth(CSynth::kPoly);
    synth.Send(600, 0x90, 60, 100);
    synth.Run(512);
    synth.Send(88, 0x80, 60, 64);
    CHECK(synth.Run(512) == "0+60 0- ");
}

// Simply subtracting the start of the block, 16, from this time would overflow, so lateness has to
// be found by comparing.
TEST_CASE("A note at the least time that there is, into which hosts turn a NaN, is late and plays at once")
{
    CTestSynth synth(CSynth::kPoly);
    CSynth::TEvent event(std::numeric_limits<long>::min(), 0x90, 60, 100);
    synth.MidiEvent(&event, false);
    CHECK(synth.Run(512) == "0+60 ");
}

// The pedal goes down while channels share their notes and comes up when channel 0 has notes of
// its own. The release must still reach the note that the pedal holds.
TEST_CASE("A pedal that was pressed before its channel got notes of its own can still be released")
{
    CTestSynth synth(CSynth::kPoly);
    synth.Send(0, 0xB0, 64, 127);
    synth.Send(0, 0x90, 60, 100);
    synth.Send(0, 0x80, 60, 64);
    CHECK(synth.Run(512) == "0+60 ");
    synth.SetBaseChannel(15);
    synth.Send(0, 0xB0, 64, 0);
    CHECK(synth.Run(512) == "0- ");
}

// The controller is told to the voice before its start, so that the note doesn't begin with the
// old value and then jump; the pressure follows the start. The second note comes on channel 3,
// where nothing was sent, and gets 0 instead of the 100 that the same voice had from channel 2.
TEST_CASE("Where notes have channels of their own, each begins with its channel's controllers")
{
    CTestSynth synth(CSynth::kPoly, 1);
    synth.SetBaseChannel(0);
    synth.Send(0, 0xB2, 74, 100); // before its note, as such keyboards do
    synth.Send(0, 0x92, 60, 100);
    synth.Send(16, 0x82, 60, 64);
    synth.Send(32, 0x93, 62, 100);
    CHECK(synth.Run(512) == "0c74=100 0+60 0p0 0- 0c74=0 0+62 0p0 ");
}

// Each channel stands for a string here. A new note on channel 2 takes over the voice of that
// channel although others are free, while key 72 on channel 3 gets voice 3 and leaves the same key
// on channel 2 alone.
TEST_CASE("A string plays one note, and two strings may play the same one")
{
    CTestSynth synth(CSynth::kPolyReuse, 6);
    synth.Log().m_bRings = true;
    const auto play = [&](std::initializer_list<std::pair<int, int>> events) { // status and key
        for (auto [iStatus, iKey] : events)
            synth.Send(0, iStatus, iKey, 100);
        return synth.Run(512);
    };
    play({ { 0x92, 48 }, { 0x92, 52 }, { 0x92, 55 } });
    play({ { 0x82, 48 }, { 0x82, 52 }, { 0x82, 55 } });
    synth.SetBaseChannel(0);                // while that chord still rings
    // Cuts out entries such as "0p0 ", which are four characters long as long as the number of the
    // voice has one digit; with six voices it has.
    const auto notes = [&](std::string s) { // without pressures
        for (size_t u; (u = s.find("p0 ")) != std::string::npos;)
            s.erase(u - 1, 4);
        return s;
    };
    CHECK(notes(play({ { 0x92, 60 } })) == "0x 0+60 ");
    CHECK(notes(play({ { 0x92, 67 } })) == "0x 0+67 ");
    CHECK(notes(play({ { 0x92, 69 }, { 0x92, 71 }, { 0x92, 72 } })) == "0x 0+72 "); // the last of a chord
    CHECK(notes(play({ { 0x93, 72 } })) == "3+72 ");
    CHECK(notes(play({ { 0x83, 72 } })) == "3- ");
}

// Five voices make the stacks 0 with 4 and 1 with 3; voice 2 is left over. Key 52 takes the stack
// that played 40 before. When 40 comes again it must not wait for its old stack, which is promised
// to 52, but has to take the other one.
TEST_CASE("Unison: a chord that shares a key with the one before has all its notes")
{
    CTestSynth synth(CSynth::kPolyReuse, 5); // two stacks
    synth.m_lUnison = 2;
    synth.Log().m_bRings = true;
    for (int iStatus : { 0x90, 0x80 }) {
        synth.Send(0, iStatus, 40, 100);
        synth.Send(0, iStatus, 45, 100);
        synth.Run(512);
    }
    synth.Send(0, 0x90, 52, 100);
    synth.Send(0, 0x90, 40, 100);
    CHECK(synth.Run(512) == "0x 4x 1x 3x 0+52 4+52 1+40 3+40 ");
}

// Voice 0 rings but its key is up when the mode changes. The next note must therefore fade it and
// begin anew with mode 1; the one after finds a held key and is tied with mode 2.
TEST_CASE("Legato ties a note only to a voice that is held")
{
    CTestSynth synth(CSynth::kPoly);
    synth.Log().m_bRings = true;
    for (auto [iStatus, iKey] : { std::pair(0x90, 60), { 0x90, 64 }, { 0x80, 60 } })
        synth.Send(0, iStatus, iKey, 100);
    synth.Run(512);
    synth.SetKeyboardMode(CSynth::kLegato);
    synth.Send(0, 0x90, 67, 100);
    CHECK(synth.Run(512) == "0x 0+67m1 ");
    synth.Send(0, 0x90, 69, 100);
    CHECK(synth.Run(512) == "0+69m2 ");
}

// Channel 2 gets a bend, a slide (controller 74) and a pressure, then loses its own notes for a
// while and gets them back. In the last case the bend and the pressure follow what was sent
// meanwhile, but the slide stays at 100 although 120 was sent; a slide that went to 0 does stay at
// 0.
TEST_CASE("What a channel holds stays with it while it has no notes of its own, and so does what it lets go")
{
    const struct
    {
        char m_aWhat[30];
        long m_lBase;                       // meanwhile
        int m_iBend, m_iSlide, m_iPressure; // what moves by then; -1: nothing does
        float m_fBend;
        char m_aNote[40];
    } aCases[] = {
        { "held", 255, -1, -1, -1, 48.0f, "0c74=100 0+60 0p50 " },
        { "held by the channel itself", 2, -1, -1, -1, 48.0f, "0c74=100 0+60 0p50 " },
        { "let go", 255, 64, 0, 0, 0.0f, "0c74=0 0+60 0p0 " },
        { "moved for all notes", 255, 0, 120, 70, -48.0f, "0c74=100 0+60 0p70 " },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestSynth synth(CSynth::kPoly, 1);
        synth.SetBaseChannel(0);
        // A bend of 127 is sent as 127 and 127, the upper end, which is 48 semitones here; 64 is
        // the middle and 0 the lower end.
        const auto move = [&](int iBend, int iSlide, int iPressure) {
            if (iBend >= 0)
                synth.Send(0, 0xE2, iBend == 127 ? 127 : 0, iBend);
            if (iSlide >= 0)
                synth.Send(0, 0xB2, 74, iSlide);
            if (iPressure >= 0)
                synth.Send(0, 0xD2, iPressure, 0);
            synth.Run(512);
        };
        move(127, 100, 50);
        synth.SetBaseChannel(c.m_lBase);
        move(c.m_iBend, c.m_iSlide, c.m_iPressure);
        synth.SetBaseChannel(0);
        synth.Send(0, 0x92, 60, 100);
        CHECK(synth.Run(512) == c.m_aNote);
        CHECK(synth.Log().m_fVoiceBend == c.m_fBend);
    }
}

// The bend goes all the way up, 2 semitones for all notes. It must be taken back when its channel
// starts to bend just its own notes: channel 0 when the base moves to 15, or channel 5 when the
// base becomes 0. A channel that is the base itself goes on bending all notes, so its bend stays.
TEST_CASE("A bend that all notes share goes back to rest when its channel gets notes of its own, and only then")
{
    const struct
    {
        long m_lBase, m_lNewBase; // 255: channels have no notes of their own
        int m_iChannel;
        float m_fBend;
    } aCases[] = { { 0, 15, 0, 0.0f }, { 255, 0, 5, 0.0f }, { 255, 0, 0, 2.0f }, { 0, 255, 0, 2.0f } };
    for (auto const& c : aCases) {
        CAPTURE(c.m_lNewBase);
        CAPTURE(c.m_iChannel);
        CTestSynth synth(CSynth::kPoly);
        synth.SetBaseChannel(c.m_lBase);
        synth.Send(0, 0xE0 | c.m_iChannel, 127, 127);
        synth.Run(512);
        synth.SetBaseChannel(c.m_lNewBase);
        // Checked without another run, so the change of the base channel has to pass the bend on
        // by itself.
        CHECK(synth.Log().m_fBend == c.m_fBend);
    }
}

TEST_CASE("A parameter that follows a controller stays when the controller's channel gets notes of its own")
{
    constexpr int kWheel = 1, kPressure = 130;
    const struct
    {
        CPlugInShell* (*m_pNew)();
        long m_lAssignment, m_lParam;
        int m_iController;
    } aCases[] = {
        { NewInstanceCClavinetShell, ClavinetParam::kDamperController, ClavinetParam::kDamper, kWheel },
        { NewInstanceCClavinetShell, ClavinetParam::kWahController, ClavinetParam::kPedal, kPressure },
        { NewInstanceCMonolithShell, Monolith::kMorphXAssign, Monolith::kMorphX, kWheel },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_lParam);
        CTestPlugIn plugIn(c.m_pNew(), 1);
        plugIn->CtrlSetValue(c.m_lAssignment, float(c.m_iController));
        // The value is read after a block and a call of Idle, so that a change has had its way
        // from the MIDI event to the parameter.
        const auto follow = [&] {
            plugIn.Run(512);
            plugIn->Idle();
            return plugIn->CtrlValue(c.m_lParam);
        };
        const float fBefore = follow();
        const bool bWheel = c.m_iController == kWheel;
        CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, bWheel ? 0xB0 : 0xD0, bWheel ? kWheel : 100, 100);
        plugIn->MidiEvent(&event);
        const float fMoved = follow();
        // Without this the last check would also pass if the parameter didn't follow the
        // controller at all.
        CHECK(fMoved != fBefore);
        static_cast<CSynth&>(*plugIn->GetMIDIDetuneTarget()).SetBaseChannel(15);
        CHECK(follow() == fMoved);
    }
}

// The middle of the bend is 0 and 64, and the ends are 2 semitones away.
TEST_CASE("Pitch bend and numbered parameters")
{
    CTestSynth synth(CSynth::kPoly);
    for (const auto& [i1, i2, fBend] : { std::tuple{ 0, 64, 0.0f }, { 127, 127, 2.0f }, { 0, 0, -2.0f } }) {
        synth.Send(0, 0xE0, i1, i2);
        synth.Run(16);
        CHECK(synth.Log().m_fBend == doctest::Approx(fBend));
    }
    // Controllers 99 and 98 choose the number 5 * 128 + 5 = 645, and 6 sets it. The second 6 logs
    // nothing more. At the end 101 and 100 choose a registered number instead, so the last 6 must
    // not reach 645.
    for (int c : { 99, 98, 6, 6, 99, 98, 101, 100, 6 })
        synth.Send(0, 0xB0, c, 5);
    CHECK(synth.Run(512) == "n645=5 ");
}

// Whatever is played, silence follows when all is let go
TEST_CASE("No note hangs: any notes, pedals, modes, changes of mode and block lengths")
{
    std::mt19937 random(11);
    for (int iRound = 0; iRound < 1000; ++iRound) {
        CAPTURE(iRound);
        CTestPlugIn run(NewInstanceCSynthTemplateShell(), 0);
        CSynthTemplate& synth = static_cast<CSynthTemplate&>(*static_cast<CSynth*>(run->GetMIDIDetuneTarget()));
        run->CtrlSetFaderPosition(kVoices, long(random() % 17), kSourceUser);
        run->CtrlSetFaderPosition(kUnison, long(random() % 2), kSourceUser);
        // This knob, too, may change the keyboard mode and the base channel, which is why both are
        // read back further down and told when a round fails.
        run->CtrlSetFaderPosition(kMidiMonoMode, long(random() % 3), kSourceUser);
        if (random() % 2)
            synth.SetKeyboardMode(CSynth::TKybdMode(1 + random() % 7));
        synth.m_bRoundRobin = random() % 2;
        const int iMode = synth.m_eKybdMode, iBaseChannel = synth.m_cBaseChannel;
        CAPTURE(iMode);
        CAPTURE(iBaseChannel);
        const auto Send = [&](long lOffset, int iStatus, int i1, int i2) {
            CMidiEvent<ZeroExtension> event(run.m_lPosition + lOffset, uint8_t(iStatus), i1, i2);
            run->MidiEvent(&event);
        };
        // Counts a key as often as it was pressed, so that each note gets a release of its own,
        // also when one key is pressed several times on the same channel.
        std::multiset<std::pair<int, int>> held;
        const long lFrames = 1 + long(random() % 300);
        float fPeak = 0.0f;
        for (int i = 0; i < 120; ++i) {
            const int iChannel = int(random() % 3), iKey = 48 + int(random() % 12);
            const long lOffset = long(random() % (unsigned long)lFrames);
            if (random() % 3 && held.size() < 20) {
                Send(lOffset, 0x90 | iChannel, iKey, 90);
                held.insert({ iChannel, iKey });
            } else if (!held.empty()) {
                Send(lOffset, 0x80 | held.begin()->first, held.begin()->second, 64);
                held.erase(held.begin());
            }
            if (random() % 5 == 0)
                Send(lOffset, 0xB0, 64, int(random() % 2) * 127);
            // Odd rounds change polyphony, unison and mode in the synth itself; every other even
            // round turns the knob for the voices instead. Rounds that are multiples of 4 keep
            // their settings, so a fault that shows there has nothing to do with such changes.
            if (iRound % 2 && random() % 10 == 0) { // settings that change while notes sound
                synth.m_lPolyphony = 1 + long(random() % 16);
                synth.m_lUnison = long(random() % 4);
                synth.SetKeyboardMode(CSynth::TKybdMode(1 + random() % 7));
            }
            if (iRound % 4 == 2 && random() % 10 == 0)
                run->CtrlSetFaderPosition(kVoices, long(random() % 17), kSourceUser);
            run.Run(lFrames);
            for (long f = 0; f < lFrames; ++f)
                KeepLargest(fPeak, run.m_vOut[0][size_t(f)]);
        }
        for (const auto& [iChannel, iKey] : held)
            Send(0, 0x80 | iChannel, iKey, 64);
        Send(0, 0xB0, 64, 0);
        for (int i = 0; i < 100; ++i)
            run.Run(512);
        // A round in which nothing was heard would prove nothing about silence afterwards.
        CHECK(fPeak > 0.0f);
        CHECK(run->GetNumUsedVoices() == 0);
        CHECK(run.m_vOut[0][100] == 0.0f);
    }
}

// Notes are pressed and never released, on so few voices that they keep robbing each other. With a
// gap of 50 they come 25 to 74 frames apart, so many arrive while a fade is still under way.
TEST_CASE("Robbing doesn't click, however fast the notes come")
{
    for (int iMode = CSynth::kPoly; iMode <= CSynth::kPolyReuse; ++iMode)
        for (long lGap : { 512L, 50L }) {
            CAPTURE(iMode);
            CAPTURE(lGap);
            CTestPlugIn run(NewInstanceCSynthTemplateShell(), 0);
            run->CtrlSetFaderPosition(kVoices, iMode >= CSynth::kMono && iMode <= CSynth::kLegatoRestart ? 1 : 2,
                                      kSourceUser); // two voices
            static_cast<CSynthTemplate&>(*static_cast<CSynth*>(run->GetMIDIDetuneTarget()))
                .SetKeyboardMode(CSynth::TKybdMode(iMode));
            std::mt19937 random(3);
            float fLast = 0.0f, fBefore = 0.0f, fKink = 0.0f;
            for (long lNext = 0; run.m_lPosition < 100000;) {
                for (; lNext < run.m_lPosition + 512; lNext += lGap / 2 + long(random() % (unsigned long)lGap)) {
                    CMidiEvent<ZeroExtension> event(lNext, 0x90, 36 + int(random() % 5), 127);
                    run->MidiEvent(&event);
                }
                run.Run(512);
                for (float f : run.m_vOut[0]) {
                    // The second difference shows how sharply the waveform bends from one sample
                    // to the next. It is small for the low keys used here and jumps at a click.
                    // Two fades that begin together give about 0.014, just under the limit.
                    KeepLargest(fKink, f - 2.0f * fLast + fBefore);
                    fBefore = std::exchange(fLast, f);
                }
            }
            CHECK(fKink < 0.016f); // where a fade begins it is 0.007, and two may meet
        }
}

// Pressure is at its maximum before the note starts and stays there, so the release happens under
// full pressure. The checks ask for a loud note before the release, silence from frame 40000 on,
// and no sharp bend anywhere.
TEST_CASE("A key that is released while it is pressed ends without a click")
{
    CTestPlugIn run(NewInstanceCSynthTemplateShell(), 0);
    for (const auto& [lTime, iStatus, i1, i2] :
         { std::tuple{ 0L, 0xD0, 127, 0 }, { 4800L, 0x90, 36, 127 }, { 24000L, 0x80, 36, 0 } }) {
        CMidiEvent<ZeroExtension> event(lTime, uint8_t(iStatus), i1, i2);
        run->MidiEvent(&event);
    }
    std::vector<float> vOut;
    while (run.m_lPosition < 48000) {
        run.Run(512);
        vOut.insert(vOut.end(), run.m_vOut[0].begin(), run.m_vOut[0].end());
    }
    CHECK(Peak(vOut, 20000, 24000) > 0.5f);
    CHECK(Peak(vOut, 40000) == 0.0f);
    CHECK(LargestBend(vOut) < 0.01f);
}

// Plays seven keys one by one, adds the results, and compares the sum with the chord in several
// patterns of block lengths. Anything that one voice takes from another, or that depends on where
// blocks begin, would show as a difference.
TEST_CASE("A chord is the sum of its notes, whatever moves and however long the blocks are")
{
    const auto Play = [](std::initializer_list<int> keys, std::initializer_list<long> blocks) {
        CSynthTemplate synth(48000.0f, 2, nullptr, 1024, 32);
        std::vector<float> vOut;
        for (size_t u = 0; vOut.size() < 48000; ++u) {
            const long lBegin = long(vOut.size()), lFrames = blocks.begin()[u % blocks.size()];
            const auto Send = [&](long lTime, int iStatus, int i1, int i2) {
                CMidiEvent<ZeroExtension> event(lTime, uint8_t(iStatus), i1, i2);
                // The events are gone through anew for each block, and just those that fall into
                // it are passed on, so each is sent once.
                if (lTime >= lBegin && lTime < lBegin + lFrames)
                    synth.MidiEvent(&event, false);
            };
            for (int iKey : keys) {
                // Keys start, swell and end at times of their own. Key 48 has 48 % 5 = 3: it
                // starts at 9600 with velocity 100, gets its pressure at 27680 and ends at 35200.
                // All event times here are multiples of 32, so that rounding to control blocks
                // doesn't move them.
                Send(3200 * (iKey % 5), 0x90, iKey, 20 * (iKey % 5) + 40);
                Send(20000 + 160 * iKey, 0xA0, iKey, 60 + iKey % 5);
                Send(40000 - 1600 * (iKey % 5), 0x80, iKey, 64);
            }
            Send(16000, 0xE0, 0, 80);
            Send(24000, 0xD0, 90, 0);
            std::vector<float> vLeft((size_t)lFrames), vRight((size_t)lFrames);
            float* apOut[] = { vLeft.data(), vRight.data() };
            TProcessInfo info(lBegin, lFrames, nullptr, apOut);
            synth.Process(&info);
            vOut.insert(vOut.end(), vLeft.begin(), vLeft.end());
        }
        return vOut;
    };
    std::vector<float> vSum(48000);
    for (int iKey : { 48, 52, 55, 59, 61, 64, 70 })
        vSum = Sum(vSum, Play({ iKey }, { 512 }));
    // Rules out that silence is compared with silence.
    CHECK(Peak(vSum) > 1.0f);
    for (std::initializer_list<long> blocks : { std::initializer_list<long>{ 512 }, { 32 }, { 16, 1024, 48, 160 } }) {
        std::vector<float> vChord = Play({ 48, 52, 55, 59, 61, 64, 70 }, blocks);
        vChord.resize(vSum.size()); // the last block may go further
        CHECK(Difference(vChord, vSum) < 1e-4f);
    }
}

// The same random notes are rendered in blocks of 32, 96 and 1024 frames, and the samples must be
// equal to the last bit, without any tolerance.
TEST_CASE("What is rendered is what was played: the sound doesn't depend on the host's blocks")
{
    for (CSynth::TKybdMode eMode : { CSynth::kPoly, CSynth::kPolyReuse, CSynth::kLegato }) {
        CAPTURE(int(eMode));
        const auto Play = [=](long lBlock) {
            CSynthTemplate synth(48000.0f, 2, nullptr, 1024, 32);
            synth.m_lPolyphony = 6; // some notes rob others, some find voices that have just ended
            synth.SetKeyboardMode(eMode);
            std::mt19937 random(1);
            std::vector<float> vOut, vLeft((size_t)lBlock), vRight((size_t)lBlock);
            float* apOut[] = { vLeft.data(), vRight.data() };
            // The length, 294912 frames, is a multiple of all three block lengths, so the results
            // have the same size. The random numbers are drawn note by note and not block by
            // block, which gives the same notes for each length.
            for (long lNext = 0; vOut.size() < 96 * 3072;) {
                const long lBegin = long(vOut.size());
                for (; lNext < lBegin + lBlock; lNext += long(random() % 8000)) {
                    CMidiEvent<ZeroExtension> event(lNext, random() % 2 ? 0x90 : 0x80, 50 + int(random() % 8), 100);
                    synth.MidiEvent(&event, false);
                }
                TProcessInfo info(lBegin, lBlock, nullptr, apOut);
                synth.Process(&info);
                vOut.insert(vOut.end(), vLeft.begin(), vLeft.end());
            }
            return vOut;
        };
        const std::vector<float> vLive = Play(32);
        CHECK(Peak(vLive) > 0.3f);
        CHECK(Play(96) == vLive);
        CHECK(Play(1024) == vLive);
    }
}

// One key is held for a second and released. Without unison both sides must be exactly equal; with
// it they must differ clearly.
TEST_CASE("Template: unison spreads to both sides, and times are the same at any sample rate")
{
    for (float fFs : { 8000.0f, 48000.0f, 192000.0f, 384000.0f })
        for (float fVoices : { 0.0f, 1.0f, 8.0f })
            for (bool bUnison : { false, true }) {
                CAPTURE(fFs);
                CAPTURE(fVoices);
                CAPTURE(bUnison);
                CSynthTemplate synth(fFs, 2, nullptr, 1024, 32);
                synth.Coefficients(CSynthTemplate::kVoices, fVoices);
                synth.Coefficients(CSynthTemplate::kUnison, bUnison);
                synth.Coefficients(CSynthTemplate::kDetune, 0.5f);
                for (int iStatus : { 0x90, 0x80 }) {
                    CMidiEvent<ZeroExtension> event(iStatus == 0x90 ? 0 : long(fFs), uint8_t(iStatus), 84, 127);
                    synth.MidiEvent(&event, false);
                }
                float fApart = 0.0f;
                double dLast = 0.0;
                std::vector<float> vLeft(1024), vRight(1024);
                float* apOut[] = { vLeft.data(), vRight.data() };
                for (long l = 0; l < long(1.5f * fFs); l += 1024) {
                    TProcessInfo info(l, 1024, nullptr, apOut);
                    synth.Process(&info);
                    for (size_t i = 0; i < 1024; ++i) {
                        KeepLargest(fApart, vLeft[i] - vRight[i]);
                        // Keeps the time of the last sample on the left that is louder than 0.01.
                        // It should be about 1.165 s, or 0.165 s after the release, whatever the
                        // sample rate: a release counted in samples would fail at 8 or 384 kHz.
                        dLast = std::abs(vLeft[i]) > 0.01f ? double(l + long(i)) / double(fFs) : dLast;
                    }
                }
                CHECK((fApart > 0.5f) == bUnison);
                CHECK(fApart * float(!bUnison) == 0.0f);
                CHECK(dLast == doctest::Approx(1.165).epsilon(0.03));
            }
}
