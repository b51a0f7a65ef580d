// Turns one kind of event into another one
#include "midi/DEPFaderEventLearn.h"
#include "midi/HeldNotes.h"
#include "midi/MidiPlugInShell.h"
#include "midi/Neutral.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/ScaleControllers.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

namespace {
// The indices 0, 6 and 7 have no row in kParams. CheckCompatibility takes settings with fewer than
// kNumParams values for old ones, so this number can't change without a look there.
enum EModifierParam : int { kInput = 1, kOutput, kInputThrough, kAdd, kScale, kNumParams = 8 };
} // namespace

// Events that can be chosen: kEvents on both sides, the others only as input or as output
static constexpr long kEvents = S::kPlayedGroups | S::kGroupPedals | S::kGroupVelocity | S::kGroupPitchBend |
                                S::kGroupPitchBendUpDown | S::kGroupNoteNumber | S::kGroupProgramChange,
                      kInputs = kEvents | S::kGroupReleaseVelocity,
                      kOutputs = kEvents | S::kGroupLearnParameter | S::kGroupTuning;

// The presets of Add and Scale, 0 and 100 %, leave a value as it is. Both have one position for
// each whole number: 252 from -126 to 126, 400 from -200 to 200.
static constexpr TParamRow kParams[] = {
    // index        kind                  name             short            unit  min   max  positions preset format
    { kInput,        EParamKind::MIDICtrl, "Input Event",   "Input Event",   "",   0,    0,   0,        -1,  "%f", { .flags = C::kFlagTakenOver, .midiSet = kInputs, .volumeAndPan = true } },
    { kOutput,       EParamKind::MIDICtrl, "Output Event",  "Output Event",  "",   0,    0,   0,        -1,  "%f", { .flags = C::kFlagTakenOver, .midiSet = kOutputs, .volumeAndPan = true } },
    { kInputThrough, EParamKind::OnOff,    "Input Through", "Input Through", "",   0,    0,   0,        0,   "%f", { .flags = C::kFlagSwitch } },
    { kAdd,          EParamKind::Linear,   "Add",           "Add",           "",   -126, 126, 252,      0,   "%f", { .flags = C::kFlagSymmetric } },
    { kScale,        EParamKind::Linear,   "Scale",         "Scale",         "%",  -200, 200, 400,      100, "%f", { .flags = C::kFlagSymmetric } },
};

namespace {
// ProcessMidi hands every event to NoteOn, NoteOff or Other, and these ask Matches whether it is
// the chosen input. Its value then takes one of two ways: Rewrite makes an event of it at once,
// or, if the output is a property of notes, Stored() keeps it until ChangeNote puts it into the
// next ones. Each note that goes out is entered in m_Held with the key played and the key sent,
// since its end and its key pressure come in with the former and must go out with the latter.
class CMidiModifierShell final : public CMidiPlugInShell
{
public:
    CMidiModifierShell() : CMidiPlugInShell("Modifier", "Modifier", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(305), kHasEditor | kMidiEffect, "", nullptr);
        m_pWhat = "turns one MIDI controller into another";
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kScale }; }
    bool SupportsEditorViewControllers() override { return true; }
    int GetFaderEventDictCount() const override { return 1; }
    long OnSetup() override;
    void OnIdle() override;
    bool SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary) override
    {
        CMidiPlugInShell::SetFaderEventDict(iSlot, pDictionary); // first: the host may answer to the rule at once
        return !m_pFaderLearn || m_pFaderLearn->HandleInfoDict(iSlot, pDictionary);
    }
    // Only leaves a mark, since the ends of held notes need the position of a block and a queue to
    // go into. ProcessMidi sends them with the next block.
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        m_bWasReset = true;
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;

    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override;
    using CMidiPlugInShell::CheckCompatibility;
    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const* pBlob, long lSize) override;

