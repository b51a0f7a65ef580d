/*
 * Drives the arpeggiator plug-in as a host would and compares the notes it sends with written-out
 * expectations. A small fixture feeds keys, knob values, automation and transport changes, runs
 * the audio blocks that move time on, and turns the collected events into strings such as "60 .
 * 64+67", so that a case reads like a score. Since time passes only while blocks run, the order of
 * key, knob and run calls is part of each test. Further cases cover saved settings, patterns kept
 * on disk and the region offered for dragging; those that change global state put it back at their
 * end.
 */
#include "framework/TestHost.h"
#include "host/TemporaryFolder.h"
#include "midi/arpeggiator/ArpGrooves.h"
#include "midi/arpeggiator/MidiArpeggiatorShell.h"
#include "platform/PlatformConfig.h"
#include <doctest/doctest.h>
#include <fstream>
#include <map>
#include <thread>

using namespace Arpeggiator;

CPlugInShell* NewInstanceCMidiArpeggiatorShell();

// A beat is therefore 24000 frames, which means 48000 frames a second. The frame numbers expected
// below rest on this rate and, unless a test sets another one, on this tempo.
static constexpr long kStep = 6000; // 1/16 at 120 beats a minute

// Owns one plug-in instance with its own event sink and transport, so cases don't influence each
// other through knobs or held keys. Times are absolute frames counted by m_lPosition.
struct TArpeggiator : CTestPlugIn
{
    TArpeggiator(std::initializer_list<std::pair<int, float>> values = {}, long lBlock = 480)
        : CTestPlugIn(NewInstanceCMidiArpeggiatorShell()), m_lBlock(lBlock)
    {
        // The reset comes first and the values follow in the order of the list, on top of the
        // state that the reset leaves.
        m_pPlugIn->Reset();
        for (auto const& [i, fValue] : values)
            m_pPlugIn->CtrlSetValue(i, fValue);
    }
    // All keys get the same frame, but they are sent in the order of the list, which is what the
    // orders "as played" go by. A release is a note with velocity 0.
    void Chord(std::initializer_list<int> keys, bool bOn = true)
    {
        for (int iKey : keys)
            Note(m_lPosition, iKey, bOn ? 100 : 0);
    }
    void RunUntil(long lEnd)
    {
        // The last block is shortened so that the position lands exactly on lEnd: from 0 to 6000
        // in blocks of 480 that is twelve full ones and one of 240. If lEnd has been reached
        // already, nothing runs.
        while (m_lPosition < lEnd)
            Run(std::min(m_lBlock, lEnd - m_lPosition));
    }
    // The notes that began since the last call; dots stand for steps without one
    std::string Steps(int iSteps)
    {
        // The sink is emptied first, so only notes that begin within these steps are counted; one
        // that began earlier and still sounds shows as a dot. Call it on a step boundary if the
        // dots are to match the arpeggiator's own steps.
        const long lStart = m_lPosition;
        m_pEventSink->m_vEvents.clear();
        RunUntil(lStart + iSteps * kStep);
        std::vector<std::string> vSteps(size_t(iSteps), ".");
        for (auto const& event : m_pEventSink->m_vEvents)
            if (IsNoteOn(event)) {
                // A note counts for the step it falls into, however late in it: with a start at
                // 12000, an event at 18480 gives 6480 / 6000 = 1, the second step. Notes of the
                // same step are joined with "+" in the order of the stream.
                std::string& s = vSteps[size_t((event.m_lTime - lStart) / kStep)];
                s = (s == "." ? "" : s + "+") + std::to_string(event.GetData1());
            }
        std::string sAll;
        for (std::string const& s : vSteps)
            sAll += (sAll.empty() ? "" : " ") + s;
        return sAll;
    }
    void Press(int iButton) { m_pPlugIn->CtrlSetValue(iButton, 1.0f); }
    // Sets the knob from a second thread, as a host may do with automation. The join makes the
    // change complete before the test goes on, so the outcome doesn't depend on scheduling.
    void Automate(int iKnob, float fValue)
    {
        long lPosition = 0;
        // Automation arrives as a fader position, not as a value, so the value is translated by
        // the knob's own mapping first.
        m_pPlugIn->GetController(iKnob)->MapValueToFaderPos(fValue, lPosition);
        std::thread([&] { m_pPlugIn->CtrlSetFaderPosition(iKnob, lPosition, kSourceAutomation); }).join();
    }
    // Callers cast the result to the Kolx type they expect and keep a KolxReleaseScope open while
    // they use it.
    void const* Get(long lID) { return m_pPlugIn->GetProperty(MakePropertyID(lID)); }

    long m_lBlock;
};

TEST_CASE("The arpeggiator plays in its orders, over octaves and inversions")
{
    static constexpr struct
    {
        // Variations count from 1. With three octaves and mode 5, each round starts one chord note
        // higher: 60 64 67, then 64 67 72, then 67 72 76. With mode 0, the whole chord is repeated
        // 12 semitones up instead.
        float m_fOrder, m_fVariation, m_fOctaves, m_fMode;
        char const* m_pNotes;
    } kCases[] = {
        { 0, 1, 1, 0, "60 64 67 60 64 67" },
        { 0, 1, 2, 0, "60 64 67 72 76 79" },
        { 0, 1, 3, 5, "60 64 67 64 67 72 67 72 76" },
        { 0, 2, 2, 0, "64 60 67 72 76 72 79 60" },
        { 1, 1, 1, 0, "67 64 60 67" },
        { 2, 1, 1, 0, "60 64 67 67 64 60 60" },
        { 2, 2, 1, 0, "60 64 67 64 60 64" },
        { 2, 3, 1, 0, "64 60 67 64 64 67 60 64" },
        { 3, 1, 2, 0, "79 60 76 64 72 67" },
        { 3, 2, 1, 0, "60 67 64" },
        { 3, 3, 1, 0, "64 67 60" },
        { 3, 4, 1, 0, "64 60 67" },
        { 5, 1, 2, 0, "67 60 64 79 72 76" },
        { 5, 2, 1, 0, "64 60 67" },
        { 5, 4, 1, 0, "67 60 64 60 67" },
    };
    for (auto const& test : kCases) {
        CAPTURE(test.m_pNotes);
        TArpeggiator arp({ { kNoteOrder, test.m_fOrder },
                           { kOrderVariation, test.m_fVariation },
                           { kOctaveRange, test.m_fOctaves },
                           { kOctavingMode, test.m_fMode } });
        // Entered neither upwards nor downwards, so that the sorted orders and the one that
        // follows the hand (5, which begins with 67 60 64) give different results.
        arp.Chord({ 67, 60, 64 });
        // One step for each word of the expected string: "67 64 60 67" has three spaces and so
        // runs four steps.
        const int iSteps = 1 + int(std::count(test.m_pNotes, test.m_pNotes + std::strlen(test.m_pNotes), ' '));
        CHECK(arp.Steps(iSteps) == test.m_pNotes);
    }
}

