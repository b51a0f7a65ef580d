/*
 * Builds the full organ plug-in on the shared base: its controllers, the rules between them, its
 * MIDI input and what its editor sees. OnSetup makes the organ and the presets before anything
 * else, because the choice of controllers depends on the engine and the rules need the
 * controllers. Notes from the editor wait in a queue until OnExecute sends them down the same way
 * as MIDI from the host. In the other direction, ControlChange marks presets whose drawbars moved,
 * and UserIdle tells the editor about them and about the rotors.
 */
#include "instruments/organ/OrganShell.h"
#include "instruments/organ/OrganRules.h"
#include "params/CTRLMenu.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/LinkRules.h"
#include "platform/Collections.h"
#include "platform/MidiControllers.h"
#include <atomic>
#include <cstdio>

inline namespace vxdsp {

using namespace organ;

namespace {
// Notes that people play in the editor: the main thread puts them in, the audio thread takes them out
class CEditorNotes
{
public:
    struct TNote
    {
        uint8_t m_uStatus, m_uKey;
    };
    // For one writing thread only. When 256 notes are waiting, the new one is dropped, so the main
    // thread never waits for the audio thread. The note is written before the new end is released,
    // so a reader that sees the end also sees the note.
    void Put(TNote note)
    {
        const unsigned uEnd = m_uEnd.load(std::memory_order_relaxed);
        if (uEnd - m_uStart.load(std::memory_order_acquire) < kNotes) {
            m_aNotes[uEnd % kNotes] = note;
            m_uEnd.store(uEnd + 1, std::memory_order_release);
        }
    }
    // Plays the notes that were there at the start; later ones wait for the next call. The start
    // moves on only after playing, so Put can't overwrite an entry that is still being read.
    template <class F> void Take(F&& play)
    {
        unsigned u = m_uStart.load(std::memory_order_relaxed);
        for (const unsigned uEnd = m_uEnd.load(std::memory_order_acquire); u != uEnd; ++u)
            play(m_aNotes[u % kNotes]);
        m_uStart.store(u, std::memory_order_release);
    }

private:
    // Must be a power of two: the counters are never wrapped by hand, and their overflow at 2^32
    // keeps the remainders in step only then.
    static constexpr unsigned kNotes = 256;
    TNote m_aNotes[kNotes] = {};
    std::atomic<unsigned> m_uStart{ 0 }, m_uEnd{ 0 };
};

class COrganShell final : public COrganShellBase
{
public:
    COrganShell() : COrganShellBase("Heirloom B3", "B3", "Heirloom B3 Organ", 0)
    {
        SetPluginInfo(EPlugInID(216), kInstrument | kHasEditor | kFlag17, "Heirloom Keys", "");
        m_pWhat = "tonewheel organ with rotary speaker";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoAndStereoOut; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRotorSpeed }; }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void OnIdle() override;
    void OnCatchUp() override;
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    // Both directions get the same range. 13 passes unchanged, while 14 and above become 12, so
    // that a large range from a keyboard doesn't turn into the brake.
    void SetPBRangeFromRPN(int iRange, bool) override
    {
        if (iRange > 13) // 13 stands for the motor's brake
            iRange = 12;
        SetParam(kPitchbendDown, float(iRange));
        SetParam(kPitchbendUp, float(iRange));
    }

    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override;

    // The editor sees registrations and rotors, and plays notes, for which the organ must run all the time
    void const* GetPropertyInfo(void const* pID) override;
    void const* OnGetProperty(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    void UserIdle() override;
    void PlugInUserDidConnect(long long, bool bIsUserInterface) override
    {
        if (bIsUserInterface)
            SetNeedPermanentProcess(true);
    }
    void PlugInUserWillDisconnect(long long llUser, bool bIsUserInterface) override
    {
        if (bIsUserInterface)
            SetNeedPermanentProcess(false);
        COrganShellBase::PlugInUserWillDisconnect(llUser, bIsUserInterface);
    }

private:
    void AddRules();
    void SetPaths();
    void ShowCabinetControls();

    // Owned by the list of dependencies. It is null until AddRules has run, which MidiEvent takes
    // as the sign that the setup isn't done.
    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    // The played speed that OnCatchUp saw last, not necessarily the value of the control.
    long m_lShownSpeed = 0;
    CEditorNotes m_EditorNotes;
    TShared<uint32_t> m_auMoved[2] = {}; // one bit for each preset that was chosen when a drawbar moved
};
} // namespace

// Entries run from note 21, "A -1", to note 108, "C 7"; note 60 is "C 3". The value of an entry is
// its note number and not its index, which is why the defaults can be given as 36 and 60.
static std::unique_ptr<CCTRLMenu> MakeSplitMenu(char const* pName, char const* pShortName, CCTRLDelegate* pDelegate)
{
    static constexpr char const* kNotes[] = { "C ", "C#", "D ", "D#", "E ", "F ", "F#", "G ", "G#", "A ", "A#", "B " };
    constexpr int kLowest = 21, kKeys = 88;
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, "", kKeys, pDelegate, 0, true);
    for (int i = 0; i < kKeys; ++i) {
        const int iNote = kLowest + i;
        char acText[8];
        std::snprintf(acText, sizeof acText, "%s%d", kNotes[iNote % 12], iNote / 12 - 2);
        pMenu->SetSelectionName(i, acText, nullptr, nullptr, float(iNote), false);
    }
    pMenu->m_uRestrictionMask = CCTRLController::kPlayersSetup;
    pMenu->m_bLoadSetsPreset = true;
    return pMenu;
}

