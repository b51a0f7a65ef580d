#pragma once
#include "framework/PlugInShell.h"
#include "params/MenuKnobs.h"
#include "platform/FileRef.h"
#include "platform/HandOver.h"
#include "platform/ProgressManager.h"
#include "platform/WorkerThread.h"
#include "quasar/AudioInterface.h"
#include "quasar/ParamIDs.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/KATree.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/shell/ControllerMemory.h"
#include "quasar/shell/EngineStream.h"
#include "quasar/shell/NoteTail.h"
#include "quasar/shell/QuasarMidiLearnHandler.h"

inline namespace vxdsp {
struct QuasarParamStorage;
}

namespace QuasarSharedLib2 {
class QuasarPreset;
}

inline namespace vxdsp {

// The content of a folder of the library; all instruments share it
struct TResourceFolder
{
    KATree m_Tree;
    std::vector<std::string> m_vList;
};

// The plug-in around engine and preset, for the synthesizer and the sample instrument. Its files:
// - QuasarBaseShell.cpp: set-up, teardown, and functions for engine and preset
// - BlockProcessing.cpp, MidiInput.cpp: the audio thread
// - ParameterBridge.cpp: parameters for the host, whose index is the parameter's own number; there are no controllers
// - SettingsAndIdle.cpp, FilesAndDialogs.cpp: the main thread; imports look for files on their own thread
//
// Parameters that move while a block is rendered are only marked, one bit for each; the next idle work tells host and
// editor.
class QuasarBaseShell : public CPlugInShell,
                        public QuasarShellInterface,
                        public QuasarMessageReceiver<int>,
                        private EngineStream::Engine
{
public:
    QuasarBaseShell(char const* pName, char const* pShortName, char const* pMenuName, char const* pCategory,
                    char const* pSubCategory, long lPlugInSubID);
    ~QuasarBaseShell() override;

    // Instances are counted by their hosts, on one thread
    void Retain() { ++m_uReferences; }
    void Release();

    // The host's interface
    tIOConfig const* const* GetIOConfigList() const override;
    long OnSetup() override;
    long UnSetup();
    void OnReset() override;
    void OnBPMChange(float) override { m_fSongTempo = 0.0f; }
    void OnExecute(TProcessInfo* pInfo) override;
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    void SetPBRangeFromRPN(int iRange, bool bOtherChannel) override;
    long NotifyTuningChanged(long lTime) override;
    void OnIdle() override;
    void OnCatchUp() override;
    long GetProcessDelay() override;
    long GetSpecialControl(TSpecialControl eControl) const override;
    long GetMaxNumUsedVoices(bool bReset) override { return m_pAudio ? m_pAudio->getMaxNumUsedVoices(bReset) : 0; }
    long GetNumUsedVoices() override { return m_pAudio ? m_pAudio->getNumUsedVoices() : 0; }
    long OnSetBypass() override { return -1; } // it has none
    long OnClrBypass() override { return -1; }

    // Loading ends the solo of sources, and rounds performance controls to the digits of their texts
    unsigned GetPeculiarities() const override { return kLetsGoOnLoad; }
    bool ComesBackOtherwise(long id) const override;
    long GetNumControllers() const override { return QuasarParams::kPlainParams.m_iLast; }
    long CtrlGetRange(long id) override;
    long CtrlGetFlags(long id) override;
    bool CtrlSetUIHighlightFlag(long) override { return false; }
    bool CtrlClrUIHighlightFlag(long) override { return false; }
    void CtrlGetName(long id, char* pBuffer, unsigned long uSize) override;
    void CtrlGetShortName(long id, char* pBuffer, unsigned long uSize) override { CtrlGetName(id, pBuffer, uSize); }
    void CtrlGetPath(long id, char* pBuffer, unsigned long uSize) override;
    long CtrlGetValueString(long id, char* pBuffer, unsigned long uSize, long lPosition) override;
    long CtrlGetUnitString(long id, char* pBuffer, unsigned long uSize) override;
    bool CtrlGetValue(long id, float& fValue) override;
    long CtrlGetFaderPosition(long id) override;
    void CtrlSetFaderPosition(long id, long lPosition, EventSource eSource) override;
    bool CtrlSetValue(long id, float fValue) override; // 0 to 1 for every parameter
    float CtrlGetPresetValue(long id) override;
    bool CtrlGetFaderPosEnabled(long id, long lPosition) override;
    bool CtrlMapFaderPosToValue(long id, long lPosition, float& fValue) override;
    bool CtrlMapValueToFaderPos(long id, float fValue, long& lPosition) override;
    bool CtrlMapStringToFaderPos(long id, char const* pText, long& lPosition) override;
    void const* GetParameterInfo(long id) override;
    void const* GetParameterMenuItems(long id) override;
    void const* GetParameterState(long id) override;
    void const* GetParameterValue(long id) override;
    void const* GetParameterValueStrings(long) override { return nullptr; }
    void SetParameterPositionValue(long id, long lPosition) override;
    void SetParameterState(long id, void const* pState) override;
    void SetParameterStringValue(long id, __KolxString const* pText) override;
    void GetAllQuickHelpIDs(std::vector<std::string>& vIDs, std::vector<std::string>& vNames) override;

    long OnGetSettings(void* pBuffer) override { return OnGetSettings(pBuffer, nullptr); }
    long OnGetSettings(void* pBuffer, __KolxDictionary* pDictionary) override;
    long OnSetNonPSTSettings(void const* pData, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;
    long OnGetUsedFiles(std::vector<CFileRef>& vFiles) override;
    long OnGetUsedFiles(void const*, std::vector<CFileRef>&) override { return -1; }
    long OnSetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld,
                        bool bRenameOnly) override;
    __KolxString const* GetCurrentSettingPath() override;

    // What engine, preset and importers ask for (ShellInterface.h)
    CHost* getHost() override { return GetHost(); }
    QuasarPresetInterface* getPreset() override;
    QuasarAudioInterface* getAudio() override { return m_pAudio.get(); }
    int getMaxVoices() const override { return 32; }
    void* getEditorInterface() override { return nullptr; }
    std::shared_mutex* getSharedMutex() override { return &m_EditorMutex; }
    std::shared_ptr<QuasarPresetDatabase> getPresetDatabase() override { return nullptr; }
    QuasarSystemFeatures* getSystemFeatures() override { return &m_SystemFeatures; }
    VXProgressIndicatorManager* getProgressIndicatorManager() override { return &m_ProgressIndicators; }
    AudioAssetManager* getAudioAssetManager() override { return m_pAssetManager.get(); }
    int64_t getInstanceCount() override;
    bool isSetUp() override { return m_bReady; }
    long getPlugInSubID() override { return m_lPlugInSubID; }
    float getSampleRate() override { return m_fSampleRate; }
    float getBPM() override { return m_fSongTempo > 0.0f ? m_fSongTempo : m_fBPM; } // 0: not known
    void setNeedPermanentProcess(bool b) override { SetNeedPermanentProcess(b); }
    void setProcessDelayChanged() override { SetProcessDelayChanged(); }
    void setSettingDirty(bool b) override { SetSettingDirty(b); }
    void pendingTaskStarted() override { PendingTaskStarted(); }
    void pendingTaskFinished(bool bAll) override { PendingTaskFinished(bAll); }
    VXWorkerThread* getImportThread() override { return &m_ImportThread; }
    void clearImportHistory() override { m_vImportHistory.clear(); }
    int addToImportHistory(CFileRef const& file) override;
    int isInImportHistory(CFileRef const& file) const override;
    void getImportHistory(std::vector<CFileRef>& vFiles) override { vFiles = m_vImportHistory; }
    int buildLegacyAutomationMap(AutomationMapping, bool, bool) override { return 0; }
    void reset(bool bForce) override;
    void clearNotes() override;
    void clearFade() override;
    void handleNoteEvent(QuasarMidiEvent const&, int, int) override {}
    void triggerMidiNote(MidiTriggerEventMode eMode, int iNote, int iVelocity) override;
    void switchToSnapshot(int iSnapshot) override { m_iPendingSnapshot = iSnapshot; }
    void updateEditorGUI() override {}
    void setParamDirty(int id, EventSource eSource) override;
    void notifyControlTouched(int id) override { AutomationCallback(id, kHintTouchBegins, -1, kSourceLibrary); }
    void notifyControlReleased(int id) override { AutomationCallback(id, kHintTouchEnds, -1, kSourceLibrary); }
    void notifyControlChanged(int id, EventSource eSource, int iValue) override;
    void broadcastParameterInfoChange(int id) override;
    void broadcastParameterMenuItemsChange(int id) override;
    void broadcastParameterStateChange(int id) override;
    void notifyParameterListChanged(int id) override;
    void broadcastPropertyChange(void const* pProperty) override;
    void broadcastNotification(long lCode) override { BroadcastNotification(lCode, nullptr, false); }
    void notifyParameterMoved(int id) override;
    void notifyAllParametersHint7() override { AutomationCallback(-1, kHintAllMayHaveChanged, -1, kSourceLibrary); }
    void notifyAllParametersHint21() override;
    bool isValueBroadcastSuppressed() override { return m_bSuppressBroadcasts; }
    void setValueBroadcastSuppressed(bool b) override { m_bSuppressBroadcasts = b; }
    void requestParameterListRefresh() override { m_bRefreshList = true; }
    void triggerFullSettingUndoStep() override;
    bool isCurrModDifferentFromVisibleMod(int) override { return false; }
    int countTriggeredNotes() const override { return 0; }
    void showAlert(char const* pMessage, bool bForce) const override;
    int fileLoadDialog(std::string& sPath, eAudioFileTypeMask eTypes, std::string const& sFolder) override;
    int fileSaveDialog(std::string& sPath, eAudioFileTypeMask eTypes, std::string const& sFolder,
                       std::string const& sName) override;
    void showInTrovel(char const* pPath) override;
    std::string projectDirectory(QuasarProjDirType eType) const override;
    int resolveResourcePath(std::string const& sPath, std::string& sResult, bool bEditorLibraries,
                            bool bNoCheck) override;
    int resolvePresetPath(std::string const& sPath, std::string& sResult, bool bNoCheck) const override;
    int resolveSamplePath(std::string const& sPath, std::string& sResult, bool bHostKind3, bool bInteractive,
                          bool bQuiet, __KolxDictionary* pDictionary) override;
    void enumerateResources() override;
    void reenumerateResource(ResourceType eType, bool bUser) override;
    KATree const* getResourceFileTree(ResourceType eType, bool bUser) const override;
    std::vector<std::string> const* getResourceFileList(ResourceType eType, bool bUser) const override;
    void setSampleSearchBudget(int iBudget) override { m_iSampleSearchBudget = iBudget; }
    void enableInteractiveSampleSearch() override { m_bInteractiveSampleSearch = true; }
    void setReportMissingSample(bool bReport) override { m_bReportMissingSample = bReport; }
    bool isRenderQualityOne() override { return CPlugInShell::IsRenderQualityOne(); }
    bool hasModDisplayValues() const override { return m_bModDisplayValues; }
    bool canChangeMIDIMonoMode() const override { return m_bSupportsSwitchableMIDIMonoMode; }
    bool hasPresetBrowser() const override { return false; }
    bool isTestHost() const override;

    void sendMessage(int id) override; // a parameter that moved; any thread

protected:
    virtual std::unique_ptr<QuasarSharedLib2::QuasarPreset> CreatePreset(); // called by the set-up
    // With the preset's mutex held
    virtual void OnRendered() {}    // after each of the engine's blocks
    virtual void OnEngineReset() {} // after the host has reset the plug-in
    // For destructors of subclasses
    void ReleaseEngine();
    // A folder's content, looked up once for all instruments unless it may have changed
    static std::shared_ptr<TResourceFolder const> ScanResources(std::string const& sRoot, ResourceType eType,
                                                                bool bAgain);

    std::unique_ptr<QuasarSharedLib2::QuasarPreset> m_pPreset;
    struct TDeleteAudio
    {
        void operator()(QuasarAudioInterface* p) const { DeleteQuasarAudioEngine(p); }
    };
    std::unique_ptr<QuasarAudioInterface, TDeleteAudio> m_pAudio;
    std::shared_mutex m_EditorMutex;
    QuasarSystemFeatures m_SystemFeatures;
    VXWorkerThread m_ImportThread{ "QuasarImportThread" };
    unsigned m_uReferences = 1;

private:
    // BlockProcessing.cpp
    bool RenderBlock(EngineStream::TBlock& block) override;
    bool PlayBlock(EngineStream::TBlock& block);
    std::unique_lock<std::recursive_mutex> LockPreset();
    void FinishReset();
    void MakeTail();
    bool FollowSong(TProcessInfo const& info); // false: the song stands
    float PlayedTempo() { return getBPM() > 0.0f ? getBPM() : QuasarAudioLib2::kTempoUntilTold; }
    double BeatsPerBlock();
    void AddTriggeredNote(EngineStream::TBlock& block);
    void AwaitImport();
    void FadeOut(TProcessInfo* pInfo);

    // MidiInput.cpp
    void ActOnEvent(QuasarMidiEvent const& event); // for each event, before the engine plays it
    void SetWhilePlaying(int id, float fValue);
    void SetBendRanges(int iRange, bool bOfNotes);

    // ParameterBridge.cpp
    QuasarParamStorage* StorageRecord(long id) const; // null: none
    void TellSet(long id, long lBefore, EventSource eSource);
    void RememberSent(long id, long lPosition);
    void SendKnobsAgain(long idType);
    static CMenuKnobs MakePadControls(QuasarBaseShell& shell);
    void SetPosition(long id, long lPosition, EventSource eSource);

    VXProgressIndicatorManager m_ProgressIndicators;
    std::shared_ptr<AudioAssetManager> m_pAssetManager;
    std::atomic<bool> m_bReady{ false };
    const bool m_bModDisplayValues; // small hosts show none

    // The audio thread
    EngineStream m_Stream;
    double m_dSongPosition = 0.0;
    TShared<float> m_fSongTempo{ 0.0f }; // 0: the host's tempo counts
    int m_iHostFrames = 0;               // of the block at hand, at the engine's rate
    int m_iFadedFrames = 0;
    static constexpr int kPatience = 2000; // ms
    int m_iPatience = kPatience;           // that is left for an import that asks the host
    TProcessInfo* m_pHostBlock = nullptr;
    int m_iLastNoteChannel = 0, m_iTriggeredChannel = 0;
    bool m_bTriggeredSounds = false;
    ControllerMemory m_Controllers;
    TShared<bool> m_bRepeatControllers{ false }; // with the next block that is rendered
    QuasarMidiLearnHandler m_LearnHandler{ 20 };
    TBoundedList<QuasarMidiEvent, EngineStream::kMaxEvents> m_EventsBeforeReset; // until the reset is finished

    // Changed with the preset's mutex held
    NoteTail m_Tail;                            // the audio thread plays it without the mutex
    bool m_bSounds = false, m_bRunning = false; // in the last block that was rendered
    double m_dNextBlock = 0.0;                  // beats
    TShared<bool> m_bResetDue{ false };         // the engine still has the notes from before the host's reset
    THandOver<std::array<float, 128>> m_Tuning; // cents; whoever has the mutex takes them

    // Requests to the audio thread. Nearly always there is none, and reading costs less than an exchange.
    static int Take(std::atomic<int>& i) { return i == -1 ? -1 : i.exchange(-1); }
    enum EFade : int { kNoFade, kFadeWanted, kFading, kFaded, kFadedAndCleared };
    bool HasLeft(EFade eState, int iMilliseconds);
    std::atomic<int> m_iFade{ kNoFade };
    std::atomic<bool> m_bRestart{ true }; // drops the sound that was rendered ahead
    std::atomic<bool> m_bReducedRate{ false };
    std::atomic<std::thread::id> m_AudioThread{}; // the thread that rendered the last block
    std::atomic<int> m_iNoteOnWanted{ -1 };       // note and velocity
    std::atomic<int> m_iTriggeredNote{ -1 };      // the last one
    std::atomic<bool> m_bNoteOffWanted{ false };
    std::atomic<int> m_iPendingSnapshot{ -1 };
    std::atomic<int> m_aiBendRanges[2] = { -1, -1 }; // the second one is for channels of single notes

    // Told by the audio thread, for idle work
    static constexpr int kMoved = 15689, kMovedWords = kMoved / 64 + 1;
    void MarkMoved(int id, bool bByHost);
    // The second row: moved by the host or because of that, so hosts don't record them
    std::atomic<uint64_t> m_auMoved[2][kMovedWords] = {};
    std::atomic<bool> m_bMoved{ false }, m_bPadMoved{ false };
    std::atomic<int> m_iLearned{ -1 }; // the controller

    // MIDI learn: which of four controllers, since when
    std::atomic<int> m_iLearnSlot{ -1 };
    std::atomic<bool> m_bLearnBegins{ false };
    std::atomic<double> m_dLearnStart{ 0.0 };

    // News
    std::atomic<bool> m_bChangeReported{ false }, m_bSuppressBroadcasts{ false }, m_bEditorUpdatePending{ false },
        m_bRefreshList{ false };

    // The positions that the song has sent to the knobs of effects last, and at which moment
    struct TSentPosition
    {
        uint32_t m_uMoment = 0;
        int32_t m_iPosition = 0;
    };
    static constexpr int kFirstKnobs = QuasarParams::kDAdEP12 + 1 - QuasarParams::kEffectParams;
    static int EffectKnob(long id); // a knob's index in m_aSentPositions; -1: no effect has this parameter
    TShared<TSentPosition> m_aSentPositions[kFirstKnobs + QuasarParams::kQuasarRackParams];
    TShared<uint32_t> m_uSentMoment{ 0 };
    CSentMoment m_SentMoment;
    CMenuKnobs m_PadControls; // the transform pad moves the controls, as a menu does its knobs

    // Settings and files
    std::string m_sHostChunk;
    std::vector<CFileRef> m_vImportHistory;
    int m_iSampleSearchBudget = -1; // searches that may still fail; -1: any number
    bool m_bInteractiveSampleSearch = true, m_bReportMissingSample = false;
    std::shared_ptr<TResourceFolder const> m_apResources[kResourceLfo];
};
}