private:
    // Scale once had steps of 10 %: 40 positions from -200 to 200. Automation from that time is
    // converted to the 400 of today.
    static constexpr long kOldScalePositions = 40;
    // A note-on may go out twice, as it was played and with a change. The flag tells the two
    // apart, so that NoteOff can end both.
    struct TSentNote : THeldNote
    {
        bool m_bChanged = false;
    };

    // Outputs that are no events of their own but change the notes that follow.
    static bool IsOfNotes(int iKind) { return iKind == S::kNoteNumber || iKind == S::kVelocity || iKind == S::kTuning; }
    bool Matches(TEvent const& event, int& iValue) const;
    int Scaled(int iValue, int iCentre = 0);
    bool Rewrite(TEvent& event, int iValue);
    void ChangeNote(TEvent& event);
    void SendNoteOn(TEvent const& event, CMidiEventQueue& out, int iKey, bool bChanged = false);
    void NoteOn(TEvent event, CMidiEventQueue& out);
    void NoteOff(TEvent event, CMidiEventQueue& out);
    void Other(TEvent event, CMidiEventQueue& out);

    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    CDEPFaderEventLearn* m_pFaderLearn = nullptr;
    // The audio thread's, in this block
    int m_iInput = S::kOff, m_iOutput = S::kOff;
    int m_iSource = S::kOff; // the last input but "Off" and learning
    bool m_bActive = false, m_bThrough = false;

    // The value that the next notes get, -1: none. A tuning is kept while another output is chosen.
    int& Stored() { return m_iOutput == S::kTuning ? m_iTuning : m_iStored; }
    int m_iStored = -1, m_iTuning = -1;
    CHeldNotes<TSentNote> m_Held;
    bool m_bWasReset = false;
};
} // namespace

long CMidiModifierShell::OnSetup()
{
    AddControllers(kParams);
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    m_pLearn = pLearn.get();
    for (int i : { kInput, kOutput })
        pLearn->RegisterMIDICtrlSelect(static_cast<S*>(GetController(i)));
    NewDependency(std::move(pLearn));
    auto pFaderLearn = std::make_unique<CDEPFaderEventLearn>(this, true);
    m_pFaderLearn = pFaderLearn.get();
    pFaderLearn->RegisterMIDICtrlSelect(static_cast<S*>(GetController(kOutput)), 0);
    NewDependency(std::move(pFaderLearn));
    ResetAllControllersToDefaultValue();
    return 0;
}

void CMidiModifierShell::OnIdle()
{
    CMidiPlugInShell::OnIdle();
    m_pLearn->HandleIdle();
    m_pFaderLearn->HandleIdle();
}

// The value comes out on a scale of 0 to 127 and is set even if the result is false, so callers
// must look at the result first. Bends count by their upper 7 bits. For "up", 64 is the middle and
// gives 0, and 96 gives 2 * 96 - 128 = 64. An input that is neither named here nor a controller
// number from 0 to 127 matches nothing.
bool CMidiModifierShell::Matches(TEvent const& event, int& iValue) const
{
    const uint8_t uKind = event.Kind();
    iValue = event.GetData2();
    switch (m_iInput) {
    case S::kNoteNumber: iValue = event.GetData1(); return IsNoteOn(event);
    case S::kVelocity: return IsNoteOn(event);
    case S::kReleaseVelocity: return IsNoteOff(event);
    case S::kAftertouch: iValue = event.GetData1(); return uKind == 0xD0;
    case S::kProgramChange: iValue = event.GetData1(); return uKind == 0xC0;
    case S::kPitchBend: return uKind == 0xE0;
    case S::kPitchBendUp: iValue = 2 * iValue - 128; return uKind == 0xE0 && iValue >= 0;
    case S::kPitchBendDown: iValue *= 2; return uKind == 0xE0 && iValue < 128;
    default: return m_iInput >= 0 && m_iInput < 128 && uKind == 0xB0 && event.GetData1() == m_iInput;
    }
}

