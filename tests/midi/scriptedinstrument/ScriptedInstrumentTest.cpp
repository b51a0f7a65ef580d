/*
 * Checks the scripted instrument from the outside: presets are built with editor commands, keys
 * are sent, and the events that come out are compared with expected strings. Small helpers make a
 * component and a modifier, which the cases then vary. Further cases cover host parameters, the
 * transport, edits under a held lock, and settings that are cut off, damaged or written in older
 * forms. Times are frames, 48 to a millisecond and 480 to a block.
 */
#include "InstrumentUser.h"
#include "platform/FileTools.h"
#include "platform/SystemServices.h"
#include <doctest/doctest.h>
#include <cstdio>
#include <cstring>
#include <functional>
#include <random>
#include <thread>

using S = CMidiGenericScriptedInstrumentShell;
using M = GenericMapper;
using O = M::Observation;
using I = CScriptedInstrument;

static void AddPad(I& i) // the next component, on by default
{
    // The number is read back from the model, so a second call switches on the second component.
    // The 1 in TComponentSwitch picks the switch for on by default; the muted case below uses 0.
    i.Do(S::AddComponent);
    i.Do(S::ComponentEnable, S::TComponentSwitch{ 1, i.Model().components.back().componentNumber }, 1.0f);
}

// A modifier that brings a constant to the component that was made last
static M& AddModifier(I& i, char const* pMode, double dResult)
{
    // A component has to exist already, as back() needs one. The model holds modifiers through
    // pointers, so the reference that is returned stays good while others are added.
    i.Do(S::AddModifier, nullptr, i.Model().components.back().componentNumber);
    M& m = *i.Model().modifiers.back();
    M::GenericMappingFunction* pFunction = &m.functions[0];
    i.Do(S::ModifyMode, std::string(pMode), m.getMapperIndexInParent());
    i.Do(S::FunctionType, std::string("Constant"), &pFunction);
    i.Do(S::FunctionOutputLow, dResult, &pFunction);
    return m;
}

static void SetCondition(I& i, M& m, char const* pLeft, float fRight)
{
    // The comparison stays as a new one has it and holds when the left side is greater: with
    // "input pitch" and 62, key 64 meets it and key 60 doesn't. Observations that are yes or no
    // are compared with 0.
    i.Do(S::ModifierCondition, true, m.getMapperIndexInParent());
    i.Do(S::ObservationType, std::string(pLeft), &m.booleanSentence.leftObservation);
    i.Do(S::UnitValue, fRight, &m.booleanSentence.rightObservation.constantValue);
}

