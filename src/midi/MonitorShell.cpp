// Shows what passes: keys, wheels, and controllers of one's choice
#include "midi/HeldNotes.h"
#include "midi/MidiEffectProperties.h"
#include "midi/MidiPlugInShell.h"
#include "midi/RecentValues.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"

// Sends every incoming MIDI event on while recording held keys, note-on velocities, three wheels
// and four displays with selectable controllers. ProcessMidi and Show store values and raise
// flags; the idle calls later take those flags, OnIdle to move the wheel parameters and UserIdle
// to announce changed properties, whose contents OnGetProperty then delivers. A value is stored
// before its flag is raised, and a flag is taken before its value is read, so a change arriving in
// between raises the flag again instead of getting lost.
inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

namespace {
// The first three must stay consecutive and in the order of m_aWheels, because OnIdle reaches them
// as kPitchBend + i. The four displays take 4 to 7, so a count of 8 covers indices 0 to 7, of
// which 0 has no row in kParams.
enum EMonitorParam : int { kPitchBend = 1, kModWheel, kSustain, kFirstDisplay, kNumParams = 8 };
} // namespace

static constexpr TParamMore kSelector = { .flags = C::kFlagTakenOver,
                                         .midiSet = S::kPlayedGroups | S::kGroupPedals | S::kGroupPitchBend,
                                         .volumeAndPan = true };
static constexpr TParamRow kParams[] = {
    // index             kind                  name                    short          unit min max  positions preset format
    { kPitchBend,        EParamKind::Linear,   "Pitchbend",            "Pitchbend",   "",  0,  127, 127,      64, "%f", { .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagSymmetric | C::kFlagNotSaved } },
    { kModWheel,         EParamKind::Linear,   "Mod Wheel",            "ModWheel",    "",  0,  127, 127,      0,  "%f", { .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagNotSaved } },
    { kSustain,          EParamKind::OnOff,    "Sustain",              "Sustain",     "",  0,  0,   0,        0,  "%f", { .flags = C::kFlagSwitch | C::kFlagFixed | C::kFlagTakenOver | C::kFlagNotSaved } },
    { kFirstDisplay,     EParamKind::MIDICtrl, "Display 1 Controller", "Disp 1 Ctrl", "",  0,  0,   0,        -1, "%f", kSelector },
    { kFirstDisplay + 1, EParamKind::MIDICtrl, "Display 2 Controller", "Disp 2 Ctrl", "",  0,  0,   0,        -1, "%f", kSelector },
    { kFirstDisplay + 2, EParamKind::MIDICtrl, "Knob 1 Controller",    "Knob 1 Ctrl", "",  0,  0,   0,        -1, "%f", kSelector },
    { kFirstDisplay + 3, EParamKind::MIDICtrl, "Knob 2 Controller",    "Knob 2 Ctrl", "",  0,  0,   0,        -1, "%f", kSelector },
};

namespace {
class CMidiMonitorShell final : public CMidiPlugInShell
{
public:
    CMidiMonitorShell() : CMidiPlugInShell("Monitor", "Monitor", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(331), kHasEditor | kMidiEffect, "", nullptr);
        m_pWhat = "shows notes and controllers that pass";
    }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    // Parameters must exist before the learner is built, since it is handed the selector objects.
    // The static_cast holds only while the kDisplays rows from kFirstDisplay on are of kind
    // MIDICtrl.
    long OnSetup() override
    {
        AddControllers(kParams);
        auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
        // Fetched before the move below empties pLearn. NewDependency takes the ownership, so this
        // pointer must not be deleted here.
        m_pLearn = pLearn.get();
        for (int i = 0; i < kDisplays; ++i)
            pLearn->RegisterMIDICtrlSelect(static_cast<S*>(GetController(kFirstDisplay + i)));
        NewDependency(std::move(pLearn));
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        for (TShared<int>& iHeld : m_aKeys) // their ends may be lost
            iHeld = 0;
        // Raised even if no key was down, so the next UserIdle announces the cleared keyboard.
        m_abChanged[Place(kKeyboard)] = true;
    }
    void ControlChange(long lIndex) override
    {
        if (const long i = lIndex - kFirstDisplay; i >= 0 && i < kDisplays) {
            // The newly chosen controller's position is unknown until its next event, so the
            // display starts at the middle for pitch bend and at 0 for anything else.
            m_aValues[i] = CtrlValue(lIndex) == float(S::kPitchBend) ? 64 : 0;
            m_abChanged[Place(kDisplay1) + i] = true;
        }
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;
    void OnIdle() override;
    void UserIdle() override
    {
        // The bound leaves out the velocities, which have no flag in m_abChanged and are asked for
        // news separately.
        for (long i = 0; i < Place(kVelocities); ++i)
            if (m_abChanged[i].Take())
                BroadcastPropertyChange(MakePropertyID(kKeyboard + i), nullptr, false);
        if (m_Velocities.HasNews())
            BroadcastPropertyChange(MakePropertyID(kVelocities), nullptr, false);
    }
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override
    {
        return IsOurs(pID) ? VXPlugInUserDataCpp_PropertyInfo(true, true) : CMidiPlugInShell::GetPropertyInfo(pID);
    }
    void SetProperty(void const* pID, void const* pValue) override
    {
        if (!IsOurs(pID)) // our properties can only be read
            CMidiPlugInShell::SetProperty(pID, pValue);
    }

private:
    using EProperty = MidiMonitor::EProperty;
    using enum MidiMonitor::EProperty;
    static constexpr int kDisplays = 4, kLowestKey = 21, kHighestKey = 108;
    static constexpr long Place(EProperty e) { return e - kKeyboard; } // in m_abChanged

    static bool IsOurs(void const* pID)
    {
        const long l = VXPropertyIDCpp(pID).GetMainID() - kKeyboard;
        return l >= 0 && l <= Place(kVelocities);
    }
    void Show(int iKind, int iValue);

    // Null until OnSetup has run; ProcessMidi and OnIdle use it without a check.
    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    // m_aKeys counts note-ons still open per key, not just on or off.
    TShared<int> m_aKeys[128], m_aValues[kDisplays];
    TShared<int> m_aWheels[3] = { 64, 0, 0 };                         // pitch bend, modulation wheel, sustain pedal
    TShared<bool> m_abChanged[kVelocities - kKeyboard], m_abMoved[3]; // keyboard and displays; wheels
    CRecentValues<128> m_Velocities;
};
} // namespace

