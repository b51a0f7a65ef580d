/*
 * Plays notes, sequencer steps and edits through a drum engine in memory and measures the samples
 * that come out: where hits begin, how loud, bent or high they are, and whether two renderings
 * agree. The usual path is to build a TKit, set places of a drum, queue notes or steps, run some
 * frames in blocks of a chosen length and look into m_Out. Run hands the song's tempo and position
 * over through a transport state that lives outside the kit, so TKit resets it when it goes. Event
 * times count frames since the kit was made, while m_Out may be cleared in between. Further tests
 * work on a bare sequencer and on a small plug-in shell that holds nothing but drum parameters.
 */
#include "../../Sound.h"
#include "../../framework/TestHost.h"
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DS1.h"
#include "instruments/drumlin/DS1VoiceFaders.h"
#include "instruments/drumlin/DrumSounds.h"
#include <atomic>
#include <doctest/doctest.h>
#include <thread>

using namespace Place;
// Places such as kPitch1 count from the start of a drum's block. Adding this gives the parameter's
// number in the first drum, and a further multiple of kBlock gives the same place in a later drum.
static constexpr int kFirst = CDS1VoiceFaders::kFirst;

using B = CDS1Backplane;

// The engine with a kit of its own: all drums are the same tone, without effects
struct TKit
{
    // The outputs are the stereo pairs first, then the mono groups. With lStereo = 1 and lMono = 2
    // that makes four channels: 0 and 1 are the pair, 2 and 3 the mono groups.
    explicit TKit(float fFs = 48000.0f, long lStereo = 1, long lMono = 0, long lInputs = 0)
        : m_Engine(fFs, lInputs, 2 * lStereo + lMono, nullptr, lStereo, lMono), m_fFs(fFs),
          m_Out(size_t(2 * lStereo + lMono))
    {
        // Overwrites whatever the engine starts with, so a test needs to set just the places it is
        // about, and two drums differ only where it says so.
        for (long d = 0; d < B::kDrums; ++d) {
            for (long k = 0; k < CDS1Voice::kNumParams; ++k)
                Set(d, k, CDS1VoiceFaders::Preset(k));
            Set(d, kFilter1, 0.0f); // directly
        }
    }
    // Takes a place within the drum, not a parameter number, because it adds kFirst itself.
    // Passing kFirst + kPitch1 here would address the wrong parameter.
    void Set(long lDrum, long lPlace, float f) { m_Engine.Backplane().SetDS1VoiceParam(lDrum, kFirst + lPlace, f); }
    // Velocity 0 sends a note-off (0x80) instead of a note-on. The time is absolute, on the same
    // count as m_lPosition, and may lie ahead of what has been run: some tests queue all their
    // notes before the first block.
    void Note(long lTime, int iKey, int iVelocity)
    {
        CMidiEvent<ZeroExtension> event(lTime, iVelocity ? 0x90 : 0x80, iKey, iVelocity);
        m_Engine.MidiEvent(&event, false);
    }
    // Takes the pattern, the row, which is the drum, and the step. The gate isn't given and keeps
    // its default.
    void Trigger(long p, long lRow, long lStep, uint8_t uVelocity = 95)
    {
        m_Engine.Seq().SetStep(p, lRow, lStep, { 1, uVelocity });
    }
    // Appends lFrames of sound to m_Out. Position and phase of the input carry on from one call to
    // the next, so several short runs make one unbroken performance.
    void Run(long lFrames, long lBlock)
    {
        for (long lDone = 0; lDone < lFrames; lDone += lBlock) {
            // The last block takes what is left: Run(1200, 512) makes blocks of 512, 512 and 176
            // frames.
            const long n = std::min(lBlock, lFrames - lDone);
            std::vector<float*> vpOut;
            // The pointer has to be taken after the resize, which may move the samples. It points
            // at the n new frames at the end.
            for (auto& v : m_Out) {
                v.resize(v.size() + size_t(n));
                vpOut.push_back(v.data() + v.size() - n);
            }
            // The engine has to find the state of this block's beginning, so it is handed over
            // before Process, and the song position moves on afterwards.
            m_State.lPosition = m_lPosition;
            SetTransportState(m_State);
            // A 1000 Hz sine repeats after 48 samples at 48 kHz, so starting at the position
            // modulo 48 joins the blocks without a jump. The offset is at most 47, which limits a
            // block to 977 of the 1024 samples.
            float* apIn[2] = { m_vIn.data() + m_lPosition % 48, m_vIn.data() + m_lPosition % 48 };
            TProcessInfo info(m_lPosition, n, apIn, vpOut.data());
            m_Engine.Process(&info);
            m_lPosition += n;
            // The tempo is in thousandths of a beat per minute: 24000 frames at 120000 and 48 kHz
            // are 24000 * 120000 / (60000 * 48000) = 1 quarter. Working from the song's start
            // rather than adding up blocks keeps rounding errors from piling up. While the song
            // stands, its position stays.
            if (m_State.bPlaying)
                m_State.lSongPosition = long(double(m_lPosition - m_lSongStart) * double(m_State.lTempo) /
                                             (60000.0 * double(m_fFs)) * kSongUnitsPerQuarter);
        }
    }
    // Starts the song at the present frame and switches the sequencer on as well. Tests stop the
    // song by clearing m_State.bPlaying, which leaves the sequencer on.
    void Play(double dTempo)
    {
        m_State.lTempo = std::lround(1000.0 * dTempo);
        m_State.bPlaying = true;
        m_lSongStart = m_lPosition;
        m_Engine.Backplane().SetDS1GlobalParam(B::kSequencer, 1.0f);
    }
    // The transport state outlives the kit, so without this the next test would begin with a song
    // still playing.
    ~TKit() { ResetTransportState(); }

    CDS1 m_Engine;
    std::vector<float> m_vIn = Sine(1024, 1000.0f, 0.5f); // of the side chain, without end
    float m_fFs;
    // One vector per output channel, holding what was rendered since the kit was made or the
    // vectors were last cleared.
    TSound m_Out;
    TransportState m_State;
    // Clearing m_Out doesn't set the position back. After a clear, an index into m_Out is no
    // longer a time for Note.
    long m_lPosition = 0, m_lSongStart = 0;
};

// Where sounds begin after silence
static std::vector<long> Onsets(std::vector<float> const& v)
{
    // Takes a sample as silent only if it is exactly zero, and asks for at least 100 such samples
    // before the next onset, so a zero within a tone doesn't count. Sounds that follow each other
    // more closely merge into one onset, which is why the tests that count hits shorten the decay.
    std::vector<long> vOnsets;
    // Starts above the threshold so that a sound at the very first sample counts.
    long lQuiet = 1000;
    for (size_t i = 0; i < v.size(); ++i) {
        if (v[i] != 0.0f && lQuiet >= 100)
            vOnsets.push_back(long(i));
        lQuiet = v[i] != 0.0f ? 0 : lQuiet + 1;
    }
    return vOnsets;
}

// Compares each onset with the time worked out from the tempo, to the exact sample.
TEST_CASE("Drumlin: the sequencer plays each step on its sample, at any tempo and block length")
{
    for (const double dTempo : { 60.0, 123.4, 333.0, 900.0 })
        for (const long lBlock : { 512L, 64L, 37L, 1L }) {
            // Blocks of one frame are run at the fastest tempo alone, which has the most steps in
            // the same time.
            if (lBlock == 1 && dTempo != 900.0)
                continue;
            CAPTURE(dTempo);
            CAPTURE(lBlock);
            TKit kit;
            // The sound has to be over, with 100 zeros behind it, before the next step. At 900
            // beats per minute a step lasts 400 samples, and 2 ms are 96.
            kit.Set(0, Env(4, kDecay), 0.0002f); // 2 ms
            for (long s = 0; s < 32; ++s)
                kit.Trigger(0, 0, s);
            kit.m_Engine.Seq().SetResolution(0, 4);
            kit.Play(dTempo);
            kit.Run(48000, lBlock);
            const std::vector<long> vOnsets = Onsets(kit.m_Out[0]);
            // Resolution 4 makes eight steps of a quarter. At 123.4 beats per minute that is 48000
            // * 60 / 123.4 / 8 = 2917.34 samples, so steps don't fall on whole samples.
            const double dStep = 48000.0 * 60.0 / dTempo / 8.0;
            REQUIRE(vOnsets.size() == size_t(std::ceil(48000.0 / dStep)));
            // The first sample of a tone is zero and can't be seen as an onset. Measuring from the
            // first onset cancels this delay, as it is the same for each hit.
            long lFirst = vOnsets[0]; // a tone begins at 0
            CHECK(lFirst <= 2);
            // A step begins on the first whole sample that isn't before its time: the second at
            // 123.4 beats per minute is due at 2917.34 and expected at 2918. Taking off 0.001
            // keeps a product that should be whole, but came out a trace too large, from being
            // rounded up.
            for (size_t i = 0; i < vOnsets.size(); ++i)
                CHECK(std::abs(double(vOnsets[i] - lFirst) - std::ceil(double(i) * dStep - 1e-3)) <= 0.0);
        }
}

