/*
 * Plays events into MIDI effects and compares what they send with expected strings, times and
 * values. A test makes an effect from its factory, sets parameters by index, queues keys at the
 * current position and lets a block run; the sink then holds the output, which becomes a string
 * and a copied list. Queued events take effect with the next block, so a reset between a key and
 * that block makes the effect lose the key. Parameter indices belong to one effect each, which is
 * why the tests name them locally and the same number recurs with other meanings.
 */
#include "framework/TestHost.h"
#include "midi/MidiPlugInShell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/Collections.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <map>
#include <string>
#include <thread>

// The tests reach the effects through these factories and the common plug-in interface alone, so
// no header of a single effect is needed, and a parameter is a bare index.
CPlugInShell* NewInstanceCMidiChordTriggerShell();
CPlugInShell* NewInstanceCMidiFreezerShell();
CPlugInShell* NewInstanceCMidiMetronomeShell();
CPlugInShell* NewInstanceCMidiModifierShell();
CPlugInShell* NewInstanceCMidiModulationShell();
CPlugInShell* NewInstanceCMidiMonitorShell();
CPlugInShell* NewInstanceCMidiNoteRepeaterShell();
CPlugInShell* NewInstanceCMidiRandomizerShell();
CPlugInShell* NewInstanceCMidiTransposerShell();

namespace {
using S = CCTRLMIDICtrlSelect;

// Wraps one effect for a test, with the transport running from the start. Without that, the
// metronome's first block would have no beat to click on. Position, sink and transport are those
// of the base and are shared by the methods here.
struct TMidiEffect : CTestPlugIn
{
    explicit TMidiEffect(CPlugInShell* p) : CTestPlugIn(p, 0) { m_Transport.Play(); }
    void Set(int iIndex, float fValue) { m_pPlugIn->CtrlSetValue(iIndex, fValue); }
    // What a block sends: notes as their number, "-" in front of those that end, and other kinds in hexadecimal
    std::string Play(long lFrames = 512)
    {
        // Idle comes before the block, so what a block leaves for Idle to do shows after the next
        // Play at the earliest. Tests that need it therefore play twice or call Idle once more.
        m_pPlugIn->Idle();
        Run(lFrames);
        std::vector<CTestEventSink::TEvent>& vEvents = m_pEventSink->m_vEvents;
        std::string s;
        // Other kinds get "?" and their first data byte in decimal: a message of controller 7
        // gives "?7 ", pressure on key 60 gives "?60 ". Tests that need the channel, the time or
        // the second data byte read m_vLast instead.
        for (auto const& event : vEvents)
            s += (event.Kind() == 0x90   ? ""
                  : event.Kind() == 0x80 ? "-"
                                         : "?") +
                 std::to_string(event.GetData1()) + " ";
        // Copied before the sink is emptied, so that m_vLast holds the events of this block alone.
        // The next Play replaces it, and it is empty after a silent block.
        m_vLast = vEvents;
        vEvents.clear();
        return s;
    }
    // Takes effect at the first frame of the next block. A key that goes up is sent with velocity
    // 0.
    void Key(int iKey, bool bDown = true) { Note(m_lPosition, iKey, bDown ? 100 : 0); }
    std::vector<CTestEventSink::TEvent> m_vLast;
};
}