// Updates every display set to iKind, so two displays may follow the same controller. A selector
// at its default of -1 matches no controller number. Repeated values raise no display flag,
// whereas a wheel's flag goes up each time.
void CMidiMonitorShell::Show(int iKind, int iValue)
{
    for (int i = 0; i < kDisplays; ++i)
        if (int(CtrlValue(kFirstDisplay + i)) == iKind && m_aValues[i].Exchange(iValue) != iValue)
            m_abChanged[Place(kDisplay1) + i] = true;
    // Controllers 1 and 64 are modulation and sustain in the MIDI standard; -1 means no wheel is
    // concerned.
    const int iWheel = iKind == S::kPitchBend ? 0 : iKind == 1 ? 1 : iKind == 64 ? 2 : -1;
    if (iWheel >= 0) {
        // Sustain becomes a switch: 63 gives 0, 64 gives 1. Displays keep the full value.
        m_aWheels[iWheel] = iWheel == 2 ? iValue > 63 : iValue;
        m_abMoved[iWheel] = true;
    }
}

void CMidiMonitorShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long, long)
{
    // Forwarding sits in the loop's step, so an event goes out after it has been examined,
    // whichever branch it took.
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone; out.In(event, false)) {
        // A program change carries a single data byte, so the second is set to 0.
        const int iData1 = event.GetData1(), iData2 = event.Kind() == 0xC0 ? 0 : event.GetData2();
        m_pLearn->HandleMidiEvent(uint8_t(event.Kind() | event.Channel()), uint8_t(iData1), uint8_t(iData2));
        if (IsNoteOn(event) || IsNoteOff(event)) {
            if (iData1 >= kLowestKey && iData1 <= kHighestKey) {
                // Two note-ons and one note-off leave 1, so the key still shows as held. The lower
                // bound of 0 absorbs a note-off without a matching note-on, which would otherwise
                // cancel the next note.
                m_aKeys[iData1] = std::max(m_aKeys[iData1] + (IsNoteOn(event) ? 1 : -1), 0);
                m_abChanged[Place(kKeyboard)] = true;
            }
            if (IsNoteOn(event))
                m_Velocities.Add(iData2);
        } else if (event.Kind() == 0xB0) {
            Show(iData1, iData2);
        } else if (event.Kind() == 0xD0) {
            Show(S::kAftertouch, iData1);
        } else if (event.Kind() == 0xE0) {
            // Joins two 7-bit halves, low one first, and scales 0..16383 to 0..127: bytes 127 and
            // 127 give 16383 and thus 127.
            Show(S::kPitchBend, (iData1 | iData2 << 7) * 127 / 16383);
        }
    }
}

void CMidiMonitorShell::OnIdle()
{
    CMidiPlugInShell::OnIdle();
    m_pLearn->HandleIdle();
    for (int i = 0; i < 3; ++i)
        if (m_abMoved[i].Take())
            GetController(kPitchBend + i)->SetValue(float(m_aWheels[i]));
}

void const* CMidiMonitorShell::OnGetProperty(void const* pID)
{
    if (!IsOurs(pID))
        return CMidiPlugInShell::OnGetProperty(pID);
    // Offset from kKeyboard: 0 is the keyboard, the last is the velocities, and those between are
    // displays. The branches below rely on this order.
    const long l = VXPropertyIDCpp(pID).GetMainID() - kKeyboard;
    const auto pAnswer = KolxAdopt(__KolxDictionary::CreateMutable());
    const auto put = [&](long lKey, long lValue) {
        pAnswer->Set(KolxAdopt(KolxNumberWithLong(lKey)).Get(), KolxAdopt(KolxNumberWithLong(lValue)).Get());
    };
    if (l == Place(kKeyboard))
        for (int k = kLowestKey; k <= kHighestKey; ++k)
            put(k, m_aKeys[k] > 0);
    else if (l < Place(kVelocities))
        put(1, m_aValues[l - Place(kDisplay1)]);
    else
        m_Velocities.Take([&](int i) {
            // Velocities go out as shares of 127, so 127 becomes 1.0. The same number serves as
            // key and value.
            const auto pShare = KolxAdopt(KolxNumberWithFloat(float(i) / 127.0f));
            pAnswer->Set(pShare.Get(), pShare.Get());
        });
    return VXPlugInUserDataCpp_Dictionary(pAnswer.Get());
}
}

CPlugInShell* NewInstanceCMidiMonitorShell() { return new CMidiMonitorShell; }