// Three hits show both effects: the second is an odd step and comes late, the third is even, stays
// on the grid and has the accent.
TEST_CASE("Drumlin: odd steps swing, and notes know their accents")
{
    TKit kit;
    for (const long s : { 0L, 1L, 2L })
        kit.Trigger(0, 0, s);
    for (long s = 0; s < 4; ++s)
        kit.Set(0, Env(4, kDecay), 0.0002f);
    CDS1Seq& seq = kit.m_Engine.Seq();
    seq.SetShuffleAmnt(0, 75.0f); // by a quarter of a step
    seq.SetAccentAmnt(0, 6.0f);
    seq.SetAccent(0, 2, true);
    kit.Play(120.0);
    kit.Run(24000, 512);
    const std::vector<long> vOnsets = Onsets(kit.m_Out[0]);
    REQUIRE(vOnsets.size() == 3);
    CHECK(vOnsets[1] - vOnsets[0] == 7500); // 6000 and a quarter
    CHECK(vOnsets[2] - vOnsets[0] == 12000);
    const auto peak = [&](long lAt) { return Peak(kit.m_Out[0], size_t(lAt), size_t(lAt + 400)); };
    // The accent of 6 dB is a factor of 10^(6/20), about 1.995, between two otherwise equal hits.
    CHECK(peak(vOnsets[2]) / peak(vOnsets[0]) == doctest::Approx(std::pow(10.0, 0.3)).epsilon(0.01));
}

// One kit goes through the ways to start and stop a pattern, so each part begins in the state the
// one before has left. Reordering them changes what is tested.
TEST_CASE("Drumlin: the song starts, stops and goes on, and keys start patterns")
{
    TKit kit;
    kit.Set(0, Env(4, kDecay), 0.0002f);
    kit.Set(1, Env(4, kDecay), 0.0002f);
    CDS1Seq& seq = kit.m_Engine.Seq();
    for (long s = 0; s < 4; ++s) {
        // The two patterns use different drums but the same tone, so counting onsets works for
        // either.
        kit.Trigger(0, 0, s);
        kit.Trigger(5, 1, s);
    }
    seq.SetLength(0, 4);
    seq.SetLength(5, 4);
    // Clears the output first, so the count covers just the steps of this call. A sixteenth at 120
    // beats per minute has 6000 samples.
    const auto hits = [&](double dSteps) { // in so many sixteenths
        for (auto& v : kit.m_Out)
            v.clear();
        kit.Run(std::lround(6000.0 * dSteps), 100);
        return long(Onsets(kit.m_Out[0]).size());
    };
    kit.Play(120.0);
    // Six hits from a pattern of four steps show that it starts over at its end.
    CHECK(hits(6.0) == 6);
    kit.m_State.bPlaying = false;
    CHECK(hits(4.0) == 0);
    // Once through, from its first step
    seq.SetPatternTrigger(true);
    seq.SetPatternTriggerMode(0);
    // With pattern keys on and the song stopped, nothing plays until a key comes.
    CHECK(hits(4.5) == 0);
    CHECK(seq.Init(5, 0) == long(CDS1Seq::kTriggered) + CDS1Seq::kNewState + CDS1Seq::kNewPattern);
    // Twelve steps would be three rounds; mode 0 plays the four steps once and then waits for the
    // next key.
    CHECK(hits(12.0) == 4);
    CHECK(Onsets(kit.m_Out[0])[0] <= 2); // at once: the song stands
    CHECK(seq.GetState() == CDS1Seq::kArmed);
    // As long as the key is down
    seq.SetPatternTriggerMode(1);
    seq.Init(0, 0);
    CHECK(hits(10.0) == 10);
    // Letting go of a key whose pattern isn't the one playing must not stop anything. The key of
    // pattern 0 does that in the next line.
    CHECK(seq.NotifyTriggerNoteOff(5) == 0);
    seq.NotifyTriggerNoteOff(0);
    CHECK(hits(4.0) == 0);
    // Keys take over a pattern that plays with the song
    seq.SetPatternTrigger(false);
    kit.Play(120.0);
    hits(2.0);
    seq.SetPatternTrigger(true);
    // Switching pattern keys on doesn't interrupt what plays with the song; from then on, letting
    // go of that pattern's key ends it.
    CHECK(hits(10.0) == 10);
    seq.NotifyTriggerNoteOff(0);
    CHECK(hits(4.0) == 0);
    kit.m_State.bPlaying = false;
    hits(1.0);
    // The next one waits for the end, whatever people look at meanwhile
    seq.SetPatternTriggerMode(3);
    // Pattern 0 has played two of its four steps when key 5 comes. After four more steps its end
    // has passed, so pattern 5 must be playing. Selecting pattern 3 changes what is edited and
    // must not get in between.
    seq.Init(0, 0);
    hits(2.0);
    seq.Init(5, 0);
    seq.SelectPattern(3);
    hits(4.0);
    CHECK(seq.GetPlayingPattern() == 5);
}