TEST_CASE("The latch decides what a new hand does")
{
    static constexpr struct
    {
        // What sounds while the new key 62 is down, and what sounds after it has gone up. In mode
        // 1 the chord moves by 62 - 60 = 2 semitones and goes on where it was: 64 is next and
        // comes as 66. In mode 5 the key sounds on top of the next step, 62+64, and the chord
        // continues beneath it.
        float m_fMode;
        char const *m_pHeld, *m_pAfter;
    } kCases[] = {
        { 0, "62 62 62", "62 62 62" },       // reset
        { 1, "66 69 62", "66 69 62" },       // transpose
        { 2, "62 66 69", ". . ." },          // only while a key is down
        { 3, "60 62 64 67", "60 62 64 67" }, // add
        { 4, "60 62 64 67", "60 64 67 60" }, // for a while
        { 5, "62+64 67 60", "64 67 60" },    // pass by
    };
    for (auto const& test : kCases) {
        CAPTURE(test.m_fMode);
        TArpeggiator arp({ { kLatch, 1.0f }, { kLatchMode, test.m_fMode } });
        arp.Chord({ 60, 64, 67 });
        CHECK(arp.Steps(2) == "60 64");
        arp.Chord({ 60, 64, 67 }, false);
        // With the hand off the keys, mode 2 falls silent, while the others carry on with the
        // third note and begin again.
        CHECK(arp.Steps(2) == (test.m_fMode == 2 ? ". ." : "67 60"));
        const auto steps = [](char const* p) { return 1 + int(std::count(p, p + std::strlen(p), ' ')); };
        arp.Chord({ 62 });
        CHECK(arp.Steps(steps(test.m_pHeld)) == test.m_pHeld);
        arp.Chord({ 62 }, false);
        CHECK(arp.Steps(steps(test.m_pAfter)) == test.m_pAfter);
    }
}

TEST_CASE("What the latch or a lock has done before doesn't change how the next chord is played")
{
    TArpeggiator arp({ { kLatchMode, 4.0f }, { kNoteOrder, 5.0f } }); // add for a while, as played
    arp.Chord({ 60, 64 });
    // The latch goes on and off again while the chord is held; the run in between lets the
    // arpeggiator see both states. Nothing it took over meanwhile may be left once the keys go up.
    for (float fLatch : { 1.0f, 0.0f }) {
        arp->CtrlSetValue(kLatch, fLatch);
        arp.Run(480);
    }
    arp.Chord({ 60, 64 }, false);
    arp.Run(480);
    arp.Chord({ 72 });
    // A remainder of the first chord would show here as 60 or 64 between the repeated 72.
    CHECK(arp.Steps(2) == "72 72");
    arp->CtrlSetValue(kLockOrder, 1.0f); // one note has none
    arp.Run(480);
    arp.Chord({ 72 }, false);
    arp.Run(480);
    arp.Chord({ 67, 60, 64 });
    // An order locked while just one note was there must not bind the next chord: it comes as
    // played, not sorted.
    CHECK(arp.Steps(3) == "67 60 64");
}

TEST_CASE("Steps that are entered without a note take none of the others' places")
{
    const struct
    {
        std::string m_sWhat;
        std::vector<std::pair<int, float>> m_vValues;
        // A key is entered as its number, a button as its negated ID, which works because both are
        // above 0 here.
        std::vector<int> m_vEntered; // keys one after the other; buttons are negative
        // A step without a note keeps its place while the notes are ordered around it. Downwards,
        // 60, chord, 64 becomes "64 60+64 60": the notes swap, the chord stays second, and it
        // holds all notes, including the one entered after it.
        std::string m_sPlays;
    } aCases[] = {
        { "a chord between notes", { { kLatchMode, 3 } }, { 60, -kAddChord, 64, 67 }, "60 60+64+67 64 67 60" },
        { "downwards", { { kLatchMode, 3 }, { kNoteOrder, 1 } }, { 60, -kAddChord, 64 }, "64 60+64 60 64" },
        { "each note once, at random",
          { { kLatchMode, 3 }, { kNoteOrder, 4 }, { kOrderVariation, 2 } },
          { 60, -kAddChord, 62, 64 },
          "60 60+62+64 64 62 60" },
        { "behind a latched chord", { { kLatchMode, 0 } }, { 60, -kAddRest }, "60 . 60 ." },
        { "that keys transpose", { { kLatchMode, 1 } }, { 60, -kAddRest, 62 }, "62 . 62 ." },
        { "that keys pass by", { { kLatchMode, 5 } }, { 60, -kAddTie }, "60 . 60 ." },
        { "before the first note", { { kLatchMode, 1 } }, { -kAddRest, 60 }, ". 60 . 60" },
        { "in any mode", { { kLatchMode, 5 } }, { -kAddRest, 60 }, ". 60 . 60" },
    };
    for (auto const& test : aCases) {
        CAPTURE(test.m_sWhat);
        TArpeggiator arp({ { kLatch, 1.0f } });
        for (auto const& [i, fValue] : test.m_vValues)
            arp->CtrlSetValue(i, fValue);
        // An entry takes 20 frames, so even four of them are over after 80, well within the first
        // step. Each key goes up before the next entry, which leaves it to the latch to keep the
        // steps together.
        for (int i : test.m_vEntered) {
            if (i < 0)
                arp.Press(-i);
            else
                arp.Chord({ i });
            arp.Run(10);
            if (i > 0)
                arp.Chord({ i }, false);
            arp.Run(10);
        }
        // Off and on again at the boundary of a step: the sequence then starts from its first
        // entry at frame 6000, whatever was played while it was being entered.
        arp->CtrlSetValue(kDudidava, 0.0f);
        arp.RunUntil(kStep);
        arp->CtrlSetValue(kDudidava, 1.0f);
        CHECK(arp.Steps(1 + int(std::count(test.m_sPlays.begin(), test.m_sPlays.end(), ' '))) == test.m_sPlays);
    }
}

