/*
 * Shows the user-facing variables of an instrument to the host as parameters and stores the
 * instrument in the host's settings. A change by the host goes through ControlChange into a cache
 * for the processor; a change by notes goes the other way, first into the parameter after a block
 * and then, in OnIdle, to the host. On the main thread, m_Writing tells the shell's own writes
 * from the host's changes. Only their order links parameters to variables, so the loops here count
 * user-facing variables from kFirstScriptController.
 */
#include "midi/scriptedinstrument/MidiGenericScriptedInstrumentShell.h"
#include "midi/DEPFaderEventLearn.h"
#include "midi/scriptedinstrument/editor/InstrumentEditor.h"
#include "params/DEPMIDICtrlLearn.h"
#include "platform/MainLoop.h"
#include "platform/Preferences.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <cstring>

inline namespace vxdsp {

using C = CCTRLController;
using CShell = CMidiGenericScriptedInstrumentShell;

CShell::CMidiGenericScriptedInstrumentShell() : CMidiScriptsBaseShell("Duruvidi Vorizizuzu Zadazidudi", "Zez. Azed", 0)
{
    SetPluginInfo(EPlugInID(319), kMidiEffect, "", nullptr);
    m_pWhat = "changes the sound by how you play";
    const CRebuild rebuild(*this);
    SetProcessor(std::make_unique<CMidiProcessorGenericScriptedInstrument>());
}

CShell::~CMidiGenericScriptedInstrumentShell()
{
    // The editors were given pointers to this shell and its instrument, so they go first, while
    // both still exist.
    if (m_pEditorWrapper)
        m_pEditorWrapper->closeEditor();
    if (m_pMainEditorViewController)
        m_pMainEditorViewController->Forget();
    ClearDependencies();
    DeleteDependenciesForScriptControls();
}

long CShell::OnSetup()
{
    AddController(kGlobalHeading, 0.0f, new C("Global Parameters", this));
    AddController(kScriptHeading, 0.0f, new C("Script Parameters", this));
    for (int i : { kGlobalHeading, kScriptHeading })
        SetControllerHidden(i, true);
    MakeLearnRules();
    ResetAllControllersToDefaultValue();
    {
        // The lock ends before TellNewControllers runs: the host may answer a new value with
        // changes of its own, and ControlChange takes the same lock for them.
        const CScriptLock lock(*this);
        m_pProcessor->m_fSampleRate = GetSampleRate();
        CreateUserFacingControllersFromGSIVariables();
    }
    TellNewControllers();
    return 0;
}

// The delay is in seconds and is rounded up to whole frames: 0.0101 s at 44100 Hz is 445.41, so
// 446.
long CShell::GetProcessDelay() { return long(std::ceil(m_pProcessor->m_fProcessDelay * GetSampleRate())); }

void CShell::SetMidiProcessorSamplerInterface(CMidiProcessorSamplerInterface* pInterface)
{
    const CScriptLock lock(*this);
    m_pProcessor->SetMidiProcessorSamplerInterface(pInterface);
}

// Parameters: the variables that the user sees, in their order

void CShell::CreateUserFacingControllersFromGSIVariables()
{
    if (!m_pMIDILearn) // not set up
        return;
    const CRebuild rebuild(*this);
    RemoveScriptControllers();
    m_pProcessor->AllocateParameterCaches();
    // Parameter i belongs to the i-th user-facing variable, counted from 0: with A shown, B hidden
    // and C shown, C is at kFirstScriptController + 1. Variables past kMostParameters get no
    // parameter, so loops over the variables must also check that one exists.
    const long lCount = std::min(long(m_pProcessor->GetNumParameters()), kMostParameters);
    for (long i = 0; i < lCount; ++i)
        CreateAndAddController(kFirstScriptController + i);
}

void CShell::TellNewControllers()
{
    UpdateUserFacingControllers();
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

void CShell::WriteValue(long lIndex, double dValue)
{
    C* const p = GetController(int(lIndex));
    if (!p)
        return;
    const float fValue = std::clamp(float(dValue), 0.0f, 1.0f);
    // Set before SetValue, which leads to ControlChange: that compares the index and the position
    // to know this write from a change by the host. Index 0 means that no write is going on.
    m_Writing.m_lIndex = lIndex;
    p->MapValueToFaderPos(fValue, m_Writing.m_lPosition);
    p->SetValue(fValue);
    m_Writing.m_lIndex = 0;
}

void CShell::UpdateUserFacingControllers()
{
    long lIndex = kFirstScriptController;
    for (GSIVariable const& v : GetInstrument().variables)
        if (v.userFacing && lIndex < GetNumControllers())
            WriteValue(lIndex++, v.currentValue);
}

// After each block, parameters take over the values that notes have given to their variables. Otherwise automation
// that sets a variable back to its parameter's old value would seem to change nothing. Idle calls tell the host, and
// clear the flag "changed".
void CShell::CallProcessorProcessMidi(long lPosition, long lFrames)
{
    CMidiScriptsBaseShell::CallProcessorProcessMidi(lPosition, lFrames);
    if (m_pProcessor->HasChangedParameters()) // somebody is turning one: that counts for the next block
        return;
    long lIndex = kFirstScriptController;
    for (GSIVariable const& v : GetInstrument().variables) {
        // The index counts each user-facing variable, changed or not, or later parameters would
        // take the wrong values.
        C* const p = v.userFacing ? GetController(int(lIndex++)) : nullptr;
        long lShown;
        if (p && v.changed && p->MapValueToFaderPos(std::clamp(float(v.currentValue), 0.0f, 1.0f), lShown))
            p->SetFaderPosition(lShown, 0, nullptr, -1, kSourceMirror, false);
    }
}

// A variable may have a value that its parameter can't show, so values that the shell itself writes into a parameter
// don't go back to the variable. Changes that the host makes in reply, to this parameter or another one, count.
void CShell::ControlChange(long lIndex)
{
    const bool bMain = IsMainThread();
    C const* const p = GetController(int(lIndex));
    if (lIndex < kFirstScriptController || !p)
        return;
    if (bMain && m_Writing.m_lIndex) {
        // Both must match: if the host answers by moving this same parameter elsewhere, the
        // position differs and the change goes on to the variable.
        if (lIndex == m_Writing.m_lIndex && p->GetPosition() == m_Writing.m_lPosition)
            return;
        // Calls the base class directly, as the shell's own SetSettingDirty ignores true while a
        // write is going on, and a change by the host must be saved.
        CMidiScriptsBaseShell::SetSettingDirty(true);
    }
    const float fValue = p->GetValue();
    if (fValue == 0.0f && p->CheckFlag(C::kFlagMomentary)) // a button that is released changes nothing
        return;
    CacheValue(lIndex, fValue);
    if (bMain) { // it counts even if nothing plays
        const CScriptLock lock(*this);
        m_pProcessor->CallParameterChanged();
    }
}

// A parameter that follows what notes do to its variable isn't a change to save
void CShell::SetSettingDirty(bool bDirty)
{
    if (!bDirty || !IsMainThread() || !m_Writing.m_lIndex)
        CMidiScriptsBaseShell::SetSettingDirty(bDirty);
}

void CShell::ExtParsVisibilityChange(bool bVisible)
{
    if (bVisible)
        UpdateUserFacingControllers();
    CMidiScriptsBaseShell::ExtParsVisibilityChange(bVisible);
}

void CShell::OnIdle()
{
    IdleRules();
    long lIndex = kFirstScriptController;
    for (GSIVariable& v : GetInstrument().variables)
        if (v.userFacing && lIndex < GetNumControllers()) {
            // The flag is taken before the value is read. If a note changes the variable in
            // between, the flag is set again and the next idle call brings the newer value.
            if (v.changed.Take()) {
                const long lShown = CtrlGetFaderPosition(lIndex);
                WriteValue(lIndex, v.currentValue);
                if (CtrlGetFaderPosition(lIndex) == lShown) // set by the last block: the host wasn't told
                    AutomationCallback(lIndex, kHintChanged, -1, kSourceLibrary);
            }
            ++lIndex;
        }
    if (m_pEditorWrapper)
        m_pEditorWrapper->updateViewControllerRealtimeValues();
    if (!m_pMainEditorViewController)
        return;
    m_pMainEditorViewController->updateRealtimeValues();
    static int s_iCount = 0;
    // Once in 60 idle calls while the main editor exists, the button view gets its pointers again,
    // as it may appear later than the controller.
    if (++s_iCount % 60 == 0)
        EnsureSubViewsHaveShellReferences();
}

// Editors

bool CShell::IsMainUIEnabled()
{
    bool bExists;
    // PrefsGetBool sets bExists, and the left side of && is evaluated first, so bExists has a
    // value when it's read. A preference that doesn't exist counts as off.
    return PrefsGetBool("DuruvidiVorizizuzuZadazidudiMainUI", bExists) && bExists;
}

void CShell::EnsureSubViewsHaveShellReferences()
{
    PolyphonyModeRadioButtonView* const pButtons = m_pMainEditorViewController->polyphonyModeRadioButtons;
    if (!pButtons)
        return ConsoleLog("WARNING: polyphonyModeRadioButtons outlet is still nil");
    pButtons->shell = this;
    pButtons->instrument = &GetInstrument();
    m_pMainEditorViewController->updateRealtimeValues();
}

void CShell::ReloadEditors(GenericScriptedInstrumentViewController const* pBut)
{
    for (GenericScriptedInstrumentViewController* p :
         { m_pMainEditorViewController.Get(), m_pEditorWrapper ? m_pEditorWrapper->editorViewController() : nullptr })
        if (p && p != pBut)
            p->reloadData();
}

void* CShell::MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel)
{
    if (lIndex != 0 || !IsMainUIEnabled()) {
        ConsoleLog(lIndex != 0 ? "MakeEditorView: Invalid editor index %ld"
                               : "MakeEditorView: Main UI requested but not enabled via preferences",
                   lIndex);
        return nullptr;
    }
    if (!m_pMainEditorViewController)
        m_pMainEditorViewController = KitNew<GenericScriptedInstrumentViewController>();
    m_pMainEditorViewController->setShell(this);
    m_pMainEditorViewController->setInstrument(&GetInstrument());
    {
        const CScriptLock lock(*this);
        CreateUserFacingControllersFromGSIVariables();
    }
    TellNewControllers();
    KitView* const pView = m_pMainEditorViewController->View();
    m_pMainEditorViewController->resetUIOnLoad("");
    m_pMainEditorViewController->updateRealtimeValues();
    return pView;
}

bool CShell::CloseEditor(long)
{
    UpdateUserFacingControllers();
    // The next OpenPresetInEditor connects the shell and the instrument again, and until then
    // MakeSetting stores the editor record as 0.
    m_bEditorWrapperReady = false;
    SetSettingDirty(true);
    return true;
}

void CShell::OpenPresetInEditor(std::string const&)
{
    if (!m_pEditorWrapper)
        m_pEditorWrapper = KolxAdopt(new GenericScriptedInstrumentEditorWrapper);
    m_pEditorWrapper->openEditor();
    if (std::exchange(m_bEditorWrapperReady, true))
        return;
    m_pEditorWrapper->setShell(this);
    m_pEditorWrapper->setInstrument(&GetInstrument());
    m_pEditorWrapper->updateViewController();
}

// Settings: a header without values, and tagged records after it, whose lengths don't count their heads

static constexpr uint32_t kPresetTag = 0x434F5245, kEditorTag = 0x45444954, kRetainedTag = 0x53455454,
                          kFaderTag = 0x46414445;
static constexpr size_t kHeader = sizeof(tSetHeader);

CStoredSetting CShell::MakeSetting()
{
    CStoredSetting setting = NewSetting(0);
    // Appends tag, length and body without padding. The length counts the body alone: 100 bytes of
    // text make a record of 108.
    const auto add = [&](uint32_t uTag, std::string_view sBody) {
        const uint32_t auHead[] = { uTag, uint32_t(sBody.size()) };
        setting.Append(auHead, sizeof auHead);
        setting.Append(sBody.data(), sBody.size());
    };
    add(kPresetTag, PresetText());
    // The length of 1 is given because a view made from the literal alone would stop at the zero
    // and be empty.
    add(kEditorTag, std::string_view(m_bEditorWrapperReady ? "\1" : "\0", 1));
    if (!m_vRetainedSettings.empty())
        add(kRetainedTag, { m_vRetainedSettings.data(), m_vRetainedSettings.size() });
    return setting;
}

bool CShell::OnSetSettings(void const* pBlob, long, long)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!CheckCompatibility(header))
        return false;
    const std::string_view sAll(static_cast<char const*>(pBlob), header.size);
    bool bLoaded = false;
    std::vector<char> vRetained;
    uint32_t auRecord[2]; // tag and length
    for (size_t uAt = kHeader; sAll.size() - uAt >= sizeof auRecord;) {
        // Copied, not cast, since a record may start at any address: the one-byte editor record
        // takes 9 bytes, so the one after it isn't aligned.
        std::memcpy(auRecord, &sAll[uAt], sizeof auRecord);
        uAt += sizeof auRecord;
        // A record that is cut off isn't loaded: with 20 bytes left, a length of 24 ends the loop,
        // where substr would quietly shorten it to 20. Records before it still count.
        if (auRecord[1] > sAll.size() - uAt)
            break;
        const std::string_view sBody = sAll.substr(uAt, auRecord[1]);
        uAt += sBody.size();
        if (sBody.empty())
            continue;
        if (auRecord[0] == kPresetTag) {
            // LoadPreset stands on the left so that it runs for each preset record, and one that
            // fails doesn't undo an earlier success.
            bLoaded = LoadPreset(std::string(sBody)) || bLoaded;
        } else if (auRecord[0] == kRetainedTag) {
            vRetained.assign(sBody.begin(), sBody.end());
        } else if (auRecord[0] == kFaderTag) {
            CStoredSetting setting;
            setting.AddRecord(kFaderTag, sBody.data(), sBody.size());
            LoadFaderEventDicts(setting);
        }
    }
    if (!bLoaded && header.size > kHeader) { // older ones are the text alone
        std::memcpy(auRecord, &kPresetTag, 4);
        // The text follows the header directly if there's no room for a record head of 8 bytes, or
        // if the first 4 aren't the preset tag. A tagged record that failed isn't tried again as
        // text.
        if (header.size < kHeader + 8 || std::memcmp(&sAll[kHeader], auRecord, 4) != 0)
            bLoaded = LoadPreset(std::string(sAll.substr(kHeader)));
    }
    if (!bLoaded)
        return false;
    m_vRetainedSettings = std::move(vRetained); // nothing is kept from the setting before
    if (m_pEditorWrapper)
        m_pEditorWrapper->updateViewController();
    if (m_pMainEditorViewController) {
        m_pMainEditorViewController->resetUIOnLoad("");
        m_pMainEditorViewController->updateRealtimeValues();
    }
    return true;
}
}

CPlugInShell* NewInstanceCMidiGenericScriptedInstrumentShell() { return new CMidiGenericScriptedInstrumentShell; }