long COrganShell::OnSetup()
{
    // The engine comes first: whether its cabinet has measured responses decides which rows of
    // controllers are added below.
    MakeOrgan(IsRenderQualityOne(), IsRenderQualityOne());
    const bool bMeasured = m_pOrgan->Backplane().m_Effects.m_Rotary.HasResponses();
    AddControllers(kOrganRows.m_All);
    AddControllers(bMeasured ? kOrganRows.m_Measured : kOrganRows.m_Modelled);
    AddControllers(IsRenderQualityOne() ? kOrganRows.m_FixedScanner : kOrganRows.m_Scanner);
    AddControllers(m_bSimplifyPlugInsForSXdeskoOS ? kOrganRows.m_FixedKeyboardMode : kOrganRows.m_KeyboardMode);
    AddController(kPedalSplit, 36.0f, MakeSplitMenu("Split Point Pd/LM", "SP Pd LM", this));
    AddController(kUpperSplit, 60.0f, MakeSplitMenu("Split Point LM/UM", "SP UM LM", this));
    if (bMeasured)
        // A line between the kinds of cabinets
        static_cast<CCTRLMenu*>(GetController(kCabinet))->EnableSelection(1, false, false);
    if (m_bSimplifyPlugInsForSXMobix) {
        AddControllers(kOrganRows.m_PercussionLevel);
        for (const int i : { int(kPercussionLevel), int(kMorph), int(kPercTime), int(kClickOn), int(kDistDrive),
                             int(kRotorSpeed), int(kVolume) })
            GetController(i)->SetFlag(CCTRLController::kFlagUnrestricted);
        GetController(kSpeedControl)->SetPresetValue(4.0f);
    }
    SetPaths();
    AddRules();
    // Comes last, when the organ, the presets and the rules exist, because the changes to the
    // defaults may reach all of them.
    ResetAllControllersToDefaultValue();
    return 0;
}

void COrganShell::AddRules()
{
    NewDependency(std::make_unique<CDEPDoubleSlider>(this, kPedalSplit, kUpperSplit, true, 0));
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    for (const int i : { int(kMorphController), int(kWahController) })
        pLearn->RegisterMIDICtrlSelect(dynamic_cast<CCTRLMIDICtrlSelect*>(GetController(i)));
    // The pointer has to be taken before the next line moves the ownership away.
    m_pLearn = pLearn.get();
    NewDependency(std::move(pLearn));
    NewDependency(std::make_unique<CDEPMIDIChannel>(this, kUpperChannel, kLowerChannel, kPedalChannel));
    NewDependency(std::make_unique<CDEPVaryToggle>(this, kPercDecay, kPercFast, kPercSlow, kPercTime));
    NewDependency(std::make_unique<CDEPVaryToggle>(this, kPercVolume, kPercSoft, kPercNormal, kPercLevel));
    NewDependency(std::make_unique<CDEPMorphVsLeslie>(this, kMorphController, kWahController, kSpeedControl));
}

