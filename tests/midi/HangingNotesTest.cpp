/*
 * Feeds keys to MIDI effects while knobs turn, the song jumps, settings load or the host bypasses,
 * resets or panics, and checks that the notes that come out end as they should. The plug-in's
 * events go to a sink, and begun and ended notes are counted per pitch; what is left at the end
 * hangs. The first test throws dice with fixed seeds, the others go through listed cases. Events
 * are handed over before the block in which they fall is run, so keys come first and running comes
 * after.
 */
#include "Sound.h"
#include "framework/DSPLibLoader.h"
#include "framework/PlugInShell.h"
#include "framework/TestHost.h"
#include "midi/arpeggiator/ArpeggiatorParameters.h"
#include "midi/scripts/MidiScriptsBaseShell.h"
#include "platform/Host.h"
#include "platform/MusicalContext.h"
#include <doctest/doctest.h>
#include <numeric>
#include <random>
#include <string>

// Declared here because no header is included for them. Each returns a new shell that belongs to
// the caller, who wraps it at once.
CPlugInShell* NewInstanceCMidiTransposerShell();
CPlugInShell* NewInstanceCMidiNoteRepeaterShell();
CPlugInShell* NewInstanceCMidiRandomizerShell();
CPlugInShell* NewInstanceCMidiModifierShell();
CPlugInShell* NewInstanceCMidiVelocityDynamicShell();
CPlugInShell* NewInstanceCMidiChordTriggerShell();
CPlugInShell* NewInstanceCMidiModulationShell();
CPlugInShell* NewInstanceCMidiArpeggiatorShell();

namespace {
// Counts the notes that sound, per channel and pitch. A pitch may sound more than once at a time
// and then needs as many ends.
struct TSounding : IMidiEventSink
{
    void MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        // The range is noted before the mask below brings a wrong pitch back into the array, which
        // would hide it.
        m_bAllInRange = m_bAllInRange && pEvent->GetData1() >= 0 && pEvent->GetData1() <= 127;
        int& i = m_aNotes[pEvent->Channel()][pEvent->GetData1() & 127];
        if (pEvent->Kind() == 0x90) {
            ++i;
            ++m_iPlayed;
        } else if (pEvent->Kind() == 0x80) {
            // An end without a beginning doesn't count below zero. Otherwise an end that came
            // first would make up for a later note that hangs: -1 and then 0, instead of 0 and
            // then 1.
            i = std::max(i - 1, 0);
        }
    }
    int CountHanging() const
    {
        int iHanging = 0;
        for (auto const& aChannel : m_aNotes)
            iHanging += std::accumulate(aChannel, std::end(aChannel), 0);
        return iHanging;
    }
    int m_aNotes[16][128] = {}, m_iPlayed = 0;
    bool m_bAllInRange = true;
};
}