TEST_CASE("Scripted instrument: what components and modifiers make of notes")
{
    // Articulation 0, behind the slash, means here that no component took the note.
    constexpr char kUnchanged[] = "0:9 60,100/0 24:9 64,50/0 48:8 60,30/0 72:8 64,30/0 ";
    const struct
    {
        char const* m_pWhat;
        std::function<void(I&)> m_SetUp;
        char const* m_pOut; // of the keys 60 and 64, the second one pressed before the first one is up
    } aCases[] = {
        { "a new instrument lets notes pass", [](I&) {}, kUnchanged },
        { "a component that waits for its articulation doesn't take the others", [](I& i) { i.Do(S::AddComponent); },
          kUnchanged },
        { "a component plays its own articulation, also with a new modifier",
          [](I& i) {
              AddPad(i);
              i.Do(S::AddModifier, nullptr, 1);
          },
          "0:9 60,100/1 24:9 64,50/1 48:8 60,30/1 72:8 64,30/1 " },
        { "muted ones are silent",
          [](I& i) {
              AddPad(i);
              i.Do(S::ComponentEnable, S::TComponentSwitch{ 0, 1 }, 1.0f);
          },
          "" },
        { "a pitch that is moved ends where it began",
          [](I& i) {
              AddPad(i);
              // As an offset the constant is added: 60 + 12 = 72 and 64 + 12 = 76. The ends have
              // to carry the moved pitch too, or the notes would hang.
              i.Do(S::ModifierIsOffset, true, AddModifier(i, "Pitch", 12.0).getMapperIndexInParent());
          },
          "0:9 72,100/1 24:9 76,50/1 48:8 72,30/1 72:8 76,30/1 " },
        { "a delay moves both ends", // 1 ms are 48 frames
          [](I& i) {
              AddPad(i);
              AddModifier(i, "Delay", 1.0);
          },
          "48:9 60,100/1 72:9 64,50/1 96:8 60,30/1 120:8 64,30/1 " },
        { "a length ends a note by itself",
          [](I& i) {
              AddPad(i);
              // 2 ms are 96 frames, so the notes end at 0 + 96 and 24 + 96. The releases at 48 and
              // 72 have no effect, and the ends carry velocity 64 instead of the key's 30.
              AddModifier(i, "Length", 2.0);
          },
          "0:9 60,100/1 24:9 64,50/1 96:8 60,64/1 120:8 64,64/1 " },
        { "a condition decides note by note",
          [](I& i) {
              AddPad(i);
              SetCondition(i, AddModifier(i, "Velocity", 1.0), "input pitch", 62.0f);
          },
          "0:9 60,100/1 24:9 64,1/1 48:8 60,30/1 72:8 64,30/1 " },
        { "a generated event plays a component of its own",
          [](I& i) {
              AddPad(i);
              M& m = AddModifier(i, "Pitch", 40.0);
              // Key 64 alone is pressed while another one is down, so it alone brings the event:
              // pitch 40 on the new component 2, beside 64 on component 1.
              SetCondition(i, m, "is note on from interruption", 0.0f);
              i.Do(S::GenerateInputEvent, nullptr, &m);
          },
          "0:9 60,100/1 24:9 64,50/1 24:9 40,50/2 48:8 60,30/1 72:8 64,30/1 72:8 40,30/2 " },
        { "it comes with the key's end only where a condition asks for that",
          [](I& i) {
              AddPad(i);
              M& m = AddModifier(i, "Pitch", 40.0);
              SetCondition(i, m, "input pitch", 62.0f);
              i.Do(S::GenerateInputEvent, nullptr, &m);
          },
          "0:9 60,100/1 24:9 64,50/1 24:9 40,50/2 48:8 60,30/1 72:8 64,30/1 72:8 40,30/2 " },
        { "a copy generates another one",
          [](I& i) {
              AddPad(i);
              M& m = AddModifier(i, "Pitch", 40.0);
              SetCondition(i, m, "input pitch", 62.0f);
              i.Do(S::GenerateInputEvent, nullptr, &m);
              i.Do(S::DuplicateModifier, nullptr, 0);
              M::GenericMappingFunction* pFunction = &i.Model().modifiers[1]->functions[0];
              i.Do(S::FunctionOutputLow, 43.0, &pFunction);
          },
          "0:9 60,100/1 24:9 64,50/1 24:9 40,50/2 24:9 43,50/2 48:8 60,30/1 72:8 64,30/1 72:8 40,30/2 72:8 43,30/2 " },
        { "a release has a sound of its own",
          [](I& i) {
              AddPad(i);
              // The one-shot starts at the release but with the velocity of the press, 100 and 50
              // instead of 30. It lasts 1 ms, so it ends at 48 + 48 = 96 and 72 + 48 = 120. The
              // keys themselves still pass with articulation 0.
              i.Do(S::ComponentType, 1, std::string("Note Off One-Shot"));
              AddModifier(i, "Length", 1.0);
          },
          "0:9 60,100/0 24:9 64,50/0 48:9 60,100/1 48:8 60,30/0 72:9 64,50/1 72:8 64,30/0 96:8 60,64/1 120:8 "
          "64,64/1 " },
        { "with one voice a new note ends the old one", [](I& i) { i.Do(S::PolyphonyMode, nullptr, 1); },
          "0:9 60,100/0 24:8 60,64/0 24:9 64,50/0 72:8 64,30/0 " },
        { "also one that would end by itself",
          [](I& i) {
              AddPad(i);
              AddModifier(i, "Length", 2.0);
              i.Do(S::PolyphonyMode, nullptr, 1);
          },
          "0:9 60,100/1 24:8 60,64/1 24:9 64,50/1 120:8 64,64/1 " },
        { "a note slides only from one of the same range",
          [](I& i) {
              AddPad(i);
              i.Do(S::ComponentTriggeredBy, 1, std::string("Portamento"));
              i.Do(S::AddPitchRange);
              // Range 0 now holds 64 but not 60, so the second press isn't a slide, though it
              // overlaps the first.
              i.Do(S::PitchRangeBound, S::TRangeEdge{ 0, true }, 62);
              i.Do(S::PolyphonyMode, nullptr, 2);
          },
          kUnchanged },
        { "a range has a voice of its own, and moves its notes",
          [](I& i) {
              i.Do(S::AddPitchRange);
              i.Do(S::PitchRangeBound, S::TRangeEdge{ 0, true }, 62);
              // 64 moves to 52, as it is in range 0, and 60 stays. Mode 2 gives a range its own
              // voice: 60 isn't cut off at 24 as it is with mode 1.
              i.Do(S::RangePitchOffset, -12, 0);
              i.Do(S::PolyphonyMode, nullptr, 2);
          },
          "0:9 60,100/0 24:9 52,50/0 48:8 60,30/0 72:8 52,30/0 " },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_pWhat);
        // A new instrument for each case, so no edit or sounding note reaches the next one. Even
        // the latest expected end, at 120, lies within the one block that is played.
        I instrument;
        c.m_SetUp(instrument);
        instrument.Send(0, 0x90, 60, 100);
        instrument.Send(24, 0x90, 64, 50);
        instrument.Send(48, 0x80, 60, 30);
        instrument.Send(72, 0x80, 64, 30);
        CHECK(instrument.Play() == c.m_pOut);
    }
}