// Each section writes its path to all parameters from its first one to the end, and the next
// section overwrites the rest. The list must therefore ascend in the order of the parameters: one
// in the vibrato section is written five times and keeps the fifth path. Controllers must exist
// already; gaps are skipped.
void COrganShell::SetPaths()
{
    static constexpr struct
    {
        long m_lFirst;
        char const* m_pPath;
    } kPaths[] = { { kPresetSection, "Preset keys" },
                   { kUpperDrawbarsSection, "Drawbars Upper Manual" },
                   { kLowerDrawbarsSection, "Drawbars Lower Manual" },
                   { kPedalDrawbarsSection, "Drawbars Pedal" },
                   { kVibratoSection, "Vibrato / Chorus" },
                   { kEnvelopeSection, "Sustain" },
                   { kPercussionSection, "Percussion" },
                   { kEqualizerSection, "EQ" },
                   { kWahSection, "Wah" },
                   { kDistortionSection, "Distortion" },
                   { kEffectsSection, "Effect Chain" },
                   { kRotorSection, "Rotor Cabinet" },
                   { kOrganSection, "Organ Character" },
                   { kGeneralSection, "General" } };
    for (const auto& section : kPaths)
        for (long i = section.m_lFirst; i < kNumParams; ++i)
            if (CCTRLController* const p = GetController(int(i)))
                p->m_pPath = section.m_pPath;
}

void COrganShell::ControlChange(long lIndex)
{
    // The click on release follows the one on attack at about a fifteenth: 1.0 gives 0.067.
    if (lIndex == kClickOn && m_bSimplifyPlugInsForSXMobix)
        SetParam(kClickOff, CtrlValue(kClickOn) * 0.202f / 3.0f, CCTRLController::kModeHostText);
    COrganShellBase::ControlChange(lIndex);
    if (lIndex == kCabinet || lIndex == kMicPosition)
        ShowCabinetControls();
    // Only the preset is remembered, not the drawbar or its position, as UserIdle makes the editor
    // read the whole registration again. Moving an upper drawbar while preset 12 is chosen sets
    // bit 12 of the upper manual's mask.
    for (const long m : { organ::kUpper, organ::kLower })
        if (const long d = lIndex - (m == organ::kUpper ? kUpperDrawbars : kLowerDrawbars);
            d >= 0 && d < organ::kDrawbars)
            m_auMoved[m] |= 1u << m_pPresets->Chosen(m);
}

// Measured cabinets have microphones of their own
void COrganShell::ShowCabinetControls()
{
    // Relies on the order of the cabinets: those behind kSplitHornIR are the measured ones.
    const bool bMeasured = CtrlValue(kCabinet) > float(CLeslie::kSplitHornIR);
    for (const long i : { kMicDistance, kMicAngle })
        SetControllerEnabled(i, !bMeasured);
    for (const long i : { kMicPosition, kHornMic, kHornWidth, kDrumMic, kDrumWidth })
        SetControllerEnabled(i, bMeasured);
    // With a measured cabinet, PushEffects ignores the deflector at microphone position 0, so its
    // control is disabled there.
    SetControllerEnabled(kHornDeflector, !bMeasured || CtrlValue(kMicPosition) != 0.0f);
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// Other kinds of events give -1, which matches none of the controllers. A note with the same data
// byte as the sustain pedal thus isn't mistaken for it.
static bool EndsNotes(CMidiEvent<ZeroExtension> const& event)
{
    const int i = event.Kind() == 0xB0 ? event.GetData1() : -1;
    return i == kCCSustain || i == kCCAllSoundOff || i == kCCAllNotesOff;
}

// The learning rule sees an event first and may keep it from the organ, with 0 as the result.
// Events that end notes go on to the organ even then: if somebody assigns the sustain pedal to the
// wah, notes that it holds could otherwise hang.
long COrganShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    if (!m_pLearn)
        return -1;
    const bool bTaken = m_pLearn->HandleMidiEvent(*pEvent);
    CheckAndHandleRPN(pEvent, -1);
    return bTaken && !EndsNotes(*pEvent) ? 0 : COrganShellBase::MidiEvent(pEvent);
}

void COrganShell::OnIdle()
{
    COrganShellBase::OnIdle();
    m_pLearn->HandleIdle();
}

void COrganShell::OnCatchUp()
{
    if (m_bLoaded) // the engine hasn't heard of the new song yet
        return;
    // Pedals and wheels may have changed the rotors' speed. It is only shown: a pedal that comes up finds the speed
    // from before.
    const long lSpeed = m_pOrgan->Backplane().GetPlayedSpeed();
    // Acts once for each change of the played speed. If 1 was remembered and 2 is played, the
    // control goes to 2 and is then left alone, so a speed that the user sets isn't pulled back by
    // the next call.
    if (std::exchange(m_lShownSpeed, lSpeed) != lSpeed && CtrlValue(kRotorSpeed) != float(lSpeed))
        SetParam(kRotorSpeed, float(lSpeed), CCTRLController::kModeHost & ~CCTRLController::kChange);
}