TEST_CASE("MIDI effects: whatever is turned while notes are held, none hangs")
{
    const struct
    {
        std::string m_sName;
        CPlugInShell* (*m_Create)();
    } aEffects[] = {
        { "transposer", NewInstanceCMidiTransposerShell },    { "note repeater", NewInstanceCMidiNoteRepeaterShell },
        { "randomizer", NewInstanceCMidiRandomizerShell },    { "modifier", NewInstanceCMidiModifierShell },
        { "velocity", NewInstanceCMidiVelocityDynamicShell }, { "chord trigger", NewInstanceCMidiChordTriggerShell },
        { "modulator", NewInstanceCMidiModulationShell },
    };
    constexpr long kBlock = 480, kRate = 48000;
    for (auto const& effect : aEffects)
        for (unsigned uSeed = 1; uSeed <= 10; ++uSeed) {
            CAPTURE(effect.m_sName);
            CAPTURE(uSeed);
            CSpeakerHost host;
            const std::unique_ptr<CPlugInShell> pPlugIn(effect.m_Create());
            pPlugIn->SetHost(&host);
            REQUIRE(pPlugIn->SelectIOConfiguration(0));
            // The qualified name calls the base's Setup itself, past any override of it.
            REQUIRE(pPlugIn->CPlugInShell::Setup(float(kRate), kBlock, 0, VXDSPPlugIn::kNormalQuality) == 0);
            std::mt19937 random(uSeed);
            // Gives 0 to n - 1, so n must not be 0. The seed is captured with the effect, so a
            // failing run can be repeated.
            const auto dice = [&](int n) { return int(random() % unsigned(n)); };
            bool abHeld[2][128] = {};
            TSounding sounding;
            long lTime = 0;
            // Toggles a key: it goes down if it was up, and up if it was down, so no key is
            // pressed twice or released without a press. The time lies somewhere in the block that
            // runs next. A velocity of at least 1 keeps the beginning from being read as an end.
            const auto send = [&](int iChannel, int iNote) {
                bool& bHeld = abHeld[iChannel][iNote];
                bHeld = !bHeld;
                CMidiEvent<ZeroExtension> event(lTime + dice(kBlock), uint8_t((bHeld ? 0x90 : 0x80) | iChannel), iNote,
                                                bHeld ? 1 + dice(127) : 64);
                pPlugIn->MidiEvent(&event);
            };
            TransportState transport;
            transport.bPlaying = true;
            // The transport is told the position before the block is executed, and the time moves
            // on after it, so that both agree on where the block lies.
            const auto run = [&] {
                transport.lPosition = lTime;
                SetTransportState(transport);
                TProcessInfo info(lTime, kBlock, nullptr, nullptr, &sounding);
                pPlugIn->Execute(&info);
                lTime += kBlock;
            };
            for (int i = 0; i < 300; ++i) {
                if (dice(2))
                    send(dice(2), 40 + dice(40));
                if (dice(8) == 0) {
                    // Draws from controller 1 upwards; number 0 is left alone. One without a range
                    // is passed over, as there is nothing to turn.
                    const long l = 1 + dice(int(pPlugIn->GetNumControllers()) - 1);
                    if (pPlugIn->CtrlGetRange(l) > 0)
                        pPlugIn->CtrlSetFaderPosition(l, dice(int(pPlugIn->CtrlGetRange(l)) + 1), kSourceUser);
                }
                if (dice(20) == 0)
                    pPlugIn->Idle();
                run();
                if (dice(50) == 0)
                    pPlugIn->Reset();
            }
            // Sending a held key once more releases it, so after this block what still sounds is
            // the effect's own doing.
            for (int c : { 0, 1 })
                for (int k = 0; k < 128; ++k)
                    if (abHeld[c][k])
                        send(c, k);
            run();
            pPlugIn->SetBypass(); // no more echoes
            for (int i = 0; i < 20; ++i)
                run();
            CHECK(sounding.CountHanging() == 0);
            // Without this an effect that swallowed its notes would pass, as nothing could hang.
            CHECK(sounding.m_iPlayed > 0);
        }
    ResetTransportState();
}

TEST_CASE("MIDI effects: whatever the host does while keys are held, no note outlives them")
{
    using TSet = std::vector<std::pair<int, float>>;
    const struct
    {
        std::string m_sName;
        CPlugInShell* (*m_Create)();
        TSet m_vValues;
        // The script sends its own end 900 ms after each note and passes on none from the keys, so
        // an end that gets lost on the way isn't made up for by the key.
        char const* m_pScript;
    } aEffects[] = {
        { "transposer", NewInstanceCMidiTransposerShell, { { 1, 7.0f } }, nullptr },
        { "note repeater", NewInstanceCMidiNoteRepeaterShell, { { 3, 1000.0f }, { 4, 3.0f }, { 5, 2.0f } }, nullptr },
        { "randomizer", NewInstanceCMidiRandomizerShell, { { 1, 128.0f }, { 2, 7.0f }, { 5, 9.0f } }, nullptr },
        { "chord being learnt", NewInstanceCMidiChordTriggerShell, { { 1, 1.0f }, { 5, 1.0f } }, nullptr },
        { "arpeggiator",
          NewInstanceCMidiArpeggiatorShell,
          { { Arpeggiator::kOctaveRange, 3.0f }, { Arpeggiator::kSwing, 75.0f } },
          nullptr },
        { "script",
          [] { return CDSPLibLoader::NewPlugInByIDOrSubID(EPlugInID(302)); },
          {},
          "function HandleMIDI(e) { e.pitch += 7; if (e instanceof NoteOn) { e.send(); "
          "new NoteOff(e).sendAfterMilliseconds(900); } }" },
    };
    // Comes ahead of the loop, as the script effect is made through the loader and not by a
    // function of its own.
    CDSPLibLoader::InitPlugInsForHost(CDSPLibLoader::kMainHost);
    enum EAction { kReset, kJump, kBypass, kShortBypass, kLoad, kOtherArticulation };
    constexpr long kBlock = 4800;
    for (auto const& effect : aEffects)
        for (EAction eAction : { kReset, kJump, kBypass, kShortBypass, kLoad, kOtherArticulation }) {
            CAPTURE(effect.m_sName);
            CAPTURE(int(eAction));
            std::unique_ptr<CPlugInShell> pPlugIn(effect.m_Create());
            if (!pPlugIn) // built without scripts
                continue;
            CTestPlugIn plugIn(pPlugIn.release(), 0, 48000.0f, kBlock);
            if (auto* const p = dynamic_cast<CMidiScriptsBaseShell*>(&*plugIn); p && effect.m_pScript)
                REQUIRE(p->TakeScript(effect.m_pScript, [](char const*) {}) == CMidiScriptsBaseShell::EScript::Runs);
            // Taken before the values are set, so loading it later puts the knobs back under the
            // held keys.
            const std::vector<char> vSetting = SettingOf(*plugIn);
            for (auto const& [i, fValue] : effect.m_vValues)
                plugIn->CtrlSetValue(i, fValue);
            // Starts well into the song, so that the jump to 0 goes backwards.
            plugIn.m_Transport.JumpTo(20.0);
            plugIn.m_Transport.Play();
            const auto keys = [&](bool bDown) {
                for (int i : { 47, 60, 64 }) {
                    CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, bDown ? 0x90 : 0x80, i, 100);
                    // In one case the keys go up with another articulation than they went down
                    // with, and still have to end their notes.
                    event.articulation = !bDown && eAction == kOtherArticulation ? 2 : 1;
                    plugIn->MidiEvent(&event);
                }
            };
            plugIn.Run(kBlock);
            keys(true);
            // Seven blocks of 4800 samples are 0.7 seconds. So a reset, jump, bypass or load comes
            // while the script's ends, due after 0.9 seconds, are still to come.
            for (int i = 0; i < 7; ++i)
                plugIn.Run(kBlock);
            if (eAction == kReset)
                plugIn->Reset();
            else if (eAction == kJump)
                plugIn.m_Transport.JumpTo(0.0);
            else if (eAction == kBypass)
                plugIn->SetBypass();
            else if (eAction == kShortBypass) { // between two echoes, and before the keys go up
                // Five blocks more make it 1.2 seconds since the keys went down.
                for (int i = 0; i < 5; ++i)
                    plugIn.Run(kBlock);
                plugIn->SetBypass();
                plugIn.Run(kBlock);
                plugIn->ClrBypass();
            } else if (eAction == kLoad)
                REQUIRE(plugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
            plugIn.Run(kBlock);
            keys(false);
            plugIn.Run(kBlock);
            // Bypass ends only after the keys are up, so an effect that wasn't told of their ends
            // would play on from here. The five seconds after it leave time for echoes.
            plugIn->ClrBypass();
            for (int i = 0; i < 50; ++i)
                plugIn.Run(kBlock);
            // Counts over the whole recording, in the order in which the events came out, so what
            // was begun before the action is included.
            TSounding sounding;
            for (auto& event : plugIn.m_pEventSink->m_vEvents)
                sounding.MidiEvent(&event);
            CHECK(sounding.CountHanging() == 0);
            CHECK(sounding.m_bAllInRange);
        }
}