// The first hit may be late with its key, but the pattern's grid must not shift with it, so the
// second hit is checked against the step and not against the key.
TEST_CASE("Drumlin: a pattern's key that comes a little late means the step that has just begun")
{
    const struct
    {
        char m_aWhat[40];
        long m_lMode, m_lResolution; // 2: sixteenths of 125 ms, 4: half as long
        // Both in milliseconds from the beat at sample 24000: when the key comes, and when the
        // step begins that the pattern should take as its first. At 30 ms that is the step already
        // begun, at 60 ms the next one, at 125 ms.
        double m_dLate, m_dStart;
    } aCases[] = { { "early", 1, 2, -30.0, 0.0 },
                   { "on time", 1, 2, 0.0, 0.0 },
                   { "a little late", 1, 2, 30.0, 0.0 },
                   { "a little late to switch it on", 2, 2, 30.0, 0.0 },
                   { "between two steps", 1, 2, 60.0, 125.0 },
                   { "early for a short step", 1, 4, 50.0, 62.5 } };
    for (const auto& c : aCases)
        for (const long lBlock : { 512L, 64L }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(lBlock);
            TKit kit;
            CDS1Seq& seq = kit.m_Engine.Seq();
            kit.Set(0, Env(4, kDecay), 0.0002f);
            // With hits four steps apart, the second one is exactly a quarter or an eighth after
            // the pattern's start, depending on the resolution.
            for (const long s : { 0L, 4L, 8L })
                kit.Trigger(5, 0, s);
            seq.SetResolution(5, c.m_lResolution);
            seq.SetPatternTrigger(true);
            seq.SetPatternTriggerMode(c.m_lMode);
            kit.Play(120.0);
            // A millisecond is 48 samples, so 30 ms late means 24000 + 1440 = 25440.
            const long lKey = std::lround(24000.0 + 48.0 * c.m_dLate);
            // Runs up to the beginning of the block that contains the key, as a host delivers an
            // event along with its block. For 25440 and blocks of 512 that is 49 * 512 = 25088.
            kit.Run(lKey / lBlock * lBlock, lBlock);
            seq.Init(5, lKey);
            kit.Run(48000, lBlock);
            const std::vector<long> vOnsets = Onsets(kit.m_Out[0]);
            REQUIRE(vOnsets.size() >= 2);
            const long lStart = std::lround(24000.0 + 48.0 * c.m_dStart), lNext = c.m_lResolution == 2 ? 24000 : 12000;
            CHECK(vOnsets[0] >= lStart);
            // An early key waits for its step; a late one is heard at once, within the two samples
            // a tone needs to leave zero.
            CHECK(vOnsets[0] <= std::max(lKey, lStart) + 2);
            CHECK(std::abs(vOnsets[1] - lStart - lNext) <= 2);
        }
    // Nor does it matter how long the host's blocks are
    for (long lKey = 26600; lKey < 27200; lKey += 50) { // a step begins right behind 26624
        long alStart[2];
        for (const long i : { 0L, 1L }) {
            TKit kit;
            CDS1Seq& seq = kit.m_Engine.Seq();
            kit.Set(0, Env(4, kDecay), 0.0002f);
            // The only hit is on the fifth step, 4 * 720 = 2880 samples after the start. Its time
            // therefore tells which step the pattern took as its first.
            kit.Trigger(5, 0, 4);
            seq.SetResolution(5, 4);
            seq.SetPatternTrigger(true);
            kit.Play(500.0); // steps of 720 samples
            // Steps begin at multiples of 720, one of them at 37 * 720 = 26640, just behind the
            // block border at 52 * 512 = 26624. A key shortly before or after that border must
            // choose the same step with long blocks as with short ones.
            const long lBlock = i ? 512 : 32;
            kit.Run(lKey / lBlock * lBlock, lBlock);
            seq.Init(5, lKey);
            kit.Run(6000, lBlock);
            const std::vector<long> vOnsets = Onsets(kit.m_Out[0]);
            REQUIRE(vOnsets.size() == 1);
            alStart[i] = vOnsets[0];
        }
        CAPTURE(lKey);
        CHECK(std::abs(alStart[1] - alStart[0]) <= 2);
    }
    // Who changes patterns late doesn't hear the drums of both
    TKit kit;
    CDS1Seq& seq = kit.m_Engine.Seq();
    for (const long d : { 0L, 1L })
        kit.Set(d, Env(4, kDecay), 0.0002f);
    // Drum 0 is on the first step of both patterns, drum 1 only in pattern 5.
    kit.Trigger(0, 0, 0);
    kit.Trigger(5, 0, 0);
    kit.Trigger(5, 1, 0);
    seq.SetPatternTrigger(true);
    seq.SetPatternTriggerMode(1);
    kit.Play(120.0);
    seq.Init(0, 0);
    kit.Run(600, 100);
    seq.Init(5, 600);
    kit.Run(600, 100);
    CHECK(Onsets(kit.m_Out[0]).size() == 2);
    // The change comes 600 samples into a step whose drum 0 has already sounded, so drum 1 alone
    // follows. Had both played again, two equal tones would have added up to about twice the peak.
    CHECK(Peak(kit.m_Out[0], 600, 1200) == doctest::Approx(Peak(kit.m_Out[0], 0, 600)).epsilon(0.01));
}

// Leaves traces of earlier use behind on purpose (a stopped song, a toggled pattern, another
// length) and checks that the next start doesn't depend on them.
TEST_CASE("Drumlin: patterns of a used sequencer start and go on as those of a new one")
{
    TKit kit;
    CDS1Seq& seq = kit.m_Engine.Seq();
    const auto run = [&](double dSteps) { kit.Run(std::lround(6000.0 * dSteps), 100); };
    kit.Play(120.0);
    run(1.0);
    kit.m_State.bPlaying = false;
    run(1.0);
    seq.SetPatternTriggerMode(2); // "Toggle"
    // The second round starts from what the first has left, which must make no difference.
    for (int i = 0; i < 2; ++i) {
        CAPTURE(i);
        seq.SetPatternTrigger(true);
        seq.Init(0, 0);
        run(2.0);
        CHECK(seq.IsPlaying());
        seq.SetPatternTrigger(false);
        seq.UpdateState(true); // the button stops it
        run(1.0);
    }

    // A new length leaves it at its step
    seq.SetLength(0, 16);
    seq.UpdateState(true);
    seq.Init(0, -1);
    // After 22.5 steps of a pattern of 16 it is in step 22 - 16 = 6. The half step keeps the check
    // away from a step's border.
    run(22.5);
    CHECK(seq.GetCurrentStep() == 6);
    seq.SetLength(0, 12);
    run(1.0);
    // Going on from step 6 gives 7. Taking the steps since the start modulo the new length would
    // give 23 - 12 = 11 instead.
    CHECK(seq.GetCurrentStep() == 7);
    seq.UpdateState(true);

    // The button asks the song as it is, not as it was when the sequencer was last on
    kit.Play(120.0);
    run(1.0);
    seq.SetSeq(false);
    // The song stops while the sequencer is off. With a standing song the button has to start the
    // pattern itself, hence kRunning below.
    kit.m_State.bPlaying = false;
    run(1.0);
    seq.SetSeq(true);
    seq.SetPatternTrigger(true);
    CHECK(seq.UpdateState(true) == CDS1Seq::kRunning);
}

// Renders the same events with several block lengths and compares the results with those of 512
// frames.
TEST_CASE("Drumlin: hits sound the same wherever blocks begin")
{
    const auto play = [](long lBlock) {
        TKit kit;
        B& drums = kit.m_Engine.Backplane();
        drums.SetDS1GlobalParam(B::kControllerA, 1.0f);
        for (long d = 0; d < 10; ++d)
            for (long k = 0; k < CDS1Voice::kNumParams; ++k)
                kit.Set(d, k, GetStartDrum(d)[size_t(k)]);
        for (const auto& [lPlace, fValue] : { std::pair(int(kPitch1 + kFrom), 7.0f),
                                              { kPitch1 + kTo, 80.0f },
                                              { kPitch1 + kVia, 2.0f },
                                              { kPitch1 + kViaTo, 45.0f } })
            kit.Set(0, lPlace, fValue); // the wheel bends it
        // Everything is queued before the first block. Steps of 601 samples put the events at ever
        // different places within a block, and 7 * i modulo 10 goes through all ten drums before
        // it repeats. The last controller, at 39 * 601 + 211 = 23650, is still within the 24000
        // frames.
        for (long i = 0; i < 40; ++i) {
            kit.Note(601 * i, int(36 + i * 7 % 10), int(30 + 2 * i));
            CMidiEvent<ZeroExtension> event(601 * i + 211, 0xB0, 1, int(i * 50 % 128));
            kit.m_Engine.MidiEvent(&event, false);
        }
        kit.Run(24000, lBlock);
        return kit.m_Out;
    };
    const TSound sound = play(512);
    for (const long lBlock : { 64L, 37L, 1L }) {
        CAPTURE(lBlock);
        // A small difference is allowed, as other block lengths may round sums differently.
        CHECK(Difference(play(lBlock), sound) < 1e-5f);
    }
}