// Editor notes enter before the base class renders, so they sound in this block, at its start and
// with velocity 80. Going through MidiEvent gives them the same treatment as notes from the host,
// including the halved time.
void COrganShell::OnExecute(TProcessInfo* pInfo)
{
    m_EditorNotes.Take([&](CEditorNotes::TNote note) {
        CMidiEvent<ZeroExtension> event(pInfo->m_lPosition, note.m_uStatus, note.m_uKey, 80);
        MidiEvent(&event);
    });
    COrganShellBase::OnExecute(pInfo);
}

void COrganShell::OnReset()
{
    // Notes that still wait would otherwise start after the reset.
    m_EditorNotes.Take([](CEditorNotes::TNote) {});
    COrganShellBase::OnReset();
}

// Properties

void const* COrganShell::GetPropertyInfo(void const* pID)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    // Takes the numbers from 1000 to 1003. kRotors, 1004, goes to the base class, because it is
    // only broadcast and never asked for.
    if (lMain < kLowerPositions || lMain > kNotes)
        return COrganShellBase::GetPropertyInfo(pID);
    return VXPlugInUserDataCpp_PropertyInfo(lMain == kNotes, true);
}

// Gives the nine positions of one preset, 16' first, as a new array. The result is null for a
// preset outside 0 to 12 or before the setup.
void const* COrganShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    const long lMain = id.GetMainID(), lPreset = id.GetSubID();
    if (lMain != kLowerPositions && lMain != kUpperPositions)
        return COrganShellBase::OnGetProperty(pID);
    if (lPreset < 0 || lPreset >= organ::kPresets || !m_pPresets)
        return nullptr;
    auto pPositions = KolxAdopt(__KolxArray::CreateMutable(organ::kDrawbars));
    for (long d = 0; d < organ::kDrawbars; ++d) {
        const auto pNumber = KolxAdopt(KolxNumberWithLong(
            m_pPresets->Position(lMain == kUpperPositions ? organ::kUpper : organ::kLower, lPreset, d)));
        pPositions->Append(pNumber.Get());
    }
    return KolxLendRef(std::move(pPositions));
}

void COrganShell::SetProperty(void const* pID, void const* pValue)
{
    if (VXPropertyIDCpp(pID).GetMainID() != kNotes)
        return COrganShellBase::SetProperty(pID, pValue);
    auto const* const pNotes = KolxCast<__KolxDictionary>(pValue);
    if (!pNotes || !m_pOrgan)
        return;
    // The organ has to run for the notes to be taken out of the queue, even if no editor has
    // announced itself.
    SetNeedPermanentProcess(true);
    pNotes->ForEach([this](void const* pKey, void const* pAction) {
        // The code 0x91 splits into 0x90, pressed, and manual 1. A pedal key of 60 plays 36; pedal
        // keys below 24 would become negative and are dropped.
        const int iAction = IntFromKolxNumber(pAction), iKind = iAction & 0xF0, iManual = iAction & 15;
        const int iKey = IntFromKolxNumber(pKey) - (iManual == organ::kPedal ? 24 : 0);
        // The manual's current channel goes into the status byte, so that the organ finds the
        // manual as it does for events from outside. Numbers that are no manual fall back to 0.
        if (iKey >= 0 && iKey < 128 && (iKind == 0x80 || iKind == 0x90))
            m_EditorNotes.Put(
                { uint8_t(iKind | m_pOrgan->GetChannel(iManual < organ::kManuals ? iManual : 0)), uint8_t(iKey) });
    });
}

void COrganShell::UserIdle()
{
    if (!m_pOrgan)
        return;
    const auto rotors = m_pOrgan->Backplane().m_Effects.m_Rotary.RotorState();
    BroadcastPropertyChange(MakePropertyID(kRotors), VXPlugInUserDataCpp_Data(&rotors, sizeof rotors), false);
    for (const long m : { organ::kUpper, organ::kLower }) {
        // Reading and clearing in one step keeps a move that comes during the loop: its bit waits
        // for the next call.
        const uint32_t uMoved = m_auMoved[m].Exchange(0);
        // The message names the preset but has no value; a listener gets the positions through
        // OnGetProperty.
        for (long p = 0; p < organ::kPresets; ++p)
            if (uMoved >> p & 1)
                BroadcastPropertyChange(
                    MakeCompletePropertyID(m == organ::kUpper ? kUpperPositions : kLowerPositions, p), nullptr, false);
    }
}
}

CPlugInShell* NewInstanceCOrganShell() { return new COrganShell; }