TEST_CASE("Chords are learnt from keys that are struck again, and after a clear")
{
    constexpr int kMulti = 1, kLearn = 5, kClear = 6;
    // Strikes the notes together and lets them go together, with a block after each step, so that
    // the effect sees the whole chord held before the first end. What both blocks send is thrown
    // away.
    const auto learn = [](TMidiEffect& trigger, std::initializer_list<int> notes) {
        for (int i : notes)
            trigger.Key(i);
        trigger.Play();
        for (int i : notes)
            trigger.Key(i, false);
        trigger.Play();
    };
    // The first block lets earlier settings take hold, and the last one ends the chord, so that
    // calls can follow each other. What is returned is the block in which the key goes down.
    const auto chord = [](TMidiEffect& trigger, int iKey) {
        trigger.Play();
        trigger.Key(iKey);
        const std::string s = trigger.Play();
        trigger.Key(iKey, false);
        trigger.Play();
        return s;
    };
    SUBCASE("Struck again, both notes go, and the next chord counts")
    {
        TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
        trigger.Set(kLearn, 1.0f);
        for (int i : { 60, 64 })
            trigger.Key(i);
        trigger.Play();
        // Each key goes up and down again within one block while the other is held, so at no
        // block's end are all keys up, and the chord isn't finished yet.
        for (int i : { 60, 64 }) {
            trigger.Key(i, false);
            trigger.Key(i);
            trigger.Play();
        }
        for (int i : { 60, 64 })
            trigger.Key(i, false);
        trigger.Play();
        learn(trigger, { 50, 53 });
        // In this mode a chord moves with the key: 50 and 53 are 3 apart, so 40 brings 40 and 43.
        // Had the first chord stayed, its distance of 4 would give 40 and 44.
        CHECK(chord(trigger, 40) == "40 43 ");
    }
    SUBCASE("Single: a clear ends what sounds and is forgotten")
    {
        TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
        trigger.Set(kLearn, 1.0f);
        for (int i : { 60, 64 })
            trigger.Key(i);
        trigger.Play();
        // The keys are still down here. Their notes must end at once, and the key ends that follow
        // must neither send anything more nor complete the chord that was dropped.
        trigger.Set(kClear, 1.0f);
        CHECK(trigger.Play() == "-60 -64 ");
        for (int i : { 60, 64 })
            trigger.Key(i, false);
        trigger.Play();
        learn(trigger, { 50, 53 });
        CHECK(chord(trigger, 40) == "40 43 ");
    }
    SUBCASE("Multi: the chosen key stays chosen")
    {
        TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
        trigger.Set(kMulti, 1.0f);
        trigger.Play();
        trigger.Set(kLearn, 1.0f);
        trigger.Play();
        // With several chords, the first key struck while learning chooses the key that will
        // trigger, and the next notes are its chord. The clear falls between the two.
        learn(trigger, { 50 });
        trigger.Set(kClear, 1.0f);
        trigger.Play();
        learn(trigger, { 65, 69 });
        trigger.Set(kLearn, 0.0f);
        trigger.Play();
        // Here the chord sounds as it was learnt, not moved to the key. If the clear had dropped
        // 50 as well, 65 and 69 wouldn't be found under it.
        CHECK(chord(trigger, 50) == "65 69 ");
    }
    SUBCASE("A setting that comes while a chord is being learnt stays as it was saved")
    {
        constexpr int kRangeLow = 2, kRangeHigh = 3;
        TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
        trigger.Set(kMulti, 1.0f);
        for (int i : { 48, 60 }) {
            trigger.Set(kLearn, 1.0f);
            trigger.Play();
            // The key first, then its chord: 48 gets 48 and 52, and 60 gets 60 and 64.
            learn(trigger, { i });
            learn(trigger, { i, i + 4 });
            trigger.Set(kLearn, 0.0f);
            trigger.Play();
            trigger.Play();
        }
        trigger.Set(kRangeLow, 40.0f);
        trigger.Set(kRangeHigh, 60.0f);
        const std::vector<char> vSetting = SettingOf(*trigger);
        trigger.Set(kLearn, 1.0f);
        trigger.Play();
        // These two are sounding as part of the learning when the setting arrives. They have to
        // end with it and must leave no trace in the loaded chords or the range.
        for (int i : { 50, 51 })
            trigger.Key(i);
        trigger.Play();
        REQUIRE(trigger->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        CHECK(trigger.Play() == "-50 -51 ");
        for (int i : { 50, 51 })
            trigger.Key(i, false);
        trigger.Play();
        CHECK(chord(trigger, 60) == "60 64 ");
        // Key 50 lies in the range from 40 to 60 but has no chord in the setting, so it is silent.
        // A note here would mean that the interrupted learning had been kept.
        CHECK(chord(trigger, 50) == "");
        CHECK(trigger->CtrlValue(kRangeLow) == 40.0f);
        CHECK(trigger->CtrlValue(kRangeHigh) == 60.0f);
    }
    SUBCASE("Only what was begun is ended: a low key has no room for the notes below it")
    {
        TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
        std::string s;
        // The second number is a key struck after the chosen one, with 0 for none. Since learn
        // throws away its own output, the string starts with the added key: 40 begins and is ended
        // when learning is switched off. The pass with key 5 must add nothing, not even the end of
        // a note that can't exist.
        for (auto [iKey, iAdded] : { std::pair(60, 40), { 5, 0 } }) {
            trigger.Set(kLearn, 1.0f);
            trigger.Play();
            learn(trigger, { iKey });
            if (iAdded)
                trigger.Key(iAdded);
            s += trigger.Play();
            trigger.Set(kLearn, 0.0f);
            s += trigger.Play() + trigger.Play();
        }
        CHECK(s == "40 -40 ");
    }
    SUBCASE("A chord whose end was lost doesn't outlive the next one of its key")
    {
        constexpr int kTranspose = 9;
        for (const bool bPanic : { false, true }) { // which has silenced it
            CAPTURE(bPanic);
            TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
            trigger.Set(kLearn, 1.0f);
            learn(trigger, { 60, 63 });
            trigger.Play();
            trigger.Key(40);
            CHECK(trigger.Play() == "40 43 ");
            if (bPanic) {
                // All Notes Off has silenced the receiver, so the old chord is over without any
                // ends. What the effect sends for it goes unchecked in the block after the
                // transposition.
                CMidiEvent<ZeroExtension> panic(trigger.m_lPosition, 0xB0, kCCAllNotesOff, 0);
                trigger->MidiEvent(&panic);
            } else {
                // No block runs between the key's end and the reset, so the effect never gets that
                // end and its chord still sounds.
                trigger.Key(40, false);
                trigger->Reset();
            }
            trigger.Set(kTranspose, 12.0f);
            trigger.Play();
            trigger.Key(40);
            CHECK(trigger.Play() == "52 55 ");
            trigger.Key(40, false);
            // The transposition by 12 makes old and new notes differ: 40 and 43 belong to the lost
            // chord, 52 and 55 to the new one. After a reset the end of the key has to cover both,
            // after a panic just the new one.
            CHECK(trigger.Play() == (bPanic ? "-52 -55 " : "-40 -43 -52 -55 "));
            if (bPanic) {
                trigger.Key(40, false); // the lost one comes after all, and may be a note of another chord
                CHECK(trigger.Play() == "");
            }
        }
    }
    SUBCASE("A key ends its chord whatever has become of its articulation and channel")
    {
        TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
        trigger.Set(kLearn, 1.0f);
        learn(trigger, { 60, 63 });
        trigger.Play();
        // Sends key 44 with a status of choice, whose low half is the channel: 0x91 is a note-on
        // and 0x81 a note-off on the second one. It returns what the block sends.
        const auto key = [&](uint8_t uStatus, uint8_t uArticulation, uint8_t uPort = 0) {
            CMidiEvent<ZeroExtension> event(trigger.m_lPosition, uStatus, 44, 100);
            event.articulation = uArticulation;
            event.m_uPort = uPort;
            trigger->MidiEvent(&event);
            return trigger.Play();
        };
        CHECK(key(0x90, 1) == "44 47 ");
        CHECK(key(0x80, 0) == "-44 -47 ");
        CHECK(key(0x90, 0) == "44 47 ");
        // The same key now sounds on two channels. The end on channel 1 takes the chord begun
        // there, and the one on channel 2, where nothing was begun, takes what is left.
        CHECK(key(0x91, 0) == "44 47 ");
        CHECK(key(0x81, 0) == "-44 -47 ");
        CHECK(key(0x82, 0) == "-44 -47 ");
        CHECK(trigger.m_vLast[0].Channel() == 0); // as it began
        key(0x90, 0);
        key(0x91, 0, 1); // on another keyboard
        // Key 44 is also held on port 0, channel 0. The end has to find the chord of its own port,
        // although its articulation differs from that of the start.
        CHECK(key(0x81, 1, 1) == "-44 -47 ");
        CHECK(trigger.m_vLast[0].Channel() == 1);
    }
}

TEST_CASE("Chord Trigger: either mode keeps its range")
{
    constexpr int kMulti = 1, kRangeLow = 2, kRangeHigh = 3, kLearn = 5;
    // Chooses a key, then gives it itself and the note 7 above. The mode is set just before
    // learning is switched off, so a value other than the current one tests a change of mode in
    // the middle of learning. The two blocks at the end let both settings settle.
    const auto learn = [](TMidiEffect& trigger, int iKey, float fMultiAtTheEnd) { // a fifth
        trigger.Set(kLearn, 1.0f);
        trigger.Play();
        for (std::vector<int> const& vKeys : { std::vector{ iKey }, { iKey, iKey + 7 } })
            for (bool bDown : { true, false }) {
                for (int i : vKeys)
                    trigger.Key(i, bDown);
                trigger.Play();
            }
        trigger.Set(kMulti, fMultiAtTheEnd);
        trigger.Set(kLearn, 0.0f);
        trigger.Play();
        trigger.Play();
    };
    // Reads both modes by switching between them, which leaves the trigger in Single. Callers that
    // go on with Multi have to choose it again.
    const auto ranges = [](TMidiEffect& trigger) { // Multi, Single
        std::string s;
        for (float fMulti : { 1.0f, 0.0f }) {
            trigger.Set(kMulti, fMulti);
            for (int i : { kRangeLow, kRangeHigh })
                s += std::to_string(int(trigger->CtrlValue(i))) + " ";
        }
        return s;
    };
    TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
    trigger.Set(kMulti, 1.0f);
    SUBCASE("Another mode ends the learning")
    {
        learn(trigger, 72, 0.0f);
        CHECK(ranges(trigger) == "72 83 36 59 ");
        // The trigger is in Single after ranges, so Multi must come back before its low end can
        // move to 40. The learning that follows starts in Single and must change neither range.
        trigger.Set(kMulti, 1.0f);
        trigger.Set(kRangeLow, 40.0f);
        trigger.Set(kMulti, 0.0f);
        learn(trigger, 60, 1.0f);
        CHECK(ranges(trigger) == "40 83 36 59 ");
    }
    SUBCASE("Saved, also while learning")
    {
        learn(trigger, 72, 1.0f);
        trigger.Set(kRangeLow, 30.0f);
        trigger.Set(kMulti, 0.0f);
        trigger.Set(kRangeHigh, 80.0f);
        // Saves once in each mode with learning switched on. Either setting has to carry both
        // ranges, whichever mode was active.
        for (float fMulti : { 0.0f, 1.0f }) {
            trigger.Set(kMulti, fMulti);
            trigger.Set(kLearn, 1.0f);
            std::vector<char> vSetting = SettingOf(*trigger);
            TMidiEffect loaded(NewInstanceCMidiChordTriggerShell());
            REQUIRE(loaded->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
            CHECK(ranges(loaded) == "30 83 36 80 ");
            // Older settings end behind the chords
            vSetting.resize(vSetting.size() - 16);
            // The setting begins with its own size in four bytes, so a shortened copy needs the
            // new size written there before it can be loaded.
            const uint32_t uSize = uint32_t(vSetting.size());
            std::copy_n(reinterpret_cast<char const*>(&uSize), 4, vSetting.begin());
            REQUIRE(loaded->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
            // Without the last 16 bytes just the range of the saved mode comes through: the low
            // end of 30 if that was Multi, the high end of 80 if it was Single. The other mode
            // reads 36 to 59 or 72 to 83, although this instance had other values before.
            CHECK(ranges(loaded) == (fMulti ? "30 83 36 59 " : "72 83 36 80 "));
        }
    }
    SUBCASE("Automated, it counts from the next key on")
    {
        learn(trigger, 72, 1.0f);
        // Sets the parameters from a second thread, as automation may. The join makes sure that
        // all three are in before the key is struck.
        std::thread([&] {
            trigger.Set(kMulti, 0.0f);
            trigger.Set(kMulti, 1.0f);
            trigger.Set(kRangeLow, 73.0f);
        }).join();
        trigger.Key(72);
        // Run instead of Play, because Play would call Idle first. The new range has to hold in
        // the block without that help.
        trigger.Run(512);
        // With the low end at 73, key 72 is outside and sends one note. At the old low end of 72
        // it would start its fifth, which is two.
        CHECK(trigger.m_pEventSink->m_vEvents.size() == 1);
        CHECK(ranges(trigger) == "73 83 36 59 ");
    }
}

TEST_CASE("Modifier, Randomizer: notes whose ends a reset has lost don't hang, and held keys sound on")
{
    // The end of the key and the reset come without a block between them, so the effect sees the
    // reset but not the end. The string holds what the key started, followed by what the reset
    // brings.
    const auto lose = [](TMidiEffect& effect) {
        effect.Key(60);
        const std::string s = effect.Play();
        effect.Key(60, false);
        effect->Reset();
        return s + effect.Play();
    };
    TMidiEffect randomizer(NewInstanceCMidiRandomizerShell()), modifier(NewInstanceCMidiModifierShell());
    randomizer.Set(1, float(S::kNoteNumber));
    randomizer.Set(7, 12.0f);
    // The note is 60 + 12 = 72. No end for 72 could be expected from the key any more, so the
    // reset has to send it.
    CHECK(lose(randomizer) == "72 -72 ");
    modifier.Set(1, 1.0f);
    modifier.Set(2, float(S::kNoteNumber));
    CHECK(lose(modifier) == "60 "); // as far as it knows, the key is still down
    // The wheel supplies the note number from now on, so key 60 gives 72. Its next end has to take
    // two notes with it: the 60 left from before the reset and the new 72.
    CMidiEvent<ZeroExtension> wheel(modifier.m_lPosition, 0xB0, 1, 72);
    modifier->MidiEvent(&wheel);
    modifier.Key(60);
    CHECK(modifier.Play() == "72 ");
    modifier.Key(60, false);
    CHECK(modifier.Play() == "-60 -72 ");
    // With the wheel at 72 the note's number differs from that of its key, and this time the reset
    // ends it.
    CHECK(lose(modifier) == "72 -72 ");
}

TEST_CASE("Pressure on a key goes to the notes that the key has started")
{
    // Pressure is sent for the key that was struck, 48. The effect has to send it on for the notes
    // that sound instead, since a receiver knows no note 48 if the key was moved.
    const auto press = [](TMidiEffect& effect) {
        effect.Key(48);
        effect.Play();
        CMidiEvent<ZeroExtension> pressure(effect.m_lPosition, 0xA0, 48, 100);
        effect->MidiEvent(&pressure);
        return effect.Play();
    };
    TMidiEffect transposer(NewInstanceCMidiTransposerShell()), randomizer(NewInstanceCMidiRandomizerShell()),
        modifier(NewInstanceCMidiModifierShell()), chords(NewInstanceCMidiChordTriggerShell());
    transposer.Set(1, 12.0f);
    // 48 + 12 = 60, so the pressure must arrive at 60.
    CHECK(press(transposer) == "?60 ");
    randomizer.Set(1, float(S::kNoteNumber));
    randomizer.Set(7, 12.0f);
    CHECK(press(randomizer) == "?60 ");
    modifier.Set(1, 1.0f);
    modifier.Set(2, float(S::kNoteNumber));
    // The wheel's value becomes the note number, so key 48 sounds as 60.
    CMidiEvent<ZeroExtension> wheel(modifier.m_lPosition, 0xB0, 1, 60);
    modifier->MidiEvent(&wheel);
    CHECK(press(modifier) == "?60 ");
    chords.Set(5, 1.0f); // learns
    for (bool bDown : { true, false }) {
        for (int i : { 60, 64 })
            chords.Key(i, bDown);
        chords.Play();
    }
    chords.Play();
    // The learnt chord spans 4, so key 48 has started 48 and 52, and each gets the pressure.
    CHECK(press(chords) == "?48 ?52 ");
}

TEST_CASE("Modifier: another input forgets what came from the last one")
{
    TMidiEffect modifier(NewInstanceCMidiModifierShell());
    constexpr int kBalance = 8;
    // The same effect goes through all outputs, so a value left over from one pass would also show
    // in the next.
    for (int iOutput : { int(S::kVelocity), int(S::kTuning), int(S::kPitchBend), kBalance }) {
        CAPTURE(iOutput);
        modifier.Set(1, 1.0f);
        modifier.Set(2, float(iOutput));
        modifier.Play();
        CMidiEvent<ZeroExtension> wheel(modifier.m_lPosition, 0xB0, 1, 20);
        modifier->MidiEvent(&wheel);
        modifier.Play();
        // Controller 11 becomes the input, but none has come in yet. The wheel's 20 must no longer
        // count: the note keeps its velocity of 100 and isn't detuned. Pitch bend and balance hold
        // on in the receiver, so a message with the middle value, 64, has to come before the note.
        modifier.Set(1, 11.0f);
        modifier.Key(60);
        modifier.Play();
        REQUIRE(!modifier.m_vLast.empty());
        CHECK(modifier.m_vLast.back().GetData2() == 100);
        CHECK(modifier.m_vLast.back().m_iDetune == 0);
        // centred
        CHECK((modifier.m_vLast.front().GetData2() == 64) == (iOutput == S::kPitchBend || iOutput == kBalance));
        modifier.Key(60, false);
        modifier.Play();
    }
}

TEST_CASE("Modifier: a tuning outlives a bypass")
{
    constexpr int kInput = 1, kOutput = 2;
    TMidiEffect modifier(NewInstanceCMidiModifierShell());
    modifier.Set(kInput, 1.0f);
    modifier.Set(kOutput, float(S::kTuning));
    modifier.Play();
    CMidiEvent<ZeroExtension> wheel(modifier.m_lPosition, 0xB0, 1, 127);
    modifier->MidiEvent(&wheel);
    // The wheel isn't moved again. The second pass starts after a bypass and still has to send the
    // note with the full detune of 100.
    for (int i = 0; i < 2; ++i) {
        modifier.Play();
        modifier.Key(60);
        modifier.Play();
        REQUIRE(modifier.m_vLast.size() == 1);
        CHECK(modifier.m_vLast[0].m_iDetune == 100);
        modifier.Key(60, false);
        modifier->SetBypass();
        modifier.Play();
        modifier->ClrBypass();
    }
}

TEST_CASE("Modulator: knobs are moved all the time, the channel goes back, and editors see its times")
{
    constexpr int kLfoOn = 1, kShape = 4, kRate = 6, kLfoTo = 19, kChannel = 22;
    constexpr long kRateProperty = 1003, kLengthProperty = 1004;
    const KolxReleaseScope scope;
    TMidiEffect modulator(NewInstanceCMidiModulationShell());
    CHECK(DoubleFromKolxNumber(modulator->GetProperty(MakePropertyID(kLengthProperty))) == 3000.0);
    modulator.Set(kRate, 5.0f);
    modulator.Play();
    // The comparison is relative, with doctest's scale of 1 added: 0.1 * (1 + 5) lets the rate be
    // 0.6 below 5.
    CHECK(DoubleFromKolxNumber(modulator->GetProperty(MakePropertyID(kRateProperty))) ==
          doctest::Approx(5.0).epsilon(0.1));

    modulator.Set(kLfoOn, 1.0f);
    modulator.Set(kLfoTo, float(S::kPitchBend));
    // The parameter counts channels from 1, events count from 0, so 5 arrives as 4. With -1 the
    // output must return to channel 0 instead of staying on the last one.
    for (const auto& [fChannel, iExpected] : { std::pair(5.0f, 4), { -1.0f, 0 } }) {
        modulator.Set(kChannel, fChannel);
        modulator.Play();
        modulator.Play(2048);
        REQUIRE(!modulator.m_vLast.empty());
        CHECK(modulator.m_vLast.back().Channel() == iExpected);
    }

    const auto pTarget = KolxAdopt(__KolxDictionary::CreateMutable());
    for (auto const& [pKey, l] : { std::pair("FaderEventID", 0x50L), { "FaderEventCtrlIndex", 7L } })
        pTarget->Put(pKey, KolxNumberWithLong(l));
    static_cast<CMidiPlugInShell&>(*modulator).SetFaderEventDict(0, pTarget.Get());
    // At a rate of 0.1 a cycle takes 10 seconds, while the block of 4096 frames lasts less than a
    // tenth of one, so a pulse has no news to send.
    modulator.Set(kShape, 2.0f); // a pulse: the same value for long
    modulator.Set(kRate, 0.1f);
    modulator.Set(kLfoTo, float(S::kLearned));
    modulator.Play();
    modulator.Play(4096);
    // 4096 / 16 = 256: a learned fader has to get an event every 256 frames on average, even
    // though its value stays the same.
    CHECK(modulator.m_vLast.size() >= 16);
}

TEST_CASE("Modulator: steps begin at the wave's top and hold their value")
{
    constexpr int kLfoOn = 1, kEnvOn = 2, kShape = 4, kRate = 6, kEnvToAmp = 8, kSteps = 9, kLevel = 18, kLfoTo = 19;
    constexpr long kGraphProperty = 1000;
    // Values run from 0 to 127 as 63.5 * (f + 1) for a wave f from -1 to 1. With three steps, a
    // line that falls from 1 to -1 in half a cycle is at -1/3 after a third, and 63.5 * 2/3 is
    // about 42. The last step lies as far before the next top and has the same value.
    const struct
    {
        float m_fShape, m_fSteps, m_fRate;
        std::vector<int> m_vValues; // of a cycle, from the top on
    } aCases[] = {
        { 0, 2, 1, { 127, 0 } },      { 1, 2, 1, { 127, 0 } },         { 0, 2, 9, { 127, 0 } },
        { 0, 3, 1, { 127, 42, 42 } }, { 0, 4, 1, { 127, 64, 0, 64 } }, { 1, 4, 3, { 127, 64, 0, 64 } },
    };
    for (auto const& test : aCases)
        for (bool bEnvelope : { false, true }) {
            CAPTURE(test.m_fShape);
            CAPTURE(test.m_fSteps);
            CAPTURE(test.m_fRate);
            CAPTURE(bEnvelope);
            TMidiEffect modulator(NewInstanceCMidiModulationShell());
            for (auto [i, f] : { std::pair(kShape, test.m_fShape),
                                 { kSteps, test.m_fSteps },
                                 { kRate, test.m_fRate },
                                 { kLevel, 1.0f },
                                 { kLfoTo, 1.0f },
                                 { kEnvToAmp, -50.0f },
                                 { kLfoOn, 1.0f } })
                modulator.Set(i, f);
            modulator.Set(kEnvOn, bEnvelope);
            // The envelope needs a key to start it, the LFO does not.
            if (bEnvelope)
                modulator.Key(60);
            std::vector<int> vValues;
            // 280 blocks of 512 frames are just under 3 seconds, nearly three cycles at the
            // slowest rate of 1, so a whole cycle fits behind the first top.
            for (int i = 0; i < 280; ++i) {
                modulator.Play();
                for (auto const& event : modulator.m_vLast)
                    if (event.Kind() == 0xB0)
                        vValues.push_back(event.GetData2());
            }
            if (bEnvelope) { // which rises and falls for 3 seconds, and takes its share with each step
                // One value for each step, with two to spare: 4 steps at a rate of 3 may send 4 *
                // 3 * 3 + 2 = 38. An envelope that moved the value between the steps would send
                // many more.
                CHECK(long(vValues.size()) <= std::lround(test.m_fSteps * test.m_fRate * 3.0f) + 2);
                continue;
            }
            // Looks for a top, as the first values may come from the middle of a cycle. 126 leaves
            // room for rounding.
            const auto top = std::find_if(vValues.begin(), vValues.end(), [](int i) { return i >= 126; });
            // Without a whole cycle behind the top, the loop below would read past the end of the
            // list. The check reports it, and the case is left.
            if (const bool bWhole = vValues.end() - top >= long(test.m_vValues.size()); !bWhole) {
                CHECK(bWhole);
                continue;
            }
            // i counts steps and k the values that were sent. A step with the value of the one
            // before it has no event of its own, so k stays behind: 127, 42, 42 needs two events.
            for (size_t i = 0, k = 0; i < test.m_vValues.size(); ++i) {
                if (i > 0 && test.m_vValues[i] == test.m_vValues[i - 1]) // not sent again, or nearly the same
                    continue;
                CHECK(std::abs(top[long(k++)] - test.m_vValues[i]) <= 1);
            }
            // The editor's graph of two cycles shows the same; the first top is a quarter of a cycle behind its start
            const KolxReleaseScope scope;
            const VXPlugInUserDataCpp_Data graph(modulator->GetProperty(MakePropertyID(kGraphProperty)));
            // The data are floats for two cycles, so half their number is one cycle.
            const size_t uCycle = graph.GetLength() / sizeof(float) / 2;
            for (size_t i = 0, n = test.m_vValues.size(); i < n; ++i) {
                // Reads the middle of each step, away from its edges. For a cycle of 100 points
                // and two steps the places are 25 + 25 = 50 and 25 + 75 = 100. The last place is
                // less than 1.25 cycles from the start and so within the two.
                const float f =
                    static_cast<float const*>(graph.GetBytes())[uCycle / 4 + (2 * i + 1) * uCycle / (2 * n)];
                CHECK(std::abs(63.5f * (f + 1.0f) - float(test.m_vValues[i])) <= 2.0f);
            }
        }
}

TEST_CASE("Modulator: LFO and envelope stay in time, whatever starts the other one, and through a bypass")
{
    enum EParam {
        kLfoOn = 1,
        kEnvOn,
        kSync,
        kRate = 6,
        kLfoTrigger = 11,
        kEnvTrigger,
        kEnvSteps = 17,
        kLfoLevel,
        kLfoTo,
        kEnvLevel,
        kEnvTo
    };
    enum EDisturbance { kNothing, kChords, kBypass };
    // When the LFO has last begun to rise above the middle, and the values of the envelope with their times
    const auto play = [&](EDisturbance eDisturbance, bool bEnvelope) {
        TMidiEffect modulator(NewInstanceCMidiModulationShell());
        // Play empties the sink with clear, which keeps this capacity, so the list need not grow
        // while blocks are running.
        modulator.m_pEventSink->m_vEvents.reserve(10000);
        for (auto [i, f] : { std::pair(kSync, 1.0f), { kRate, 0.25f }, { kLfoLevel, 1.0f }, { kEnvLevel, 1.0f } })
            modulator.Set(i, f);
        // Controller 1 becomes the target of the generator that is being watched.
        modulator.Set(bEnvelope ? kEnvTo : kLfoTo, 1.0f);
        modulator.Set(kEnvSteps, 4.0f);
        modulator.Set(kLfoTrigger, bEnvelope); // with each note
        modulator.Set(kEnvTrigger, bEnvelope); // with the first one only
        modulator.Set(kLfoOn, 1.0f);
        modulator.Set(kEnvOn, 1.0f);
        modulator.Key(20);
        std::vector<std::pair<double, int>> vValues;
        int iLast = 0;
        for (int i = 0; i < 400; ++i) {
            // Four notes strike in every fourth block, 100 frames into it, and are not released by
            // the test. They are what may start one generator and must not disturb the other.
            if (i % 4 == 3 && eDisturbance == kChords)
                for (int iKey : { 60, 64, 67, 71 })
                    modulator.Note(modulator.m_lPosition + 100, iKey, 100);
            // The bypass lasts from block 100 to 165, which is 65 * 512 = 33280 frames or about
            // 1.39 beats. As that isn't a whole number of cycles, an LFO that stood still
            // meanwhile would be out of step by far more than the 0.01 seconds allowed.
            if (i == 100 && eDisturbance == kBypass)
                modulator->SetBypass();
            if (i == 165)
                modulator->ClrBypass();
            modulator.Play();
            for (auto const& event : modulator.m_vLast) {
                if (event.Kind() != 0xB0)
                    continue;
                // The exchange stores the new value and yields the one before it, so a rise
                // through 64 is counted once and not again while the LFO stays above.
                const int iValue = event.GetData2(), iBefore = std::exchange(iLast, iValue);
                if (bEnvelope ? iValue > 1 : iBefore < 64 && iValue >= 64)
                    vValues.push_back({ double(event.m_lTime) / 48000.0, iValue });
            }
        }
        return vValues;
    };
    for (EDisturbance eDisturbance : { kChords, kBypass }) {
        CAPTURE(int(eDisturbance));
        // Compares the last rise of the run, where a shift from any earlier disturbance would
        // still show.
        CHECK(std::abs(play(eDisturbance, false).back().first - play(kNothing, false).back().first) < 0.01);
    }
    const auto vSteps = play(kNothing, true), vWithChords = play(kChords, true);
    // Three values above 1 come from the four steps. If a chord started the envelope again, there
    // would be more of them, or later ones.
    REQUIRE(vSteps.size() == 3);
    REQUIRE(vWithChords.size() == 3);
    for (size_t i = 0; i < 3; ++i) {
        CHECK(std::abs(vWithChords[i].first - vSteps[i].first) < 0.02);
        CHECK(std::abs(vWithChords[i].second - vSteps[i].second) <= 1);
    }
}

TEST_CASE("Modulator: each cycle of the LFO starts the envelope, also one that is as long")
{
    enum EParam {
        kLfoOn = 1, kEnvOn, kSync, kRate = 6, kEnvTrigger = 12, kAttack = 14, kHold, kRelease, kEnvLevel = 20, kEnvTo,
        kEnvSync = 27
    };
    TMidiEffect modulator(NewInstanceCMidiModulationShell());
    // Attack, hold and release add up to 0.0625 + 0.0625 + 0.125 = 0.25, exactly the length of an
    // LFO cycle. Each start thus falls on the moment at which the envelope ends, and must not be
    // missed for that.
    for (auto [i, f] : { std::pair(kSync, 1.0f),
                         { kEnvSync, 1.0f },
                         { kRate, 0.25f },
                         { kAttack, 0.0625f },
                         { kHold, 0.0625f },
                         { kRelease, 0.125f },
                         { kEnvTrigger, 2.0f },
                         { kEnvLevel, 1.0f },
                         { kEnvTo, 1.0f },
                         { kLfoOn, 1.0f },
                         { kEnvOn, 1.0f } })
        modulator.Set(i, f);
    int iPeaks = 0;
    // Goes up above 100 and down below 20. The gap keeps small steps near one limit from being
    // counted as several peaks.
    bool bUp = false;
    while (modulator.m_lPosition < 8 * 24000) {
        modulator.Play();
        for (auto const& event : modulator.m_vLast)
            if (const int i = event.GetData2(); bUp ? i < 20 : i > 100) {
                iPeaks += !bUp;
                bUp = !bUp;
            }
    }
    // One peak for each beat of 24000 frames. An envelope that missed a start because it was still
    // busy would give fewer.
    CHECK(iPeaks == 8);
}

TEST_CASE("Modulator: a value that goes on after a reset is sent again")
{
    constexpr int kLfoOn = 1, kShape = 4, kRate = 6, kLfoTo = 19;
    constexpr float kPulse = 2.0f;
    TMidiEffect modulator(NewInstanceCMidiModulationShell());
    for (auto [i, f] : { std::pair(kShape, kPulse), { kRate, 0.1f }, { kLfoTo, 7.0f }, { kLfoOn, 1.0f } })
        modulator.Set(i, f);
    CHECK(modulator.Play() == "?7 ");
    // The pulse holds its value for seconds, so a second block has nothing to send. That makes the
    // repeat after the reset the effect's own doing and not a change of the wave.
    CHECK(modulator.Play() == "");
    modulator->Reset(); // instruments are at full volume again
    CHECK(modulator.Play() == "?7 ");
}

TEST_CASE("Modulator: another channel leaves the old one in tune, and an envelope that was switched off is over")
{
    constexpr int kLfoOn = 1, kEnvOn = 2, kEnvSteps = 17, kLfoTo = 19, kEnvTo = 21, kChannel = 22;
    TMidiEffect modulator(NewInstanceCMidiModulationShell());
    for (auto [i, f] : { std::pair(kChannel, 1.0f), { kLfoTo, float(S::kPitchBend) }, { kLfoOn, 1.0f } })
        modulator.Set(i, f);
    modulator.Play();
    // The old channel would stay bent if the output just moved away. So its pitch bend goes back
    // to the middle, 64 in the upper byte, before the first event on the new channel.
    modulator.Set(kChannel, 3.0f);
    modulator.Play();
    REQUIRE(modulator.m_vLast.size() >= 2);
    CHECK(modulator.m_vLast[0].Channel() == 0);
    CHECK(modulator.m_vLast[0].GetData2() == 64);
    CHECK(modulator.m_vLast[1].Channel() == 2);

    modulator.Set(kLfoOn, 0.0f);
    for (auto [i, f] : { std::pair(kEnvTo, 1.0f), { kEnvSteps, 2.0f }, { kEnvOn, 1.0f } })
        modulator.Set(i, f);
    modulator.Play();
    modulator.Key(60);
    // 150 blocks are 1.6 seconds, which is in the middle of the envelope.
    for (int i = 0; i < 150; ++i) // while it is up
        modulator.Play();
    // Off and on again without a new key. The envelope must not carry on where it was, so the last
    // value is 0.
    for (float fOn : { 0.0f, 1.0f }) {
        modulator.Set(kEnvOn, fOn);
        modulator.Play();
    }
    REQUIRE(!modulator.m_vLast.empty());
    CHECK(modulator.m_vLast.back().GetData2() == 0);
}

TEST_CASE("Modulator: what comes in on another channel is news, and so is what the other generator left there")
{
    constexpr int kLfoOn = 1, kEnvOn = 2, kLfoLevel = 18, kLfoTo = 19, kEnvLevel = 20, kEnvTo = 21, kEnvOffset = 25;
    TMidiEffect modulator(NewInstanceCMidiModulationShell());
    for (auto [i, f] :
         { std::pair(kLfoLevel, 0.0f), { kLfoTo, 7.0f }, { kEnvLevel, 0.0f }, { kEnvTo, 7.0f }, { kLfoOn, 1.0f } })
        modulator.Set(i, f);
    modulator.Play();
    // Sends a volume and tells whether exactly one event comes out, with the same channel and
    // value. At level 0 the LFO adds nothing to it.
    const auto volume = [&](int iChannel, int iValue) {
        CMidiEvent<ZeroExtension> event(modulator.m_lPosition, uint8_t(0xB0 | iChannel), 7, iValue);
        modulator->MidiEvent(&event);
        modulator.Play();
        return modulator.m_vLast.size() == 1 && modulator.m_vLast[0].Channel() == iChannel &&
               modulator.m_vLast[0].GetData2() == iValue;
    };
    CHECK(volume(0, 100));
    // The same value as before, but on another channel. If the effect compared it with the last
    // value sent anywhere, it would hold it back.
    CHECK(volume(1, 100));
    CHECK(volume(0, 20));
    // Switched off, the LFO leaves the envelope's offset there
    modulator.Set(kLfoOn, 0.0f);
    modulator.Set(kEnvOffset, 64.0f);
    modulator.Set(kEnvOn, 1.0f);
    int iLast = -1;
    // While the LFO is on, both generators write to the same controller. After it is off, the
    // envelope has to send its value again, although it hasn't changed from its own point of view.
    for (float fLfoOn : { 0.0f, 1.0f, 0.0f }) {
        modulator.Set(kLfoOn, fLfoOn);
        for (int i = 0; i < 3; ++i) {
            modulator.Play();
            // Keeps the value of the last block that sent anything, which is what the receiver
            // still has.
            iLast = modulator.m_vLast.empty() ? iLast : modulator.m_vLast.back().GetData2();
        }
    }
    // The last volume on channel 0 was 20, and the envelope adds its offset of 64.
    CHECK(iLast == 84);
}

TEST_CASE("Randomizer: a seed's sequence goes on when another kind of event is chosen for a while")
{
    constexpr int kType = 1, kSeed = 2, kAmount = 5;
    const auto play = [&](bool bChanges) {
        TMidiEffect randomizer(NewInstanceCMidiRandomizerShell());
        randomizer.Set(kType, 1.0f);
        randomizer.Set(kSeed, 7.0f);
        randomizer.Set(kAmount, 60.0f);
        std::string s;
        for (int i = 0; i < 20; ++i) {
            // In passes 4, 9, 14 and 19 the type changes to 11 and back, with a block each and no
            // event to randomize. These blocks must not use up numbers of the seed's sequence, or
            // the later values would differ from the run without changes.
            if (bChanges && i % 5 == 4)
                for (float fType : { 11.0f, 1.0f }) {
                    randomizer.Set(kType, fType);
                    randomizer.Play();
                }
            CMidiEvent<ZeroExtension> event(randomizer.m_lPosition, 0xB0, 1, 64);
            randomizer->MidiEvent(&event);
            randomizer.Play();
            s += std::to_string(randomizer.m_vLast.back().GetData2()) + " ";
        }
        return s;
    };
    CHECK(play(true) == play(false));
}

TEST_CASE("Metronome: every beat clicks once, with the accents of the bars, also in cycles")
{
    constexpr int kBarNote = 91;
    // A 1 marks the first beat of a bar of four. A cycle from beat 2 to 7 plays 2, 3, 4, 5, 6, of
    // which just 4 begins a bar, hence "00100". Start and end of 0 mean no cycle, and the string
    // is one bar.
    const struct
    {
        float m_fFs;
        double m_dTempo, m_dCycleStart, m_dCycleEnd;
        std::string m_sAccents; // of a cycle
    } aCases[] = {
        { 48000, 120, 0, 0, "1000" },     { 44100, 160, 0, 0, "1000" },  { 48000, 120, 0, 2, "10" },
        { 48000, 130, 0, 2, "10" },       { 44100, 133.7, 1, 4, "000" }, { 48000, 97, 2, 7, "00100" },
        { 44100, 160, 3, 10, "0100010" },
    };
    for (auto const& test : aCases)
        for (long lBlock : { 64, 100, 480, 512 }) {
            CAPTURE(test.m_dTempo);
            CAPTURE(test.m_dCycleEnd);
            CAPTURE(lBlock);
            // Made directly, since TMidiEffect offers no sampling rate and empties the sink after
            // each block. Here the events of the whole run are kept.
            CTestPlugIn metronome(NewInstanceCMidiMetronomeShell(), 0, test.m_fFs);
            metronome.m_Transport.SetTempo(test.m_dTempo);
            metronome.m_Transport.SetCycle(test.m_dCycleStart, test.m_dCycleEnd);
            metronome.m_Transport.JumpTo(test.m_dCycleStart);
            metronome.m_Transport.Play();
            metronome.Run(lBlock);
            // Often not a whole number: 60 * 44100 / 160 = 16537.5 frames. So a click may be up to
            // one frame away from its exact place.
            const double dBeat = 60.0 * double(test.m_fFs) / test.m_dTempo;
            const long lStart = metronome.m_lPosition - lBlock;
            constexpr int kBeats = 150;
            // Stops half a beat before click number 151, so that the end of the run can't fall on
            // a click. The largest block, 512 frames, is much shorter than that half beat.
            while (double(metronome.m_lPosition - lStart) < (kBeats - 0.5) * dBeat)
                metronome.Run(lBlock);
            int iBeat = 0, iWrong = 0;
            for (auto const& event : metronome.m_pEventSink->m_vEvents)
                if (IsNoteOn(event)) {
                    // Each click is wrong if its time or its accent is. Times are compared with
                    // the start and not with the click before, so that an error that grows from
                    // cycle to cycle shows.
                    iWrong += std::abs(double(event.m_lTime - lStart) - iBeat * dBeat) > 1.0 ||
                              (event.GetData1() == kBarNote) !=
                                  (test.m_sAccents[size_t(iBeat) % test.m_sAccents.size()] == '1');
                    ++iBeat;
                }
            CHECK(iBeat == kBeats);
            CHECK(iWrong == 0);
        }
}

TEST_CASE("Metronome: a reset ends the click that sounds, and nothing else")
{
    TMidiEffect metronome(NewInstanceCMidiMetronomeShell());
    metronome.Key(60);
    CHECK(metronome.Play() == "60 91 ");
    // With the transport stopped no further click begins, so what the next blocks send comes from
    // the reset and the key alone.
    metronome.m_Transport.Stop();
    metronome->Reset();
    CHECK(metronome.Play() == "-91 ");
    // The click has ended already, so a second reset must not end it again, and the played 60 has
    // to wait for its own key.
    metronome->Reset();
    metronome.Key(60, false);
    CHECK(metronome.Play(4096) == "-60 ");
}

// The notes of the region that the freezer has: number, place and length each
static std::string TakeRegion(TMidiEffect& freezer)
{
    constexpr long kRegion = 1001;
    const KolxReleaseScope scope;
    // Without a region the property isn't a dictionary, and the result is an empty string. Places
    // are frames from the region's first note.
    auto const* const pRegion = KolxCast<__KolxDictionary>(freezer->GetProperty(MakePropertyID(kRegion)));
    if (!pRegion)
        return "";
    auto const* const pEvents = KolxCast<__KolxArray>(pRegion->Get("Events"));
    std::string s;
    for (long i = 0; i < pEvents->Count(); ++i)
        for (char const* pKey : { "MB1", "Pos", "Length" })
            s += std::to_string(IntFromKolxNumber(KolxCast<__KolxDictionary>(pEvents->At(i))->Get(pKey))) + " ";
    return s;
}

TEST_CASE("Freezer: what is held when the recording ends is in the region, which begins with its first note")
{
    constexpr int kRecord = 1;
    enum EEnd { kByHand, kWithTheChord, kWithTheSong };
    for (EEnd eEnd : { kByHand, kWithTheChord, kWithTheSong }) {
        CAPTURE(int(eEnd));
        TMidiEffect freezer(NewInstanceCMidiFreezerShell());
        // This key goes down before the recording begins. Its end falls into the recording, but a
        // note without a start there mustn't appear in the region.
        freezer.Key(40); // ends within the recording
        freezer.Play();
        freezer.Set(kRecord, 1.0f);
        freezer.Key(40, false);
        freezer.Play();
        for (int i = 0; i < 2; ++i) { // the second region follows the first
            // A long silence before the first note, which must not count: the note's place is
            // still 0.
            freezer.Play(5000);
            freezer.Key(60);
            freezer.Play();
            freezer.Key(60, false);
            // The comma runs a block first, so that the key's end is recorded, then reads the
            // region. The second pass leaves the end to the next block, in which 64 begins as
            // well.
            if (i == 0)
                CHECK((freezer.Play(), TakeRegion(freezer)) == "60 0 512 ");
        }
        freezer.Key(64);
        freezer.Play();
        // The chord's end comes 100 frames into the block in which the recording stops, so 64
        // lasts 512 + 100 = 612. In the other two cases it is cut at the end of the recording,
        // after 512.
        if (eEnd == kWithTheChord)
            freezer.Note(freezer.m_lPosition + 100, 64, 0);
        if (eEnd == kWithTheSong) {
            // The key's end is lost with the reset, as no block runs between them. The note still
            // needs a length in the region.
            freezer.Key(64, false);
            freezer->Reset();
        }
        freezer.Set(kRecord, 0.0f);
        freezer.Play();
        CHECK(TakeRegion(freezer) == (eEnd == kWithTheChord ? "60 0 512 64 512 612 " : "60 0 512 64 512 512 "));
    }
}

TEST_CASE("Freezer: a new recording replaces the old one, also if no block came between them")
{
    constexpr int kRecord = 1;
    TMidiEffect freezer(NewInstanceCMidiFreezerShell());
    for (int iKey : { 60, 70 }) {
        freezer.Set(kRecord, 0.0f);
        // Off and on with no block between, so the effect can't learn of the pause from its
        // processing. The old region has to be gone at once, and the next one starts at 0 again.
        freezer.Set(kRecord, 1.0f);
        CHECK(TakeRegion(freezer) == "");
        freezer.Key(iKey);
        freezer.Play();
        freezer.Key(iKey, false);
        freezer.Play();
    }
    CHECK(TakeRegion(freezer) == "70 0 512 ");
}

TEST_CASE("Freezer: a recording goes on when the song goes elsewhere")
{
    constexpr int kRecord = 1;
    for (double dTo : { 0.0, 20.0 }) {
        TMidiEffect freezer(NewInstanceCMidiFreezerShell());
        freezer.m_Transport.JumpTo(4.0);
        freezer.Set(kRecord, 1.0f);
        freezer.Play();
        freezer.Key(60);
        freezer.Play();
        // Jumps back or ahead while the note is held. Its length counts what was played, two
        // blocks of 512 frames, and not the distance in the song.
        freezer.m_Transport.JumpTo(dTo);
        freezer.Play();
        freezer.Key(60, false);
        freezer.Key(64);
        freezer.Play();
        freezer.Key(64, false);
        freezer.Play();
        CHECK(TakeRegion(freezer) == "60 0 1024 64 1024 512 ");
    }
}

TEST_CASE("Freezer: what was played to the song fits it at another tempo, too")
{
    constexpr int kRecord = 1;
    for (std::vector<double> const& vTempos : { std::vector{ 90.0, 90.0, 90.0 }, { 90.0, 100.0, 150.0 } }) {
        TMidiEffect freezer(NewInstanceCMidiFreezerShell());
        freezer.Set(kRecord, 1.0f);
        for (double dTempo : vTempos) { // a beat each
            freezer.m_Transport.SetTempo(dTempo);
            for (bool bDown : { true, false }) {
                freezer.Key(60, bDown);
                // Half a beat in 40 equal blocks: at 90 that is 40 * 400 = 16000 frames, at 150 it
                // is 40 * 240 = 9600.
                for (int i = 0; i < 40; ++i)
                    freezer.Play(std::lround(36000.0 / dTempo));
            }
        }
        freezer.m_Transport.SetTempo(120.0);
        freezer.Play();
        // At tempo 120 half a beat is 12000 frames, so both runs have to give the same region,
        // though the notes had other lengths in frames when they were played.
        CHECK(TakeRegion(freezer) == "60 0 12000 60 24000 12000 60 48000 12000 ");
    }
}

TEST_CASE("Monitor: keys whose ends a reset has lost are up")
{
    constexpr long kKeyboard = 1000;
    const KolxReleaseScope scope;
    TMidiEffect monitor(NewInstanceCMidiMonitorShell());
    const auto isLit = [&] {
        // The property maps note numbers to numbers, and any value but 0 means that the key is
        // shown as down.
        auto const* const p = KolxCast<__KolxDictionary>(monitor->GetProperty(MakePropertyID(kKeyboard)));
        return IntFromKolxNumber(p->Get(KolxAdopt(KolxNumberWithLong(60)).Get())) != 0;
    };
    monitor.Key(60);
    monitor.Play();
    CHECK(isLit());
    // The end and the reset fall before the same block, so the monitor has to raise the key by the
    // reset itself.
    monitor.Key(60, false);
    monitor->Reset();
    monitor.Play();
    CHECK(!isLit());
}

// Notes that a one-voice instrument hears, as number, velocity, frames from the start and length. A new note of a key
// takes its voice.
static std::string Heard(std::vector<CTestEventSink::TEvent> const& vEvents)
{
    std::string s;
    for (size_t i = 0; i < vEvents.size(); ++i) {
        if (!IsNoteOn(vEvents[i]))
            continue;
        // The next event with the same number ends the note, be it an end or a new start.
        size_t k = i + 1;
        while (k < vEvents.size() && vEvents[k].GetData1() != vEvents[i].GetData1())
            ++k;
        // A length of 0 leaves the note out, as one that is replaced in the frame of its start is
        // not heard. A note without an end has -1 and so stands out in the string.
        if (const long l = k < vEvents.size() ? vEvents[k].m_lTime - vEvents[i].m_lTime : -1)
            s += std::to_string(vEvents[i].GetData1()) + "/" + std::to_string(vEvents[i].GetData2()) + "@" +
                 std::to_string(vEvents[i].m_lTime) + "+" + std::to_string(l) + " ";
    }
    return s;
}

TEST_CASE("Note Repeater: echoes last as long as their notes, and leave the voice to what is played")
{
    constexpr int kThrough = 1, kSync = 2, kDelay = 3, kRepeats = 4, kRamp = 6;
    constexpr long kBeat = 24000;
    struct TNote
    {
        long m_lOn, m_lOff;
    };
    // One echo at half the velocity, a beat later. Echoes are a frame shorter than their notes:
    // 6000 frames give 5999. In the legato case the first would last into the second and is cut to
    // 23999, a frame before that begins. In the last case the first echo falls on the second
    // played note, which is the one heard, with velocity 100.
    const struct
    {
        std::string m_sWhat;
        bool m_bThrough;
        std::vector<TNote> m_vNotes; // of one key
        std::string m_sHeard;
    } aCases[] = {
        { "one key, other lengths",
          false,
          { { 0, 6000 }, { kBeat, kBeat + 20000 }, { 2 * kBeat, 2 * kBeat + 6000 } },
          "60/50@24000+5999 60/50@48000+19999 60/50@72000+5999 " },
        { "longer than the delay", false, { { 0, 40000 } }, "60/50@24000+39999 " },
        { "a little legato",
          false,
          { { 0, kBeat + 90 }, { kBeat, 2 * kBeat } },
          "60/50@24000+23999 60/50@48000+23999 " },
        { "in time",
          true,
          { { 0, 12000 }, { kBeat, kBeat + 12000 } },
          "60/100@0+12000 60/100@24000+11999 60/50@48000+11999 " },
    };
    for (auto const& test : aCases) {
        CAPTURE(test.m_sWhat);
        TMidiEffect repeater(NewInstanceCMidiNoteRepeaterShell());
        for (auto [i, f] : { std::pair(kSync, 1.0f), { kDelay, 0.25f }, { kRepeats, 1.0f }, { kRamp, 50.0f } })
            repeater.Set(i, f);
        repeater.Set(kThrough, test.m_bThrough);
        std::vector<CTestEventSink::TEvent> vAll;
        // Sorted by time, because notes may overlap: with the legato pair the second start, at
        // 24000, has to be sent before the first end, at 24090.
        std::multimap<long, int> events;
        for (TNote const& note : test.m_vNotes) {
            events.emplace(note.m_lOn, 100);
            events.emplace(note.m_lOff, 0);
        }
        while (repeater.m_lPosition < 5 * kBeat) {
            for (auto const& [lTime, iVelocity] : events)
                if (lTime >= repeater.m_lPosition && lTime < repeater.m_lPosition + 512)
                    repeater.Note(lTime, 60, iVelocity);
            repeater.Play();
            vAll.insert(vAll.end(), repeater.m_vLast.begin(), repeater.m_vLast.end());
        }
        CHECK(Heard(vAll) == test.m_sHeard);
    }
}

TEST_CASE("Note Repeater: bars are those in which a note was played, and its end keeps to them")
{
    constexpr int kThrough = 1, kSync = 2, kDelay = 3, kRepeats = 4;
    constexpr long kBeat = 24000;
    TMidiEffect repeater(NewInstanceCMidiNoteRepeaterShell());
    for (auto [i, f] : { std::pair(kThrough, 0.0f), { kSync, 1.0f }, { kDelay, 1.0f }, { kRepeats, 2.0f } })
        repeater.Set(i, f);
    // Bars begin at beats 0, 4, 6 and 10, as beats 4 and 5 are a bar of two. An echo comes later
    // by the length of the bar in which the note, or the echo before it, begins. Key 60 at beat 1
    // echoes at 5, which is in the short bar, and so again at 7. Key 64 at 4.75 echoes at 6.75 and
    // 10.75.
    const struct
    {
        int m_iKey;
        double m_dOn, m_dOff; // beats
    } aNotes[] = { { 60, 1.0, 1.5 }, { 62, 3.5, 4.5 }, { 64, 4.75, 6.5 } };
    std::vector<CTestEventSink::TEvent> vAll;
    while (repeater.m_lPosition < 14 * kBeat) {
        const long lBeat = repeater.m_lPosition / kBeat;
        // Blocks of 480 frames divide a beat of 24000 into 50, so each change of metre falls on
        // the start of a block.
        repeater.m_Transport.SetMetre(lBeat == 4 || lBeat == 5 ? 2 : 4, 4);
        for (auto const& note : aNotes)
            for (auto [dBeat, iVelocity] : { std::pair(note.m_dOn, 100), { note.m_dOff, 0 } })
                if (const long l = std::lround(dBeat * kBeat) - repeater.m_lPosition; l >= 0 && l < 480)
                    repeater.Note(repeater.m_lPosition + l, note.m_iKey, iVelocity);
        repeater.Play(480);
        vAll.insert(vAll.end(), repeater.m_vLast.begin(), repeater.m_vLast.end());
    }
    // Key 62 begins in a bar of four and ends in the one of two. Its echo still lasts a beat, less
    // one frame, because the end is delayed by as much as the start.
    CHECK(Heard(vAll) == "60/100@120000+11999 64/100@162000+41999 60/100@168000+11999 62/100@180000+23999 "
                         "64/100@258000+41999 62/100@276000+23999 ");
}

TEST_CASE("Transposer: a change strikes again what goes on, not what ends there")
{
    constexpr int kTranspose = 1, kRetrigger = 18;
    // Holds two keys, then changes the transposition in the same block in which, 100 frames later,
    // one of them ends and 50 begins. The output shows which notes are struck again.
    const auto play = [](int iEnds, int iGoesOn) {
        TMidiEffect transposer(NewInstanceCMidiTransposerShell());
        transposer.Set(kRetrigger, 1.0f);
        for (int iKey : { iEnds, iGoesOn })
            transposer.Key(iKey);
        transposer.Play();
        transposer.Set(kTranspose, 12.0f);
        transposer.Note(transposer.m_lPosition + 100, iEnds, 0);
        transposer.Note(transposer.m_lPosition + 100, 50, 100);
        return transposer.Play();
    };
    // The held 48 is struck again as 60, while 64 just ends and no 76 is heard. The new key 50 is
    // already moved to 62.
    CHECK(play(64, 48) == "-48 60 -64 62 ");
    // The held 48 moves to 60, where the other note still sounds. That one has to end before the
    // new 60 starts, or its end would cut the new note off.
    CHECK(play(60, 48) == "-48 -60 60 62 "); // its pitch is struck anew

    // The next chord has the same key, and the old one ends a block later
    TMidiEffect legato(NewInstanceCMidiTransposerShell());
    legato.Set(kRetrigger, 1.0f);
    legato.Key(60);
    legato.Play();
    legato.Set(kTranspose, 2.0f);
    legato.Note(legato.m_lPosition + 100, 60, 100);
    CHECK(legato.Play() == "-60 62 ");
    // Key 60 has been started twice, so it ends twice. The first end belongs to the old note,
    // which is over, and must leave the new 62 sounding until the second.
    legato.Key(60, false);
    CHECK(legato.Play() == "");
    legato.Key(60, false);
    CHECK(legato.Play() == "-62 ");
}

TEST_CASE("Transposer, Chord Trigger: what is saved in a way of its own is a change to save, too")
{
    constexpr int kScale = 5, kFirstKey = 6, kClear = 6, kClearAll = 7;
    TMidiEffect transposer(NewInstanceCMidiTransposerShell()), trigger(NewInstanceCMidiChordTriggerShell());
    transposer.Set(kScale, 0.0f); // the user's
    // Fetching the setting clears the dirty flag, which the check confirms. The button then gets
    // the opposite of its present value, so that the set is a real change whatever its state was.
    const auto press = [](TMidiEffect& effect, int iButton) {
        SettingOf(*effect);
        CHECK_FALSE(effect->IsSettingDirty());
        effect.Set(iButton, effect->CtrlValue(iButton) != 0.0f ? 0.0f : 1.0f);
        return effect->IsSettingDirty();
    };
    for (int iKey : { 1, 6 })
        CHECK(press(transposer, kFirstKey + iKey));
    for (int iButton : { kClear, kClearAll })
        CHECK(press(trigger, iButton));

    // Of several chords, each one
    constexpr int kMulti = 1, kLearn = 5;
    trigger.Set(kMulti, 1.0f);
    trigger.Set(kLearn, 1.0f);
    for (int iKey : { 40, 60 }) { // the key, its chord
        trigger.Play();
        // Fetched again in each pass, so that the flag stands for this step alone: first the
        // choice of the key, then the chord for it.
        SettingOf(*trigger);
        trigger.Key(iKey);
        trigger.Play();
        trigger.Key(iKey, false);
        trigger.Play();
        // Play calls Idle before its block, so what the last block has learnt needs one more Idle
        // to reach the flag.
        trigger->Idle();
        CHECK(trigger->IsSettingDirty());
    }
}

TEST_CASE("Monitor: each wheel moves its own display, also after loading")
{
    constexpr int kModWheel = 2;
    TMidiEffect monitor(NewInstanceCMidiMonitorShell()), loaded(NewInstanceCMidiMonitorShell());
    // Idle is called after the block because the display follows the event there, and Play's own
    // call comes too early for it.
    const auto move = [&](TMidiEffect& effect, int iController, int iValue) {
        CMidiEvent<ZeroExtension> event(effect.m_lPosition, 0xB0, iController, iValue);
        effect->MidiEvent(&event);
        effect.Play();
        effect->Idle();
        return effect->CtrlValue(kModWheel);
    };
    CHECK(move(monitor, 1, 50) == 50.0f);
    const std::vector<char> vSetting = SettingOf(*monitor);
    REQUIRE(loaded->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    // Controller 64 is not the modulation wheel, so the loaded value of 50 stays. The next line
    // shows that controller 1 still moves this display after loading.
    CHECK(move(loaded, 64, 127) == 50.0f);
    CHECK(move(loaded, 1, 0) == 0.0f);
}
