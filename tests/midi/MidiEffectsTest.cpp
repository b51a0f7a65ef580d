#include "framework/TestHost.h"
#include "midi/MidiPlugInShell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/Collections.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <string>

CPlugInShell* NewInstanceCMidiChordTriggerShell();
CPlugInShell* NewInstanceCMidiModifierShell();
CPlugInShell* NewInstanceCMidiModulationShell();

namespace {
using S = CCTRLMIDICtrlSelect;

struct TMidiEffect : CTestPlugIn
{
    explicit TMidiEffect(CPlugInShell* p) : CTestPlugIn(p, 0) { m_Transport.Play(); }
    void Set(int iIndex, float fValue) { m_pPlugIn->CtrlSetValue(iIndex, fValue); }
    // What a block sends: notes as their number, "-" in front of those that end, and other kinds in hexadecimal
    std::string Play(long lFrames = 512)
    {
        m_pPlugIn->Idle();
        Run(lFrames);
        std::vector<CTestEventSink::TEvent>& vEvents = m_pEventSink->m_vEvents;
        std::string s;
        for (auto const& event : vEvents)
            s += (event.Kind() == 0x90   ? ""
                  : event.Kind() == 0x80 ? "-"
                                         : "?") +
                 std::to_string(event.GetData1()) + " ";
        m_vLast = vEvents;
        vEvents.clear();
        return s;
    }
    void Key(int iKey, bool bDown = true) { Note(m_lPosition, iKey, bDown ? 100 : 0); }
    std::vector<CTestEventSink::TEvent> m_vLast;
};
}

TEST_CASE("Chords are learnt from keys that are struck again, and after a clear")
{
    constexpr int kMulti = 1, kLearn = 5, kClear = 6;
    const auto learn = [](TMidiEffect& trigger, std::initializer_list<int> notes) {
        for (int i : notes)
            trigger.Key(i);
        trigger.Play();
        for (int i : notes)
            trigger.Key(i, false);
        trigger.Play();
    };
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
        for (int i : { 60, 64 }) {
            trigger.Key(i, false);
            trigger.Key(i);
            trigger.Play();
        }
        for (int i : { 60, 64 })
            trigger.Key(i, false);
        trigger.Play();
        learn(trigger, { 50, 53 });
        CHECK(chord(trigger, 40) == "40 43 ");
    }
    SUBCASE("Single: a clear ends what sounds and is forgotten")
    {
        TMidiEffect trigger(NewInstanceCMidiChordTriggerShell());
        trigger.Set(kLearn, 1.0f);
        for (int i : { 60, 64 })
            trigger.Key(i);
        trigger.Play();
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
        learn(trigger, { 50 });
        trigger.Set(kClear, 1.0f);
        trigger.Play();
        learn(trigger, { 65, 69 });
        trigger.Set(kLearn, 0.0f);
        trigger.Play();
        CHECK(chord(trigger, 50) == "65 69 ");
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
    CHECK(DoubleFromKolxNumber(modulator->GetProperty(MakePropertyID(kRateProperty))) ==
          doctest::Approx(5.0).epsilon(0.1));

    modulator.Set(kLfoOn, 1.0f);
    modulator.Set(kLfoTo, float(S::kPitchBend));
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
    modulator.Set(kShape, 2.0f); // a pulse: the same value for long
    modulator.Set(kRate, 0.1f);
    modulator.Set(kLfoTo, float(S::kLearned));
    modulator.Play();
    modulator.Play(4096);
    CHECK(modulator.m_vLast.size() >= 16);
}