// Scales the distance from the centre, then adds. With 50 % and an Add of 10, the value 100
// becomes 60 around 0, and 0.5 * 36 + 10 + 64 = 92 around 64. The result isn't limited: each
// caller clamps it to the range that its output needs.
int CMidiModifierShell::Scaled(int iValue, int iCentre)
{
    return int(std::fma(CtrlValue(kScale) * 0.01f, float(iValue - iCentre), CtrlValue(kAdd))) + iCentre;
}

// Turns an event into the chosen output, on the same channel. False: the value is for the next notes, or there is no
// output.
bool CMidiModifierShell::Rewrite(TEvent& event, int iValue)
{
    // Balance, pan and bend rest at 64. Where both sides do, scaling works around that point: -100
    // % turns a pan of 100 into 28 and leaves 64 alone. If only one side does, it works from 0.
    const auto isCentred = [](int i) { return i == 8 || i == S::kPan || i == S::kPitchBend; };
    if (m_iOutput < 0 || IsOfNotes(m_iOutput))
        return false;
    const int i = std::clamp(Scaled(iValue, isCentred(m_iInput) && isCentred(m_iOutput) ? 64 : 0), 0, 127);
    const uint8_t uChannel = uint8_t(event.Channel());
    const auto bend = [&](int iBend) { event.SetMidi1Message(0xE0 | uChannel, iBend & 127, iBend >> 7); };
    switch (m_iOutput) {
    // The event keeps its time, while the prototype supplies status and target. Without a target
    // in slot 0 the result is false, and nothing is sent.
    case S::kLearned: event.m_fFaderValue = float(i) / 127.0f; return GetFaderEventPrototype(0, &event);
    case S::kAftertouch: event.SetMidi1Message(0xD0 | uChannel, i, 0); return true;
    case S::kProgramChange: event.SetMidi1Message(0xC0 | uChannel, i, 0); return true;
    // 129 = 128 + 1 puts the value into both 7-bit halves, so that 127 reaches the full 16383 and
    // 0 stays 0. The two half ranges below start from 8192 in the middle and end at 16383 and at
    // 0.
    case S::kPitchBend: bend(i * 129); return true;
    case S::kPitchBendUp: bend(8192 + i * 8191 / 127); return true;
    case S::kPitchBendDown: bend(8192 - i * 8192 / 127); return true;
    default: event.SetMidi1Message(0xB0 | uChannel, m_iOutput, i); return m_iOutput < 128;
    }
}

void CMidiModifierShell::ChangeNote(TEvent& event)
{
    // The raw value is stored and scaled only here, so a turn of Add or Scale counts from the next
    // note on, without new input.
    const int i = Scaled(Stored());
    if (m_iOutput == S::kNoteNumber)
        event.SetData1(std::clamp(i, 1, 127));
    else if (m_iOutput == S::kVelocity)
        event.value = event._M1toM2Data(std::clamp(i, 1, 127));
    else
        event.m_iDetune = int8_t((float(std::clamp(i, 0, 127)) - 63.5f) / 63.5f * 100.0f);
}

// Sends a note, and remembers the key with which it was played
void CMidiModifierShell::SendNoteOn(TEvent const& event, CMidiEventQueue& out, int iKey, bool bChanged)
{
    // iKey is the key played, the event's own key may already be another one. A note for which
    // m_Held has no room isn't sent at all, since its end could no longer be led to the right key.
    TSentNote note{ THeldNote(event, event.GetData1()), bChanged };
    note.m_iKey = iKey;
    if (m_Held.push_back(note))
        out.In(event, false);
}