TEST_CASE("\"All Sound Off\" on the keyboard's channel also clears the steps that were entered behind its notes")
{
    TArpeggiator arp({ { kLatch, 1.0f }, { kLatchMode, 1.0f } });
    // The last argument is the channel, 2 counted from 0. The message below has to carry the same
    // one.
    arp.Note(0, 60, 100, 2);
    arp.Run(480);
    arp.Note(480, 60, 0, 2);
    arp.Press(kAddRest);
    arp.RunUntil(kStep);
    // The note of the first step sounded before this call, so the window opens with the rest
    // behind it.
    CHECK(arp.Steps(4) == ". 60 . 60");
    // 0xB2 is a control change on channel 2, and controller 120 is All Sound Off.
    CMidiEvent<ZeroExtension> panic(arp.m_lPosition, 0xB2, 120, 0);
    arp->MidiEvent(&panic);
    CHECK(arp.Steps(2) == ". .");
    arp.Note(arp.m_lPosition, 64, 100, 2);
    // Had the rest outlived the message, every other step would be a dot.
    CHECK(arp.Steps(4) == "64 64 64 64");
}

TEST_CASE("A key that transposed what the latch held plays when the latch goes off")
{
    TArpeggiator arp({ { kLatch, 1.0f } });
    arp.Chord({ 60, 64 });
    CHECK(arp.Steps(2) == "60 64");
    arp.Chord({ 60, 64 }, false);
    arp.Chord({ 62 });
    // The key 62 moves the latched 60 64 up by 2 semitones and doesn't join them as a note of its
    // own.
    CHECK(arp.Steps(2) == "62 66");
    arp.Automate(kLatch, 0.0f);
    // Without the latch only keys that are really down count. That is 62 alone, at its own pitch,
    // so it repeats.
    CHECK(arp.Steps(2) == "62 62");
    arp.Chord({ 62 }, false);
    CHECK(arp.Steps(1) == ".");
}

TEST_CASE("Notes of full length don't reach into the next one, however steps lie between frames")
{
    for (float fSwing : { 50.0f, 58.0f }) {
        TArpeggiator arp({ { kNoteLength, 100.0f }, { kSwing, fSwing }, { kOctaveRange, 4.0f } });
        // At this tempo a step is 720000 / 97.3, about 7399.8 frames. Its borders fall between
        // frames, and the rounding of an end and of the next beginning have to agree over some 80
        // steps.
        arp.m_Transport.SetTempo(97.3);
        arp.Chord({ 40, 45 });
        arp.RunUntil(100 * kStep);
        int iSounding = 0, iMost = 0;
        // Counts in the order of the stream, not by time: where a note ends in the frame in which
        // the next begins, the end has to be sent first, or the count reaches 2.
        for (auto const& event : arp.m_pEventSink->m_vEvents)
            iMost = std::max(iMost, iSounding += IsNoteOn(event) ? 1 : -1);
        CHECK(iMost == 1);
    }
}

TEST_CASE("Chords end to end, each a hair behind the beat, have their first note")
{
    TArpeggiator arp({ { kInputSnap, 1.0f }, { kRate, 1.004f } });
    arp.m_Transport.Play();
    constexpr long kBeat = 4 * kStep, kLate = 5;
    for (int i = 0; i < 4; ++i) {
        // The old key goes up in the same frame in which the new one comes down, and is sent
        // first, so for a moment no key is held. The new chord must still start at once.
        if (i)
            arp.Note(i * kBeat + kLate, 60 + i - 1, 0);
        arp.Note(i * kBeat + kLate, 60 + i, 100);
        arp.RunUntil((i + 1) * kBeat);
    }
    std::string s;
    // Only notes that start in the very frame of a key press, 5 behind a beat, are collected. A
    // first note that was dropped or put off to the next step would be missing from the string.
    for (auto const& event : arp.m_pEventSink->m_vEvents)
        if (IsNoteOn(event) && event.m_lTime % kBeat == kLate)
            s += std::to_string(event.GetData1()) + " ";
    CHECK(s == "60 61 62 63 ");
}