TEST_CASE("MIDI effects: after a panic nothing plays on for keys whose ends were lost, and those that come end nothing")
{
    namespace A = Arpeggiator;
    const struct
    {
        std::string m_sName;
        CPlugInShell* (*m_Create)();
        std::vector<std::pair<int, float>> m_vValues;
        int m_iKnob;               // is turned behind it
        int m_iController;         // "All Sound Off" or "All Notes Off"
        bool m_bGoesOn, m_bPasses; // the latter: its keys' own ends go through
    } aCases[] = {
        { "arpeggiator",
          NewInstanceCMidiArpeggiatorShell,
          { { A::kSwing, 75.0f } },
          A::kVelocityBase,
          123,
          false,
          false },
        { "latched", NewInstanceCMidiArpeggiatorShell, { { A::kLatch, 1.0f } }, A::kVelocityBase, 123, true, false },
        { "latched", NewInstanceCMidiArpeggiatorShell, { { A::kLatch, 1.0f } }, A::kVelocityBase, 120, false, false },
        { "repeater", NewInstanceCMidiNoteRepeaterShell, { { 1, 0.0f }, { 4, 99.0f } }, 5, 120, false, false },
        { "transposer", NewInstanceCMidiTransposerShell, { { 18, 1.0f } }, 1, 123, false, true },
    };
    for (auto const& c : aCases)
        for (const bool bLost : { true, false }) {
            CAPTURE(c.m_sName);
            CAPTURE(c.m_iController);
            CAPTURE(bLost);
            CTestPlugIn plugIn(c.m_Create(), 0, 48000.0f, 4800);
            for (auto const& [i, fValue] : c.m_vValues)
                plugIn->CtrlSetValue(i, fValue);
            int aiSounding[128] = {}, iBegun = 0, iEndNothing = 0;
            // Afterwards iBegun and iEndNothing tell of this second alone, while aiSounding
            // carries over from one call to the next.
            const auto run = [&] { // a second, with the knob turned
                plugIn->CtrlSetValue(c.m_iKnob, plugIn->CtrlValue(c.m_iKnob) + 1.0f);
                for (int i = 0; i < 10; ++i)
                    plugIn.Run(4800);
                iBegun = iEndNothing = 0;
                for (auto const& event : std::exchange(plugIn.m_pEventSink->m_vEvents, {})) {
                    int& iSounding = aiSounding[event.GetData1()];
                    // Holds for channel 0, the one the keys are on. Such an event silences the
                    // instrument, so the counts start afresh and iBegun tells what began after the
                    // panic.
                    if (event.status == 0xB0) { // the instrument is silent
                        std::fill_n(aiSounding, 128, 0);
                        iBegun = 0;
                    } else if (event.Kind() == 0x90) {
                        ++iSounding;
                        ++iBegun;
                    } else if (event.Kind() == 0x80) {
                        // An end for a pitch that doesn't sound is counted apart; after a panic
                        // that is what a late release looks like.
                        iSounding > 0 ? --iSounding : ++iEndNothing;
                    }
                }
                // The exchange has left a vector without any capacity, so room for events is set
                // aside again before the next run.
                plugIn.m_pEventSink->m_vEvents.reserve(4096);
            };
            const auto panic = [&](int iChannel) {
                CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, uint8_t(0xB0 | iChannel), c.m_iController, 0);
                plugIn->MidiEvent(&event);
                run();
            };
            for (int i : { 48, 52 })
                plugIn.Note(0, i, 100);
            run();
            // A panic on channel 1 mustn't stop the keys on channel 0. It also shows that the
            // effect does begin notes in a second like this, without which their absence after the
            // next panic would mean nothing.
            panic(1);
            CHECK(iBegun > 0); // another channel's
            panic(0);
            // A latched arpeggio goes on after controller 123, since no key has to be held for it,
            // but stops after 120.
            CHECK((iBegun > 0) == c.m_bGoesOn);
            for (int i : { 48, 52 })
                if (!bLost)
                    plugIn.Note(plugIn.m_lPosition, i, 0);
            run();
            CHECK((iBegun > 0) == c.m_bGoesOn);
            // Where the ends of keys go through there are two, one for each of 48 and 52, and both
            // end nothing, as the instrument is silent already. Elsewhere they must be held back.
            CHECK(iEndNothing == (c.m_bPasses && !bLost ? 2 : 0));

            plugIn.Note(plugIn.m_lPosition, 48, 100); // a new one ends with its key
            run();
            CHECK(iBegun > 0);
            plugIn.Note(plugIn.m_lPosition, 48, 0);
            panic(1);
            // Also stops what is latched, so that after one more second the count has to be zero
            // for each of the cases.
            plugIn->SetBypass();
            run();
            CHECK(std::accumulate(aiSounding, aiSounding + 128, 0) == 0);
        }
}

