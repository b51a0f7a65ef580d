// Runs one of the library's own MIDI processors: any of them, or a fixed one
#include "midi/DEPFaderEventLearn.h"
#include "midi/scripts/MidiProcessorList.h"
#include "midi/scripts/MidiScriptsBaseShell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/CTRLMenu.h"
#include "params/DEPMIDICtrlLearn.h"
#include "platform/PropertyLists.h"
#include <cmath>

// Runs a listed processor as a plug-in: with subID 0 the menu or a loaded setting picks it, any
// other subID fixes it. Both ways lead to Choose, which makes the processor, swaps it in under the
// script lock and has UpdateControllers build its controllers. From then on ControlChange passes
// their values to the processor's cache, and OnIdle rebuilds them when the processor reports a new
// configuration. A setting must bring its processor before its values, because the controllers
// that take the values exist only after Choose.
inline namespace vxdsp {

using C = CCTRLController;

namespace {
class CMidiTranslatedScriptsShell final : public CMidiScriptsBaseShell
{
public:
    explicit CMidiTranslatedScriptsShell(long lSubID)
        : CMidiScriptsBaseShell(NameOf(lSubID, "Scripted Instruments"), NameOf(lSubID, "ScriptInst"), lSubID)
    {
        SetPluginInfo(EPlugInID(312), kMidiEffect | kNotOffered | (IsFixed() ? kHasEditor : 0L), "", nullptr);
        m_pWhat = "note effect: transposed, harder or softer";
    }
    ~CMidiTranslatedScriptsShell() override { ClearDependencies(); }

    long GetNumControllers() const override { return 5020; }
    std::vector<int> GetMostImportantParameterIDs() override
    {
        if (!IsFixed())
            return {};
        int const* const p = MidiProcessorList::GetEntryByID(eMidiProcessorID(m_lPlugInSubID))->m_aMainParameters;
        return { p[0], p[1] };
    }
    int GetArticulationIDLimit() const override { return m_pProcessor ? m_pProcessor->GetArticulationIDLimit() : 0; }
    int GetArticulationLabel(int iID, char* pBuffer, unsigned long uSize) const override
    {
        return m_pProcessor ? m_pProcessor->GetArticulationLabel(iID, pBuffer, uSize) : 0;
    }
    long GetProcessDelay() override
    {
        // The delay is in seconds and is rounded up to whole frames: 0.0015 s at 44100 Hz are
        // 66.15 frames, so 67 are reported.
        return m_pProcessor ? long(std::ceil(m_pProcessor->m_fProcessDelay * GetSampleRate())) : 0;
    }
    bool SupportsEditorViewControllers() override { return IsFixed(); }
    void SetMidiProcessorSamplerInterface(CMidiProcessorSamplerInterface* p) override;

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void OnIdle() override;
    using CMidiScriptsBaseShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override
    {
        // A fixed shell also insists on its own subtype, while the general one takes whatever the
        // base class accepts.
        return CMidiScriptsBaseShell::CheckCompatibility(header) &&
               (m_lPlugInSubID == 0 || header.subType == m_lPlugInSubID);
    }
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    // These IDs must stay below kFirstScriptController (20), because RemoveScriptControllers
    // clears everything from there upwards.
    enum EParam : int { kGlobalHeading = 1, kProcessor, kProcessorHeading = 19 };
    static constexpr uint32_t kProcessorTag = 0x4D504743;
    // A bound on the ID, not a count: UpdateControllers stops before ID 5000, however many
    // parameters the processor has.
    static constexpr int kMostControllers = 5000;

    // A subID other than 0 must belong to a listed processor, since the entry is used unchecked.
    static char const* NameOf(long lSubID, char const* pGeneral)
    {
        return lSubID ? MidiProcessorList::GetEntryByID(eMidiProcessorID(lSubID))->m_pName : pGeneral;
    }
    bool IsFixed() const { return m_lPlugInSubID != 0; }
    eMidiProcessorID Current() const { return m_pEntry ? m_pEntry->m_eID : eNoProcessor; }
    void Choose(eMidiProcessorID eID);
    void UpdateControllers();

    TMidiProcessorEntry const* m_pEntry = nullptr;
    CMidiProcessorSamplerInterface* m_pSamplerInterface = nullptr;
    bool m_bChosen = false; // the setting that is being loaded has chosen the processor
};
} // namespace

long CMidiTranslatedScriptsShell::OnSetup()
{
    // Must come before Choose, because target controllers register with these rules as they are
    // made.
    MakeLearnRules();
    AddController(kGlobalHeading, 0.0f, new C("Global Parameters", this));
    const int iEntries = MidiProcessorList::GetNumEntries();
    auto pMenu = std::make_unique<CCTRLMenu>("MIDI Processor", "Processor", "", long(iEntries), this,
                                             C::kFlagTakenOver | C::kFlagHidden, false);
    // Each name is stored with the processor's ID as its value, not with its place in the list, so
    // ControlChange can turn the value straight back into an ID.
    for (int i = 0; i < iEntries; ++i)
        if (TMidiProcessorEntry const* const p = MidiProcessorList::GetEntry(i))
            pMenu->SetSelectionName(i, p->m_pName, nullptr, nullptr, float(p->m_eID), false);
    AddController(kProcessor, float(m_lPlugInSubID), std::move(pMenu));
    AddController(kProcessorHeading, 0.0f, new C("MIDI Processor Parameters", this));
    constexpr int kGone = C::kFlagHidden | C::kFlagTakenOver | C::kFlagFixed;
    GetController(kGlobalHeading)->SetFlag(IsFixed() ? kGone : int(C::kFlagHidden));
    GetController(kProcessorHeading)->SetFlag(IsFixed() ? kGone : int(C::kFlagHidden));
    if (IsFixed())
        GetController(kProcessor)->SetFlag(C::kFlagHidden | C::kFlagFixed);
    // Comes before the menu is reset, so that for a fixed shell the menu's default already agrees
    // with the processor that runs.
    Choose(eMidiProcessorID(m_lPlugInSubID));
    ResetControllerToDefaultValue(kProcessor);
    SetControllerHidden(kProcessorHeading, true);
    return 0;
}

void CMidiTranslatedScriptsShell::Choose(eMidiProcessorID eID)
{
    TMidiProcessorEntry const* const pEntry = MidiProcessorList::GetEntryByID(eID);
    // Made before the lock is taken, so the audio thread isn't shut out meanwhile. The old
    // processor is destroyed at the end of the function, after the lock is free again, for the
    // same reason.
    std::unique_ptr<CMidiProcessor> pNew = pEntry && pEntry->m_pCreate ? pEntry->m_pCreate(*pEntry) : nullptr, pOld;
    {
        const CScriptLock lock(*this);
        const CRebuild rebuild(*this);
        // Controllers of the next processor use the same IDs from 20 on. If the old ones stayed,
        // UpdateControllers would find them and refresh their hidden state instead of making new
        // ones.
        RemoveScriptControllers();
        pOld = std::move(m_pProcessor);
        m_pEntry = pEntry;
        SetProcessor(std::move(pNew));
        if (m_pProcessor)
            m_pProcessor->SetMidiProcessorSamplerInterface(m_pSamplerInterface);
        UpdateControllers();
    }
    // Sent after the lock is released: it isn't recursive, so a host that answers at once with a
    // call that needs it would wait forever.
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// Needs the script lock and a CRebuild, which both callers hold.
void CMidiTranslatedScriptsShell::UpdateControllers()
{
    if (!m_pProcessor)
        return;
    // This is the end of the ID range. A processor with 3 parameters gives 23, hence controllers
    // 20 to 22; one that uses controller indices gets the same three when it reports 23
    // parameters.
    const long lCount =
        long(m_pProcessor->GetNumParameters()) + (m_pProcessor->UsesControllerIndices() ? 0 : kFirstScriptController);
    for (long i = kFirstScriptController; i < std::min(lCount, long(kMostControllers)); ++i) {
        // A controller that exists keeps its name, range and value when the processor is
        // reconfigured; just its visibility follows the new description.
        if (C* const p = GetController(int(i))) {
            const auto pInfo = m_pProcessor->CreateParameterInfo(
                m_pProcessor->UsesControllerIndices() ? i : i - kFirstScriptController);
            constexpr int kHidden = C::kFlagHidden | C::kFlagNotInUse;
            pInfo->m_uFlags& TMidiProcessorParameterInfo::kHidden ? p->SetFlag(kHidden) : p->ClrFlag(kHidden);
        } else if (CreateAndAddController(i)) {
            ResetControllerToDefaultValue(i);
        }
    }
    SetControllerHidden(kProcessorHeading, lCount == 0 || m_lPlugInSubID != 0);
}

void CMidiTranslatedScriptsShell::ControlChange(long lIndex)
{
    const float fValue = CtrlValue(lIndex);
    if (lIndex >= kFirstScriptController)
        CacheValue(lIndex, fValue);
    else if (const auto eID = eMidiProcessorID(int(fValue + 0.5f));
             lIndex == kProcessor && !IsFixed() && !m_bChosen && eID != Current())
        Choose(eID);
}

void CMidiTranslatedScriptsShell::OnIdle()
{
    // Done even without a processor or the lock, so that removed controllers are still deleted in
    // time.
    IdleRules();
    if (!m_pProcessor || !TryLock())
        return;
    // Read with the lock held, so an idle call that doesn't get the lock leaves the request for
    // the next one.
    const bool bReconfigured = m_pProcessor->m_bReconfigured.Take();
    if (bReconfigured) {
        // Ends before Idle is called, so other threads are kept from turning parameters no longer
        // than the rebuild takes.
        const CRebuild rebuild(*this);
        UpdateControllers();
    }
    m_pProcessor->Idle();
    Unlock();
    if (bReconfigured)
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

void CMidiTranslatedScriptsShell::SetMidiProcessorSamplerInterface(CMidiProcessorSamplerInterface* p)
{
    // Kept even when there is no processor yet; Choose hands it to each one that it makes.
    m_pSamplerInterface = p;
    const CScriptLock lock(*this);
    if (m_pProcessor)
        m_pProcessor->SetMidiProcessorSamplerInterface(p);
}

// A setting holds the values, then the processor to which they belong
CStoredSetting CMidiTranslatedScriptsShell::MakeSetting()
{
    const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    pDictionary->Put("processorID", KolxNumberWithInt(Current()));
    const auto pData = KolxAdopt(KolxPListCreateData(pDictionary.Get(), kPListBinary));
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    setting.AddRecord(kProcessorTag, pData->Bytes(), size_t(pData->Length()));
    AddFaderEventDicts(setting);
    return setting;
}

bool CMidiTranslatedScriptsShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    const CStoredSetting setting(pBlob, lSize);
    // Checked first, so a setting that doesn't fit changes nothing.
    if (!CheckCompatibility(setting.Header()))
        return false;
    if (const auto record = setting.Record(kProcessorTag); !IsFixed() && !record.empty()) {
        const auto pTree = ReadPList(record.data(), long(record.size()));
        auto const* const pDictionary = KolxCast<__KolxDictionary>(pTree.Get());
        if (pDictionary && pDictionary->Get("processorID")) {
            m_bChosen = true; // so that the menu's value, which LoadValues sets, doesn't choose another processor
            // Runs even if the ID is the current one: the setting then starts with a fresh
            // processor that has no state left from before.
            Choose(eMidiProcessorID(NumberInDict(pDictionary, "processorID", eNoProcessor)));
        }
    }
    // Comes after Choose, which may have replaced the processor; a mark on the old one would be
    // lost.
    if (m_pProcessor)
        m_pProcessor->m_bSettingRestored = true;
    LoadValues(setting);
    m_bChosen = false;
    // LoadValues may have left another ID in the menu, so it is set to what really runs. As the ID
    // equals Current(), ControlChange doesn't choose again.
    GetController(kProcessor)->SetValue(float(Current()), C::kModeLoad);
    LoadFaderEventDicts(setting);
    return true;
}
}

CPlugInShell* NewInstanceCMidiTranslatedScriptsShell() { return new CMidiTranslatedScriptsShell(0); }
CPlugInShell* NewInstanceCMidiTranslatedScriptsShell_2() { return new CMidiTranslatedScriptsShell(2); }
CPlugInShell* NewInstanceCMidiTranslatedScriptsShell_3() { return new CMidiTranslatedScriptsShell(3); }
CPlugInShell* NewInstanceCMidiTranslatedScriptsShell_4() { return new CMidiTranslatedScriptsShell(4); }
CPlugInShell* NewInstanceCMidiTranslatedScriptsShell_33() { return new CMidiTranslatedScriptsShell(33); }
CPlugInShell* NewInstanceCMidiTranslatedScriptsShell_39() { return new CMidiTranslatedScriptsShell(39); }
