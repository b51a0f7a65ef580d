#pragma once
#include "framework/PlugInShell.h"
#include "instruments/drumlin/DS1.h"
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DS1Params.h"
#include "instruments/drumlin/DS1VoiceFaders.h"
#include "instruments/drumlin/DrumFiles.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include "platform/RenderThread.h"
#include <thread>

inline namespace vxdsp {

class CDEPMIDICtrlLearn;
struct TSamplerZone;

// Whether a stored setting has the sequencer switched on
bool DS1SequencerActive(void const* pData, long lSize);

// The drum synthesizer as a plug-in. An editor shows one drum, one pattern and one step at a time, through parameters
// that follow them (DS1Params.h); its commands are entries of menus. Changes that other threads make reach the editor
// with Idle.
class CDS1Shell final : public CPlugInShell
{
public:
    // Properties of Drumlin. Sub-identifiers are drums, from 0 to 24. Those that can be set, kPropDropAccepted,
    // kPropSecondKitDrum and kPropPatternEvents are never announced.
    enum EOwnProperty : long {
        // Graphs of the shown drum, with 60 floats from -0.5 to 0.5. All but the sample's have two numbers: the given
        // one and the next. While steps are edited, PropertyChanged announces the second one, and both hold the graph
        // of the selected step.
        kPropFirstGraph = 1000,
        kPropOsc1Graph = kPropFirstGraph,
        kPropFMGraph = 1002,
        kPropOsc2Graph = 1004,
        kPropSampleHighest = 1006, // 200 floats from 0 to 1
        kPropSampleLowest,         // 200 floats from -1 to 0
        kPropLfo1Graph,
        kPropLfo2Graph = 1010,
        kPropEQ1Graph = 1012, // of one band: 50 floats; 0.5 is 18 dB
        kPropEQ2Graph = 1014,
        kPropEQGraph = 1016, // of both bands
        kPropLastGraph = 1017,

        kPropStepLight,        // the step that plays, -1: none; only comes with PropertyChanged
        kPropFlagsOfSecondKit, // whether PropertyChanged announces the second kit's flags; can be set
        kPropShownDrum,        // the drum that the editor shows; can be set
        kPropCopySource,       // the drum that is copied; can be set
        // Dragging: set kPropDragPhase to 0 (test), 2 (enter) or 1 (drop), then one of the next. After a test,
        // kPropDropAccepted answers.
        kPropDropAccepted,
        kPropDragPhase,
        kPropDragSample,    // set to the URL of a sound file, for the shown drum
        kPropDragSecondKit, // set to the URL of a kit
        kPropCoveredDrums,  // a bit for each drum that the kit has which enters; only comes with PropertyChanged
        kPropDragDrum,      // set to a CDrumlinUserData_VoiceDragData; reading it answers that of a drum
        kPropDragKit,       // set to the URL of a kit

        kPropSecondKitDrum, // the CDrumlinUserData_VoiceDragData of a drum of the second kit
        kPropSecondKitName, // the name of a drum of the second kit; comes with its value
        kPropSounds,        // whether a drum sounds; comes with its value
        kPropRowFlag,       // of a drum in the selected pattern. 0: no steps, 1: it plays, 2: it also moves parameters
        kPropSecondKitRowFlag,
        kPropPatternEvents, // int32s: see CDS1Seq::GetAllEvents
        kPropClipboardName, // set to the name of the drum that was copied
        kPropStepMuted,     // whether a parameter that steps move is muted, except the selected one
        kPropStepSoloed,    // the same for solo
        kPropNumOffsets,    // how many parameters steps move
        kPropOffsetsSet,    // whether a step moves the selected one
        kPropModifiers,     // set to the modifier keys that are held
        kPropReserved,      // always 255
        kPropKitBanks       // further banks of 25 drums in the kit that was loaded last; comes with its value
    };
    enum ECommand : long {
        kPad = 1001,   // "voiceID", a drum, and "pressed": plays it
        kSecondKitPad, // the same of the second kit
        kOffersPaste,  // puts "Paste Voice" into the menu "Action"
        kHidesPaste,   // takes it out
        kDropEnded,    // with the property that was set, after a drop
        kDropLeft,     // with the property that was set, when the mouse leaves without a drop
        kNamed         // with a drum, after the user has edited its name
    };
    enum ENews : long { kNewsSettingLoaded = 1000 };

    using enum DS1::EDS1Param;

    CDS1Shell();
    ~CDS1Shell() override;

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override { return kNumDS1Params; }
    std::vector<int> GetMostImportantParameterIDs() override { return { CDS1Backplane::kSequencer }; }
    bool ComesBackOtherwise(long lIndex) const override // only the menu chooses built-in sounds
    {
        return lIndex >= CDS1VoiceFaders::kFirst && (lIndex - CDS1VoiceFaders::kFirst) % 400 == kBuiltInSound;
    }
    long OnSetup() override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override;
    void OnTickleMemory() override;
    void OnIdle() override;
    void OnCatchUp() override;

    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;
    using CPlugInShell::ControlChange;
    void ControlChange(long lIndex, EventSource eSource) override;
    void RememberControlChange(long lIndex) override // changes of drums reach the engine at once
    {
        if (lIndex < CDS1Backplane::kEndGlobal)
            CPlugInShell::RememberControlChange(lIndex);
    }
    void EngineChange(long lIndex, float fValue) override;
    void ControllerChange(CCTRLController*) override;

    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    bool GetKeyLabel(int iKey, char* pBuffer, unsigned long uSize) const override;
    bool GetRespondsToNoteNr(int iKey) const override;
    long GetNumUsedVoices() override { return m_pEngine ? m_pEngine->Backplane().GetNumActiveDS1Voices() : -1; }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pEngine.get(); }

    // Settings and files
    using CPlugInShell::CheckCompatibility;
    using CPlugInShell::OnGetSettings;
    using CPlugInShell::OnSetSettings;
    bool CheckCompatibility(tSetHeader const& header) override { return DS1Setting::IsMaker(header); }
    long OnGetSettings(void* pBuffer, __KolxDictionary* pRequest) override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pRequest) override;
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override
    {
        DS1Setting::Swap(pTo, pFrom, lSize);
    }
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override;
    long OnGetUsedFiles(std::vector<CFileRef>& vFiles) override;
    long OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles) override;
    long OnSetUsedFiles(std::vector<CFileRef> const& vNow, std::vector<CFileRef> const& vBefore, bool) override;

    // Editors
    bool SupportsEditorViewControllers() override { return true; }
    int DelayedParameterChangeCapacity() override { return 1000; }
    void UserIdle() override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    void Notify(long lCode, void const* pData) override;
    void BroadcastParameterInfoChange(long l, void const*, bool b) override;
    void BroadcastParameterMenuItemsChange(long l, void const*, bool b) override;
    void BroadcastParameterStateChange(long l, void const*, bool b) override;
    void BroadcastParameterValueChange(long l, void const*, bool b) override;
    void BroadcastParameterValueStringsChange(long l, void const*, bool b) override;
    void* MakeViewDataSource(VXDSPViewDataSourceType eType) override;
    void LoadSampleForMidiNote(long lNote, CFileRef const& file); // onto the drum of that key
    void OnModifierFlagsChanged(unsigned long uFlags);            // of the keyboard, while the editor is used