// Plays the same second hit twice, once after a hit with other settings and once after silence,
// and expects the same sound. It covers state that a voice could carry over, such as that of an
// effect or an oscillator.
TEST_CASE("Drumlin: a hit takes nothing from the one before")
{
    const std::vector<std::pair<int, float>> vBoth = {
        { kFilter1, 1.0f }, { kPitch1, 36.0f }, { kPitch1 + kTo, 36.0f }, { Env(4, kDecay), 0.002f }
    };
    // The settings of the hit before, then the one place that changes for the second hit and its
    // new value. The last case changes nothing, so there it is just the earlier vibration that
    // could be left.
    const struct { char m_aWhat[30]; std::vector<std::pair<int, float>> m_vBefore; int m_iPlace; float m_fNow; } aCases[] = {
        { "the bit crusher's drive", { { kEffect, 1.0f }, { kCrush, 30.0f } }, kCrush, 0.0f },
        { "its limit", { { kEffect, 1.0f }, { kCrushClip, -30.0f } }, kCrushClip, 0.0f },
        { "the distortion's drive", { { kEffect, 2.0f }, { kDrive, 0.9f }, { kWet, 1.0f } }, kDrive, 0.0f },
        { "the spread", { { kPanMode, 1.0f }, { kSpreadLow, 1.0f } }, kSpreadLow, 0.0f },
        { "the other oscillator, as FM", { { kOsc2, 1.0f }, { kType1, 1.0f }, { kFM1, 0.5f } }, kOsc2, 0.0f },
        { "the string's swing", { { kOsc2, 1.0f }, { kType2, 2.0f } }, kType2, 2.0f },
    };
    for (const auto& c : aCases)
        for (const bool bReset : { false, true }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(bReset);
            TSound aSounds[2];
            for (const bool bFirst : { false, true }) {
                TKit kit;
                for (const auto* p : { &vBoth, &c.m_vBefore })
                    for (const auto& [iPlace, f] : *p)
                        kit.Set(1, iPlace, f);
                // This rendering has the final value from the start and no earlier hit; it is the
                // one the other must match.
                if (bFirst)
                    kit.Set(1, c.m_iPlace, c.m_fNow);
                else
                    kit.Note(0, 37, 100);
                // Half a second lets the first hit end, and both renderings reach the same
                // position, so the second hit meets the same conditions.
                kit.Run(24000, 64);
                kit.Set(1, c.m_iPlace, c.m_fNow);
                if (bReset)
                    kit.m_Engine.Reset();
                kit.Note(24000, 37, 100);
                for (auto& v : kit.m_Out)
                    v.clear();
                kit.Run(4800, 64);
                aSounds[bFirst] = kit.m_Out;
            }
            // Two silent outputs would be equal as well, so the comparison counts only if
            // something sounds.
            CHECK(Peak(aSounds[1][0]) > 0.001f);
            CHECK(Difference(aSounds[0], aSounds[1]) < 1e-6f);
        }
}

// Something happens to a steadily sounding drum 1, and the sound may then bend hardly more than
// before. Each case also says whether the drum has to be silent afterwards.
TEST_CASE("Drumlin: nothing clicks when hits cut each other, and mutes fade")
{
    const auto tone = [](TKit& kit) { // 110 Hz that stays
        for (long d = 0; d < 3; ++d) {
            // Start and ends of the pitch modulation are the same, so the pitch can't move and the
            // tone's own bend stays constant.
            kit.Set(d, kPitch1, 45.0f);
            kit.Set(d, kPitch1 + kTo, 45.0f);
            kit.Set(d, kPitch1 + kViaTo, 45.0f);
            kit.Set(d, Env(4, kAttack), 0.002f); // 20 ms
            kit.Set(d, Env(4, kDecay), 1.0f);
            kit.Set(d, kGroup, float(d > 0)); // the last two are a group
        }
        // When drum 2 cuts drum 1, only the fade of drum 1 is left to hear; a new tone would hide
        // it.
        kit.Set(2, kOsc1, 0.0f); // silent
    };
    const struct { char m_aWhat[40]; void (*m_pAct)(TKit&); bool m_bEnds; } aCases[] = {
        { "the same drum again", [](TKit& kit) { kit.Note(kit.m_lPosition + 77, 37, 100); }, false },
        { "another one of its group", [](TKit& kit) { kit.Note(kit.m_lPosition + 77, 38, 100); }, true },
        { "a muted one of its group", [](TKit& kit) {
             // A muted drum still cuts the others of its group, though it isn't heard itself.
             kit.m_Engine.Backplane().SetDS1GlobalParam(B::kMute + 2, 1.0f);
             kit.Note(kit.m_lPosition + 77, 38, 100);
         }, true },
        { "mute", [](TKit& kit) { kit.m_Engine.Backplane().SetDS1GlobalParam(B::kMute + 1, 1.0f); }, true },
        { "solo of another", [](TKit& kit) { kit.m_Engine.Backplane().SetDS1GlobalParam(B::kSolo + 5, 1.0f); }, true },
        { "one voice allowed", [](TKit& kit) {
             kit.m_Engine.Backplane().SetDS1GlobalParam(B::kMaxActiveVoices, 1.0f);
             kit.Note(kit.m_lPosition + 77, 38, 100);
         }, true },
        { "all sound off", [](TKit& kit) {
             // Controller 120 is MIDI's "All Sound Off".
             CMidiEvent<ZeroExtension> event(kit.m_lPosition + 77, 0xB0, 120, 0);
             kit.m_Engine.MidiEvent(&event, false);
         }, true },
        { "its pan", [](TKit& kit) { kit.m_Engine.Backplane().SetDS1GlobalParam(B::kPanning + 1, 0.9f); }, false },
        { "its level", [](TKit& kit) { kit.m_Engine.Backplane().SetDS1GlobalParam(B::kLevel + 1, -9.0f); }, false },
        { "the other way through its filter", [](TKit& kit) { kit.Set(1, kFilter1, 1.0f); }, false },
        { "its source off", [](TKit& kit) { kit.Set(1, kOsc1, 0.0f); }, true },
        { "another kind of source", [](TKit& kit) { kit.Set(1, kType1, 1.0f); }, true },
    };
    for (const auto& c : aCases)
        for (const long lBlock : { 512L, 50L }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(lBlock);
            TKit kit;
            tone(kit);
            kit.Note(0, 37, 100);
            kit.Run(9600, lBlock);
            // Measured after the attack of 960 samples has passed, this is what the plain tone
            // bends by itself.
            const float fBefore = LargestBend(kit.m_Out[0], 4000);
            const size_t uFrom = kit.m_Out[0].size();
            c.m_pAct(kit);
            kit.Run(9600, lBlock);
            // Where a fade of 10 ms begins and ends, the sound bends as much as this
            CHECK(LargestBend(kit.m_Out[0], uFrom - 10) < fBefore + 2.0f * 0.3f / 480.0f);
            // A tenth of a second later the drum must be silent in the cases that end it, and must
            // still sound in the others.
            CHECK((Peak(kit.m_Out[0], uFrom + 4800) < 1e-6f) == c.m_bEnds);
        }
}

// Unlike the test before, this one changes a drum in which both oscillators, the ring modulator
// and the filter are at work, one place at a time.
TEST_CASE("Drumlin: what a sounding drum is made of changes without a click")
{
    const struct { long m_lPlace; float m_fValue; } aCases[] = {
        { kOsc1, 0.0f }, { kOsc2, 0.0f }, { kRing, 0.0f },                  // sources, of which two feed the ring modulator
        { kLevel1 + kTo, 6.0f }, { kLevel2 + kTo, -60.0f }, { kLevelR + kTo, 6.0f }, { kLevel, 6.0f }, // amounts of modulation
        { kFilterOn, 0.0f }, { kMode, 3.0f }, { kSlope, 1.0f }, { kEffect, 1.0f }  // the filter and the effect
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lPlace);
        TKit kit;
        // The pitches are low so that the tones hardly bend by themselves: a sine of 98 Hz (key
        // 43) and amplitude 1 reaches (2 pi * 98 / 48000)^2, about 0.00016, far below the limit of
        // 0.003.
        for (const auto& [lPlace, fValue] : { std::pair(int(kFilter1), 1.0f),
                                              { kPitch1, 36.0f },
                                              { kPitch1 + kTo, 36.0f },
                                              { kOsc2, 1.0f },
                                              { kFilter2, 1.0f },
                                              { kPitch2, 43.0f },
                                              { kPitch2 + kTo, 43.0f },
                                              { kRing, 1.0f },
                                              { Env(4, kDecay), 1.0f },
                                              { kCutoff, 0.6f },
                                              { kCutoff + kTo, 0.6f } })
            kit.Set(1, lPlace, fValue);
        kit.Note(0, 37, 100);
        kit.Run(9600, 64);
        kit.Set(1, c.m_lPlace, c.m_fValue);
        kit.Run(4800, 64);
        CHECK(LargestBend(kit.m_Out[0], 9500) < 0.003f);
    }
}

