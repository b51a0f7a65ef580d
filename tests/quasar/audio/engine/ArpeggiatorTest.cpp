/*
 * Plays keys into an engine's arpeggiator and compares what sounds, step by step, with strings of
 * note numbers. ArpPreset answers for patterns, trigger and modulation out of members that a test
 * sets, and ArpRig drives the engine with it. Play and RunTo share the clock m_fNow: Play listens
 * 30 ms into a step and then goes on to its end. A test therefore has to stand at a step's border,
 * or a few blocks behind it, when it calls Play.
 */
#include "quasar/audio/engine/EngineRig.h"
#include <doctest/doctest.h>
#include <array>
#include <sstream>

using namespace QuasarAudioLib2;

namespace {
// The mode's parameter runs from 0 to 1 in sevenths, so kDown is set as 2 / 7 and kChord as 1. A
// mode of 0 switches the arpeggiator off.
enum { kUp = 1, kDown, kUpDown, kDownUp, kAsPlayed, kRandom, kChord };

struct ArpPreset : StandInPreset
{
    // The first and the last pattern have steps of their own. Those between share one array, so a
    // test can notice when one of them is played on the way from one end to the other.
    ArpStep* getArpStepData(int, int iPattern) override
    {
        return iPattern == kQuasarArpPatterns - 1 ? m_aLastPattern : iPattern ? m_aOtherPatterns : m_aArpSteps;
    }
    bool isArpCycleReset(int) override { return m_bCycleReset; }
    int getArpTrigger(int, int) override { return m_eTrigger; }
    // Source m_iPlain gets a signal that nothing here sets; the others share the parameter. At -1
    // no source matches.
    ControlSignal* getArpMode(int iArp) override { return iArp == m_iPlain ? &m_Off : getCSParamValue(kArpMode); }
    bool hasMatchingKeyswitch(int, int iNote) const override { return iNote == 24; }
    ControlSignalCSD m_Off;
    int m_iPlain = -1; // of this source all keys are played as they are
    unsigned getModulatingArpPatterns() override { return m_uModulating; }
    // One bit for a pattern: 1u << 15 in a test below is the last one, m_aLastPattern.
    unsigned m_uModulating = 0;
    ArpTriggerMode m_eTrigger = kTriggerOn;
    ArpStep m_aLastPattern[kQuasarSteps], m_aOtherPatterns[kQuasarSteps];
    bool m_bCycleReset = false;
};

// Steps of an eighth of a second, half of which sounds
struct ArpRig : EngineRig<ArpPreset>
{
    // Parameters go in as fractions of their range: three octaves are 2 / 3. The split at 1 leaves
    // the whole keyboard to the arpeggiator.
    explicit ArpRig(int iMode, int iOctaves = 1)
    {
        m_Preset.Set(kArpMode, float(iMode) / 7);
        m_Preset.Set(kArpOct, float(iOctaves - 1) / 3);
        m_Preset.Set(kArpSplit, 1.0f);
        m_Preset.Set(kArpLatch, 0.0f);
        m_Preset.Set(kArpSourc, 0); // the one of all sources
        m_Preset.Set(kNmVoices, 8);
        m_Preset.Set(kPlayMode, 0);
    }

    // What sounds in the middle of each pulse; "." is silence, a chord is joined by commas
    std::string Play(int iSteps)
    {
        // A turn takes 30 + 95 = 125 ms, one step. Of these the first 62.5 ms sound, so the look
        // at 30 ms is well inside the note, and a key changed after Play comes at the border of
        // the next step.
        std::ostringstream result;
        for (int i = 0; i < iSteps; ++i) {
            RunTo(m_fNow + 0.03f);
            const std::vector<int> vNotes = Notes();
            result << (i ? " " : "") << (vNotes.empty() ? "." : "");
            for (size_t k = 0; k < vNotes.size(); ++k)
                result << (k ? "," : "") << vNotes[k];
            RunTo(m_fNow + 0.095f);
        }
        return result.str();
    }
    // m_fNow takes the time asked for, not the one reached, so rounding up to whole blocks doesn't
    // add up over many steps. Blocks that a test runs by itself are made up for here, and a time
    // that has passed runs nothing.
    void RunTo(float fSeconds)
    {
        m_fNow = fSeconds;
        // The tenth of a millisecond absorbs float rounding, which could otherwise cost one more
        // block.
        while (float(m_vLeft.size()) / 48000 < fSeconds - 1e-4f)
            Run();
    }
    float m_fNow = 0;
};
}