TEST_CASE("Scripted instrument: repeated keys and layers that take turns")
{
    // Beginnings as + and ends as -, with velocities, in tenths of a second
    const auto play = [](I& i, std::vector<std::tuple<long, int, int>> const& vKeys) { // time, velocity, articulation
        std::string s;
        // This block clears the events of the last call. After it Run is used instead of Play, so
        // that events pile up over the whole 60000 frames, or 125 blocks.
        i.Play();
        const long lStart = i.m_lPosition;
        for (; i.m_lPosition < lStart + 60000; i.Run(480))
            for (auto const& [lTime, iVelocity, iArticulation] : vKeys)
                if (const long l = lStart + lTime - i.m_lPosition; l >= 0 && l < 480)
                    i.Send(l, iVelocity ? 0x90 : 0x80, 60, iVelocity, iArticulation);
        for (auto const& e : i.m_pEventSink->m_vEvents)
            s += std::to_string((e.m_lTime - lStart) / 4800) +
                 (e.Kind() == 0x90 ? "+" + std::to_string(e.GetData2()) : "-") + "/" + std::to_string(e.articulation) +
                 " ";
        return s;
    };
    I mono;
    mono.Do(S::PolyphonyMode, nullptr, 1);
    // The release at 24010 comes 10 frames after the second press and counts as the first one's,
    // so the second note goes on until 48000. In the next run the release comes 14400 frames after
    // the second press and has to end it.
    CHECK(play(mono, { { 0, 1, 0 }, { 24000, 2, 0 }, { 24010, 0, 0 }, { 48000, 0, 0 } }) == "0+1/0 5-/0 5+2/0 10-/0 ");
    // An end is missing: nothing hangs, neither then nor later
    CHECK(play(mono, { { 0, 1, 0 }, { 9600, 2, 0 }, { 24000, 0, 0 }, { 33600, 3, 0 }, { 38400, 0, 0 } }) ==
          "0+1/0 2-/0 2+2/0 5-/0 7+3/0 8-/0 ");

    // The key is still down behind a short overlap, but not for good when an end is missing
    I silence;
    AddPad(silence);
    SetCondition(silence, AddModifier(silence, "Velocity", 1.0), "is note on from silence", 0.0f);
    // Velocity 1 marks a press from silence. Those at 4800 and 9600 find the key still down and
    // keep their 9. Three presses have two releases here, yet the one at 33600 is from silence
    // again.
    CHECK(play(silence, { { 0, 9, 0 },
                          { 4800, 9, 0 },
                          { 4810, 0, 0 },
                          { 9600, 9, 0 },
                          { 24000, 0, 0 },
                          { 33600, 9, 0 },
                          { 38400, 0, 0 } }) == "0+1/1 1+9/1 1-/1 2+9/1 5-/1 7+1/1 8-/1 ");

    I layers;
    AddPad(layers);
    AddPad(layers);
    for (int i : { 0, 1 }) { // the first one plays where it hasn't before, the second one where the first one has
        layers.Do(S::AddModifier, nullptr, i + 1);
        M& m = *layers.Model().modifiers.back();
        M::GenericMappingFunction* pFunction = &m.functions[0];
        layers.Do(S::ModifyMode, std::string("Plays"), i);
        layers.Do(S::FunctionType, std::string("Thru"), &pFunction);
        layers.Do(S::ObservationType, std::string("component was previously active"), &m.inputObservation);
        layers.Do(S::ObservationComponent, 1, &m.inputObservation);
        // Both modifiers look at component 1 and the first one inverts the answer, so one
        // condition is met where the other isn't, and the layers alternate.
        layers.Do(S::ObservationNot, i == 0, &m.inputObservation);
    }
    const std::vector<std::tuple<long, int, int>> vLegato = { { 0, 9, 0 },     { 9600, 9, 0 },  { 14400, 0, 0 },
                                                              { 19200, 9, 0 }, { 24000, 0, 0 }, { 28800, 9, 0 },
                                                              { 33600, 0, 0 }, { 38400, 0, 0 } };
    // The same key overlaps itself, and a release ends the older of the two notes: the one at
    // 14400 ends component 1 while component 2 sounds on.
    CHECK(play(layers, vLegato) == "0+9/1 2+9/2 3-/1 4+9/1 5-/2 6+9/2 7-/1 8-/2 ");
    for (int i : { 1, 2 })
        layers.Do(S::ComponentType, i, std::string("Note On One-Shot"));
    // One-shots last 100 ms whatever the key does. The run before ended with component 2, so
    // component 1 has the first turn.
    CHECK(play(layers, vLegato) == "0+9/1 1-/1 2+9/2 3-/2 4+9/1 5-/1 6+9/2 7-/2 ");

    // The release of the articulation that the note has begun with
    I releases;
    for (int i : { 1, 2 }) {
        releases.Do(S::AddComponent);
        releases.Do(S::ComponentType, i, std::string("Note Off One-Shot"));
    }
    // The first press names articulation 1 and its release 2, and the release sound has to be that
    // of component 1. In the second pair it is component 2, though the release names 0.
    CHECK(play(releases, { { 0, 9, 1 }, { 9600, 0, 2 }, { 19200, 9, 2 }, { 28800, 0, 0 } }) ==
          "0+9/1 2+9/1 2-/1 3-/1 4+9/2 6+9/2 6-/2 7-/2 ");
}

TEST_CASE("Scripted instrument: an edit that is taken back leaves nothing behind")
{
    const auto setMode = [](I& i, char const* pMode) { i.Do(S::ModifyMode, std::string(pMode), 0); };
    const struct
    {
        char const* m_pWhat;
        std::function<void(I&, M&)> m_Edit;
    } aCases[] = {
        { "another mode, with a constant",
          [&](I& i, M&) {
              setMode(i, "Pitch");
              setMode(i, "Velocity");
          } },
        { "another mode, with its own range",
          [&](I& i, M&) {
              setMode(i, "Channel");
              i.Do(S::AddFunction, nullptr, 0);
              setMode(i, "Detune");
              setMode(i, "Velocity");
              i.Do(S::RemoveFunction, 1, 0);
          } },
        { "a comparison that was something else",
          [](I& i, M& m) {
              // The last type is the one it had at the start, and what the node compared then has
              // to be back with it.
              for (int iType : { M::BooleanTreeNode::kAnd, M::BooleanTreeNode::kNot, M::BooleanTreeNode::kComparison })
                  i.Do(S::BooleanNodeType, iType, &m.booleanSentence);
          } },
        { "a condition with imported values",
          [](I& i, M& m) {
              bool bDone;
              const std::map<std::string, double> values;
              i.Do(S::ImportVariableValues, S::TImport{ &values, &bDone }, 0);
              CHECK(m.importTree);
              i.Do(S::ModifierCondition, false, 0);
              SetCondition(i, m, "input pitch", 62.0f);
          } },
        { "another component than the generated one",
          [](I& i, M& m) {
              // Component 2 is the one that GenerateInputEvent has made, next to the pad's 1, so
              // the slot ends where it began.
              for (int iComponent : { 2, 1, 2 })
                  i.Do(S::ComponentToModify, S::TSlot{ 0, iComponent }, &m);
          } },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_pWhat);
        I i;
        AddPad(i);
        M& m = AddModifier(i, "Velocity", 100.0);
        SetCondition(i, m, "input pitch", 62.0f);
        i.Do(S::GenerateInputEvent, nullptr, &m);
        const std::string sText = i.Text();
        c.m_Edit(i, m);
        CHECK(i.Text() == sText);
    }
}