// Goes on with one kit through single voice, several voices, steps, pedal and pads. Places and
// modes set for one part are put back, where they would disturb, before the next.
TEST_CASE("Drumlin: keys from 60 up play the last drum at their pitch, and let their own notes go")
{
    TKit kit;
    kit.Set(24, Env(4, kSustain), 0.04f);
    kit.Set(24, Env(4, kSustains), 1.0f); // holds
    for (const int iKey : { 60, 72, 67 }) {
        kit.Note(kit.m_lPosition, iKey, 100);
        // Skips the first half second, so the level is taken from the held part of the note.
        const size_t uFrom = kit.m_Out[0].size() + 24000;
        kit.Run(48000, 512);
        const double dHz = 440.0 * std::exp2((iKey - 69) / 12.0);
        CAPTURE(iKey);
        const auto level = [&](double d) { return std::abs(Partial(kit.m_Out[0].data() + uFrom, 20000, d / 48000.0)); };
        // A factor of 1.06 is about a semitone, so a note one key off would fail here.
        CHECK(level(dHz) > 50.0 * level(dHz * 1.06));
        CHECK(level(dHz) > 0.05);
        kit.Note(kit.m_lPosition, iKey, 0);
        kit.Run(72000, 512);
        // After 1.5 seconds the release must have reached exact zero, not just a low level.
        CHECK(Peak(kit.m_Out[0], kit.m_Out[0].size() - 1000) == 0.0f);
    }
    // One voice goes back to a key that is still down, but not to one that was let go while one drum had all keys
    B& drums = kit.m_Engine.Backplane();
    kit.m_Engine.SetMiniSynthKybdMode(false);
    kit.Note(kit.m_lPosition, 60, 100);
    kit.Run(512, 512);
    // Key 60 goes down while keys choose drums and comes up while one drum has them all. If it
    // stayed in the list of held keys, letting go of 67 would bring back a note that nothing ends,
    // and a voice would remain in use.
    drums.SetDS1GlobalParam(B::kInputMapping, float(B::kOneDrum));
    kit.Note(kit.m_lPosition, 60, 0);
    kit.Run(512, 512);
    drums.SetDS1GlobalParam(B::kInputMapping, float(B::kByKey));
    for (const int iVelocity : { 100, 0 }) {
        kit.Note(kit.m_lPosition, 67, iVelocity);
        kit.Run(72000, 512);
    }
    CHECK(kit.m_Engine.GetNumVoicesInUse() == 0);
    // It comes back behind a step, too, and rings on until its key is up
    kit.Set(24, kGate, 1.0f);
    // The step falls at sample 24000, in the middle of the run, and takes the single voice from
    // the held key 67. The sound at the end is therefore that of the key that came back.
    kit.Trigger(0, 24, 4);
    kit.Note(kit.m_lPosition, 67, 100);
    kit.Play(120.0);
    kit.Run(48000, 512);
    CHECK(Peak(kit.m_Out[0], kit.m_Out[0].size() - 1000) > 0.01f);
    kit.Note(kit.m_lPosition, 67, 0);
    kit.Run(2000, 512);
    CHECK(Peak(kit.m_Out[0], kit.m_Out[0].size() - 1000) == 0.0f);
    // Takes step, gate and song back, so the pedal is tested without them.
    kit.m_State.bPlaying = false;
    kit.m_Engine.Seq().SetStep(0, 24, 4, {});
    kit.Set(24, kGate, 0.0f);
    kit.Run(512, 512);
    // The pedal holds played notes, but no steps
    kit.m_Engine.SetMiniSynthKybdMode(true);
    kit.Run(512, 512);
    for (long s = 0; s < 8; ++s)
        kit.Trigger(0, 24, s);
    long alVoices[2];
    // Plays the same eight steps with the pedal (controller 64) down and up. The number of voices
    // must agree, and after the song has stopped none may be left, even with the pedal down.
    for (const int iPedal : { 127, 0 }) {
        CMidiEvent<ZeroExtension> event(kit.m_lPosition, 0xB0, 64, iPedal);
        kit.m_Engine.MidiEvent(&event, false);
        kit.Play(120.0);
        kit.Run(48000, 512);
        alVoices[iPedal != 0] = kit.m_Engine.GetNumVoicesInUse();
        kit.m_State.bPlaying = false;
        kit.Run(72000, 512);
        CHECK(kit.m_Engine.GetNumVoicesInUse() == 0);
    }
    CHECK(alVoices[0] == alVoices[1]);
    drums.SetDS1GlobalParam(B::kSequencer, 0.0f);
    // So do pads that are pressed, and let go, at once
    for (const long d : { 5L, 6L }) {
        // With a decay of ten seconds the pads can't fall silent by themselves in this time; the
        // gate has to end them.
        kit.Set(d, kGate, 1.0f);
        kit.Set(d, Env(4, kDecay), 1.0f);
    }
    for (const bool bDown : { true, false }) {
        // Both pads change before the next block is run, so neither press may overwrite the other.
        for (const long d : { 5L, 6L })
            kit.m_Engine.PrepareDS1VoiceMousePlay(bDown, d, false);
        kit.Run(1024, 512);
        CHECK(kit.m_Engine.GetNumVoicesInUse() == (bDown ? 2 : 0));
    }
    // Overlapping hits of one drum all end with their keys
    kit.Set(3, kTriggerMode, 1.0f);
    kit.Set(3, Env(4, kSustains), 1.0f);
    kit.Set(3, Env(4, kSustain), 0.01f);
    for (int i = 0; i < 4; ++i) {
        // Four hits start 100 samples apart and each is let go after 50, while the earlier ones
        // are still fading. As the envelope holds at its sustain, a hit that missed its note-off
        // would keep its voice for good.
        kit.Note(kit.m_lPosition, 39, 100);
        kit.Note(kit.m_lPosition + 50, 39, 0);
        kit.Run(100, 512);
    }
    kit.Run(72000, 512);
    CHECK(kit.m_Engine.GetNumVoicesInUse() == 0);
}

// Watches a sample through a weak pointer to see when the last owner lets go of it.
TEST_CASE("Drumlin: samples stay until nobody plays them, and drums go to their own outputs")
{
    TKit kit(48000.0f, 1, 2);
    auto pSound = std::make_shared<std::vector<float>>(Sine(48000, 500.0f, 0.5f));
    TSampleShareData sample;
    sample.m_pSamples = pSound->data();
    sample.m_lFrames = long(pSound->size());
    sample.m_fSampleRate = 24000.0f; // sounds at 250 Hz
    sample.m_pOwner = pSound;
    const std::weak_ptr<std::vector<float>> pWatched = pSound;
    // From here on the sample's m_pOwner is what keeps the data alive, and moving it into the list
    // below leaves no owner in the test. A copy kept here would make the last check of pWatched
    // fail.
    pSound.reset();
    B& drums = kit.m_Engine.Backplane();
    for (const auto& [lPlace, fValue] :
         { std::pair(int(kOsc1), 0.0f), { kOsc2, 1.0f }, { kType2, 1.0f }, { Env(4, kDecay), 1.0f } })
        kit.Set(2, lPlace, fValue);
    // Value 2 stands for the second mono group, which is channel 3 behind the stereo pair, so
    // channel 0 has to stay silent.
    drums.SetDS1GlobalParam(B::kOutput + 2, 2.0f); // the second mono group
    drums.RegisterSampleInfo(2, false, { std::move(sample) });
    kit.Run(512, 512);
    kit.Note(kit.m_lPosition, 38, 100);
    kit.Run(24000, 512);
    CHECK(std::abs(Partial(kit.m_Out[3].data() + 8000, 9600, 250.0 / 48000.0)) > 0.05);
    CHECK(Peak(kit.m_Out[0]) == 0.0f);
    const float fBend = LargestBend(kit.m_Out[3], 8000);
    const size_t uFrom = kit.m_Out[3].size();
    drums.RegisterSampleInfo(2, false, {});
    // Asked too early on purpose: the voice still reads the data, so taking the sample off the
    // drum must not free it yet.
    drums.DeleteReturnedSamples();
    CHECK(!pWatched.expired()); // it still sounds
    // Gives the voice time to fade out and hand the sample back, after which the same call does
    // free it.
    kit.Run(2048, 512);
    drums.DeleteReturnedSamples();
    CHECK(pWatched.expired());
    CHECK(LargestBend(kit.m_Out[3], uFrom - 10) < fBend + 2.0f * 0.3f / 480.0f);
    CHECK(Peak(kit.m_Out[3], uFrom + 600) == 0.0f);
}

