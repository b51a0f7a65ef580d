#pragma once
#include "framework/PatternLibrary.h"
#include "framework/PlugInShell.h"
#include "instruments/larkspur/Larkspur.h"
#include "instruments/larkspur/LarkspurParams.h"
#include "instruments/larkspur/SpectraFinder.h"
#include "params/CTRLMenu.h"
#include "params/MenuKnobs.h"
#include "platform/Preparation.h"
#include "platform/SyncValues.h"
#include "platform/TaskQueue.h"
#include <optional>

inline namespace vxdsp {

class CDEPMIDICtrlLearn;
class CDEPValueString;

class CLarkspurShell final : public CPlugInShell
{
public:
    // Properties of Larkspur
    enum EOwnProperty : long {
        kLfoGraph = 1000, // a cycle: 193 floats from -1 to 1
        kVibratoGraph,
        kTableName,          // set to the name that kAskTableName asks for: saves the wavetable
        kSoundFile,          // set to the URL of a sound file: makes a wavetable of it
        kTemporarySoundFile, // the same, and deletes the file
        kMessage             // "title" and "info", texts for the user; only comes with PropertyChanged
    };
    enum ENews : long { kAskTableName = 1000 }; // with a name that is free: the user may change it

    using enum Larkspur::ELarkspurParam;

    CLarkspurShell();
    ~CLarkspurShell() override;

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kCutoff, kResonance }; }
    bool SupportsEditorViewControllers() override { return true; }
    // Notes begin on a grid of control blocks, and the phases of their oscillators vary a little
    unsigned GetPeculiarities() const override { return kOwnTimeGrid | kGoesOnThroughReset; }
    long GetSpecialControl(TSpecialControl e) const override
    {
        return e == kControlMidiMonoMode ? kMonoMode : e == kControlMonoModeBendRange ? kChannelBendRange : -1;
    }

    long OnSetup() override;
    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override
    {
        m_EffectKnobs.CtrlSetFaderPosition(lIndex, lPosition, eSource);
    }
    void RememberControlChange(long lIndex) override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override { m_afValues[lIndex] = fValue; }
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override { m_pSynth->Reset(); }
    void OnFadeOut(long lFrames) override { m_pSynth->FadeOutBlock(lFrames); }
    void OnIdle() override;
    void UserIdle() override;

    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    void SetPBRangeFromRPN(int iRange, bool bOtherChannel) override;
    void SetValueForKey(void const* pKey, void const* pValue) override;
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }
    float GetPendingTaskProgress() override
    {
        return m_iWork != kIdle ? -1.0f : CPlugInShell::GetPendingTaskProgress();
    }
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }

    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void const* GetSyncValueInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;

    using CPlugInShell::OnSetSettings;
    long GetNumSavedControllers() const override { return kSyncTimbre + 1; }
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    using TTable = KolxRef<__KolxDictionary const>; // as it is stored

    void AddTargetMenus();
    void AddRules();
    void ShowOscillator(); // the parameters of its type, and no others
    void ShowAutobend();
    void KeepFilterFromBrightness();
    float Value(int iIndex) const { return m_afValues[iIndex]; }
    TLarkspurSettings Sound();

    // Wavetables
    enum ETables : int { // values
        kDefaultTable = 0, kCustomTable = 2, kSuppliedTables = int(kFirstFactoryPattern),
        kUserTables = int(kFirstUserPattern)
    };
    enum EWork : int { kIdle, kRunning, kFailed, kStopped, kDone };
    void AddTableMenus();
    static constexpr char kSuppliedMenu[] = "App Wavetables";
    std::vector<CPatternLibrary::TEntry> Tables() const
    {
        return m_Library.Entries(kSuppliedMenu, CHarmonicSpectra::IsStored);
    }
    std::unique_ptr<CCTRLMenu> MakeTableMenu();
    void RefreshTableMenu(char const* pSelected); // null: the custom one
    void SelectTable(float fValue);
    void UpdateTableActions();
    int SelectedTables() const; // the first value of the selected table's kind
    std::string SelectedTableName();
    TTable FindTable(float fValue);
    float FindSameTable(__KolxDictionary const* pTable);
    void PlayTable(TTable pTable); // null: the default one
    void PlayDefaultTable();
    void PrepareDefaultTable(); // before each block
    static void MakeDefaultTable();
    void PlaySpectra(CRovuDuviData const& spectra);
    void SetCustomTable(TTable pTable);
    void DoTableAction(int iAction);
    void StartFinding(CFileRef const& file, bool bTemporary);
    void WatchFinding();
    void TakeOverFound();
    enum EMessage { kBusy, kNothingFound, kOneWave, kWaves };
    void ShowMessage(EMessage eMessage, int iWaves = 0);
    void DeleteOldTables();

    void RestoreTable(CStoredSetting const& setting);
    void ConvertLegacy(float fOldGlideTime, bool bUnison);

    std::unique_ptr<CLarkspur> m_pSynth;
    CDEPMIDICtrlLearn* m_pLearn = nullptr; // belongs to the dependencies
    CSyncValues m_Meters{ this };
    char m_aShapeName[64] = "", m_aVariationName[64] = ""; // names that the targets have for this oscillator
    TShared<float> m_aafEffects[2][2] = { { 0.75f, 0.2f }, { 0.75f, 0.2f } }; // each type's intensity and rate
    CMenuKnobs m_EffectKnobs{ *this, { kFXType }, { kFXIntensity, kFXRate } };
    TShared<bool> m_bBrightness{ true };
    TShared<bool> m_bLoaded{ false }; // a sound was loaded, and the engine doesn't have it yet
    TShared<bool> m_abGraphChanged[2]{ false, false };
    float m_afValues[kNumParams] = {}; // the engine's values: some wait until it is muted
    int m_iFilter = 0;                 // the last one chosen; headings and lines of the menu don't count

    CPatternLibrary m_Library;
    TTable m_pCustom, m_pPlayed;              // the latter goes into settings; null: the default one
    TTable m_pToSave;                         // waits for its name
    std::string m_sNewName, m_sSoundName;     // the latter: of the file behind the custom one
    CDEPValueString* m_pTableNames = nullptr; // belongs to the dependencies
    char m_aDeleteText[64] = "Delete Selected User Wavetable";
    CDigiOscWavetable* m_pTable = nullptr; // null: the default one
    std::optional<CPreparation> m_DefaultTable;
    TShared<bool> m_bTableComes{ false }; // the default one has still to reach the voices
    bool m_bPlays = false;
    std::vector<CDigiOscWavetable*> m_vOldTables; // tables that voices may still hold
    CFileRef m_SoundFile;
    bool m_bFromFile = false; // the custom one is made of m_SoundFile
    std::unique_ptr<CSpectraFinder> m_pFinder;
    std::unique_ptr<CHarmonicSpectra> m_pFound; // the main thread's once the work is done
    std::atomic<int> m_iWork{ kIdle };
    unsigned long m_uProgress = 0;
    KolxRef<__KolxString const> m_pWorkTitle;
    TaskGroup m_Tasks; // last, so that it waits for tasks before other members go
};
}