TEST_CASE("The keys of a hand join its first chord, those that follow while keys are held wait for the next one")
{
    const struct
    {
        std::string m_sWhat;
        // Times must not go down within a case, since the loop runs up to each of them and can't
        // go back.
        std::vector<std::pair<long, int>> m_vKeys; // frame and key; negative: it comes up
        // Each note as key@frame over two steps. A key at 1440 still joins the chord that began at
        // 0, while one at 2880 waits for the step at 6000. A key that is let go and struck again,
        // or that the scale maps to a note already there, adds nothing.
        std::string m_sPlays;
        std::vector<std::pair<int, float>> m_vValues = {};
    } aCases[] = {
        { "a hand", { { 0, 60 }, { 480, 64 }, { 1440, 67 } }, "60@0 64@480 67@1440 60@6000 64@6000 67@6000 " },
        { "another key later", { { 0, 60 }, { 480, 64 }, { 2880, 67 } }, "60@0 64@480 60@6000 64@6000 67@6000 " },
        { "a key that slips", { { 0, 60 }, { 480, 64 }, { 600, -64 }, { 900, 64 } }, "60@0 64@480 60@6000 64@6000 " },
        { "two keys that are one in the scale", // C major
          { { 0, 60 }, { 480, 64 }, { 960, 65 }, { 1440, 66 } },
          "60@0 64@480 65@960 60@6000 64@6000 65@6000 ",
          { { kScaleType, 1 } } },
        { "another chord while keys are held",
          { { 0, 60 }, { 0, 64 }, { 6400, -64 }, { 6500, 65 } },
          "60@0 64@0 60@6000 64@6000 " },
        { "another chord that replaces a latched one",
          { { 0, 60 }, { 300, 64 }, { 900, -60 }, { 900, -64 }, { 5800, 62 }, { 6200, 65 } },
          "60@0 64@300 62@6000 65@6200 ",
          { { kLatch, 1 }, { kLatchMode, 0 } } },
        { "another chord behind a latched one that sounds",
          { { 0, 60 }, { 300, 64 }, { 900, -60 }, { 900, -64 }, { 6200, 62 }, { 6400, 65 } },
          "60@0 64@300 60@6000 64@6000 ",
          { { kLatch, 1 }, { kLatchMode, 0 } } },
    };
    const KolxReleaseScope scope;
    for (auto const& test : aCases) {
        CAPTURE(test.m_sWhat);
        // With a crescendo on, a key that joins late could get another velocity than the chord it
        // belongs to; the loop over the events compares them.
        TArpeggiator arp({ { kGridControl, 1 }, { kVelocityAlteration, 1 }, { kCrescendo, 50 } });
        // A pattern of a single chord step, so that every step plays all held notes together.
        TArpGroove chords(1);
        chords[0].m_eType = CArpStep::kChord;
        arp->SetProperty(MakePropertyID(CMidiArpeggiatorShell::kPropPattern), MakeGrooveDict(chords, 1).Get());
        for (auto const& [i, fValue] : test.m_vValues)
            arp->CtrlSetValue(i, fValue);
        for (auto const& [lTime, iKey] : test.m_vKeys) {
            // Runs up to the key first, so that the arpeggiator learns of it when it happens and
            // can't have known it in earlier blocks. Keys of the same frame follow each other
            // without a block in between.
            arp.RunUntil(lTime);
            arp.Note(lTime, std::abs(iKey), iKey > 0 ? 100 : 0);
        }
        arp.RunUntil(2 * kStep);
        std::string s;
        int iVelocity = 0; // of the last chord
        for (auto const& event : arp.m_pEventSink->m_vEvents)
            if (!IsNoteOn(event)) {
                // Notes end at 90 percent of the step, at 5400 and 11400, also those that joined
                // late. A key that came at 1440 is thus shorter, not shifted.
                CHECK(event.m_lTime % kStep == 9 * kStep / 10); // together
                // Every chord has ended before the next begins, so velocities are compared within
                // one chord and may differ between two.
                iVelocity = 0;
            } else {
                s += std::to_string(event.GetData1()) + "@" + std::to_string(event.m_lTime) + " ";
                CHECK((iVelocity == 0 || event.GetData2() == iVelocity));
                iVelocity = event.GetData2();
            }
        CHECK(s == test.m_sPlays);
    }
}

TEST_CASE("An automated pattern is in time for its bar, and stays in step with it")
{
    constexpr float kCustom = 2.0f;
    const KolxReleaseScope scope;
    // Once as in live playing and once as in offline rendering, with the same expectations for
    // both.
    for (bool bBounce : { false, true }) {
        CAPTURE(bBounce);
        TArpeggiator arp({ { kLatch, 1.0f }, { kGridControl, 1.0f } });
        const auto choose = [&arp](char const* pName) {
            long lPosition = 0;
            REQUIRE(arp->GetController(kPatterns)->MapStringToFaderPos(pName, lPosition));
            std::thread([&] { arp->CtrlSetFaderPosition(kPatterns, lPosition, kSourceAutomation); }).join();
        };
        // Three steps: note, rest, note. An odd length shows whether a pattern keeps counting from
        // the start: eight steps give two rounds and two steps of the third.
        TArpGroove own(3);
        own[1].m_eType = CArpStep::kRest;
        arp->SetProperty(MakePropertyID(CMidiArpeggiatorShell::kPropPattern), MakeGrooveDict(own, 3).Get());
        arp->CtrlSetValue(kPatternLength, 3.0f);
        if (bBounce)
            arp->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
        arp.Chord({ 60 });
        CHECK(arp.Steps(8) == "60 . 60 60 . 60 60 .");
        choose("Off-Beat"); // idle calls come later, if at all
        // This window starts at step 8. The pattern sounds on the third of every four steps,
        // counted from the start of the song and not from the moment it was chosen: 10, 14 and, in
        // the next window, 18.
        CHECK(arp.Steps(8) == ". . 60 . . . 60 .");
        CHECK(arp.Steps(3) == ". . 60");
        choose("Gallop");
        // Chosen at step 19, in the middle of a group of four. The rest of this pattern lies on
        // the second step of each group, so it is due at 21, and then at 25 and 29 in the next
        // window.
        CHECK(arp.Steps(5) == "60 60 . 60 60");
        CHECK(arp.Steps(8) == "60 . 60 60 60 . 60 60");
        arp.Automate(kGridControl, 0.0f);
        CHECK(arp.Steps(4) == "60 60 60 60");
        arp.Automate(kPatterns, kCustom);
        CHECK(arp->CtrlValue(kPatternLength) == 3.0f);
        // Step 36 is a multiple of 3, so the own pattern enters at its first step, with its length
        // of 3 brought back.
        CHECK(arp.Steps(6) == "60 . 60 60 . 60");
    }
}