// Writes offsets and steps in their stored form and reads them back, into another kit or another
// pattern.
TEST_CASE("Drumlin: step offsets and steps survive their settings; damaged ones are left out")
{
    TKit kit, other;
    B& drums = kit.m_Engine.Backplane();
    CDS1Seq& seq = kit.m_Engine.Seq();
    seq.SelectPattern(7);
    seq.SetCurrentRow(3);
    // The result is 0 for a new parameter and 1 for a known one. Registering kPitch1 again makes
    // no second entry but selects the first, so the -40 below lands in entry 0.
    for (const auto& [iParam, iKnown] :
         { std::pair(kFirst + kPitch1, 0), { kFirst + kCutoff, 0 }, { kFirst + kPitch1, 1 } })
        CHECK(drums.RegisterDS1SeqOffsetIndex(iParam) == iKnown);
    drums.SelectedOffset().m_aiValues[5] = -40;
    // The size is in bytes: 100 of them are the 25 floats of vData.
    CHECK(drums.DS1SeqOffsetsParamSize() == 100);
    std::vector<float> vData(25);
    drums.CreateDataFromDS1SeqOffsets(vData.data());
    // One byte short, the data is refused as a whole and no entry appears.
    other.m_Engine.Backplane().SetAllDS1SeqOffsetParams(vData.data(), 99); // cut off
    CHECK(other.m_Engine.Seq().GetOffsets(7, 3).m_iCount == 0);
    other.m_Engine.Backplane().SetAllDS1SeqOffsetParams(vData.data(), 100);
    CHECK(other.m_Engine.Seq().GetOffsets(7, 3).m_aEntries[0].m_aiValues[5] == -40);
    CHECK(other.m_Engine.Seq().GetOffsets(7, 3).m_aEntries[1].m_iParam == kFirst + kCutoff);

    const struct
    {
        tDS1SeqStep m_Step;
        bool m_bAccent;
        float m_fValue;
    } aSteps[] = {
        { {}, false, 863.0f }, { { 1 }, false, 991.0f }, { { 1 }, true, 33759.0f }, { { 1, 127, 128 }, false, 32767.0f }
    };
    for (const auto& c : aSteps) {
        seq.SetStep(2, 4, 6, c.m_Step);
        // The accent belongs to the pattern's step and not to one row, so it is set apart from the
        // step but comes back in the same number.
        seq.SetAccent(2, 6, c.m_bAccent);
        CHECK(seq.GetParamFromStep(2, 4, 6) == c.m_fValue);
        seq.UpdateStepFromParam(3, 4, 6, int(c.m_fValue), false);
        CHECK(seq.GetParamFromStep(3, 4, 6) == c.m_fValue);
    }
    seq.SelectPattern(3);
    // Pasting from an empty clipboard must leave the pattern as it is, with the value of the last
    // case.
    seq.PastePatternFromClipboard(); // nothing was copied
    CHECK(seq.GetParamFromStep(3, 4, 6) == 32767.0f);
}

TEST_CASE("Drumlin: editing keeps rows within their pattern")
{
    // A sequencer by itself is enough here, as nothing is played.
    CDS1Seq seq(48000.0f);
    const auto steps = [&] {
        std::string s;
        for (long i = 0; i < seq.GetLength(0); ++i)
            s += seq.GetStep(0, 0, i).m_uTrigger ? 'x' : '.';
        return s;
    };
    seq.SetLength(0, 16);
    // Each action works on the row the one before has left, so the order matters: the second moves
    // the hits from 0, 4, 8, 12 to 1, 5, 9, 13, and the third from there to 3, 7, 11, 15.
    const struct { long m_lItem; char m_aRow[20]; } aCases[] = {
        { 4, "x...x...x...x..." },  { 14, ".x...x...x...x.." }, { 11, "...x...x...x...x" }, { 8, "x...x...x...x..." },
        { 2, "................" },  { 5, "..x...x...x...x." }, { 12, "..x...x...x...x." } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lItem);
        seq.SelectMenuAction(CDS1Seq::kTriggerActions, c.m_lItem, 0);
        CHECK(steps() == c.m_aRow);
    }
    // Repeats edits of triggers, velocities and gates 200 times, so that values which creep a
    // little with each edit would leave their range. The largest gate depends on the step, so it
    // is asked for each one.
    for (int i = 0; i < 200; ++i) {
        seq.SelectMenuAction(CDS1Seq::kTriggerActions, i % 2 ? 7 : 18 + i % 4, 0);
        seq.SelectMenuAction(CDS1Seq::kVelGateActions, i % 4, 0);
        for (long s = 0; s < 16; ++s) {
            const tDS1SeqStep step = seq.GetStep(0, 0, s);
            if (step.m_uTrigger)
                CHECK((step.m_uGate >= 1 && step.m_uGate <= seq.GetMaxGate(s) && step.m_uVelocity >= 1 &&
                       step.m_uVelocity <= 127));
        }
    }
}

// Renders the sounds that are built in and holds them to a common loudness, so none sticks out of
// the kit.
TEST_CASE("Drumlin: the sounds that come with it are a kit")
{
    const auto hit = [](std::span<float const> values, int iVelocity) {
        TKit kit;
        for (long k = 0; k < CDS1Voice::kNumParams; ++k)
            kit.Set(0, k, values[size_t(k)]);
        kit.Note(0, 36, iVelocity);
        kit.Run(24000, 512);
        return kit.m_Out[0];
    };
    // The peak in dB. The tiny addend turns silence into -180 dB instead of the logarithm of zero.
    const auto play = [&](std::span<float const> values) { return 20.0f * std::log10(Peak(hit(values, 100)) + 1e-9f); };
    // Energy of the differences between neighbouring samples, divided by the energy of the
    // samples. It grows with the share of high frequencies, while loudness cancels out, so a
    // harder hit isn't brighter just for being louder.
    const auto brightness = [&](std::span<float const> values, int iVelocity) {
        const std::vector<float> v = hit(values, iVelocity);
        double dSlopes = 0.0, dSquares = 0.0;
        for (size_t i = 1; i < v.size(); ++i) {
            dSlopes += double(v[i] - v[i - 1]) * double(v[i] - v[i - 1]);
            dSquares += double(v[i]) * double(v[i]);
        }
        return dSlopes / dSquares;
    };
    CHECK(GetDrumModuleNames().size() == 24);
    for (TDrumModuleName const& name : GetDrumModuleNames()) {
        CAPTURE(name.m_pName);
        std::span<float const> const module = GetDrumModule(name.m_lCategory, name.m_lModule);
        float afWords[CDS1VoiceFaders::kBlock];
        REQUIRE(CDS1VoiceFaders::SetVoiceDataFromSettingData(afWords, module, 0));
        // The peak has to lie between -16.5 and -7.5 dB.
        CHECK(std::abs(play(afWords) + 12.0f) < 4.5f);
        if (afWords[81] != 0.0f) // it has noise: harder hits are brighter
            CHECK(brightness(afWords, 127) > brightness(afWords, 40));
        for (long m = 1; m < 7; ++m) // each knob at both ends
            for (const bool bTop : { false, true }) {
                // A fresh copy for each end, so the knobs are tried one by one and don't add up.
                std::vector<float> v(afWords, afWords + CDS1Voice::kNumParams);
                for (long t = 0; t < 3; ++t) {
                    // A knob has up to three targets of four words each: a parameter number plus
                    // 1000, then the values at the lower and upper end. For the first knob's first
                    // target these are words 638, 639 and 640. A number below 1000 means that
                    // there is no target.
                    float const* const pTarget = module.data() + 603 + 35 * m + 4 * t;
                    if (const long k = long(pTarget[0]) - 1000; k >= 0)
                        v[size_t(k)] = CDS1VoiceFaders::ValueAt(k, pTarget[1 + bTop]);
                }
                CAPTURE(m);
                // No end of a knob may make the drum practically vanish; -40 dB is a peak of 0.01.
                CHECK(play(v) > -40.0f);
            }
    }
    for (long i = 0; i < kStartDrums - 1; ++i) {
        CAPTURE(GetStartDrumName(i));
        CHECK(std::abs(play(GetStartDrum(i)) + 12.0f) < 4.5f);
    }
}