// The keys are pressed together in the listed order, which matters only to "as played". Turning
// points sound once: 60 64 67 up and down gives 60 64 67 64 60, and over two octaves it turns at
// 79, not at 67.
TEST_CASE("Quasar arpeggiator: the order of keys")
{
    const struct
    {
        char m_aWhat[40];
        int m_iMode, m_iOctaves;
        std::vector<int> m_vKeys;
        char m_aNotes[80];
    } aCases[] = {
        { "up", kUp, 1, { 67, 60, 64 }, "60 64 67 60 64" },
        { "up two octaves", kUp, 2, { 60, 64, 67 }, "60 64 67 72 76 79 60" },
        { "down", kDown, 2, { 60, 64 }, "76 72 64 60 76" },
        { "up and down", kUpDown, 1, { 60, 64, 67 }, "60 64 67 64 60 64" },
        { "up and down two octaves", kUpDown, 2, { 60, 64, 67 }, "60 64 67 72 76 79 76 72 67 64 60 64" },
        { "up and down with one key", kUpDown, 1, { 60 }, "60 60 60 60" },
        { "down and up", kDownUp, 1, { 60, 64, 67 }, "67 64 60 64 67 64" },
        { "as played", kAsPlayed, 1, { 67, 60, 64 }, "67 60 64 67" },
        { "chord", kChord, 2, { 64, 60 }, "60,64 72,76 60,64" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        ArpRig rig(c.m_iMode, c.m_iOctaves);
        for (int iKey : c.m_vKeys)
            rig.NoteOn(iKey);
        const std::string sExpected = c.m_aNotes;
        // Blanks part the steps, so "60 64 67 60 64" with its four blanks takes five. The commas
        // within a chord don't count.
        const int iSteps = 1 + int(std::count(sExpected.begin(), sExpected.end(), ' '));
        CHECK(rig.Play(iSteps) == sExpected);
        for (int iKey : c.m_vKeys)
            rig.NoteOff(iKey);
        // The last gate closed before Play returned, so a note heard here would be one that hangs.
        CHECK(rig.Play(2) == ". .");
    }
}

// One rig goes through all scenes: each starts from the keys, the pedal and the latch that the one
// before has left.
TEST_CASE("Quasar arpeggiator: keys that come and go, pedal, latch and split")
{
    ArpRig rig(kUp);
    rig.NoteOn(64);
    rig.NoteOn(67);
    CHECK(rig.Play(1) == "64");
    rig.NoteOn(60); // below those that had their turn
    CHECK(rig.Play(3) == "67 60 64");
    rig.Pedal(true);
    // The pedal keeps 67 in the chord although its key is up; it leaves when the pedal does.
    rig.NoteOff(67);
    CHECK(rig.Play(3) == "67 60 64");
    rig.Pedal(false);
    CHECK(rig.Play(4) == "67 60 64 60"); // the first one had begun

    rig.m_Preset.Set(kArpLatch, 0.5f); // until others come
    // The latch needs to be in force before the keys come up, or their release would end the
    // chord.
    rig.Run(12);
    rig.NoteOff(60);
    rig.NoteOff(64);
    CHECK(rig.Play(9) == "64 60 64 60 64 60 64 60 64");
    // A short tap is enough: 70 replaces 60 and 64 and is itself kept after its release.
    rig.NoteOn(70);
    rig.NoteOff(70);
    CHECK(rig.Play(3) == "70 70 70");
    rig.m_Preset.Set(kArpLatch, 0.0f);
    CHECK(rig.Play(2) == ". .");
    rig.m_Preset.Set(kArpLatch, 0.5f);
    rig.Run();
    rig.NoteOn(70);
    rig.NoteOff(70);
    CHECK(rig.Play(1) == "70");
    rig.m_Preset.Set(kArpLatch, 0.0f); // with the arpeggiator: nobody would end the key
    rig.m_Preset.Set(kArpMode, 0.0f);
    CHECK(rig.Play(2) == ". .");
    rig.m_Preset.Set(kArpMode, 1 / 7.0f);

    rig.m_Preset.Set(kArpSplit, 59.0f / 127); // higher keys are played as they are
    rig.Run();
    rig.NoteOn(72);
    rig.NoteOn(50);
    rig.NoteOn(55);
    // 72 lies above the split and sounds through the steps, while 50 and 55 take turns beneath it.
    CHECK(rig.Play(3) == "50,72 55,72 50,72");
    rig.m_Preset.Set(kArpMode, 0.0f); // all keys go over to plain voices, and back
    CHECK(rig.Play(1) == "50,55,72");
    rig.m_Preset.Set(kArpMode, 1 / 7.0f);
    // The step in which the arpeggiator takes the keys back isn't compared. After it the plain
    // voices of 50 and 55 have to be gone.
    rig.Play(1);
    CHECK(rig.Play(2) == "55,72 50,72");
    // MIDI controller 123 means "all notes off". It has to end the plain 72 as well as the
    // arpeggiated keys, none of which was released.
    rig.Send(0xb0, 123, 0);
    CHECK(rig.Play(2) == ". .");
}

// Which key comes next is settled before a new one arrives: with 60, 67 and 71, a 64 pressed after
// the first 60 waits for the next round, which gives 67 71 60 64. A key that is let go is skipped,
// and the others neither lose their turn nor have it twice.
TEST_CASE("Quasar arpeggiator: while keys come and go, the others have their turn, and only once")
{
    // The gate closes after 62.5 ms, so 30 ms falls into the note and 90 ms into the silence
    // behind it, both within the same step.
    constexpr float kSounds = 0.03f, kPause = 0.09f; // seconds in a step
    // The expected notes begin with the step after the change. In "up: without the last one" 60
    // and 64 have had two steps, 64 goes in the pause of the second, and 67 60 67 follows.
    const struct
    {
        char m_aWhat[44];
        int m_iMode, m_iOctaves;
        std::vector<int> m_vKeys;
        int m_iSteps; // until a key changes in the last of them
        float m_fWhen;
        int m_iKey; // below 0: let go
        char m_aNotes[20];
    } aCases[] = {
        { "up: one between, after the highest", kUp, 1, { 60, 67, 71 }, 3, kPause, 64, "60 64 67 71 60" },
        { "up: one below the next", kUp, 1, { 60, 67, 71 }, 1, kPause, 64, "67 71 60 64" },
        { "up: without the next", kUp, 1, { 60, 64, 67 }, 1, kPause, -64, "67 60 67" },
        { "up: without the last one", kUp, 1, { 60, 64, 67 }, 2, kPause, -64, "67 60 67" },
        { "up: without the first", kUp, 1, { 60, 64, 67 }, 2, kPause, -60, "67 64 67" },
        { "up: without the one that sounds", kUp, 1, { 60, 64, 67 }, 2, kSounds, -64, "67 60 67" },
        { "up: on to the next octave", kUp, 2, { 60, 64 }, 1, kPause, -64, "72 60 72" },
        { "down: one above all", kDown, 1, { 60, 64, 67 }, 1, kPause, 72, "64 60 72 67" },
        { "down: without the next", kDown, 1, { 60, 64, 67 }, 1, kPause, -64, "60 67 60" },
        { "down: without the one that sounds", kDown, 1, { 60, 64, 67 }, 1, kSounds, -67, "64 60 64" },
        { "up and down: without the highest", kUpDown, 1, { 60, 64, 67 }, 2, kPause, -67, "60 64 60" },
        { "up and down: while it sounds", kUpDown, 1, { 60, 64, 67 }, 3, kSounds, -67, "64 60 64" },
        { "as played: without the first", kAsPlayed, 1, { 67, 60, 64 }, 2, kPause, -67, "64 60 64" },
        { "as played: without the next", kAsPlayed, 1, { 67, 60, 64 }, 1, kPause, -60, "64 67 64" },
        { "as played: one more", kAsPlayed, 1, { 67, 60 }, 2, kPause, 62, "67 60 62" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        ArpRig rig(c.m_iMode, c.m_iOctaves);
        for (int iKey : c.m_vKeys)
            rig.NoteOn(iKey);
        // For a change in the first step this is Play(0), which runs nothing and leaves fStep at
        // 0.
        rig.Play(c.m_iSteps - 1);
        const float fStep = rig.m_fNow;
        rig.RunTo(fStep + c.m_fWhen);
        if (c.m_iKey > 0)
            rig.NoteOn(c.m_iKey);
        else
            rig.NoteOff(-c.m_iKey);
        // Brings m_fNow back to a step's border; from anywhere else Play would listen at the wrong
        // moment.
        rig.RunTo(fStep + 0.125f);
        const std::string sExpected = c.m_aNotes;
        CHECK(rig.Play(1 + int(std::count(sExpected.begin(), sExpected.end(), ' '))) == sExpected);
    }
    ArpRig rig(kUp); // a key that comes back while it still sounds has had its turn
    for (int iKey : { 60, 67, 71 })
        rig.NoteOn(iKey);
    rig.Play(1);
    // 60 had the first step, so 67 sounds now. It is let go and pressed again within its own step;
    // 71 is still next, and 67 comes again only after 60.
    rig.RunTo(rig.m_fNow + 0.03f);
    rig.NoteOff(67);
    rig.Run();
    rig.NoteOn(67);
    rig.RunTo(0.25f);
    CHECK(rig.Play(3) == "71 60 67");
}

TEST_CASE("Quasar arpeggiator: chords end to end, each has all of its notes and none of the last one's")
{
    for (const bool bTied : { false, true })
        for (const ArpTriggerMode eTrigger : { kTriggerOff, kTriggerOn }) {
            CAPTURE(bTied);
            CAPTURE(int(eTrigger));
            ArpRig rig(kUp);
            rig.m_Preset.m_eTrigger = eTrigger;
            rig.m_bRunning = true;
            for (int i = 0; i < 4; ++i) {
                rig.m_Preset.m_aArpSteps[i].Tie = bTied;
                // Tune is 0.5 for no transposition, and a semitone is 1 / 96. Hence 1 / 8 is
                // twelve of them, and 50 becomes 62 in every other step.
                rig.m_Preset.m_aArpSteps[i].Tune = 0.5f + float(i & 1) / 8; // an octave
            }
            rig.NoteOn(50);
            CHECK(rig.Play(4) == "50 62 50 62");
            // A tied 62 lasts up to this border, an untied one has ended long before. From both
            // states the next chord has to take over.
            rig.RunTo(0.5f); // the next frame is on the beat
            CHECK(rig.Notes() == (bTied ? std::vector<int>{ 62 } : std::vector<int>{}));
            // No block runs between release and press, so one chord ends just where the other
            // begins. A 50 or 62 further on would be left over from the first.
            rig.NoteOff(50);
            rig.NoteOn(53);
            CHECK(rig.Play(4) == "53 65 53 65");
        }
}

// 60 is pressed twice and then let go once. That release belongs to the first press; if it counted
// for the key as a whole, 65 would play alone.
TEST_CASE("Quasar arpeggiator: a key that two chords share stays with the second when the first ends late")
{
    for (const bool bPedal : { false, true }) {
        CAPTURE(bPedal);
        ArpRig rig(kUp);
        if (bPedal)
            rig.Pedal(true);
        for (int iKey : { 60, 64 })
            rig.NoteOn(iKey);
        CHECK(rig.Play(2) == "60 64");
        for (int iKey : { 60, 65 })
            rig.NoteOn(iKey);
        rig.Run();
        for (int iKey : { 60, 64 })
            rig.NoteOff(iKey);
        // With the pedal down, the releases of the first chord have waited until here. They still
        // may not take the 60 of the second.
        rig.Pedal(false);
        CHECK(rig.Play(4) == "60 65 60 65");
        for (int iKey : { 60, 65 })
            rig.NoteOff(iKey);
        CHECK(rig.Play(2) == ". .");
    }
}

TEST_CASE("Quasar arpeggiator: a key switch switches, and is no note of a chord")
{
    for (const float fLatch : { 0.0f, 0.5f, 1.0f }) {
        CAPTURE(fLatch);
        ArpRig rig(kUp);
        rig.m_Preset.Set(kArpLatch, fLatch);
        rig.m_Preset.m_apZones[0]->m_iLoKey = 36;
        rig.NoteOn(60);
        rig.NoteOn(64);
        CHECK(rig.Play(10) == "60 64 60 64 60 64 60 64 60 64"); // longer than "Hold" waits for other keys
        // The chord is still held. Taken for a note, 24 would join 60 and 64 or, with the latch at
        // 0.5, replace them.
        rig.NoteOn(24);
        CHECK(rig.Play(4) == "60 64 60 64");
        rig.NoteOff(24);
        CHECK(rig.Play(2) == "60 64");
        CHECK(rig.m_Audio.getKeyswitchManager(0)->getLastKeyswitch() == 24);
    }
}

TEST_CASE("Quasar arpeggiator: keys that it doesn't play sound on, whatever becomes of its own")
{
    ArpRig rig(kUp);
    rig.m_Preset.Set(kArpSplit, 59.0f / 127);
    rig.m_Preset.Set(kArpLatch, 0.5f);
    rig.Run();
    rig.NoteOn(48);
    rig.NoteOn(72);
    rig.Run();
    // 48 now lives by the latch alone and 72 by its key. Switching off the latch must therefore
    // end only 48, and switching off the arpeggiator must neither cut nor double 72.
    rig.NoteOff(48);
    CHECK(rig.Play(2) == "48,72 48,72");
    rig.m_Preset.Set(kArpLatch, 0.0f);
    CHECK(rig.Play(2) == "72 72");
    rig.m_Preset.Set(kArpMode, 0.0f);
    CHECK(rig.Play(2) == "72 72");

    ArpRig sources(kUp); // the key is held for one, and plainly for the other
    sources.m_Preset.m_iPlain = 1;
    sources.m_Preset.Set(kArpSourc, 1);
    sources.m_Preset.Set(kBOn, 1);
    sources.NoteOn(60);
    CHECK(sources.Play(2) == "60,60 60,60");
    sources.m_Preset.Set(kArpSplit, 50.0f / 127);
    // 0.37 s is in the pause of the third step, which began at 0.25 s, so what sounds is a plain
    // note. With the split at 50, key 60 lies above it for both sources, and one voice serves
    // them.
    sources.RunTo(0.37f);
    CHECK(sources.Notes() == std::vector<int>{ 60 }); // of both
    sources.NoteOff(60);
    sources.Run();
    CHECK(sources.Notes().empty());
}

TEST_CASE("Quasar arpeggiator: every note of a chord ends, with other modes and with ties")
{
    ArpRig rig(kChord);
    for (int iKey : { 60, 63, 67 })
        rig.NoteOn(iKey);
    rig.RunTo(0.03f);
    CHECK(rig.Notes() == std::vector<int>{ 60, 63, 67 });
    // The mode changes while three notes sound. "Up" plays one at a time, yet the end of this step
    // has to end all three.
    rig.m_Preset.Set(kArpMode, 1 / 7.0f);
    rig.RunTo(0.11f);
    CHECK(rig.Notes().empty());

    for (const bool bLegato : { false, true }) {
        ArpRig tied(kChord);
        tied.m_Preset.Set(kPlayMode, bLegato ? kPlayLegato : kPlayAlways);
        for (int i = 0; i < 4; ++i) {
            tied.m_Preset.m_aArpSteps[i].Tie = true;
            tied.m_Preset.m_aArpSteps[i].Tune = 0.5f + float(i & 1) / 24; // 4 semitones: both chords have a G
        }
        for (int iKey : { 60, 63, 67 })
            tied.NoteOn(iKey);
        // 60,63,67 moves up by 4 to 64,67,71, so 67 is in both chords. Ending the old one must not
        // take the new 67, and 60 and 63 must not stay.
        CHECK(tied.Play(6) == "60,63,67 64,67,71 60,63,67 64,67,71 60,63,67 64,67,71");
    }
}

// 60 is tied into 64, and 64 into the 60 of the third step. With a single voice and the lowest key
// first, a 60 that is still held could keep 64 from sounding; the same notes are expected for all
// 16 combinations.
TEST_CASE("Quasar arpeggiator: a tied note has its turn, whichever notes have priority")
{
    for (const int iVoices : { 1, 8 })
        for (const PlayMode eMode : { kPlayAlways, kPlayLegato })
            for (const VoicePriorityType e : { kPriorityNewest, kPriorityOldest, kPriorityLowest, kPriorityHighest }) {
                CAPTURE(iVoices);
                CAPTURE(int(eMode));
                CAPTURE(int(e));
                ArpRig rig(kUp);
                rig.m_Preset.Set(kNmVoices, iVoices);
                rig.m_Preset.Set(kPlayMode, eMode);
                rig.m_Preset.Set(kPriority, e);
                rig.m_Preset.m_aArpSteps[0].Tie = rig.m_Preset.m_aArpSteps[1].Tie = true;
                rig.m_Preset.m_aArpSteps[1].Tune = 0.5f + 1 / 24.0f; // 4 semitones
                rig.NoteOn(60);
                CHECK(rig.Play(4) == "60 64 60 60");
            }
}

TEST_CASE("Quasar arpeggiator: down, from a key that comes later, in a new instrument and in a used one")
{
    for (const bool bUsed : { false, true }) {
        ArpRig rig(bUsed ? 0 : kDown, 3);
        rig.m_Preset.m_eTrigger = kTriggerOff;
        rig.m_bRunning = true;
        if (bUsed) { // in another sound
            rig.NoteOn(60);
            rig.Play(1);
            // The old note goes before the mode changes. Whatever place in keys and octaves is
            // left from it must not shift the start of the new phrase.
            rig.m_Audio.clearNotes(&rig.m_Preset);
            rig.m_Preset.Set(kArpMode, float(kDown) / 7);
        }
        rig.RunTo(0.5f);
        for (int iKey : { 55, 59, 62 })
            rig.NoteOn(iKey);
        // "Down" begins at the top: 62 + 24 = 86, then 83 and 79, and the same keys an octave
        // lower from 74 on.
        CHECK(rig.Play(6) == "86 83 79 74 71 67");
    }
}

TEST_CASE("Quasar arpeggiator: the order in which keys come up is nothing to the next phrase")
{
    for (const bool bFromAbove : { false, true }) {
        CAPTURE(bFromAbove);
        ArpRig rig(kUp, 2);
        rig.m_Preset.m_eTrigger = kTriggerOff;
        rig.m_bRunning = true;
        for (int iKey : { 57, 60, 64 })
            rig.NoteOn(iKey);
        CHECK(rig.Play(3) == "57 60 64");
        rig.RunTo(0.46f); // behind the fourth
        for (int i = 0; i < 3; ++i) {
            // The keys go as 57, 60, 64 or as 64, 60, 57, with blocks between them, so different
            // keys remain on the way to silence.
            rig.NoteOff(std::array{ 57, 60, 64 }[size_t(bFromAbove ? 2 - i : i)]);
            rig.Run(2);
        }
        rig.RunTo(0.5f);
        for (int iKey : { 53, 57, 60 })
            rig.NoteOn(iKey);
        // The fourth step was 57 + 12 = 69, in the second octave. The new keys go on there from
        // their lowest, 53 + 12 = 65, and after 69 and 72 wrap to 53.
        CHECK(rig.Play(4) == "65 69 72 53");
    }
}

TEST_CASE("Quasar arpeggiator: hands strike the keys of a chord one after another, a little beside the beat")
{
    for (const bool bLatched : { false, true })
        for (const ArpTriggerMode eTrigger : { kTriggerOff, kTriggerOn, kTrigger4th })
            for (const float fLate : { -0.015f, 0.004f, 0.02f }) {
                CAPTURE(bLatched);
                CAPTURE(int(eTrigger));
                CAPTURE(fLate);
                ArpRig rig(kChord);
                rig.m_Preset.m_eTrigger = eTrigger;
                rig.m_Preset.m_iArpSteps = 16; // two seconds
                // With the reset, 16 steps of 125 ms begin anew at 2, 4 and 6 seconds, just where
                // the chords are struck.
                rig.m_Preset.m_bCycleReset = true;
                rig.m_Preset.Set(kArpLatch, bLatched ? 0.5f : 0.0f);
                rig.m_bRunning = true;
                for (int iChord = 0; iChord < 3; ++iChord) {
                    const float fBeat = 2.0f * float(iChord + 1);
                    // Neighbouring chords have no key in common, so one that the latch failed to
                    // give up would show.
                    std::vector<int> vKeys = { 57 + iChord, 64 + iChord, 69 + iChord };
                    for (size_t i = 0; i < vKeys.size(); ++i) {
                        // The keys come 10 ms apart: for -0.015 at -15, -5 and 5 ms around the
                        // beat, for 0.02 at 20, 30 and 40 ms behind it.
                        rig.RunTo(fBeat + fLate + 0.01f * float(i));
                        rig.NoteOn(vKeys[i]);
                    }
                    // This is after the latest key, at 40 ms, and before the gate closes at 62.5
                    // ms: late keys have to sound in this very step.
                    rig.RunTo(fBeat + 0.044f);
                    CHECK(rig.Notes() == vKeys);
                    rig.RunTo(fBeat + 1.0f);
                    for (int iKey : vKeys)
                        rig.NoteOff(iKey);
                }
            }
}

TEST_CASE("Quasar arpeggiator: just behind the pattern's wrap, a key replaces latched ones only if it would on it")
{
    for (const int iSteps : { 4, 16 }) // half a second, in which no new chord begins, and two
        for (const float fLate : { 0.0f, 0.02f }) {
            CAPTURE(iSteps);
            CAPTURE(fLate);
            ArpRig rig(kChord);
            rig.m_Preset.m_iArpSteps = iSteps;
            rig.m_Preset.m_bCycleReset = true;
            rig.m_Preset.Set(kArpLatch, 0.5f);
            rig.NoteOn(60);
            // Two seconds are a wrap for both lengths, the fourth one of 4 steps and the first one
            // of 16.
            rig.RunTo(2.0f + fLate);
            rig.NoteOn(67);
            rig.RunTo(2.14f);
            // 2.14 s is 15 ms into the step that begins at 2.125 s. 60 is never let go, and still
            // the long pattern gives it up for 67, while the short one plays both.
            CHECK(rig.Notes() == (iSteps == 4 ? std::vector<int>{ 60, 67 } : std::vector<int>{ 67 }));
        }
}

TEST_CASE("Quasar arpeggiator: steps are in time with the song, wherever it jumps, starts or cycles")
{
    // Places in the rate's range. As steps they last 125, 250 and 375 ms, with a beat of 500 ms.
    constexpr float kSixteenth = 21.0f / 31, kEighth = 18.0f / 31, kDotted8th = 17.0f / 31;
    // In "cycle that steps don't divide" the key at 0.25 s starts steps of 375 ms, the sixth due
    // at 2.125 s. The song goes back at 2 s, and that step still comes 125 ms later. In "the same,
    // snapped" the steps keep to the song's eighths: from beat 0.25 to beat 0.5 it is 125 ms too.
    const struct
    {
        char m_aWhat[40];
        ArpTriggerMode m_eTrigger;
        // A swing of 0.5 delays every second step by half a step: 125 + 62.5 makes 188 ms, 375 +
        // 62.5 makes 438.
        float m_fRate, m_fSwing;
        bool m_bRuns;              // from the beginning
        float m_fKey, m_fGo;       // seconds: a key, and when the song goes on elsewhere
        double m_dFrom, m_dTo;     // beats; from: below 0 as it comes
        std::vector<int> m_vSteps; // milliseconds from there on
    } aCases[] = {
        { "jump", kTriggerOn, kSixteenth, 0, true, 0.5f, 1.27f, -1, 16, { 0, 125, 250, 375 } },
        { "jump, snapped", kTrigger16th, kSixteenth, 0, true, 0.5f, 1.27f, -1, 16, { 0, 125, 250, 375 } },
        { "start", kTriggerOn, kSixteenth, 0, false, 0.5f, 1.27f, -1, 0, { 0, 125, 250, 375 } },
        { "start, with swing", kTriggerOn, kSixteenth, 0.5f, false, 0.1f, 0.4f, -1, 0, { 0, 188, 250, 438 } },
        { "cycle that steps don't divide", kTriggerOn, kDotted8th, 0, true, 0.25f, 2.0f, 4, 0, { 125, 500, 875 } },
        { "cycle of seven sixteenths", kTriggerOn, kDotted8th, 0, true, 0.25f, 0.875f, 1.75, 0, { 125, 500, 875 } },
        { "the same, snapped", kTrigger8th, kEighth, 0, true, 0.25f, 1.0f, 2, 0.25, { 125, 375, 625 } },
        { "jump before its first step", kTrigger4th, kSixteenth, 0, true, 0.6f, 0.7f, -1, 15.5, { 250, 375 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        ArpRig rig(kUp);
        rig.m_Preset.m_eTrigger = c.m_eTrigger;
        rig.m_Preset.m_ArpRate.m_fValue = c.m_fRate;
        rig.m_Preset.m_ArpSwing.m_fValue = c.m_fSwing;
        rig.m_bRunning = c.m_bRuns;
        rig.RunTo(c.m_fKey);
        rig.NoteOn(60);
        rig.RunTo(c.m_fGo);
        rig.m_bRunning = true;
        // A jump sets the position outright. A cycle only moves it by the cycle's length, which
        // keeps the part of a block by which the song has run past the end.
        rig.m_dSong = c.m_dFrom < 0 ? c.m_dTo : rig.m_dSong - c.m_dFrom + c.m_dTo;
        // Blocks needn't end exactly at m_fGo, so the steps are measured from the frames that were
        // really rendered.
        const float fGo = float(rig.m_vLeft.size()) / 48000;
        for (int iStep : c.m_vSteps) {
            rig.RunTo(fGo + float(iStep) / 1000 + 0.005f);
            const QuasarVoice* const pVoice = rig.m_Audio.getVoices().getNewestVoice();
            REQUIRE(pVoice);
            // Now less the voice's age is when it began. If a step is missing, the newest voice is
            // an older one and misses the time by far.
            CHECK(std::abs(float(rig.m_vLeft.size()) / 48000 - fGo - pVoice->getTime() - float(iStep) / 1000) < 0.002f);
        }
    }
}

TEST_CASE("Quasar arpeggiator: notes neither stay away nor stutter while its rate moves")
{
    ArpRig rig(kUp);
    rig.m_bRunning = true;
    rig.m_Preset.m_eTrigger = kTriggerRate;
    rig.m_Preset.m_ArpRate.m_fValue = 0; // the next line of this grid is far away
    rig.RunTo(0.5f);
    rig.NoteOn(60);
    rig.RunTo(1.0f);
    int iNotes = 0;
    bool bSounded = false;
    // 200 turns of 10 ms are two seconds. Sixteenths come 8 times a second and their triplets 12
    // times, on average 10, hence about 20 notes.
    for (int i = 1; i <= 200; ++i) {
        rig.m_Preset.m_ArpRate.m_fValue = (i % 2 ? 21.0f : 22.0f) / 31; // sixteenths and their triplets: 10 a second
        rig.RunTo(1.0f + 0.01f * float(i));
        const bool bSounds = !rig.Notes().empty();
        // Counts where sound begins after silence. Even the faster steps are silent for some 40
        // ms, so a look every 10 ms finds the gap.
        iNotes += bSounds && !bSounded;
        bSounded = bSounds;
    }
    CHECK(std::abs(iNotes - 20) <= 1);
}

TEST_CASE("Quasar arpeggiator: what its lanes modulate stands still in a voice, or moves with the pattern")
{
    ArpRig rig(0); // its patterns go on while it is off, with the song
    rig.m_Preset.m_eTrigger = kTriggerOff;
    rig.m_bRunning = true;
    for (int i = 0; i < kQuasarSteps; ++i) {
        rig.m_Preset.m_aArpSteps[i].ArpMod1 = float(i % 2);
        rig.m_Preset.m_aLastPattern[i].Amp = i % 2 ? 0.5f : 1.0f;
        rig.m_Preset.m_aLastPattern[i].Length = 1.0f;
    }
    rig.m_Preset.m_uModulating = 1u << 15; // as in old sounds
    ControlSignal& level = *rig.m_Preset.getCSParamValue(kAmp);
    // Connects the last pattern to the level. Its index 15 is that of the bit above and of the
    // offset read below.
    level.setSlotActive(1, true);
    level.setSlotSelector(1, kModArpSequencer);
    level.setSlotId(1, 15);
    level.resizeNumModulators();
    rig.NoteOn(48);
    bool aSeen[2] = {};
    for (int i = 0; i < 200; ++i) { // a note in each block
        rig.NoteOn(60 + i % 2);
        rig.Run();
        for (QuasarVoice* const pVoice : rig.m_Audio.getVoices().usedVoices()) {
            // The lane's value is a property of the note, so it has to be constant over the block
            // even if a step begins within it.
            const float* const p = pVoice->getModValues(kModNoteProperty) + kNoteArpModA1 * kQuasarBlockPoints;
            REQUIRE(std::all_of(p, p + kQuasarBlockPoints, [&](float f) { return f == *p; }));
        }
        // The voice of the held 48, from before the loop. In it the pattern itself has to move on,
        // so both of its levels must turn up.
        QuasarVoice& first = *rig.m_Audio.getVoices().usedVoices()[0];
        const float fPattern = first.getModValues(kModArpSequencer)[15 * kQuasarBlockPoints + 4];
        aSeen[0] |= fPattern == 1.0f;
        aSeen[1] |= fPattern == 0.5f;
        rig.NoteOff(60 + i % 2);
    }
    CHECK(aSeen[0]);
    CHECK(aSeen[1]);
}

TEST_CASE("Quasar arpeggiator: a key that comes up while it is switched off doesn't hang")
{
    for (int iBlocks = 0; iBlocks < 12; ++iBlocks) { // the switch takes some
        CAPTURE(iBlocks);
        ArpRig rig(kUp);
        rig.NoteOn(60);
        rig.Run(10);
        rig.m_Preset.Set(kArpMode, 0.0f);
        // The release thus comes before, during or after the arpeggiator hands the key over to a
        // plain voice, and whoever has it then must end it.
        rig.Run(iBlocks);
        rig.NoteOff(60);
        rig.Run(20);
        CHECK(rig.Notes().empty());
    }
}

TEST_CASE("Quasar arpeggiator: latched keys end when the split leaves them behind")
{
    ArpRig rig(kUp);
    rig.m_Preset.Set(kArpLatch, 1.0f);
    rig.Run();
    rig.NoteOn(60);
    rig.NoteOn(72);
    rig.Run();
    rig.NoteOff(72);
    rig.Run();
    // 72 is above the split now, but its key is up: as a plain note no release would ever end it.
    // 60 is held and goes on alone.
    rig.m_Preset.Set(kArpSplit, 65.0f / 127);
    rig.RunTo(0.25f);
    CHECK(rig.Play(3) == "60 60 60");
}

TEST_CASE("Quasar arpeggiator: steps transpose, tie and rest")
{
    ArpRig rig(kUp);
    // Seven semitones, so 60 becomes 67. Below, an Amp of 0 makes a rest, while 0.5 still sounds.
    rig.m_Preset.m_aArpSteps[1].Tune = 0.5f + 7 / 96.0f;
    rig.m_Preset.m_aArpSteps[2].Amp = 0;
    rig.m_Preset.m_aArpSteps[3].Amp = 0.5f;
    rig.NoteOn(60, 100);
    CHECK(rig.Play(5) == "60 67 . 60 60");
    rig.m_Preset.m_aArpSteps[0].Tie = true; // goes over into the second step's pitch
    // Five steps have played, so this goes on with the second of four: 67, the rest, 60.
    CHECK(rig.Play(3) == "67 . 60");
    // The gate would have closed after 62.5 ms; the tie alone keeps 60. Another 50 ms later the
    // next step is 25 ms old, and 67 has replaced it.
    rig.RunTo(rig.m_fNow + 0.1f); // beyond the gate's length
    CHECK(rig.Notes() == std::vector<int>{ 60 });
    rig.RunTo(rig.m_fNow + 0.05f);
    CHECK(rig.Notes() == std::vector<int>{ 67 });
}

TEST_CASE("Quasar arpeggiator: a tied note ends when the pattern begins anew")
{
    ArpRig rig(kUp);
    rig.m_Preset.m_bCycleReset = true;
    rig.m_Preset.m_aArpSteps[3].Tie = true;
    rig.NoteOn(60);
    rig.NoteOn(64);
    // The fourth pass over the four steps begins at 1.5 s. The step before it, at 1.375 s, ties
    // 64, which must end although the pattern starts over.
    rig.RunTo(1.53f);
    CHECK(rig.Notes() == std::vector<int>{ 60 });
}

TEST_CASE("Quasar arpeggiator: a pattern that was chosen in silence plays from the first key on")
{
    ArpRig rig(kUp);
    rig.m_Preset.m_aLastPattern[0].Tune = 0.5f + 7 / 96.0f;
    rig.NoteOn(60);
    rig.Run(12);
    CHECK(rig.Notes() == std::vector<int>{ 60 });
    rig.m_Audio.clearNotes(&rig.m_Preset);
    // No note plays while the pattern changes, yet the first key has to sound with the last
    // pattern's tune, 60 + 7 = 67.
    rig.m_Preset.Set(kArpCur, 1.0f);
    rig.Run(20);
    rig.NoteOn(60);
    rig.Run(2);
    CHECK(rig.Notes() == std::vector<int>{ 67 });
}

TEST_CASE("Quasar arpeggiator: waits for the next beat of a song that was started after the instrument")
{
    ArpRig rig(kUp);
    rig.m_Preset.m_eTrigger = kTrigger4th;
    rig.Run(20);
    rig.m_bRunning = true;
    // Beat 4 is 0.8 beats or 400 ms away. The start of the song is not itself a beat to begin on.
    rig.m_dSong = 3.2;
    rig.Run();
    rig.NoteOn(60); // 400 ms before the beat
    rig.RunSeconds(0.38f);
    CHECK(rig.Notes().empty());
    rig.RunSeconds(0.04f);
    CHECK(rig.Notes() == std::vector<int>{ 60 });
}

TEST_CASE("Quasar arpeggiator: what is chosen plays at once, and nothing that lies between")
{
    for (const auto& [iMode, pNotes] :
         { std::pair{ int(kDown), "67 64 60 67" }, { kDownUp, "67 64 60 64" }, { kChord, "60,64,67 60,64,67" } }) {
        const std::string sExpected = pNotes;
        CAPTURE(sExpected);
        ArpRig rig(0);
        rig.m_Preset.m_eTrigger = kTriggerOff;
        rig.m_bRunning = true;
        for (int iKey : { 60, 67, 64 })
            rig.NoteOn(iKey);
        rig.RunTo(0.125f);
        // On its way from 0 to 2 / 7 the mode would pass "up" at 1 / 7. The first step already has
        // to be 67, not 60.
        rig.m_Preset.Set(kArpMode, float(iMode) / 7);
        CHECK(rig.Play(1 + int(std::count(sExpected.begin(), sExpected.end(), ' '))) == sExpected);
    }

    ArpRig rig(kDown);
    rig.m_Preset.m_aArpSteps[1].Amp = rig.m_Preset.m_aLastPattern[1].Amp = 0;
    rig.NoteOn(60);
    CHECK(rig.Play(1) == "60");
    rig.m_Preset.Set(kArpCur, 1.0f); // patterns between them have a note here
    for (int i = 0; i < 20; ++i) {
        rig.Run();
        CHECK(rig.Notes().empty());
    }
    rig.NoteOff(60);
    rig.Run();
    rig.m_Preset.Set(kArpOct, 1 / 3.0f);
    rig.m_Preset.Set(kArpKVel, 1.0f);
    // Down over two octaves starts at 60 + 12 = 72, so what was set in silence counts for the
    // first note. Its velocity is the key's own 30.
    rig.NoteOn(60, 30);
    rig.Run(2);
    CHECK(rig.Notes() == std::vector<int>{ 72 });
    const float* const pProperties = rig.m_Audio.getVoices().getNewestVoice()->getModValues(kModNoteProperty);
    CHECK(pProperties[kNoteVelocity * kQuasarBlockPoints] == doctest::Approx(30 / 127.0f));
}

TEST_CASE("Quasar arpeggiator: a step begins where the song jumps to, and a cycle goes on")
{
    for (const bool bCycles : { false, true }) {
        CAPTURE(bCycles);
        ArpRig rig(kUp);
        rig.m_Preset.m_eTrigger = kTriggerOff;
        rig.m_bRunning = true;
        rig.NoteOn(60);
        rig.NoteOn(64);
        rig.RunSeconds(0.16f); // into the second step
        // A beat is four steps, so the cycle leaves the place within the step as it was. The jump
        // goes from the middle of one step to the start of another.
        rig.m_dSong = bCycles ? rig.m_dSong - 1.0 : 8.0;
        rig.Run(2);
        CHECK(rig.Notes() == std::vector<int>{ 64 });
        // Only a 64 that was struck anew is younger than 10 ms; in the cycle it has sounded since
        // 0.125 s, for some 35 ms.
        CHECK((rig.m_Audio.getVoices().getNewestVoice()->getTime() < 0.01f) == !bCycles);
        rig.RunSeconds(0.125f);
        CHECK(rig.Notes() == std::vector<int>{ 60 });
    }
}