// Turns knobs and keys at random, at the same times for every block length
static std::vector<std::string> PlayWildly(long lBlock)
{
    TArpeggiator arp({}, lBlock);
    arp.m_Transport.Play();
    // The song jumps back every 3.3 beats, a place inside a step, while the time stamps of the
    // events keep rising.
    arp.m_Transport.SetCycle(0.0, 3.3);
    uint32_t u = 1;
    // A fixed start value gives the same sequence in each call. The product wraps at 32 bits,
    // which is defined for unsigned numbers, and the upper half is used, since the low bits of
    // such a generator repeat soon.
    const auto random = [&u](uint32_t n) { return long((u = u * 1664525u + 1013904223u) >> 16) % long(n); };
    std::map<int, bool> held;
    for (int i = 0; i < 2000; ++i) {
        // The exchange flips the key's state and returns the old one, so a key that was down is
        // released and one that was up is struck. Both branches draw one more number, a frame
        // within the next 2400.
        if (const int iKey = 48 + int(random(12)); std::exchange(held[iKey], !held[iKey]))
            arp.Note(arp.m_lPosition + random(2400), iKey, 0);
        else
            arp.Note(arp.m_lPosition + random(2400), iKey, 90);
        if (random(20) == 0)
            arp->GetBypass() ? arp->ClrBypass() : arp->SetBypass();
        const int iKnob = 1 + int(random(kRemoteEnd));
        // Streams can be compared only if nothing in them is left to chance, so the two knobs for
        // randomness are left alone and the order keeps to its first four positions. An ID without
        // a controller is skipped.
        if (iKnob != kPatterns && iKnob != kPatternSave && iKnob != kNoteLengthRandom && iKnob != kVelocityRandom)
            if (CCTRLController* p = arp->GetController(iKnob))
                p->SetFaderPosition(iKnob == kNoteOrder ? random(4) : random(uint32_t(p->GetMaxPosition() + 1)),
                                    CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
        // Knobs are turned only between these runs, at multiples of 2400 frames. RunUntil cuts the
        // blocks there, so the block length changes just how the frames in between are divided.
        arp.RunUntil(arp.m_lPosition + 2400);
    }
    // Releases what is still held. With the bypass and the latch off as well, nothing has a reason
    // to sound on, and the last run leaves time for the ends to be sent.
    for (auto const& [iKey, bHeld] : held)
        if (bHeld)
            arp.Note(arp.m_lPosition, iKey, 0);
    arp->ClrBypass();
    arp->CtrlSetValue(kLatch, 0.0f);
    arp.RunUntil(arp.m_lPosition + 2400);

    std::vector<std::string> vStream;
    std::map<int, int> sounding;
    size_t uNotes = 0;
    for (auto const& event : arp.m_pEventSink->m_vEvents) {
        vStream.push_back(std::to_string(event.m_lTime) + (IsNoteOn(event) ? " on " : " off ") +
                          std::to_string(event.GetData1()));
        uNotes += IsNoteOn(event);
        // The last event of a key decides: if that is a beginning, the note hangs.
        sounding[event.GetData1()] = IsNoteOn(event);
    }
    // Makes sure that the run has really played; an almost empty stream would pass the other
    // checks.
    CHECK(uNotes > 800);
    for (auto const& [iKey, bSounds] : sounding)
        CHECK_MESSAGE(!bSounds, "hangs: ", iKey);
    return vStream;
}

TEST_CASE("No note hangs whatever is turned, and the stream doesn't depend on the block length")
{
    const std::vector<std::string> vFirst = PlayWildly(480);
    for (long lBlock : { 64L, 100L, 37L }) {
        CAPTURE(lBlock);
        const std::vector<std::string> vStream = PlayWildly(lBlock);
        // With both ends given, streams of different length are compared too. If one is just the
        // beginning of the other, its iterator stands at the end and counts as an empty string, so
        // the check fails and shows the first surplus event.
        const auto [a, b] = std::mismatch(vFirst.begin(), vFirst.end(), vStream.begin(), vStream.end());
        CHECK((a == vFirst.end() ? "" : *a) == (b == vStream.end() ? "" : *b));
    }
}

TEST_CASE("Notes end when they should")
{
    const auto play = [](std::initializer_list<std::pair<int, float>> values, long lRelease) {
        TArpeggiator arp(values);
        arp.Chord({ 60 });
        arp.Note(lRelease, 60, 0);
        arp.RunUntil(4 * kStep);
        std::string s;
        for (auto const& event : arp.m_pEventSink->m_vEvents)
            s += (IsNoteOn(event) ? " +" : " -") + std::to_string(event.m_lTime);
        return s;
    };
    // By default a note lasts 90 percent of its step, 5400 frames. The second one, begun at 6000,
    // is cut short by the release at 7000.
    CHECK(play({}, 7000) == " +0 -5400 +6000 -7000");
    // A key can't sound twice
    CHECK(play({ { kNoteLength, 150.0f } }, 13000) == " +0 -6000 +6000 -12000 +12000 -13000");
    // Swing 75 divides a pair of steps, 12000 frames, into 9000 and 3000. The second note would
    // begin at 9000, after the key has gone up at 8000.
    CHECK(play({ { kSwing, 75.0f } }, 8000) == " +0 -8000"); // what has not begun is dropped
}

TEST_CASE("The song goes elsewhere: notes last as long as without that, and the next step isn't late")
{
    // Since the last call, as frames behind the given place
    const auto events = [](TArpeggiator& arp, long lFrom) {
        std::string s;
        for (auto const& event : arp.m_pEventSink->m_vEvents)
            s += (IsNoteOn(event) ? " +" : " -") + std::to_string(event.GetData1()) + "@" +
                 std::to_string(event.m_lTime - lFrom);
        arp.m_pEventSink->m_vEvents.clear();
        return s;
    };
    constexpr long kQuarter = 4 * kStep;
    {
        TArpeggiator arp({ { kInputSnap, 1.0f } });
        // Beat 19.9 is frame 477600. The chord comes one block later and, with the snap on, waits
        // for beat 20 at frame 480000.
        arp.m_Transport.JumpTo(19.9);
        arp.m_Transport.Play();
        arp.Run(480);
        arp.Chord({ 60, 64 });
        arp.RunUntil(20 * kQuarter + 3000);
        CHECK(events(arp, 20 * kQuarter) == " +60@0");
        arp.m_Transport.JumpTo(0.0);
        arp.Run(480);
        arp.RunUntil(kStep);
        // The jump comes 3000 frames into the note 60, which lasts 5400, so 2400 remain to be
        // played at the new place. The step for 64 starts with the first frame there and has its
        // full length.
        CHECK(events(arp, 0) == " +64@0 -60@2400 -64@5400");
    }
    for (bool bPlaying : { false, true }) { // the song, when the arpeggiator is switched on
        CAPTURE(bPlaying);
        TArpeggiator arp({ { kInputSnap, 0.0f } });
        if (bPlaying)
            arp.m_Transport.Play();
        // Off until frame 617, on from 1234, so that the steps lie off the grid of the song: 60 at
        // 1234 and 64 at 7234.
        for (float fOn : { 0.0f, 1.0f }) {
            arp.RunUntil(arp.m_lPosition + 617);
            arp->CtrlSetValue(kDudidava, fOn);
        }
        arp.Chord({ 60, 64 });
        arp.RunUntil(1234 + kStep);
        arp.m_Transport.Stop();
        arp.RunUntil(1234 + kStep + 3000);
        events(arp, 0);
        arp.m_Transport.JumpTo(8.0);
        arp.Run(480);
        // The position is 10234 when the song jumps, and the next step would have been due at
        // 13234. It has to come in the first frame of the block instead.
        CHECK(events(arp, arp.m_lPosition - 480) == " +60@0");
    }
}

TEST_CASE("Steps without notes make a rhythm that the grid can take over and settings keep")
{
    const KolxReleaseScope scope;
    TArpeggiator arp({ { kLatch, 1.0f }, { kLatchMode, 3.0f } });
    arp.Chord({ 60 });
    arp.Run(10);
    arp.Press(kAddRest);
    arp.Run(10);
    arp.Chord({ 64 });
    arp.Run(10);
    arp.Press(kAddTie);
    arp.Run(10);
    arp.Press(kAddChord);
    arp.RunUntil(4 * kStep);
    arp.Chord({ 60, 64 }, false);
    // Ten steps are two rounds of five, so the next window starts with the first entry again.
    arp.RunUntil(10 * kStep);
    CHECK(arp.Steps(5) == "60 . 64 . 60+64");

    arp.Press(kCapture);
    CHECK(arp->CtrlValue(kGridControl) == 1.0f);
    CHECK(arp->CtrlValue(kPatternLength) == 5.0f);
    auto const* const pGroove = KolxCast<__KolxDictionary>(arp.Get(CMidiArpeggiatorShell::kPropPattern));
    CHECK(KolxCast<__KolxArray>(pGroove->Get("Steps"))->Count() == 4);

    std::vector<unsigned char> vSetting = SettingOf<unsigned char>(*arp);
    TArpeggiator other;
    REQUIRE(other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(KolxEqual(other.Get(CMidiArpeggiatorShell::kPropPattern), pGroove));
    // The setting has brought the latch along; without it the new keys alone decide the notes.
    other->CtrlSetValue(kLatch, 0.0f);
    other.Chord({ 48, 55 });
    // The rhythm now comes from the grid and applies to other keys: single notes where there were
    // some, both keys where the chord was, and the sixth step starts over.
    CHECK(other.Steps(6) == "48 . 55 . 48+55 48");

    // One cycle to drag away, and nothing where there is nothing
    auto const* const pRegion = KolxCast<__KolxDictionary>(other.Get(CMidiArpeggiatorShell::kPropArpeggioRegion));
    REQUIRE(pRegion);
    CHECK(KolxCast<__KolxArray>(pRegion->Get("Events"))->Count() == 4);
    // The region has a tempo of its own and doesn't follow the 120 of the test: a step is 48000 *
    // 60 / 108 / 4 = 6666.7 frames, and five of them make 33333.
    CHECK(IntFromKolxNumber(pRegion->Get("Regionlength")) == 33333); // five steps at 108 beats a minute
    CHECK(!TArpeggiator().Get(CMidiArpeggiatorShell::kPropArpeggioRegion));
}

TEST_CASE("The region that is dragged away has the notes in the order that is heard")
{
    const KolxReleaseScope scope;
    // Reads the keys of the region's events in the order of the array, in the same form that Steps
    // returns for single notes.
    const auto dragged = [](TArpeggiator& arp) {
        std::string s;
        auto const* const pRegion = KolxCast<__KolxDictionary>(arp.Get(CMidiArpeggiatorShell::kPropArpeggioRegion));
        REQUIRE(pRegion);
        auto const* const pEvents = KolxCast<__KolxArray>(pRegion->Get("Events"));
        for (long i = 0; i < pEvents->Count(); ++i)
            s += (i ? " " : "") +
                 std::to_string(IntFromKolxNumber(KolxCast<__KolxDictionary>(pEvents->At(i))->Get("MB1")));
        return s;
    };
    TArpeggiator arp({ { kNoteOrder, 5.0f } }); // as played
    arp.Chord({ 67, 60, 64 });
    CHECK(arp.Steps(3) == "67 60 64");
    // What is locked is the order by rank: highest, lowest, middle. The next hand plays 50 55 52
    // and hears 55 50 52.
    arp->CtrlSetValue(kLockOrder, 1.0f);
    arp.RunUntil(6 * kStep);
    arp.Chord({ 67, 60, 64 }, false);
    arp.Run(480);
    arp.Chord({ 50, 55, 52 });
    CHECK(arp.Steps(3) == "55 50 52");
    CHECK(dragged(arp) == "55 50 52");
    arp->CtrlSetValue(kLockOrder, 0.0f); // from the next hand on
    CHECK(arp.Steps(3) == "55 50 52");
    CHECK(dragged(arp) == "55 50 52");
}

TEST_CASE("The region that is dragged away has no notes that overlap others of their key")
{
    const KolxReleaseScope scope;
    TArpeggiator arp({ { kNoteLength, 150.0f }, { kNoteOrder, 2.0f } }); // up and down
    arp.Chord({ 60, 64 });
    arp.Run(480);
    auto const* const pRegion = KolxCast<__KolxDictionary>(arp.Get(CMidiArpeggiatorShell::kPropArpeggioRegion));
    REQUIRE(pRegion);
    auto const* const pEvents = KolxCast<__KolxArray>(pRegion->Get("Events"));
    REQUIRE(pEvents->Count() == 4); // 60 64 64 60, in steps of 6667 frames
    // At 150 percent a note would last 10000 frames. The second is followed by its own key and the
    // fourth meets the 60 with which the next round begins, so both are cut to one step. One frame
    // is allowed for rounding.
    for (long i = 0; i < 4; ++i) {
        const int iLength = IntFromKolxNumber(KolxCast<__KolxDictionary>(pEvents->At(i))->Get("Length"));
        CHECK(std::abs(iLength - (i % 2 ? 6667 : 10000)) <= 1);
    }
}

TEST_CASE("A bypass silences also what a pedal has latched for a live host")
{
    // This switch is shared by the whole process, so its old value is kept and put back at the end
    // of the test.
    const bool bWasLive = std::exchange(CRuntimeFeatures::m_bLiveContext, true);
    // Controller 64, the sustain pedal, is assigned to the latch, so the latch is moved here by
    // MIDI and not by its knob.
    TArpeggiator arp({ { kMidiControllerA, 64.0f }, { kDestinationA, float(kLatch) } });
    const auto press = [&arp](int iValue) {
        CMidiEvent<ZeroExtension> pedal(arp.m_lPosition, 0xB0, 64, iValue);
        arp->MidiEvent(&pedal);
        arp.Run(480);
    };
    press(127);
    arp.Chord({ 60 });
    arp.Run(480);
    arp.Chord({ 60 }, false);
    CHECK(arp.Steps(2) == "60 60");
    arp->SetBypass();
    CHECK(arp.Steps(2) == ". .");
    // The silence has to come from a note end that was sent, not merely from the lack of new
    // notes.
    CHECK(!IsNoteOn(arp.m_pEventSink->m_vEvents.back()));
    arp->ClrBypass();
    for (int i : { 127, 30, 0 }) // let go slowly
        press(i);
    arp->SetBypass();
    arp.Run(480);
    arp.Chord({ 60, 64 });
    // While bypassed, the keys go through as they are struck, both at once and without a repeat. A
    // latch left on by the slow pedal would show here.
    CHECK(arp.Steps(2) == "60+64 .");
    CRuntimeFeatures::m_bLiveContext = bWasLive;
}

TEST_CASE("The transport starts the arpeggiator and stops what it has started")
{
    for (bool bByHand : { false, true }) {
        TArpeggiator arp({ { kDudidava, bByHand }, { kLatch, 1.0f } });
        // The short runs between the changes give the plug-in the blocks in which it can notice
        // that the transport has started or stopped.
        arp.Run(100);
        arp.m_Transport.Play();
        arp.Run(100);
        CHECK(arp->CtrlValue(kDudidava) == 1.0f);
        arp.m_Transport.Stop();
        arp.Run(100);
        // Stopping switches off only what starting has switched on; if it was on before, it stays
        // on.
        CHECK(arp->CtrlValue(kDudidava) == float(bByHand));
    }

    // A setting in which it plays by itself ends that
    TArpeggiator arp;
    std::vector<unsigned char> vSetting = SettingOf<unsigned char>(*arp);
    arp->CtrlSetValue(kDudidava, 0.0f);
    arp.Run(100);
    arp.m_Transport.Play();
    arp.Run(100);
    // Loaded while the song runs, after the transport had switched the arpeggiator on. The setting
    // was taken with it on by hand, so the stop below must leave it on.
    REQUIRE(arp->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    arp.Run(100);
    arp.m_Transport.Stop();
    arp.Run(100);
    CHECK(arp->CtrlValue(kDudidava) == 1.0f);

    // Saved again before it has played, a song is the same; of one that it has replaced nothing is left
    const std::vector<unsigned char> vByHand = std::move(vSetting);
    arp->CtrlSetValue(kDudidava, 0.0f);
    arp.Run(100);
    arp.m_Transport.Play();
    arp.Run(100);
    arp.m_Transport.Stop();
    // Taken right after the stop, with no block in between, so the arpeggiator is still on and the
    // setting has to tell that the transport did it.
    const std::vector<unsigned char> vByTransport = SettingOf<unsigned char>(*arp);
    for (bool bByHand : { false, true }) {
        CAPTURE(bByHand);
        TArpeggiator opened, again;
        REQUIRE(opened->SetSettings(vByTransport.data(), long(vByTransport.size()), 0, nullptr) == 0);
        if (bByHand)
            REQUIRE(opened->SetSettings(vByHand.data(), long(vByHand.size()), 0, nullptr) == 0);
        // Saved from an instance that hasn't run a block. The origin of the "on" must pass through
        // loading and saving alone, and a second setting loaded over the first must replace it.
        const std::vector<unsigned char> vAgain = SettingOf<unsigned char>(*opened);
        REQUIRE(again->SetSettings(vAgain.data(), long(vAgain.size()), 0, nullptr) == 0);
        again.m_Transport.Stop();
        again.Run(100);
        CHECK(again->CtrlValue(kDudidava) == float(bByHand));
    }
}

TEST_CASE("Keys of the remote range turn knobs and stay silent, whatever they do when they go up")
{
    TArpeggiator arp({ { kSplit, 1.0f }, { kRemoteEnd, 59.0f } });
    arp.Chord({ 36 + 10 }); // order: down
    arp.Run(480);
    arp.Chord({ 67, 64 });
    CHECK(arp.Steps(3) == "67 64 67");
    CHECK(arp->CtrlValue(kNoteOrder) == 1.0f);
    // The split ends while the key that turned the knob is still down. Its release now arrives as
    // that of an ordinary key, but no note was sent for it, so none may be ended.
    arp->CtrlSetValue(kSplit, 0.0f);
    arp.Chord({ 36 + 10, 64, 67 }, false);
    arp.Run(480);
    CHECK(!IsNoteOn(arp.m_pEventSink->m_vEvents.back()));
    CHECK(arp.m_pEventSink->m_vEvents.back().GetData1() != 46);
}

TEST_CASE("Patterns are chosen, saved under a name, found again by other instances, and deleted")
{
    const KolxReleaseScope scope;
    const TFolder folder;
    const PlatformConfig before = GetPlatformConfig();
    PlatformConfig config = before;
    // The library of patterns is looked for under this home, so the test reads and writes in the
    // temporary folder. The old configuration is put back at the end.
    config.home = folder.m_Path.string();
    SetPlatformConfig(config);
    const auto text = [](TArpeggiator& arp) {
        char aText[64];
        arp->CtrlGetValueStringIntern(kPatterns, aText, sizeof aText, arp->GetController(kPatterns)->GetPosition());
        return std::string(aText);
    };
    {
        TArpeggiator arp({ { kGridControl, 1.0f } });
        REQUIRE(arp->GetController(kPatterns)->SetValueFromString("Gallop", CCTRLController::kModeHost));
        CHECK(arp->CtrlValue(kPatternLength) == 16.0f);
        arp.Chord({ 60 });
        CHECK(arp.Steps(5) == "60 . 60 60 60");

        // Saving takes two steps: the button with value 0 asks for it, and the name follows as a
        // property. The result is looked at after an idle call.
        arp->CtrlSetValue(kPatternSave, 0.0f);
        arp->SetProperty(MakePropertyID(CMidiArpeggiatorShell::kPropPatternName),
                         KolxAdopt(KolxStringCreate("Mine")).Get());
        arp->Idle();
        CHECK(text(arp) == "Mine");
        CHECK(arp->ControllerEnabled(kPatterns));

        // Stands for the editor, which is told a proposed name when saving begins. It is declared
        // before the instance it is connected to and therefore outlives it.
        struct TEditor : VXPlugInUser
        {
            void Notified(long lCode, void const* pValue) override
            {
                if (auto const* const p = KolxCast<__KolxString>(pValue);
                    p && lCode == CMidiArpeggiatorShell::kNewsPatternName)
                    m_sProposed = p->Text();
            }
            std::string m_sProposed;
        } editor;
        const std::vector<char> vSetting = SettingOf(*arp);
        TArpeggiator opened;
        REQUIRE(opened->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        opened->ConnectUser(&editor, true);
        opened->CtrlSetValue(kPatterns, 2.0f); // custom
        opened->CtrlSetValue(kPatternSave, 0.0f);
        // The name that the loaded setting brought along is taken in the library, so a number is
        // added to it.
        CHECK(editor.m_sProposed == "Mine-1");

        TArpeggiator other({ { kGridControl, 1.0f } });
        REQUIRE(other->GetController(kPatterns)->SetValueFromString("Mine", CCTRLController::kModeHost));
        CHECK(KolxEqual(other.Get(CMidiArpeggiatorShell::kPropPattern), arp.Get(CMidiArpeggiatorShell::kPropPattern)));
        // Value 2 deletes the chosen pattern. The instance falls back to its own pattern, and a
        // new instance doesn't find the name any more.
        other->CtrlSetValue(kPatternSave, 2.0f);
        CHECK(text(other) == "Custom");
        CHECK(!TArpeggiator()->GetController(kPatterns)->SetValueFromString("Mine", CCTRLController::kModeHost));
    }
    SetPlatformConfig(before);
}

TEST_CASE("A pattern of one's own comes back as it was left, and what is automated behind a pattern counts")
{
    constexpr float kCustom = 2.0f, kFactory = 10000.0f;
    const KolxReleaseScope scope;
    TArpeggiator arp({ { kGridControl, 1.0f } });
    arp->SetProperty(MakePropertyID(CMidiArpeggiatorShell::kPropPattern), MakeGrooveDict(TArpGroove(8), 8).Get());
    // The length knob still stands at 1 here, as setting the property with 8 steps doesn't move
    // it. That is the 1 expected after this setting is loaded again.
    const std::vector<char> vOwn = SettingOf(*arp);
    arp->CtrlSetValue(kPatternLength, 6.0f);
    // The idle call comes first, so that work put off by automation is done and can't overwrite
    // the value after it was checked.
    const auto length = [&arp] {
        arp->Idle();
        return arp->CtrlValue(kPatternLength);
    };
    for (float fPattern : { kFactory, kFactory + 1.0f, kFactory }) {
        arp.Automate(kPatterns, fPattern);
        // No idle call lies between the two. The length that belongs to the pattern must not
        // replace the later automated one, even if that is the same 5 as in the round before.
        arp.Automate(kPatternLength, 5.0f); // again, too
        CHECK(length() == 5.0f);
    }
    arp.Automate(kPatterns, kCustom);
    CHECK(length() == 6.0f);
    // Away and back without an idle call in between: the own length of 6 must not be lost to that
    // of the factory pattern.
    arp.Automate(kPatterns, kFactory);
    arp.Automate(kPatterns, kCustom);
    CHECK(length() == 6.0f);

    arp.Automate(kPatterns, kFactory);
    const std::vector<char> vSaved = SettingOf(*arp);
    TArpeggiator other;
    REQUIRE(other->SetSettings(vSaved.data(), long(vSaved.size()), 0, nullptr) == 0);
    CHECK(other->CtrlValue(kPatterns) == kFactory);
    // Still pending when the setting is loaded. The setting is the later word and has to win over
    // it.
    arp.Automate(kPatterns, kFactory + 1.0f);
    REQUIRE(arp->SetSettings(vOwn.data(), long(vOwn.size()), 0, nullptr) == 0);
    CHECK(length() == 1.0f);
    CHECK(arp->CtrlValue(kPatterns) == kCustom);
    arp.Automate(kPatterns, kFactory);
    // Choosing a pattern must not switch the grid on again during the idle call when it was
    // switched off afterwards.
    arp.Automate(kGridControl, 0.0f);
    arp->Idle();
    CHECK(arp->CtrlValue(kGridControl) == 0.0f);
}

TEST_CASE("Each pattern that is drawn or captured is a change to save")
{
    const KolxReleaseScope scope;
    TArpeggiator arp({ { kGridControl, 1.0f }, { kLatch, 1.0f } });
    const auto draw = [&] {
        arp->SetProperty(MakePropertyID(CMidiArpeggiatorShell::kPropPattern), MakeGrooveDict(TArpGroove(8), 8).Get());
    };
    draw();
    arp.Chord({ 60, 64 });
    arp.Steps(4);
    // Saving clears the mark, a change sets it, and loading clears it again. As each round ends
    // with the pattern it began with, the drawn one equals the one already there and still has to
    // count as a change.
    for (int i = 0; i < 4; ++i) {
        const std::vector<char> vSetting = SettingOf(*arp);
        CHECK_FALSE(arp->IsSettingDirty());
        i % 2 ? draw() : arp.Press(kCapture);
        CHECK(arp->IsSettingDirty());
        REQUIRE(arp->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        CHECK_FALSE(arp->IsSettingDirty());
    }
}

TEST_CASE("A file of patterns that can't be read isn't lost when one is saved")
{
    const TFolder folder;
    const std::string sFile = (folder.m_Path / "ArpeggiatorGrooves.plist").string();
    // Breaks off in the middle of a key, so it can't be parsed. The temporary stream closes at the
    // end of the statement, which puts the 22 bytes on disk before the library opens the file.
    std::ofstream(sFile) << "<plist><dict><key>Mine";
    CDictionaryFile library;
    library.Open(CFileRef(sFile.c_str()));
    CHECK(!library.Read());
    CHECK(StoreGroove(library, "New", MakeGrooveDict(TArpGroove(2), 2, MakeUUID()).Get()));
    // The unreadable file is set aside under a numbered name with its 22 bytes, and the new
    // pattern goes into a fresh file that can be read.
    CHECK(std::filesystem::file_size(folder.m_Path / "ArpeggiatorGrooves unreadable 1.plist") == 22);
    CHECK(library.Read());
    CHECK(ReadGrooveDict(library.Find("New"))->size() == 2);
}