TEST_CASE("Scripted instrument: two keyboards with the same channel")
{
    I i;
    std::string s; // what comes out, as "port:kind velocity "
    const auto play = [&](int iPort, uint8_t uStatus, int iVelocity) {
        // Send doesn't set a port, so the event is built here. Channel and key are the same for
        // both keyboards, and the port alone tells them apart.
        CMidiEvent<ZeroExtension> event(i.m_lPosition, uStatus, 60, iVelocity);
        event.m_uPort = uint8_t(iPort);
        i->MidiEvent(&event);
        i.Play();
        for (auto const& e : i.m_pEventSink->m_vEvents)
            s += std::to_string(e.m_uPort) + (e.Kind() == 0x90 ? ":on " : ":off ") + std::to_string(e.GetData2()) + " ";
    };
    play(0, 0x90, 110);
    play(1, 0x90, 20);
    play(1, 0x80, 5);
    play(0, 0x80, 6);
    CHECK(s == "0:on 110 1:on 20 1:off 5 0:off 6 ");
    AddPad(i);
    i.Do(S::ComponentTriggeredBy, 1, std::string("Portamento"));
    play(0, 0x90, 110);
    play(1, 0x90, 20);
    play(1, 0x80, 5);
    i.Send(0, 0x90, 64, 100);
    CHECK(i.Play() == "0:9 64,100/1 0:9 64,100/0 "); // the first key is still down
    play(0, 0x80, 6);
    i.Do(S::ComponentType, 1, std::string("Note On One-Shot"));
    i.Do(S::ComponentTriggeredBy, 1, std::string("Note Off"));
    s.clear();
    play(0, 0x90, 110);
    play(1, 0x90, 20);
    play(0, 0x80, 5);
    // The text has "0:on 110" twice: the key as it passes, and the one-shot at its release. With
    // the velocity of the other port's key, 20, or of the release, 5, find and rfind would meet at
    // one place.
    CHECK(s.find("0:on 110") != s.rfind("0:on 110")); // the release is as loud as its own key
}

TEST_CASE("Scripted instrument: controllers, and the pedal upside down")
{
    I i;
    i.Do(S::PedalInversion, nullptr, true);
    i.Send(0, 0xB0, 64, 127);
    i.Send(1, 0xE0, 5, 70);
    CHECK(i.Play() == "0:B 64,0/0 1:E 5,70/0 ");
    AddPad(i);
    i.Do(S::ComponentTriggeredBy, 1, std::string("Control Stopped Moving"));
    i.Do(S::ComponentControlType, 1, 7);
    i.Send(0, 0xB0, 7, 110);
    // Ten blocks are 4800 frames or 100 ms, too short for the wait of 150 ms. The note comes 2400
    // frames into the next run, 4800 + 2400 = 7200, with the controller's value 110 as its
    // velocity.
    CHECK(i.Play(10) == "0:B 7,110/0 ");
    CHECK(i.Play(20) == "2400:9 60,110/1 7200:8 60,64/1 "); // 150 ms after it, for 100 ms

    i.Do(S::ComponentEnable, S::TComponentSwitch{ 1, 1 }, 0.0f); // now it waits for its articulation
    i.Send(0, 0xB2, 7, 120, 1);
    // 20 blocks are 9600 frames. The note at 7200 falls within them and its end at 12000 doesn't,
    // which leaves two events: the controller and the note.
    i.Play(20);
    REQUIRE(i.m_pEventSink->m_vEvents.size() == 2);
    CHECK(i.m_pEventSink->m_vEvents[1].Channel() == 2);

    // The whole way of one wheel is that of the other
    I wheels;
    AddPad(wheels);
    const auto turn = [&](char const* pFrom, char const* pTo, uint8_t uStatus, int iData1, int iData2) {
        wheels.Do(S::ComponentType, 1, std::string(pTo));
        wheels.Do(S::ComponentTriggeredBy, 1, std::string(pFrom));
        wheels.Send(0, uStatus, iData1, iData2);
        return wheels.Play();
    };
    // 7 bits become 14: 64 is the middle, 64 * 128 = 8192, and 127 has to reach the top with both
    // bytes at 127. Putting the value in the high byte alone would end at 0,127.
    CHECK(turn("CC", "Pitch Bend", 0xB0, 1, 0) == "0:E 0,0/1 ");
    CHECK(turn("CC", "Pitch Bend", 0xB0, 1, 64) == "0:E 0,64/1 ");
    CHECK(turn("CC", "Pitch Bend", 0xB0, 1, 127) == "0:E 127,127/1 ");
    CHECK(turn("Pitch Bend", "CC", 0xE0, 0, 32) == "0:B 1,32/1 ");
    CHECK(turn("Pitch Bend", "CC", 0xE0, 127, 127) == "0:B 1,127/1 ");

    // A song that starts again finds the wheel where it is, and begins with its own volume
    i.Do(S::ComponentEnable, S::TComponentSwitch{ 1, 1 }, 1.0f);
    i.Do(S::ComponentTriggeredBy, 1, std::string("Note On"));
    M& m = AddModifier(i, "Velocity", 0.0);
    M::GenericMappingFunction* pFunction = &m.functions[0];
    i.Do(S::FunctionType, std::string("Thru"), &pFunction);
    i.Do(S::ObservationType, std::string("cc value"), &m.inputObservation);
    i.Send(0, 0xB0, 1, 80);
    i.Play();
    // Controller 7 was last at 110 on this channel. After the reset it has to read 100, while
    // controller 1 still reads the 80 that was sent before.
    i->Reset();
    i.Play();
    for (int iController : { 1, 7 }) {
        i.Do(S::UnitValue, float(iController), &m.inputObservation.constantValue);
        i.Send(0, 0x90, 60, 20);
        CHECK(i.Play() == (iController == 1 ? "0:9 60,80/1 " : "0:9 60,100/1 "));
    }
}