// One thread plays two seconds while another edits patterns, offsets, settings, samples and the
// clipboard as fast as it can. What they share is the engine; the output belongs to the playing
// thread.
TEST_CASE("Drumlin: people edit while it plays")
{
    TKit kit;
    kit.m_State.bPlaying = true;
    kit.Play(300.0);
    std::atomic<bool> bStop{ false };
    B& drums = kit.m_Engine.Backplane();
    std::thread editor([&] {
        std::vector<float> vGraph(60);
        const auto pSound = std::make_shared<std::vector<float>>(Sine(4800, 500.0f, 0.5f));
        TSampleShareData sample;
        sample.m_pSamples = pSound->data();
        sample.m_lFrames = long(pSound->size());
        sample.m_pOwner = pSound;
        // Different divisors of i keep combining the edits in new ways, so they meet the sound in
        // many states.
        for (long i = 0; !bStop; ++i) {
            CDS1Seq& seq = drums.Seq();
            const long d = i % B::kDrums;
            seq.SelectPattern(i % 3);
            seq.SetCurrentRow(d);
            seq.SelectMenuAction(CDS1Seq::kTriggerActions, i % CDS1Seq::kTrigItems, d);
            seq.SelectMenuAction(CDS1Seq::kVelGateActions, i % CDS1Seq::kVelGateItems, -1);
            seq.SelectMenuAction(CDS1Seq::kPatternActions, i % 2, -1);
            seq.SetLength(0, 1 + i % 32);
            seq.SetResolution(0, i % 5);
            drums.RegisterDS1SeqOffsetIndex(int(kFirst + kLevel1 + i % 60));
            drums.SelectedOffset().m_aiValues[i % 32] = 20;
            if (i % 7 == 0)
                drums.UnregisterDS1SeqOffsetIndex();
            kit.Set(d, kType2, float(i % 3));
            kit.Set(d, 11 + i % 260, 0.5f);
            // Every fifth round takes the sample away, so voices lose theirs while they may be
            // using it.
            drums.RegisterSampleInfo(d, i % 2, i % 5 ? TSampleList{ sample } : TSampleList());
            drums.DeleteReturnedSamples();
            drums.GetDS1VoiceGraphData(d, i % 9, 0, vGraph.data(), 60, i % 2);
            drums.CopyDS1VoiceToClipboard(d, false, 24);
            drums.PasteDS1VoiceFromClipboard((d + 1) % B::kDrums, 24);
            kit.m_Engine.PrepareDS1VoiceMousePlay(i % 2, d, i % 4 > 1);
            drums.GetAllDS1SeqMidiEvents();
        }
    });
    kit.Run(96000, 256);
    // The editor uses the kit, so it has to be joined before the kit goes away.
    bStop = true;
    editor.join();
    CHECK(Peak(kit.m_Out[0]) < 100.0f); // and no NaN
}

// A plug-in that has nothing but the parameters of its drums
class CDrumParamsShell final : public CPlugInShell
{
public:
    CDrumParamsShell() : CPlugInShell("Drum Parameters", nullptr, nullptr, 0) {}
    long OnSetup() override
    {
        // Sets up all blocks and their defaults first. SetupDep follows in a pass of its own, when
        // the parameters it refers to exist.
        for (long v = 0; v < CDS1VoiceFaders::kBlocks; ++v)
            m_Faders.Setup(v, true, false, false, false);
        ResetAllControllersToDefaultValue();
        for (long v = 0; v < CDS1VoiceFaders::kBlocks; ++v)
            m_Faders.SetupDep(v);
        return 0;
    }
    void OnReset() override {}
    void OnExecute(TProcessInfo*) override {}
    long GetNumControllers() const override { return 13224; }
    CDS1VoiceFaders m_Faders{ this };
};

// Checks number, defaults, texts, rules and stored form of the parameters without any sound.
TEST_CASE("Drumlin: the parameters of a drum, their rules and their settings")
{
    auto* const pShell = new CDrumParamsShell;
    CTestPlugIn plugIn(pShell);
    REQUIRE(plugIn.m_lStatus == 0);
    // Not each place of a block has a controller, so those that exist are counted.
    const auto count = [&](long lBlock) {
        long n = 0;
        for (long k = 0; k < CDS1VoiceFaders::kBlock; ++k)
            n += pShell->GetController(int(1000 + CDS1VoiceFaders::Base(lBlock) + k)) != nullptr;
        return n;
    };
    CHECK(count(0) == 196);
    CHECK(count(CDS1VoiceFaders::kMirror) == 214);
    const auto value = [&](long l) { return pShell->CtrlValue(l); };
    CHECK(value(kFirst + 24 * CDS1VoiceFaders::kBlock + kTriggerMode) == 1.0f); // the last drum's hits overlap
    CHECK(value(kFirst + kTriggerMode) == 0.0f);
    CHECK(value(kFirst + kRate1) == 10.0f);
    char acText[32];
    pShell->CtrlGetValueStringIntern(kFirst + kCycles1, acText, sizeof acText, 100);
    CHECK(std::string(acText) == "inf");

    // Amounts go along
    pShell->CtrlSetValue(kFirst + kLevel1 + kTo, -16.0f);
    pShell->CtrlSetValue(kFirst + kLevel1, -12.0f);
    // The target keeps its distance from the level: -16 is 10 below the default of -6, and -22 is
    // 10 below -12. The other target had no distance and simply follows.
    CHECK(value(kFirst + kLevel1 + kTo) == -22.0f);
    CHECK(value(kFirst + kLevel1 + kViaTo) == -12.0f);

    std::vector<float> vWords(CDS1VoiceFaders::kFirst + 25 * CDS1VoiceFaders::kWords);
    pShell->CtrlSetValue(kFirst + 2 * CDS1VoiceFaders::kBlock + kPitch1, 47.0f); // of the third
    pShell->m_Faders.SetSettingDataFromFaders(vWords, 2, false);
    pShell->m_Faders.SetSettingDataFromFaders(vWords, 0, true);
    // Wipes the values, so the checks below can only succeed if they come back from vWords.
    pShell->ResetAllControllersToDefaultValue();
    CHECK(pShell->m_Faders.SetFadersFromSettingData(vWords, 2, false));
    CHECK(value(kFirst + 2 * CDS1VoiceFaders::kBlock + kPitch1) == 47.0f);
    CHECK(pShell->m_Faders.SetFadersFromSettingData(vWords, 0, true));
    CHECK(value(kFirst + kLevel1 + kTo) == -22.0f);
    pShell->CtrlSetValue(kFirst + kLevel1, 0.0f);
    // The distance of -10 came back with the settings and goes along with the level from -12 to 0.
    CHECK(value(kFirst + kLevel1 + kTo) == -10.0f);
    // Whatever the directory says, nothing beyond the data is read
    float afOut[CDS1VoiceFaders::kBlock];
    for (const float fBad : { 1e9f, -5.0f, NAN, 9875.0f })
        for (const size_t uWord : { size_t(6), size_t(7), size_t(38), size_t(39) }) {
            // Spoils one word at a time in an intact copy. The result isn't looked at, as it is
            // the reading itself that is under test.
            std::vector<float> vBad = vWords;
            vBad[uWord] = fBad;
            CDS1VoiceFaders::SetVoiceDataFromSettingData(afOut, vBad, 2);
        }
}