TEST_CASE("MIDI effects: a key whose end was lost has its own ends again after a panic, whatever note it becomes")
{
    const struct
    {
        std::string m_sName;
        CPlugInShell* (*m_Create)();
        std::vector<std::pair<int, float>> m_vValues;
        int m_iKnob; // moves notes
    } aCases[] = {
        { "transposer", NewInstanceCMidiTransposerShell, {}, 1 },
        { "randomizer", NewInstanceCMidiRandomizerShell, { { 1, 128.0f } }, 7 },
        { "modifier", NewInstanceCMidiModifierShell, { { 1, 128.0f }, { 2, 128.0f } }, 4 },
    };
    for (auto const& c : aCases)
        for (const int iController : { 120, 123 }) {
            CAPTURE(c.m_sName);
            CAPTURE(iController);
            CTestPlugIn plugIn(c.m_Create(), 0);
            for (auto const& [i, fValue] : c.m_vValues)
                plugIn->CtrlSetValue(i, fValue);
            // This key is never released. The effect may remember it as sounding as 60, which is
            // what could mislead it below.
            plugIn.Note(0, 60, 100);
            plugIn.Run(512);
            CMidiEvent<ZeroExtension> panic(plugIn.m_lPosition, 0xB0, iController, 0);
            plugIn->MidiEvent(&panic);
            plugIn.Run(512);
            plugIn.m_pEventSink->m_vEvents.clear();
            // From now on 60 becomes another note. A new press must be remembered with its new
            // pitch, and the release 100 samples later has to use that.
            plugIn->CtrlSetValue(c.m_iKnob, 7.0f);
            plugIn.Note(plugIn.m_lPosition, 60, 100);
            plugIn.Note(plugIn.m_lPosition + 100, 60, 0);
            plugIn.Run(512);
            auto const& vEvents = plugIn.m_pEventSink->m_vEvents;
            // Stops here if there are fewer, as front() needs an event, and a beginning and an end
            // make two.
            REQUIRE(vEvents.size() >= 2);
            CHECK(vEvents.front().GetData1() != 60);
            // The end has to carry the pitch of the beginning. One for the old 60 would leave the
            // new note hanging.
            CHECK(std::any_of(vEvents.begin(), vEvents.end(), [&](auto const& event) {
                return event.Kind() == 0x80 && event.GetData1() == vEvents.front().GetData1();
            }));
        }
}