void CMidiModifierShell::NoteOn(TEvent event, CMidiEventQueue& out)
{
    // Taken before ChangeNote can replace the key, because the note-off will come with this one.
    const int iKey = event.GetData1();
    int iValue;
    if (!m_bActive)
        return SendNoteOn(event, out, iKey);
    // With "Note Number" on both sides, Add at 12 and Input Through on, key 60 goes out as 60 from
    // here and as 72 from the end of the method. If the output isn't one of notes, the rewritten
    // event takes the note's place, and the note itself is heard only with Input Through.
    if (Matches(event, iValue)) {
        if (m_bThrough)
            SendNoteOn(event, out, iKey);
        if (!IsOfNotes(m_iOutput)) {
            if (Rewrite(event, iValue))
                out.In(event, false);
            return;
        }
        Stored() = iValue;
    } else if (m_iInput == S::kReleaseVelocity || !IsOfNotes(m_iOutput)) {
        // Release velocity as input makes the whole note the input, so its beginning, too, needs
        // Input Through to be heard. With other inputs a note that doesn't match passes as it is.
        if (m_iInput != S::kReleaseVelocity || m_bThrough)
            SendNoteOn(event, out, iKey);
        return;
    }
    // Until a first value has come in, notes keep what they were played with.
    if (m_iInput != S::kOff && Stored() >= 0)
        ChangeNote(event);
    SendNoteOn(event, out, iKey, true);
}

void CMidiModifierShell::NoteOff(TEvent event, CMidiEventQueue& out)
{
    // What was sent for one note-on ends together: it went through unchanged, and again with a change
    const auto isEnded = [&](TSentNote const& n) {
        return n.IsSameKey(event) && (n.m_uStatus & 0x0F) == event.Channel();
    };
    const auto end = [&](TSentNote const& n) {
        TEvent e = event;
        e.SetData1(n.m_iSent);
        out.In(e, false);
    };
    // Ends everything that the key still holds from before a reset, however often it was struck.
    // Later notes end one for each note-off. A note-off for a key that isn't held sends no end.
    m_Held.TakeAll([&](auto const& n) { return isEnded(n) && n.m_bBeforeReset; }, end);
    if (TSentNote note; m_Held.Take(isEnded, note)) {
        end(note);
        // The copy that went through unchanged was entered first and is found first. Then its
        // changed partner has to end as well: one note-off for key 60 ends both 60 and 72.
        if (!note.m_bChanged && m_Held.Take([&](auto const& n) { return isEnded(n) && n.m_bChanged; }, note))
            end(note);
    }
    int iValue;
    // Last, because Rewrite turns the event itself into something else, while the ends above were
    // made from copies of it.
    if (m_bActive && m_iInput == S::kReleaseVelocity && Matches(event, iValue)) {
        if (IsOfNotes(m_iOutput))
            Stored() = iValue;
        else if (Rewrite(event, iValue))
            out.In(event, false);
    }
}

void CMidiModifierShell::Other(TEvent event, CMidiEventQueue& out)
{
    const auto press = [&](TSentNote const& note) {
        TEvent pressure = event;
        pressure.SetData1(note.m_iSent);
        out.In(pressure, false);
    };
    // Key pressure follows the notes to the keys that were sent. Without a held note it goes on
    // like other events.
    if (IsKeyPressure(event) && m_Held.ForEachOf(event, press))
        return;
    int iValue;
    if (!m_bActive || !Matches(event, iValue)) {
        out.In(event, false);
        return;
    }
    if (IsOfNotes(m_iOutput))
        Stored() = iValue;
    if (m_bThrough)
        out.In(event, false);
    // False for outputs of notes, whose value was stored above, and for "Off". A matching event
    // then goes no further than Input Through lets it.
    if (Rewrite(event, iValue))
        out.In(event, false);
}

void CMidiModifierShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long)
{
    m_bActive = IsProcessing();
    m_bThrough = CtrlValue(kInputThrough) != 0.0f;
    m_iInput = int(CtrlValue(kInput));
    // Bypass counts as the output "Off", so switching it on brings the old target back to neutral
    // by the same way as another choice does.
    const int iOutput = m_bActive ? int(CtrlValue(kOutput)) : int(S::kOff);
    const auto end = [&](THeldNote const& note) { out.In(note.Event(lPosition, note.m_iSent, 0), false); };
    // Notes sent on another key than the one played are ended here. The others stay in m_Held
    // until NoteOff finds them by m_bBeforeReset.
    if (std::exchange(m_bWasReset, false)) {
        m_Held.TakeAll([](auto const& note) { return note.m_iSent != note.m_iKey; }, end);
        m_Held.NoteReset();
    }
    bool bOtherSource = false;
    // "Off" and learning don't replace the remembered input. From controller 1 by way of learning
    // back to 1 nothing has changed, from 1 by way of "Off" to 7 it has, and what was stored is
    // dropped.
    if (m_iInput != S::kOff && m_iInput != S::kLearnMIDI) {
        const int iBefore = std::exchange(m_iSource, m_iInput);
        bOtherSource = iBefore != S::kOff && iBefore != m_iInput;
    }
    if (bOtherSource) // its tunings are gone, too
        m_iTuning = -1;
    if (iOutput != m_iOutput || bOtherSource) { // the controller that was moved goes back to neutral
        // Has to come before m_iOutput is replaced: the old output decides what must be ended or
        // made neutral.
        if (m_iOutput == S::kNoteNumber)
            m_Held.TakeAll([](auto&) { return true; }, end);
        if (TEvent neutral; MakeNeutral(m_iOutput, lPosition, neutral))
            out.In(neutral, false);
        m_iOutput = iOutput;
        m_iStored = -1;
    }
    // Asks the parameter and not m_iOutput, which is "Off" in bypass, so learning works there too.
    // The events are still processed as usual.
    const bool bLearns = m_iInput == S::kLearnMIDI || int(CtrlValue(kOutput)) == S::kLearnMIDI;
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone;) {
        if (bLearns)
            m_pLearn->HandleMidiEvent(event);
        if (IsPanic(event)) // notes that have lost their end then end with the key's next one
            m_Held.LetGo(event, [](auto&) {});
        if (IsNoteOn(event))
            NoteOn(event, out);
        else if (IsNoteOff(event))
            NoteOff(event, out);
        else
            Other(event, out);
    }
}

CStoredSetting CMidiModifierShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    AddFaderEventDicts(setting, true);
    return setting;
}

bool CMidiModifierShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    if (!CMidiPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
        return false;
    const CStoredSetting setting(pBlob, lSize);
    // After the base class has set the parameters, since isNote below reads them.
    LoadFaderEventDicts(setting);
    // Older ones had no "Input Through": notes that turned into something else were heard too
    const auto isNote = [this](int iParam) {
        const int i = int(CtrlValue(iParam));
        return i == S::kNoteNumber || i == S::kVelocity || i == S::kReleaseVelocity;
    };
    // Input "Velocity" with a controller as output turns Input Through on. With "Note Number" as
    // output it is turned off, as the changed note took the place of the played one. Other inputs
    // keep what was loaded.
    if (setting.Count() <= 6 && isNote(kInput))
        GetController(kInputThrough)->SetValue(isNote(kOutput) ? 0.0f : 1.0f, C::kModeHostText);
    return true;
}

bool CMidiModifierShell::CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions)
{
    if (!CheckCompatibility(header))
        return false;
    if (pConversions && header.count < kNumParams)
        pConversions->push_back({ kScale, kOldScalePositions });
    return true;
}

bool CMidiModifierShell::OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn,
                                                   std::vector<TConvertAutoEvent>& vOut, void const*, long)
{
    CCTRLLinear old("Scale", "Scale", "%", -200.0f, 200.0f, kOldScalePositions, this, false, "%f", 0);
    long lLast = -1;
    // Goes from the old position by way of the value to the new one: 30 of 40 is 100 %, which is
    // 300 of 400. What can't be mapped is left out, and so is an event that would repeat the
    // position before it.
    for (TConvertAutoEvent event : vIn) {
        float fValue;
        if (!old.MapFaderPosToValue(event.position, fValue) ||
            !GetController(kScale)->MapValueToFaderPos(fValue, event.position) ||
            std::exchange(lLast, event.position) == event.position)
            continue;
        event.index = kScale;
        event.flags = 0;
        vOut.push_back(event);
    }
    return true;
}
}

CPlugInShell* NewInstanceCMidiModifierShell() { return new CMidiModifierShell; }