// Puts the tone far from the equalizer's frequency, where a shelf still has its full gain and a
// bell has hardly any.
TEST_CASE("Drumlin: an equalizer's shelf lifts what is far from its frequency, its bell doesn't")
{
    const auto level = [](int iEQ, float fPitch, float fGain, bool bShelf) {
        TKit kit;
        for (const auto& [iPlace, f] : { std::pair(iEQ, 1.0f),
                                         { iEQ + kShelf1 - kEQ1, float(bShelf) },
                                         { iEQ + kGain1 - kEQ1, fGain },
                                         { kPitch1, fPitch },
                                         { kPitch1 + kTo, fPitch },
                                         { Env(4, kDecay), 1.0f } })
            kit.Set(0, iPlace, f);
        kit.Note(0, 36, 100);
        kit.Run(9600, 512);
        return Peak(kit.m_Out[0], 4800);
    };
    for (const auto& [iEQ, fPitch] : { std::pair(int(kEQ1), 28.0f), { kEQ2, 124.0f } }) { // 41 Hz and 10.5 kHz
        CAPTURE(iEQ);
        const float fPlain = level(iEQ, fPitch, 0.0f, false);
        // Full gain of 12 dB is a factor of about 4, of which 3 must arrive. The bell may add up
        // to 1.5, or 3.5 dB.
        CHECK(level(iEQ, fPitch, 12.0f, true) > 3.0f * fPlain);
        CHECK(level(iEQ, fPitch, 12.0f, false) < 1.5f * fPlain);
    }
}

TEST_CASE("Drumlin: a drum plays the side chain, as loud as a controller says")
{
    TKit kit(48000.0f, 1, 0, 2);
    kit.m_Engine.Backplane().SetDS1GlobalParam(B::kControllerA + 1, 1.0f); // B is the modulation wheel
    for (const auto& [lPlace, fValue] : { std::pair(int(kType1), 2.0f),
                                          { kLevel1, -60.0f },
                                          { kLevel1 + kFrom, 7.0f },
                                          { kLevel1 + kTo, -60.0f },
                                          { kLevel1 + kVia, 3.0f },
                                          { kLevel1 + kViaTo, 0.0f },
                                          { Env(4, kDecay), 1.0f } })
        kit.Set(4, lPlace, fValue);
    kit.Note(0, 40, 127);
    float afLevels[2];
    // Measures first and moves the wheel afterwards, so the first level is that of the wheel at
    // rest and the second that of the wheel turned up.
    for (float& fLevel : afLevels) {
        kit.Run(24000, 480);
        // The last 480 samples are ten periods of the 1000 Hz input.
        fLevel = Peak(kit.m_Out[0], kit.m_Out[0].size() - 480);
        CMidiEvent<ZeroExtension> event(kit.m_lPosition, 0xB0, 1, 127);
        kit.m_Engine.MidiEvent(&event, false);
    }
    CHECK(afLevels[0] < 0.001f);
    CHECK(afLevels[1] > 0.3f);
}

TEST_CASE("Drumlin: an LFO in time begins with each hit on its beat, wherever that falls between two frames")
{
    TKit kit;
    for (const auto& [lPlace, f] : { std::pair(int(kLfo1On), 1.0f),
                                     { kSync1, 1.0f },
                                     { kRate1, 0.25f },
                                     { kPitch1, 60.0f },
                                     { kPitch1 + kFrom, 1.0f },
                                     { kPitch1 + kTo, 72.0f },
                                     { Env(4, kDecay), 0.5f } })
        kit.Set(0, lPlace, f);
    // A hit every four sixteenths is one on each quarter, eight in all.
    for (long s = 0; s < 32; s += 4)
        kit.Trigger(0, 0, s);
    kit.Play(115.0);
    kit.Run(200000, 512);
    const auto crossings = [&](long b) {
        // At 115 beats per minute a quarter lasts 25043.48 samples, so each beat falls on another
        // fraction of a sample. An LFO that took its phase from a rounded time could start at the
        // wrong end of its cycle.
        const size_t uFrom = size_t(std::lround(48000.0 * 60.0 / 115.0 * double(b)));
        long lCount = 0;
        // Counts rising zero crossings in the first 100 ms of the beat. The LFO moves the pitch,
        // so a different phase gives a different count.
        for (size_t i = uFrom + 1; i < uFrom + 4800; ++i)
            lCount += kit.m_Out[0][i - 1] < 0.0f && kit.m_Out[0][i] >= 0.0f;
        return lCount;
    };
    for (long b = 1; b < 8; ++b)
        CHECK(std::abs(crossings(b) - crossings(0)) <= 1);
}

// Renders each case twice, with modulation that is closed at first and with modulation that is
// open by a hair from the start, then turns both up. The results must agree even if the engine
// doesn't follow a modulator that has no effect.
TEST_CASE("Drumlin: modulation that is turned up in a note is where it would have been all along")
{
    const struct
    {
        char m_aWhat[40];
        std::vector<std::pair<int, float>> m_vSettings;
        // The time at which the key is let go, or -1 if it stays down.
        long m_lKeyUp;
    } aCases[] = {
        { "an envelope that has ended", { { kPitch1 + kFrom, 3.0f }, { Env(1, kDecay), 0.01f } }, -1 },
        { "one in its decay",
          { { kPitch1 + kFrom, 3.0f }, { Env(1, kAttack), 0.002f }, { Env(1, kDecay), 0.1f } },
          -1 },
        { "one that holds",
          { { kPitch1 + kFrom, 3.0f },
            { Env(1, kDecay), 0.02f },
            { Env(1, kSustain), 0.004f },
            { Env(1, kSustains), 1 } },
          -1 },
        { "one whose key is up",
          { { kPitch1 + kFrom, 3.0f },
            { Env(1, kDecay), 0.1f },
            { Env(1, kSustain), 0.02f },
            { Env(1, kSustains), 1 } },
          16000 },
        { "an LFO", { { kPitch1 + kFrom, 1.0f }, { kRate1, 0.7f } }, -1 },
        { "an LFO that ends", { { kPitch1 + kFrom, 1.0f }, { kRate1, 5.0f }, { kCycles1, 2.0f } }, -1 },
        { "an LFO in time", { { kPitch1 + kFrom, 1.0f }, { kSync1, 1.0f }, { kRate1, 0.25f } }, -1 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        std::vector<float> aSounds[2];
        for (const bool bListens : { false, true }) {
            TKit kit;
            for (const auto& [iPlace, f] : c.m_vSettings)
                kit.Set(0, iPlace, f);
            kit.Set(0, kLfo1On, 1.0f);
            kit.Set(0, Env(4, kDecay), 0.5f);
            kit.Set(0, kPitch1, 60.0f);
            // An amount of 0.0001 semitones can't be heard but isn't zero, so the modulator has to
            // be followed from the beginning.
            kit.Set(0, kPitch1 + kTo, bListens ? 60.0001f : 60.0f);
            kit.Play(120.0);
            kit.Run(7000, 512);
            kit.Note(7000, 36, 100);
            if (c.m_lKeyUp > 0)
                kit.Note(c.m_lKeyUp, 36, 0);
            kit.Run(20000, 512);
            // Comes 20000 samples, about 417 ms, after the note: an envelope with a decay of 100
            // ms has ended by then, one with a second is still falling.
            kit.Set(0, kPitch1 + kTo, 72.0f);
            kit.Run(2000, 512);
            // Drops the transition, so only the settled modulation is compared.
            kit.m_Out[0].clear();
            kit.Run(12000, 512);
            aSounds[bListens] = kit.m_Out[0];
        }
        const auto pitch = [](std::vector<float> const& v) { // by its zero crossings
            long lCount = 0;
            for (size_t i = 1; i < v.size(); ++i)
                lCount += v[i - 1] < 0.0f && v[i] >= 0.0f;
            return double(lCount);
        };
        CHECK(std::abs(pitch(aSounds[0]) - pitch(aSounds[1])) <= 1.0);
    }
}