TEST_CASE("Scripted instrument: modifiers observe time as the song has it")
{
    I i;
    AddPad(i);
    M& m = AddModifier(i, "Velocity", 0.0);
    M::GenericMappingFunction* pFunction = &m.functions[0];
    i.Do(S::FunctionType, std::string("Thru"), &pFunction);
    // A beat has 60 * 48000 / 123 = 23414.634 frames, the number in the jumps below.
    i.m_Transport.SetTempo(123.0); // no beat falls on a whole frame
    i.m_Transport.JumpTo(8.0);
    i.m_Transport.Play();
    const auto observe = [&](char const* pType, long lTime) {
        i.Do(S::ObservationType, std::string(pType), &m.inputObservation);
        i.Send(lTime, 0x90, 60, 100);
        i.Play();
        const int iVelocity = i.m_pEventSink->m_vEvents.at(0).GetData2();
        i.Send(0, 0x80, 60, 0);
        i.Play();
        return iVelocity;
    };
    CHECK(observe("time difference", 0) == 127); // nothing was before
    // The last release lies one block of 480 frames, or 10 ms, before this press.
    CHECK(observe("time difference", 0) == 10);
    // Back to a place before the last note. The difference would be negative, and it has to be as
    // if nothing had been before.
    i.m_Transport.JumpTo(1.0);
    i.Play();
    CHECK(observe("time difference", 0) == 127);
    // One block after the jump the song is 580.5 - 480 = 100.5 frames before beat 4, so the note
    // at frame 100 is half a frame early. It has to count as the start of the new bar, not as the
    // end of the old one.
    i.m_Transport.JumpTo(4.0 - 580.5 / 23414.634);
    i.Play();
    CHECK(observe("beat position", 100) == 1); // half a frame before the bar

    // The range follows the unit: a curve rises through the whole bar
    i.Do(S::FunctionType, std::string("Curve"), &pFunction);
    i.Do(S::FunctionOutputHigh, 120.0, &pFunction);
    for (int iUnit : { 0, 3, 1 }) {
        i.Do(S::ObservationBeatUnit, iUnit, &m.inputObservation);
        // After the block that follows, the song is at beat 6, halfway between the bars at 4 and
        // 8. The curve from 0 to 120 has to give 60 there, whichever unit the position is counted
        // in.
        i.m_Transport.JumpTo(6.0 - 480.0 / 23414.634);
        i.Play();
        CHECK(observe("beat position", 0) == 60);
    }
}

TEST_CASE("Scripted instrument: an edit while notes sound leaves none hanging, and no event is lost to it")
{
    I i;
    AddPad(i);
    i.Send(0, 0x90, 60, 100);
    i.Play();
    {
        const CMidiScriptsBaseShell::CScriptLock lock(i.Shell()); // the editor is at work
        i.Send(0, 0x80, 60, 0);
        i.Send(5, 0x90, 62, 90);
        // Play returns while the lock is still held: the block doesn't wait for it, stays silent
        // and keeps both events.
        CHECK(i.Play() == "");
    }
    // The kept events come at the start of the next block, in the order they were sent; their
    // distance of 5 frames is gone.
    CHECK(i.Play() == "0:8 60,0/1 0:9 62,90/1 ");
    // With the component gone nothing else would end note 62, so the removal has to, and the
    // release that follows finds nothing more to end.
    i.Do(S::RemoveComponent, nullptr, 0);
    CHECK(i.Play() == "0:8 62,64/1 ");
    i.Send(0, 0x80, 62, 0);
    CHECK(i.Play() == "");
}

