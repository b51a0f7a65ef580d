#include "instruments/organ/OrganShell.h"
#include "instruments/organ/OrganRules.h"
#include "params/CTRLMenu.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/LinkRules.h"
#include <cstdio>

class COrganShell final : public COrganShellBase
{
public:
    COrganShell() : COrganShellBase("Heirloom B3", "B3", "Heirloom B3 Organ", 0)
    {
        SetPluginInfo(EPlugInID(216), 0x20101, "Heirloom Keys", "");
    }

    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig kMono = { 2, 0, {}, 1, { 1 } }, kStereo = { 6, 0, {}, 1, { 2 } };
        static constexpr tIOConfig const* kList[] = { &kMono, &kStereo, nullptr };
        return kList;
    }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRotorSpeed }; }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void Idle() override;
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    void SetPBRangeFromRPN(int iRange, bool) override
    {
        Put(kPitchbendDown, float(iRange));
        Put(kPitchbendUp, float(iRange));
    }

private:
    void AddRules();
    void SetPaths();
    void ShowCabinetControls();

    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    long m_lShownSpeed = 0;
};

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
    pMenu->m_uRestrictionMask = 0x13;
    pMenu->m_bLoadSetsPreset = true;
    return pMenu;
}

long COrganShell::OnSetup()
{
    MakeOrgan(IsRenderQualityOne(), IsRenderQualityOne());
    const bool bMeasured = m_pOrgan->Backplane().m_Effects.m_Rotary.HasResponses();
    AddControllers(kOrganRows.m_All);
    AddControllers(bMeasured ? kOrganRows.m_Measured : kOrganRows.m_Modelled);
    AddControllers(IsRenderQualityOne() ? kOrganRows.m_FixedScanner : kOrganRows.m_Scanner);
    AddControllers(m_bSimplifyPlugInsForSXdeskoOS ? kOrganRows.m_FixedKeyboardMode : kOrganRows.m_KeyboardMode);
    AddController(kPedalSplit, 36.0f, MakeSplitMenu("Split Point Pd/LM", "SP Pd LM", this));
    AddController(kUpperSplit, 60.0f, MakeSplitMenu("Split Point LM/UM", "SP UM LM", this));
    if (bMeasured)
        static_cast<CCTRLMenu*>(GetController(kCabinet))->EnableSelection(1, false, false); // a line between them
    if (m_bSimplifyPlugInsForSXMobix) {
        AddControllers(kOrganRows.m_PercussionLevel);
        for (const int i : { int(kPercussionLevel), int(kMorph), int(kPercTime), int(kClickOn), int(kDistDrive),
                             int(kRotorSpeed), int(kVolume) })
            GetController(i)->SetFlag(CCTRLController::kFlagUnrestricted);
        GetController(kSpeedControl)->SetPresetValue(4.0f);
    }
    SetPaths();
    AddRules();
    ResetAllControllersToDefaultValue();
    return 0;
}

void COrganShell::AddRules()
{
    NewDependency(std::make_unique<CDEPDoubleSlider>(this, kPedalSplit, kUpperSplit, true, 0));
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    for (const int i : { int(kMorphController), int(kWahController) })
        pLearn->RegisterMIDICtrlSelect(dynamic_cast<CCTRLMIDICtrlSelect*>(GetController(i)));
    m_pLearn = pLearn.get();
    NewDependency(std::move(pLearn));
    NewDependency(std::make_unique<CDEPMIDIChannel>(this, kUpperChannel, kLowerChannel, kPedalChannel));
    NewDependency(std::make_unique<CDEPVaryToggle>(this, kPercDecay, kPercFast, kPercSlow, kPercTime));
    NewDependency(std::make_unique<CDEPVaryToggle>(this, kPercVolume, kPercSoft, kPercNormal, kPercLevel));
    NewDependency(std::make_unique<CDEPMorphVsLeslie>(this, kMorphController, kWahController, kSpeedControl));
}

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
    if (lIndex == kClickOn && m_bSimplifyPlugInsForSXMobix)
        Put(kClickOff, CtrlValue(kClickOn) * 0.202f / 3.0f, CCTRLController::kModeHostText);
    COrganShellBase::ControlChange(lIndex);
    if (lIndex == kCabinet || lIndex == kMicPosition)
        ShowCabinetControls();
}

// Measured cabinets have microphones of their own
void COrganShell::ShowCabinetControls()
{
    const bool bMeasured = CtrlValue(kCabinet) > 7.0f;
    for (const long i : { kMicDistance, kMicAngle })
        SetControllerEnabled(i, !bMeasured);
    for (const long i : { kMicPosition, kHornMic, kHornWidth, kDrumMic, kDrumWidth })
        SetControllerEnabled(i, bMeasured);
    SetControllerEnabled(kHornDeflector, !bMeasured || CtrlValue(kMicPosition) != 0.0f);
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

long COrganShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    if (!m_pLearn)
        return -1;
    const bool bTaken = m_pLearn->HandleMidiEvent(uint8_t(pEvent->Kind() | pEvent->Channel()),
                                                  uint8_t(pEvent->GetData1()), uint8_t(pEvent->GetData2()));
    CheckAndHandleRPN(pEvent, -1);
    return bTaken ? 0 : COrganShellBase::MidiEvent(pEvent);
}

void COrganShell::Idle()
{
    COrganShellBase::Idle();
    if (!m_pLearn)
        return;
    m_pLearn->HandleIdle();
    const long lSpeed = m_pOrgan->Backplane().GetPlayedSpeed(); // pedals and wheels may have changed it
    if (std::exchange(m_lShownSpeed, lSpeed) != lSpeed && CtrlValue(kRotorSpeed) != float(lSpeed))
        Put(kRotorSpeed, float(lSpeed));
}

CPlugInShell* NewInstanceCOrganShell() { return new COrganShell; }