private:
    static constexpr long kDrums = CDS1Backplane::kDrums, kAllPatterns = CDS1Seq::kAll, kNoPattern = -1;
    static constexpr long kRestingAction = 39;            // the entry on which "Action" rests
    static constexpr long kBuiltInSound = Place::kSample; // a drum's parameter; it only shows the sound
    static constexpr long kSamplePreset = 10;             // the start drum for drums that play a file
    // How parameters are set
    static constexpr long kFully = CCTRLController::kModeHostText; // as if the user had done it
    static constexpr long kIfMoved = CCTRLController::kModeHost;
    static constexpr long kQuietly = CCTRLController::kSnap | CCTRLController::kFilter; // only the editor sees it
    static constexpr long kWithRules = kQuietly | CCTRLController::kUpdate;             // and rules follow it
    static constexpr long kForHost = CCTRLController::kReport; // the host is told, and nothing else happens
    void Set(long lIndex, float fValue, long lMode = kFully);
    bool IsOn(long lIndex) const { return CtrlValue(lIndex) != 0.0f; }
    static long DrumParam(long lDrum, long lPlace) { return CDS1VoiceFaders::kFirst + 400 * lDrum + lPlace; }

    // As long as one exists, the host isn't told of any change. Main thread, offline also the one that renders.
    class CSilence
    {
    public:
        explicit CSilence(CDS1Shell& shell);
        ~CSilence();
        CSilence(CSilence const&) = delete;

    protected:
        CDS1Shell& m_Shell;
    };
    // The same for parameters that change together: nothing follows from a single change, and the caller hands the
    // engine what it needs
    class CBulk : CSilence
    {
    public:
        explicit CBulk(CDS1Shell& shell)
            : CSilence(shell), m_Before(shell.m_BulkThread.exchange(std::this_thread::get_id()))
        {}
        ~CBulk() { m_Shell.m_BulkThread = m_Before; }

    private:
        const std::thread::id m_Before;
    };
    bool IsBulk() const { return m_BulkThread.load(std::memory_order_relaxed) == std::this_thread::get_id(); }
    void TellHostOfAll() { AutomationCallback(-1, kHintAllMayHaveChanged, -1, kSourceLibrary); }

    CDS1Backplane& Drums() const { return m_pEngine->Backplane(); }
    CDS1Seq& Seq() const { return m_pEngine->Seq(); }

    // Set-up
    void MakeFirstKit();
    void AddRules();
    void NameDrumParams();
    void ShowNews();   // from the audio thread
    void ForgetNews(); // what keys chose before a song was loaded isn't part of the song
    void PressPlay();

    // Keys that start patterns wait for the block that they come with, so that parameter changes in that block come
    // first
    struct TPatternKey
    {
        long m_lPattern; // kAllPatterns: forget all keys, whose note-offs may not come any more
        long m_lTime;    // negative: the key was released
    };
    void TakePatternKey(TPatternKey key);
    void PressPatternKeys(bool bOnlyEnds = false);
    void ForgetPatternKeys();

    // What follows from changes (DS1ShellControls.cpp). Most of it runs on the main thread, offline also on the one
    // that renders. Changes on other threads wait for OnCatchUp.
    static bool CanFollow() { return IsMainThread() || CRenderThread::IsOffline(); }
    void FollowLater(long lIndex);
    void Follow(long lIndex);
    void DrumChange(long lIndex, float fValue);
    void ShowDrumChange(long lIndex, float fValue);
    void GlobalChange(long lIndex, float fValue);
    void MirrorChange(long lPlace, float fValue);
    void LevelChange(long lDrum, float fValue);
    void PanChange(long lDrum, float f, EventSource eSource);
    void Unmute(long lDrum);
    void MuteOrSolo(long lDrum, bool bSolo, bool bOn);
    void DoAction(long lItem);
    void DoSampleAction(long lItem);

    // The sequencer (DS1ShellSteps.cpp)
    void SequencerChange(long lIndex, float fValue);
    void PatternParamChange(long lIndex, float fValue);
    void RowChange(long lIndex, float fValue);
    void StepMenu(long lIndex, long lItem);
    void StepOffsetChange(long lIndex);
    void ShowPattern(long lPattern);
    void SelectPattern(long lPattern);
    void SetEditMode(bool bOn);
    void SetRowFlag(long lBit, bool bOn);
    void SetAllDS1SeqFaders(bool bAllDrums);
    void SetAllDS1SeqStepFaders(bool bAllDrums);
    void SetDS1SeqStepFader(long lStep);
    void SelectDS1SeqStep(bool bCreate);
    void SetSelectedStep(long lStep);
    void MarkPattern(long lPattern); // in the menu "Pattern", unless it is empty
    void RowsChanged();              // in the selected pattern
    void RecreateDS1SeqOffsetParamSelectMenu(bool bSelectLast);
    void SetDS1SeqStepOffsetFaders(long lStep, bool bResetOthers);
    void ShowStepOffsets(); // their menu, and in edit mode their faders
    void PasteDS1Seq(long lDrum, long lPattern);
    void SwapDS1Seq(long lDrum, long lPattern);
    void TakeRowFlags(long lDrum); // from the sequencer, which has got new ones, into the drum's words

    // Drums (DS1ShellVoices.cpp)
    void SetDS1Voice(long lDrum); // "Voice Select" has gone there
    void SelectDrum(long lDrum);
    void ShowMirror();
    void ShowHertz();
    void TakeWords(long lDrum, long lWords, bool bSecondKit = false); // from the engine into parameters
    void SetPresetVoice(long lDrum, long lPreset, bool bSecondKit);
    void SetVoiceName(long lDrum, std::string sName, bool bSecondKit = false);
    std::string GetVoiceName(long lDrum, bool bSecondKit = false) const;
    void CopyDS1Voice(long lDrum, bool bSecondKit);
    void PasteDS1Voice(long lDrum, long lPattern, bool bWithMixer);
    void SwapDS1Voice(long lDrum, long lPattern, bool bWithMixer);
    void SwapDS1Voices(long a, long b, long lPattern);
    static bool CanPasteMixer(); // whether the clipboard has mixer settings
    static void SetClipboardVoiceName(std::string sName);
    void RebuildCopySeqMenu();
    void SetPasteItem(bool bShown);

    // Samples (DS1ShellSamples.cpp)
    void SetSamples(long lDrum, bool bSecondKit, CDrumFiles::TDrum files); // files: also has the missing ones
    void UnRegister(long lDrum, bool bSecondKit);
    bool LoadSample(long lDrum, CFileRef const& file); // false: the file can't be read, and nothing has changed
    void SetBuiltInSound(long lDrum, long lSound);     // 0: none
    long BuiltInSound(long lDrum) const { return long(Drums().VoiceWord(lDrum, kBuiltInSound)); }
    void RegisterNewSampleROM(long lSample, long lDrum, bool bSecondKit);
    uint32_t BuiltInDrums() const; // one bit for each that plays a built-in sample
    float SampleSeconds(long lDrum);
    bool DS1SampleMenu(); // whether the selected drum has a sample
    void ResetSamplerFaders(long lDrum);
    void DS1SampleFileDialog();
    static int PreviewCB(void* pThis, CFileRef* pFile, eAudioFileDialogFlags eFlags);
    bool Setting2Dialog();
    bool DistributeCorvexKit(CFileRef& kit, bool bSecondKit, long lBank);
    void FillPlayingKit(std::vector<TSamplerZone> const& vZones);
    void FillSecondKit(std::vector<TSamplerZone> const& vZones, CFileRef const& kit, long lBank);
    CDrumFiles::TDrum DrumOfKey(std::vector<TSamplerZone> const& vZones, long lKey, size_t& uMissing);
    void PutDrum(long lDrum, bool bSecondKit, CDrumFiles::TDrum drum);
    std::vector<TSamplerZone> ZonesOf(CFileRef& kit);
    uint32_t CoveredDrums(CFileRef& kit);

    // Settings (DS1ShellSettings.cpp)
    struct TTransfer;
    void ReadParams(DS1Setting::CReader const& setting, DS1Setting::TSection const& section);
    void ReadKit(DS1Setting::CReader const& setting, bool bSecondKit, bool bDefaultLast, __KolxDictionary* pRequest);
    void ReadDrums(DS1Setting::CReader const& setting, bool bSecondKit);
    void ReadSteps(DS1Setting::CReader const& setting, bool bSecondKit);
    void EngineTakesParams(); // parameters that were set in bulk
    void ShowAll(long lDrum);
    void DoTransfer(DS1Setting::CReader const& setting, TTransfer const& transfer, __KolxDictionary* pRequest);
    bool ReadCompact(void const* pBlob, long lSize);

    // Editors (DS1ShellEditor.cpp)
    void GraphUpdateFromIndex(long lParam, long lValue, bool bSteps = false);
    void GetDS1GraphData(); // tells editors that all graphs have changed
    void TellGraph(long lGraph, long lPart);
    void TellProperty(long lProperty, void const* pValue = nullptr);
    void TellDrumProperty(long lProperty, long lDrum, void const* pValue = nullptr);
    void const* GetGraphData(long lProperty);
    bool OnDropTest(long lProperty, long lDrum, void const* pValue);
    void OnDropEnter(void const* pValue);
    void OnDrop(long lProperty, long lDrum, void const* pValue);
    void OnDropEnd(long lProperty);
    static bool IsBroadcast(long lIndex) { return lIndex < 1000 || lIndex >= 10000; }

    TDS1Texts m_Texts;
    std::unique_ptr<CDS1SampleROM> m_pBuiltIn;
    std::unique_ptr<CDrumFiles> m_pFiles;
    std::vector<CFileRef> m_vTold; // files that can't be read: the user knows of them
    std::unique_ptr<CDS1> m_pEngine;
    std::vector<float> m_vUnheard; // takes the sound of groups that the host doesn't take
    CDS1VoiceFaders m_Faders{ this };
    CDEPMIDICtrlLearn* m_pLearn = nullptr; // owned with the other rules

    std::atomic<std::thread::id> m_BulkThread{ std::thread::id() };
    std::atomic<int> m_iSilences{ 0 };
    std::atomic<uint64_t> m_auWaiting[kNumDS1Params / 64 + 1] = {}; // see FollowLater
    TShared<bool> m_bWaiting{ false };
    // Another thread has asked for a window of "Load Sample". OnIdle opens it: no block may wait for that.
    TShared<bool> m_bSampleWindow{ false };
    TShared<uint32_t> m_uUnmuted{ 0 }; // drums that a solo has unmuted; OnIdle tells the host
    TPatternKey m_aPatternKeys[64];
    long m_lPatternKeys = 0;
    TShared<bool> m_bLetsKeysGo{ false }; // a setting was loaded: keys pressed before it count no more
    // m_bKeysLeft: the play button has taken patterns from the keys
    TShared<bool> m_bPlayPressed{ false }, m_bKeysLeft{ false };
    TShared<long> m_lPlayWanted{ -1 }; // the value of "Seq Stop/Play"; -1: the engine has heard it
    TShared<long> m_lDrum{ 0 };        // the drum that the editor shows
    long m_lStep = 0;                  // the step that the editor shows; -1: none
    float m_afLevels[kDrums] = {};     // from which linked faders measure a move
    // m_lTempVoice: the drum whose row the trigger menu changes in the view of all drums; -1: the shown one. m_lLinked:
    // "Global Modifier2 "; 4: the next solo or mute ends all others
    long m_lTempVoice = -1, m_lLinked = 0;
    bool m_bDialogOpen = false, m_bIntoSecondKit = false;
    std::string m_asSecondNames[kDrums];
    CDS1VoiceFaders::TDistances m_aSecondDistances[kDrums] = {}; // see HiddenDistances
    CFileRef m_LastSample, m_Auditioned, m_LastSetting, m_SecondKit;
    long m_lAuditionedDrum = 0; // the drum that the dialog was opened for; keys may show another one meanwhile
    long m_lKitBanks = 0;

    // Editors
    unsigned long m_uModifiers = 0;
    bool m_bLeftEditMode = false, m_bConnected = false;
    bool m_bShowsSecondKit = false, m_bDropAccepted = false;
    long m_lCopySource = 0, m_lDragPhase = 0;
    CFileRef m_DraggedKit;
    uint32_t m_uDraggedDrums = 0, m_uShownSounding = 0;
    long m_lShownStep = -1, m_lShownState = 0;
    int m_iShownClipboard = 0;
    TShared<bool> m_bRowsChanged{ false };
};
}