TEST_CASE("Scripted instrument: variables as parameters")
{
    I i;
    for (int n = 0; n < 3; ++n)
        i.Do(S::AddVariable);
    // Parameters of variables start at 20 and count just the user-facing ones. With 0 and 2
    // switched on, 21 is the third variable; once variable 1 joins them below, 21 is that one.
    i.Do(S::VariableUserFacing, true, 0);
    i.Do(S::VariableUserFacing, true, 2);
    i.Do(S::VariableInitValue, 2.5, 0);
    const auto value = [&](long l) {
        float f = -1.0f;
        i->CtrlGetValue(l, f);
        return f;
    };
    char ac[64];
    i->CtrlGetName(21, ac, sizeof ac);
    CHECK(ac == std::string("Variable1_1_1"));
    // The parameter stops at 1 while the variable is 2.5. This limit must not get back into the
    // variable when parameters are written again and the editor closes.
    CHECK(value(20) == 1.0f);
    i.Do(S::VariableUserFacing, true, 1); // writes all parameters again
    i.Setting();
    i->CloseEditor(0);
    CHECK(i.Model().variables[0].initValue == 2.5);
    // Fader positions are thousandths: 250 gives 0.25.
    i->CtrlSetFaderPosition(21, 250, kSourceUser);
    CHECK(i.Model().variables[1].initValue == 0.25);
    std::thread([&] { i->CtrlSetFaderPosition(21, 500, kSourceAutomation); }).join(); // automation waits for a block
    i.Play();
    CHECK(i.Model().variables[1].currentValue == 0.5);

    // A modifier changes one, and the next note brings it back
    AddPad(i);
    M& m = AddModifier(i, "Variable1_1", 0.75);
    SetCondition(i, m, "input pitch", 62.0f);
    i.Setting();
    i.Send(0, 0x90, 64, 1);
    i.Play();
    i->Idle();
    CHECK(value(21) == 0.75f);
    // A change made by playing shows in the parameter but isn't an edit: nothing is marked for
    // saving, and the initial value stays at 0.5 for the next note to return to.
    CHECK(!i->IsSettingDirty());
    CHECK(i.Model().variables[1].initValue == 0.5);
    i.Send(0, 0x90, 60, 1);
    i.Play();
    i->Idle();
    CHECK(value(21) == 0.5f);
    i.Do(S::VariableUpdateMode, std::string("Hold Value"), 1); // goes on with what it has
    i.Send(0, 0x90, 60, 1);
    i.Play();
    CHECK(i.Model().variables[1].currentValue == 0.5);

    // Its parameter tells what notes observe, whatever else happens, and can be turned back
    i.Send(0, 0x90, 64, 1);
    i.Play();
    i->CloseEditor(0);
    CHECK(value(21) == 0.75f);
    // 500 is also where the parameter was before the note moved it. Compared with that old
    // position it would look like no change and be dropped.
    i->CtrlSetFaderPosition(21, 500, kSourceUser);
    CHECK(i.Model().variables[1].currentValue == 0.5);

    // Automation takes it back, whether or not anybody idles
    i.Send(0, 0x90, 64, 1);
    i.Play();
    std::thread([&] { i->CtrlSetFaderPosition(21, 500, kSourceAutomation); }).join();
    i.Play();
    CHECK(i.Model().variables[1].currentValue == 0.5);

    // A value that was typed is the same as the parameter's
    SetCondition(i, m, "Variable1_1", 0.3f);
    i.Do(S::BooleanComparator, int(M::BooleanTreeNode::kEqual), &m.booleanSentence.comparator);
    // As a double 0.3 isn't the same number as 0.3f, which is about 0.30000001. The comparison has
    // to hold all the same, or the modifier wouldn't set 0.75.
    i.Do(S::VariableInitValue, 0.3, 1);
    i.Send(0, 0x90, 60, 1);
    i.Play();
    CHECK(i.Model().variables[1].currentValue == 0.75);

    // Whoever refers to a variable goes on to do so when others go
    i.Do(S::RemoveVariable, nullptr, 0);
    CHECK(m.getModifyModeStringForMode(m.modifyMode) == "Variable1_1");
    i.Do(S::RemoveVariable, nullptr, 0);
    CHECK(!m.enabled);
}

TEST_CASE("Scripted instrument: what the host answers to a loaded parameter is played and saved")
{
    struct CAnsweringHost : CTestHost
    {
        long NotifyAutomation(long lID, TAutoCallbackHint, long lValue, EventSource) override
        {
            // The answer comes from within the notification. The test for 800 ends the exchange,
            // in case the answer is notified in turn.
            if (lID == 20 && lValue != 800)
                m_pPlugIn->CtrlSetFaderPosition(20, 800, kSourceAutomation);
            return 0;
        }
        CPlugInShell* m_pPlugIn = nullptr;
    } host;
    I song, i;
    for (int n = 0; n < 2; ++n) {
        song.Do(S::AddVariable);
        song.Do(S::VariableUserFacing, true, n);
        song.Do(S::VariableInitValue, n ? 2.5 : 0.25, n);
    }
    host.m_pPlugIn = i.m_pPlugIn.get();
    i->SetHost(&host);
    const std::vector<char> vSetting = song.Setting();
    REQUIRE(i->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    // The loaded 0.25 gives way to 800 / 1000 = 0.8, for playing and for saving. The second
    // variable gets no answer, and its 2.5 comes through although a parameter can't show it.
    CHECK(i.Model().variables[0].currentValue == doctest::Approx(0.8));
    CHECK(i.Model().variables[0].initValue == doctest::Approx(0.8));
    CHECK(i.Model().variables[1].initValue == 2.5);
    i->SetHost(&i.m_Host);
}

// Commands with arguments that an editor could send, in any order
static void EditAtRandom(I& i, std::mt19937& random, int iTimes)
{
    // Gives 0 to n - 1. n must not be 0, which is why an empty list of modifiers is caught below.
    const auto dice = [&](int n) { return int(random() % unsigned(n)); };
    const auto pick = [&](auto const& names) { return std::string(names[size_t(dice(int(std::size(names))))]); };
    for (int n = 0; n < iTimes; ++n) {
        auto& model = i.Model();
        // Rows run from -1 to 3 and components from 1 to 4 whether or not they exist, so indexes
        // out of range are part of the mix.
        const int iRow = dice(5) - 1, iComponent = 1 + dice(4);
        // Fetched anew in each pass, as the last command may have removed the modifier.
        M* const p =
            model.modifiers.empty() ? nullptr : model.modifiers[size_t(dice(int(model.modifiers.size())))].get();
        const int iModifier = p ? p->getMapperIndexInParent() : 0;
        // Commands from 10 on need a modifier and can't come up without one. 24 to 29 have no case
        // of their own and go to default, which gives observations and functions six throws of
        // thirty.
        switch (dice(p ? 30 : 10)) {
        case 0: i.Do(S::AddComponent); break;
        case 1: i.Do(S::ComponentType, iComponent, pick(Instrument::GSIComponentData::componentTypeNames)); break;
        case 2: i.Do(S::ComponentTriggeredBy, iComponent, pick(Instrument::GSIComponentData::triggeredByNames)); break;
        case 3: i.Do(S::ComponentEnable, S::TComponentSwitch{ 1, iComponent }, 1.0f); break;
        case 4: i.Do(dice(3) ? S::AddPitchRange : S::RemovePitchRange, nullptr, iRow); break;
        case 5: i.Do(S::PitchRangeBound, S::TRangeEdge{ iRow, bool(dice(2)) }, dice(128)); break;
        case 6: i.Do(S::PolyphonyMode, nullptr, dice(3)); break;
        case 7: i.Do(dice(3) ? S::AddVariable : S::RemoveVariable, nullptr, iRow); break;
        case 8: i.Do(S::VariableUserFacing, bool(dice(2)), iRow); break;
        case 9: i.Do(S::AddModifier, nullptr, iComponent); break;
        // Three copies to one removal on average, so that modifiers pile up.
        case 10: i.Do(dice(4) ? S::DuplicateModifier : S::RemoveModifier, nullptr, iModifier); break;
        case 11: i.Do(dice(8) ? S::AddFunction : S::RemoveFunction, iRow, iModifier); break;
        case 12: i.Do(dice(2) ? S::AndTopLevel : S::OrTopLevel, nullptr, iModifier); break;
        case 13: i.Do(S::ModifierCondition, dice(4) > 0, iModifier); break;
        case 14: i.Do(S::BooleanNodeType, dice(4), &p->booleanSentence); break;
        case 15: i.Do(S::AddInputObservation, nullptr, iModifier); break;
        case 16: i.Do(S::RemoveInputObservation, iRow, iModifier); break;
        case 17: i.Do(S::GenerateInputEvent, nullptr, p); break;
        case 18: i.Do(S::AddComponentToModify, nullptr, p); break;
        case 19: i.Do(S::ComponentToModify, S::TSlot{ iRow, iComponent }, p); break;
        case 20: i.Do(S::RemoveComponent, nullptr, iRow + 2); break;
        case 21: {
            bool bDone;
            const std::map<std::string, double> values{ { "Variable1", dice(100) }, { "Variable1_1", dice(100) } };
            i.Do(S::ImportVariableValues, S::TImport{ &values, &bDone }, iModifier);
            break;
        }
        case 22: {
            auto const vModes = p->getModifyModesThisMapperCanBe();
            i.Do(S::ModifyMode, p->getModifyModeStringForMode(vModes[size_t(dice(int(vModes.size())))]), iModifier);
            break;
        }
        case 23: {
            bool bDone;
            // Two inputs and four rows, which arrive in reverse, from 1,1 down to 0,0.
            i.Do(S::BeginLatticeImport, S::TLatticeSize{ 2, 4 }, iModifier);
            for (int k = 3; k >= 0; --k)
                i.Do(S::LatticeDataRow, CLattice::TRow{ { double(k / 2), double(k % 2) }, double(dice(9)) }, iModifier);
            if (dice(3)) // else an import that never ends
                i.Do(S::EndLatticeImport, &bDone, iModifier);
            break;
        }
        default: {
            M::GenericMappingFunction* pFunction = &p->functions[size_t(dice(int(p->functions.size())))];
            std::vector<O*> vObservations;
            p->ForEachObservation([&](O& o) { vObservations.push_back(&o); });
            O& o = *vObservations[size_t(dice(int(vObservations.size())))];
            const auto vTypes = o.getObservationTypesThisObservationCanBe();
            i.Do(S::ObservationType, o.getStringForObservationType(vTypes[size_t(dice(int(vTypes.size())))]), &o);
            i.Do(S::ObservationPercentChanceVariable, nullptr, &o);
            i.Do(S::FunctionType, M::GenericMappingFunction::getStringForFunctionType(dice(M::kNumFunctions)),
                 &pFunction);
            i.Do(S::FunctionTablePoint, S::TPoint(dice(100), 0.01 * dice(100)), &pFunction);
        }
        }
    }
}

TEST_CASE("Scripted instrument: whatever is built plays, is saved whole, and survives a broken preset")
{
    for (unsigned uSeed = 1; uSeed <= 40; ++uSeed) {
        CAPTURE(uSeed);
        // The seed fixes the sequence of mt19937, so a failure can be repeated with the number
        // that CAPTURE shows.
        std::mt19937 random(uSeed);
        I i, other;
        for (int iRound = 0; iRound < 10; ++iRound) {
            EditAtRandom(i, random, 20);
            // Eight events 60 frames apart fit in one block, the last at 420. Every fourth is a
            // controller from 60 to 71. The others are presses, where velocity 0 can come up,
            // which in MIDI means a release.
            for (int n = 0; n < 8; ++n)
                i.Send(60 * n, uint8_t(n % 4 == 3 ? 0xB0 : 0x90), 60 + int(random() % 12), int(random() % 128),
                       int(random() % 4));
            i.Play();
        }
        const std::string sText = i.Text();
        const std::vector<char> vSetting = i.Setting();
        REQUIRE(other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        CHECK(other.Text() == sText);

        // Cut off, or with a word changed: all of it is taken, or nothing
        for (int n = 0; n < 40; ++n) {
            std::string sBroken = sText;
            // Odd rounds cut the text here, which can leave it empty. Even ones put in one of
            // seven characters, among them digits, a quote, a space and a line break, to hit
            // numbers as well as the borders of words and lines.
            const size_t uAt = random() % sText.size();
            if (n % 2)
                sBroken.resize(uAt);
            else
                sBroken[uAt] = "09-x\" \n"[random() % 7];
            std::istringstream text(sBroken);
            // Read into a content apart, to know beforehand whether the command has to take the
            // text.
            TInstrumentContent content;
            if (!other.Model().readPreset(text, content)) {
                CHECK(other.Text() == sText);
                continue;
            }
            CHECK(other.Do(S::LoadPresetText, nullptr, sBroken));
            other.Send(0, 0x90, 60, 100);
            other.Play();
            // A damaged text can still be valid and mean something else. Whatever was understood
            // has to be stable: saved, loaded and saved again, it gives the same text.
            const std::string sLoaded = other.Text();
            CHECK(other.Do(S::LoadPresetText, nullptr, sLoaded));
            CHECK(other.Text() == sLoaded);
            // Back to the start, as the check after a refused text compares with sText.
            CHECK(other.Do(S::LoadPresetText, nullptr, sText));
        }
    }
}

TEST_CASE("Scripted instrument: copies that generate something make one note between them in older presets alone")
{
    I i, other;
    AddPad(i);
    M& m = AddModifier(i, "Pitch", 40.0);
    i.Do(S::GenerateInputEvent, nullptr, &m);
    i.Do(S::DuplicateModifier, nullptr, 0);
    i.Do(S::ModifyMode, std::string("Velocity"), 1);
    const std::string sNew = i.Text();
    for (bool bOld : { false, true }) {
        // The older preset is the same text with its first line replaced by that of version 2.
        CHECK(
            other.Do(S::LoadPresetText, nullptr, bOld ? "scripted-instrument 2" + sNew.substr(sNew.find('\n')) : sNew));
        CHECK(other.Do(S::LoadPresetText, nullptr, other.Text())); // and go on to do so
        // In the second round the key of the first is still down; this block lets its end pass, so
        // that it doesn't show in the comparison.
        other.Play();
        other.Send(0, 0x90, 60, 100);
        // The copy kept its 40, now as a velocity. Older presets make one note with both changes,
        // 40,40; newer ones make two, pitch 40 with the key's velocity 100, and the key's pitch 60
        // with velocity 40.
        CHECK(other.Play() == (bOld ? "0:9 60,100/1 0:9 40,40/2 " : "0:9 60,100/1 0:9 40,100/2 0:9 60,40/2 "));
    }
}

TEST_CASE("Scripted instrument: settings by others, older ones, and files")
{
    I i, other;
    AddPad(i);
    i.Do(S::PedalInversion, nullptr, true);
    const std::string sText = i.Text();
    std::vector<char> vSetting = i.Setting();
    const auto load = [&](std::vector<char> v) {
        const uint32_t uSize = uint32_t(v.size());
        // The first four bytes hold the size of the whole setting, which has to be right again
        // after something was added or left out. v is a copy, so the caller's bytes stay as they
        // are.
        std::memcpy(v.data(), &uSize, 4);
        return other->SetSettings(v.data(), long(uSize), 0, nullptr) == 0;
    };
    const std::vector<char> vHeader(vSetting.begin(), vSetting.begin() + 24);
    CHECK(std::string(&vSetting[24], 4) == "EROC");
    // A record is four letters, a length of four bytes and the data, so the last one, with a
    // single byte of data, takes 9.
    CHECK(std::string(&vSetting[vSetting.size() - 9], 4) == "TIDE");

    // A record of others comes back as it was
    const std::string sOther("TTES\3\0\0\0abc", 11);
    vSetting.insert(vSetting.end(), sOther.begin(), sOther.end());
    CHECK(load(vSetting));
    CHECK(other.Text() == sText);
    const std::vector<char> vAgain = other.Setting();
    CHECK(std::string(vAgain.end() - 11, vAgain.end()) == sOther);
    const std::vector<char> vOwn = i.Setting(); // and doesn't get into the next one
    CHECK(load(vOwn));
    CHECK(other.Setting() == vOwn);

    // Older settings are the text alone, and older texts know nothing of the pedal
    std::vector<char> vOld = vHeader;
    const std::string sOld = "scripted-instrument 1" + sText.substr(sText.find('\n'));
    vOld.insert(vOld.end(), sOld.begin(), sOld.end());
    CHECK(load(vOld));
    // The pedal was upside down from the settings before, so a text that doesn't mention it has to
    // turn it back.
    CHECK(!other.Shell().IsPedalInverted());
    CHECK(other.Model().components.size() == 1);
    // Nothing behind the header, or a record of length 0, is no preset and has to be refused.
    CHECK(!load(vHeader));
    std::vector<char> vEmpty = vHeader;
    vEmpty.insert(vEmpty.end(), { 'E', 'R', 'O', 'C', 0, 0, 0, 0 });
    CHECK(!load(vEmpty));

    // Saving changes nothing while notes sound
    i.Send(0, 0x90, 60, 100);
    i.Play();
    i.Setting();
    CHECK(i.Play() == "");

    const std::string sPath = "scripted-instrument-test.ari";
    CHECK(i.Do(S::SavePresetFile, nullptr, sPath));
    CHECK(other.Do(S::LoadPresetFile, nullptr, sPath));
    // The older text had left the pedal upright, so the same text shows that the file was really
    // loaded.
    CHECK(other.Text() == sText);
    CHECK(ReplaceFileContent(sPath, "something else"));
    CHECK(!other.Do(S::LoadPresetFile, nullptr, sPath));
    CHECK(!other.Do(S::LoadPresetFile, nullptr, std::string("nowhere.ari")));
    CHECK(!other.Do(S::SavePresetFile, nullptr, std::string("nowhere/x.ari")));
    // Neither the wrong content nor the missing file may have changed what was loaded before.
    CHECK(other.Text() == sText);
    std::remove(sPath.c_str());
    TakeLog();
}
