#pragma once
#include "framework/BasicFXHost.h"
#include "framework/ProcessInfo.h"
#include "framework/RuntimeFeatures.h"
#include "framework/StoredSetting.h"
#include "params/CTRLController.h"
#include "params/DEPDependency.h"
#include "params/ParamTable.h"
#include "platform/PlugInUsers.h"
#include "platform/Shared.h"
#include "platform/VXDSPPlugIn.h"
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <thread>
#include <vector>

inline namespace vxdsp {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // their names say what an override gets

// One layout of busses that a plug-in can run with. Songs store its identifier; lConfiguration in the host's calls is
// its place in the plug-in's list.
struct tIOConfig
{
    long id;
    long numInputs;
    TAudioBusFormat inputs[32];
    long numOutputs;
    TAudioBusFormat outputs[32];
};

// Something whose notes the host can retune
class CMIDINoteDetuneTarget
{
public:
    virtual ~CMIDINoteDetuneTarget() = default;
    virtual long NotifyTuningChanged(long lTime) = 0;
};

enum : long {
    kErrLayout = -1001,                                 // channel layout not selected or not supported
    kErrChannelCounts = -1002,                          // the plug-in needs as many outputs as inputs
    kErrAlreadySetUp = -1003,
    kErrNotSetUp = -1004,
    kErrNoHost = -1005,
    kErrSetting = -1006,                                // missing, of the wrong size or not applicable
    kErrSampleRate = -1007,
    kErrMaxFrames = -1008                               // blocks may have 1 to CGen::kMaxFrames frames
};

// Base of every plug-in. What an author writes stands first; behind it the host's interface and services.
//
// How a knob reaches the sound: an engine, which makes the sound, belongs to the audio thread. A changed parameter
// calls two functions.
// - ControlChange runs at once, on the thread that turned the knob, for what people see: texts, hidden parameters,
//   other parameters, latency and news for the host. It uses the parameters' values, never the engine.
// - EngineChange runs on the audio thread before its next block, or before the next note if a MIDI controller turned
//   the knob. It gets the newest value, once, however often the knob was turned. For parameters flagged for soft muting
//   it waits until the output has faded out. Then ControllerChange(nullptr) runs, for engines that rather take all
//   values together.
// So an engine's setters need neither atomics nor locks: they store the value and mark it as new, and the engine
// computes its coefficients once a block. While a setting is being loaded the engine gets no changes, and afterwards
// all at once. Whatever allocates or takes long is prepared elsewhere (platform/Preparation.h) and handed over whole
// (platform/HandOver.h, RefCountRT.h).
//
// How a bounce (rendering offline) shares the plug-in with the main thread, which may idle, save and show things
// meanwhile: the work that idle calls do for the sound (OnCatchUp), the blocks of a bounce do themselves, under a lock
// (CHold).
// - Live blocks never take the lock. Idle calls leave the work to a bounce as long as its blocks come.
// - Saving and loading take the lock, and so does whatever else on the main thread needs what OnCatchUp changes.
// - In a bounce, news for the host from the thread that has the lock waits until the lock is free, because hosts may
//   hold a lock of their own around blocks and notices, or let notices wait for the main thread. All other news is told
//   at once.
// - The host may be asked something under the lock, such as where the song lies. If its answer waits for the block's
//   end, the block goes on after a second without the lock, and the next one catches up.
class CPlugInShell : public VXDSPPlugIn,
                     public CCTRLDelegate,
                     protected CRuntimeFeatures,
                     public CBasicFXHost,
                     public VXProxyPlugIn,
                     public VXBaseViewDataSourceConnection
{
public:
    enum tSignal : int32_t { kSignalNo, kSignalYes, kSignalUnknown };
    enum EAlertLocMode : int { kTextsAsTheyAre = 0, kTextsOfLibrary = 1, kTextsOfHost = 2 };
    // Codes by which the host's callback is told what to ask again
    enum EHostNews : long {
        kNewsProcessDelay = 527, kNewsPermanentProcess = 528, kNewsContinueProcess = 529, kNewsLiveMode = 533
    };
    // Properties of every plug-in; its own ones count from 1000
    enum EProperty : long {
        kPropBypass = 3, kPropLayout, kPropHasMusicalContext, kPropPlugIn, kPropPositionEnabled, kPropMapPosition,
        kPropMapValue, kPropMapText, kPropTempo, kPropSampleRate, kPropHasSideChains, kPropChannelMap,
        kPropExtParsVisible, kPropProject, kPropParameterTree, kPropMainParameters
    };
    enum EInfoFlags : long {
        kHasEditor = 1 << 0,
        kHasSimpleEditor = 1 << 1,
        kInstrument = 1 << 8,
        kNotOffered = 1 << 6, // hosts leave it out of their menus
        kLegacy = 1 << 7,     // for old songs
        // Only hosts know what each of these four means. New plug-ins leave out 17 and 18.
        kFlag17 = 1 << 17, // some older effects and synthesizers: Channel EQ, vocoders, organs
        kFlag18 = 1 << 18, // panners, Direction Mixer
        kFlag19 = 1 << 19, // MIDI effects, Quasar and Sample Quasar
        kFlag20 = 1 << 20, // MIDI effects and Sample Quasar
        kMidiEffect = kFlag19 | kFlag20, // both, without kInstrument
        kHidesParameters = 1 << 21,
        kNonStandardSettings = 1 << 22
    };
    // Makes a plug-in simpler: hides all parameters but the allowed ones, and sets some to a position or value for good
    struct EFaderRestrictions
    {
        struct TPosition
        {
            uint32_t m_uParameter;
            long m_lPosition;
        };
        struct TValue
        {
            uint32_t m_uParameter;
            float m_fValue;
        };
        long m_lAllowed;
        long const* m_pAllowed;
        long m_lRestricted;
        TPosition const* m_pPositions;
        TValue const* m_pValues;
    };

    // Where plug-ins stand in the menus
    static char const* const s_pDelayPath;
    static char const* const s_pDistortionPath;
    static char const* const s_pDynamicPath;
    static char const* const s_pEQPath;
    static char const* const s_pVintageEQPath;
    static char const* const s_pFilterPath;
    static char const* const s_pImagingPath;
    static char const* const s_pMeteringPath;
    static char const* const s_pModulationPath;
    static char const* const s_pMultiEffectsPath;
    static char const* const s_pPitchPath;
    static char const* const s_pReverbPath;
    static char const* const s_pSpecialPath;
    static char const* const s_pUtilityPath;
    static char const* const s_pAmpModelingPath;
    static char const* const s_pLegacyPath;
    static char const* const s_pLegacyEQPath;
    static char const* const s_pUnderDevelopmentPath;
    static char const* const s_pSynthesizerPath;
    static char const* const s_pAnalogInstPath;
    static char const* const s_pDigitalInstPath;
    static char const* const s_pHybridInstPath;
    static char const* const s_pVintageInstPath;
    static char const* const s_pDrumInstPath;
    static char const* const s_cStrDeg;
    static char const* s_pSynthesizerLegacyPath;
    static char const* s_pVintageInstLegacyPath;
    static char const* s_pDrumInstLegacyPath;

    CPlugInShell(char const* pName, char const* pShortName, char const* pMenuName, long lSubID);

    // Written by the plug-in's author. Called on the main thread:
    virtual tIOConfig const* const* GetIOConfigList() const { return s_aptMonoAndStereo; } // ended by null
    virtual void OnSelectIOConfiguration() {}
    virtual long OnSetup() = 0; // makes engine, parameters and rules; 0, or the status that Setup answers
    // Parameters stand at the indices from 1 to below GetNumControllers() (VXDSPPlugIn)

    // Called on the thread that changed a parameter: often the main one, for automation the audio thread:
    void ControlChange(long lIndex) override {}
    // Or this one, which gets the change's source
    void ControlChange(long lIndex, EventSource) override { ControlChange(lIndex); }

    // Called now and then by the host and editors, once the plug-in is set up:
    virtual void OnIdle() {}
    // The part of an idle call that the sound depends on; OnIdle, called after it, only informs host and editors. An
    // effect's reset on the main thread calls it, too. In a bounce the rendering thread calls it, before and after each
    // block, and it may wait for background work.
    virtual void OnCatchUp() {}
    virtual void OnTickleMemory() {} // touch what will be played, so that it stays resident
    virtual long OnGetUsedFiles(std::vector<CFileRef>& vFiles) { return 0; }
    virtual long OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles) { return 0; }
    virtual long OnSetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld, bool b)
    {
        return 0;
    }
    virtual void const* OnGetProperty(void const* pID); // before the set-up, the base class's version is called
    // Converts automation that was recorded with an older setting. False: it stays as it is
    virtual bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                           void const* pBlob, long lSize)
    {
        return false;
    }

    // Called on the audio thread; for a set-up or a reset also on the main thread, while nothing plays:
    virtual void EngineChange(long lIndex, float fValue) {} // lIndex as for GetController
    virtual void ControllerChange(CCTRLController*) {}      // after all calls of EngineChange; always null
    virtual void OnReset() = 0;                             // the next block doesn't continue the last one
    // After a reset, the first block of an effect has brought other values: it begins with them, without a glide
    virtual void OnBegin() { OnReset(); }
    // The first busses are complete; channels of a side chain may be null. Outputs may be inputs, also from mono to
    // stereo: then the first output overwrites the only input.
    virtual void OnExecute(TProcessInfo* pInfo) = 0;
    virtual void OnFadeOut(long lFrames) {} // the output fades out in the next block, of so many frames, for a change

    // Called on whichever thread brings a new tempo, or says that a bounce begins or has ended:
    virtual void OnBPMChange(float fBPM) {}
    virtual void OnOffline(bool bOffline) {} // for engines that need to know; a set-up within a bounce calls it, too

    // How this plug-in differs from nearly all others. The life test leaves out the checks that can't hold then. Where
    // you return one, say why.
    enum EPeculiarity : unsigned {
        kGoesOnThroughReset = 1, // a phase or a level goes on when the plug-in is reset
        kOwnTimeGrid = 2,        // with other block lengths it sounds a little different
        kLeavesOutputs = 4,      // it writes nothing to its outputs
        kMeasuresInFrames = 8,   // it works in frames: another effect at another sample rate
        kEarlyMonitor = 16,      // it lets something through earlier than its latency says
        kIsDelay = 32,           // it delays sound on purpose, beyond its latency
        kRemembersLoudness = 64, // one loud moment may change the sound much later
        kPlaysWhatItRecorded = 128, // it plays recordings, which settings don't contain
        kLetsGoOnLoad = 256,        // loading ends what people held, such as a solo: settings don't contain that
        kFollowsHost = 512          // it follows the host, whatever settings say
    };
    virtual unsigned GetPeculiarities() const { return 0; }
    // True for a saved parameter that may have another value after its setting was loaded again
    virtual bool ComesBackOtherwise(long lIndex) const { return false; }

    ~CPlugInShell() override;
    CPlugInShell(const CPlugInShell&) = delete;
    CPlugInShell& operator=(const CPlugInShell&) = delete;

    // The host's interface
    EPlugInID GetPlugInID() override { return m_ePlugInID; }
    long GetPlugInSubID() override { return m_lPlugInSubID; }
    void* MakeEditorViewController(long lIndex, VXPlugInUserCommunicationChannel eChannel) override;
    bool CloseEditor(long lIndex) override;
    bool CloseEditorView(void* pView) override;
    void* GetCommunicator(VXPlugInUserCommunicationChannel eChannel) override;
    void* CreateCommunicator(VXPlugInUserCommunicationChannel eChannel) override;
    void SetHost(CHost* pHost) override { m_pHost = pHost; }
    long Setup(float fFs, long lMaxFrames, long lMode, renderQuality eQuality) override;
    void SetIsOnBus(bool bOnBus) override;
    renderQuality GetRenderQuality() override { return m_eRenderQuality; }
    long GetNumIOConfigurations() override;
    long GetIndexForIOConfigurationID(long lID) override;
    long QueryNumInputBusses(long lConfiguration) override;
    TAudioBusFormat QueryInputBusFormat(long lConfiguration, long lBus) override;
    long QueryNumOutputBusses(long lConfiguration) override;
    TAudioBusFormat QueryOutputBusFormat(long lConfiguration, long lBus) override;
    long GetNumInputBusses() override { return m_pSelectedConfig ? m_pSelectedConfig->numInputs : 0; }
    long GetNumOutputBusses() override { return m_pSelectedConfig ? m_pSelectedConfig->numOutputs : 0; }
    TAudioBusFormat GetInputBusFormat(long lBus) const override;
    TAudioBusFormat GetOutputBusFormat(long lBus) const override;
    bool SelectIOConfiguration(long lConfiguration) override;
    void GetName(char* pBuffer, unsigned long uSize) const override;
    void GetMenuName(char* pBuffer, unsigned long uSize) const override;
    char const* GetNameText() override { return m_pName; }
    char const* GetShortNameText() override { return m_pShortName; }
    char const* GetWhat() const { return m_pWhat; }
    char const* GetMenuNameText() override { return m_pMenuName ? m_pMenuName : m_pName; }
    char const* GetCategoryPath() override { return m_pCategoryPath; }
    char const* GetLegacyCategoryPath() override { return m_pLegacyCategoryPath; }
    char const* GetSideChainMenuName() override { return m_pSideChainMenuName; }
    char const* GetSideChainDefaultItemName() override { return m_pSideChainDefaultItemName; }
    bool GetRespondsToNoteNr(int) const override { return IsInstrument(); }
    DrvPlugInType GetPlugInType() const override;
    bool GetInfoFlagBit18() override { return m_lInfoFlags & kFlag18; }
    bool IsInstrument() const override { return m_lInfoFlags & kInstrument; }
    bool GetInfoFlagBit8Or19() override { return m_lInfoFlags & (kInstrument | kFlag19); }
    bool GetInfoFlagBit20() override { return m_lInfoFlags & kFlag20; }
    bool GetInfoFlagBit6() override { return m_lInfoFlags & kNotOffered; }
    bool GetInfoFlagBit7() override { return m_lInfoFlags & kLegacy; }
    bool GetInfoFlagBit21() override { return m_lInfoFlags & kHidesParameters; }
    bool UsesNonPSTSettings() override { return m_lInfoFlags & kNonStandardSettings; }
    void SetHostNotificationCallback(void (*pCallback)(void*, long), void* pContext) override;
    bool GetNeedPermanentProcess() override { return m_bNeedPermanentProcess; }
    bool GetNeedsContinueProcess() override { return m_bNeedsContinueProcess; }
    bool GetNeedsLiveMode() override { return m_bNeedsLiveMode; }
    float GetPendingTaskProgress() override { return m_i32PendingTasks < 1 ? 100.0f : -1.0f; }
    void SetBPM(float fBPM) override;
    void Reset() override;
    long Execute(TProcessInfo* pInfo) override;
    void SetValueForKey(void const* pKey, void const* pValue) override; // kOfflineKey
    long NotifyTuningChanged(long lTime) override;
    void Idle() final;
    void TickleMemory() final
    {
        if (m_bSetUp)
            OnTickleMemory();
    }
    long GetRegionGate() override { return m_lRegionGate; }
    float GetSampleRate() override { return m_fSampleRate; }
    void SetBypass() override;
    void ClrBypass() override;
    void SetHostTag(long long llTag) override { m_llHostTag = llTag; }
    long CtrlGetRange(long lIndex) override;
    long CtrlGetFlags(long lIndex) override;
    bool CtrlSetUIHighlightFlag(long lIndex) override;
    bool CtrlClrUIHighlightFlag(long lIndex) override;
    void CtrlGetName(long lIndex, char* pBuffer, unsigned long uSize) override;
    void CtrlGetNameNoAccessCheck(long lIndex, char* pBuffer, unsigned long uSize) override;
    void CtrlGetShortName(long lIndex, char* pBuffer, unsigned long uSize) override;
    void CtrlGetPath(long lIndex, char* pBuffer, unsigned long uSize) override;
    void CtrlGetPathNoAccessCheck(long lIndex, char* pBuffer, unsigned long uSize) override;
    long CtrlGetValueString(long lIndex, char* pBuffer, unsigned long uSize, long lPosition) override;
    long CtrlGetUnitString(long lIndex, char* pBuffer, unsigned long uSize) override;
    bool CtrlGetValue(long lIndex, float& fValue) override;
    long CtrlGetFaderPosition(long lIndex) override;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;
    float CtrlGetPresetValue(long lIndex) override;
    bool CtrlGetFaderPosEnabled(long lIndex, long lPosition) override;
    bool CtrlMapFaderPosToValue(long lIndex, long lPosition, float& fValue) override;
    bool CtrlMapValueToFaderPos(long lIndex, float fValue, long& lPosition) override;
    bool CtrlMapStringToFaderPos(long lIndex, char const* pText, long& lPosition) override;
    bool CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions) override;
    long GetSettings(void* pBuffer, __KolxDictionary* pDictionary) override;
    // Settings, files and the bypass that come before the set-up are applied at its end
    long SetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    long GetUsedFiles(std::vector<CFileRef>& vFiles) final;
    long GetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles) final;
    long SetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld, bool b) final;
    // A plug-in that can convert without its parameters overrides this one, all others OnConvertLegacyAutomation
    bool ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                 void const* pBlob, long lSize) override
    {
        return m_bSetUp && OnConvertLegacyAutomation(vIn, vOut, pBlob, lSize);
    }
    bool IsSettingDirty() override { return m_bDirty; }
    long GetNumEditors() const override
    {
        return (m_lInfoFlags & (m_bSimplifyPlugInsForSXdeskoOS ? kHasSimpleEditor : kHasEditor)) != 0;
    }
    void* MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel eChannel) override;
    void ExtParsVisibilityChange(bool bVisible) override;
    void DisableEditor(bool b) override;
    void EnableEditor() override;
    std::vector<int> GetMostImportantParameterIDs() override { return {}; }

    // Beyond the host's interface
    virtual char const* GetDisplayName() { return GetNameText(); }
    virtual void SetPBRangeFromRPN(int iRange, bool bOtherChannel) {}
    virtual bool GetBypass() { return m_bBypass; }
    virtual long OnSetBypass() { return long(m_fSampleRate * 0.01f); }
    virtual long OnClrBypass() { return long(m_fSampleRate * 0.01f); }
    virtual long long GetHostTag() { return m_llHostTag; }
    virtual long GetNumSavedControllers() const { return GetNumControllers(); }
    virtual bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue);
    // Answers the parameters that are set before all others when a setting is loaded
    virtual void GetSyncCtrlIDs(std::vector<int>& vIDs) { vIDs.clear(); }
    virtual long SetControlsForBusUsage() { return 0; }
    virtual void CloseAllEditorViewControllers();
    virtual bool CloseEditorWithID(void const* pID);
    virtual bool CloseEditorViewController(void* pController);
    virtual void const* GetEditorInfo(void const* pID) const;
    virtual void const* GetEditorInfos() const;
    virtual void* GetEditorView(long lIndex);
    virtual void* GetEditorViewWithID(void const* pID);
    virtual void const* GetEditorViewsWithID(void const* pID);
    virtual void* GetEditorViewController(long long llUser);
    virtual void* GetEditorViewController(long lIndex);
    virtual void* GetEditorViewControllerWithID(void const* pID);
    virtual void const* GetEditorViewControllersWithID(void const* pID);
    virtual void* GetEditorViewControllerWithView(void* pView);
    virtual bool HasEditorViewController(void* pController);
    virtual long NumberOfEditorViewControllers() const { return long(m_vEditors.size()); }
    virtual void* MakeEditorViewWithID(void const* pID, VXPlugInUserCommunicationChannel eChannel);
    virtual void* MakeEditorViewControllerWithID(void const* pID, VXPlugInUserCommunicationChannel eChannel);
    virtual void RegisterEditorViewController(void* pController, void const* pID);
    virtual void UnregisterEditorViewController(void* pController);
    virtual CMIDINoteDetuneTarget* GetMIDIDetuneTarget() { return nullptr; }
    void AutomationCallback(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource) override;
    float GetTuningReference() override;
    float GetNoteTuning(long lNote, long lTime) override;
    void SetOutputGain(float fGain) override { m_fOutputGain = fGain; }
    void SetOutputGain2(float fGain) override { m_fOutputGain2 = fGain; }
    long GetLastBlockPosition() override { return m_lLastBlockPosition; }
    uint32_t GetNumBlocks() const { return m_uBlocks; } // blocks that have ended
    void SetSettingDirty(bool bDirty) override;
    bool IsSoftMuted() override { return m_eGain == EGain::Muted; }
    void SetMute() override { m_bSoftMutePending.Exchange(true); }
    void SetValuesTouched(bool bTouched) override;
    void ControllerChanged() override { m_bChanged.Exchange(true); }
    void RememberControlChange(long lIndex) override;
    uint64_t GetRestrictionMask() override { return m_uRestrictionMask; }
    bool IsRenderQualityOne() override { return m_eRenderQuality == kReducedQuality; }
    bool HandOverControls() override
    {
        DoControlChange();
        return !m_bSoftMutePending;
    }
    virtual void SoftMuteStart() { m_eGain = EGain::FadesOut; }
    virtual void SoftMuteEnd() { m_eGain = EGain::Follows; }
    virtual void SoftMuteReset() { m_eGain = EGain::Begins; }
    virtual void SoftFadeAndMuteOutput(long lChannels, TProcessInfo* pInfo);
    CCTRLController* GetController(int iIndex) const override;
    virtual long LoadSetting(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary);
    virtual bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>*)
    {
        return CheckCompatibility(header);
    }
    virtual bool CheckCompatibility(tSetHeader const& header);
    virtual bool CheckSettingVersion(short sVersion) { return sVersion == GetCurrentSettingsVersion(); }
    // What hosts store. Plug-ins that store more than their parameters override it.
    virtual CStoredSetting MakeSetting() { return PlainSetting(); }
    CStoredSetting PlainSetting(float fNoParameter = 0.0f); // fNoParameter: the value where there is no parameter
    CStoredSetting NewSetting(long lValues);                // of this plug-in; the values are 0
    void LoadValue(long lIndex, float fValue);              // CStoredSetting::kMissing resets the parameter
    // For OnGetSettings. If the size has changed between a host's two calls, the host gets the setting that it has
    // measured.
    long WriteSetting(void* pBuffer, CStoredSetting setting);
    virtual long OnGetSettings(void* pBuffer) { return WriteSetting(pBuffer, MakeSetting()); }
    virtual long OnGetSettings(void* pBuffer, __KolxDictionary*) { return OnGetSettings(pBuffer); }
    virtual bool OnSetSettings(void const* pBlob, long lSize, long lFlags);
    virtual bool OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary*)
    {
        return OnSetSettings(pBlob, lSize, lFlags);
    }
    virtual long OnSetNonPSTSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary)
    {
        return kErrSetting;
    }
    // Asked before the set-up
    virtual bool TakesNonPSTSettings(void const* pBlob, long lSize, __KolxDictionary* pDictionary) { return false; }
    virtual short GetCurrentSettingsVersion() { return 1; }
    virtual void OnExtParsVisibilityChange(bool) {}
    virtual void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize);
    void TriggerFullSettingUndoStep() override;
    void const* GetParameterInfo(long lID) override;
    float GetParameterFloatingValue(long lID) override;
    void const* GetParameterMenuItems(long lID) override;
    long GetParameterPositionValue(long lID) override;
    void const* GetParameterState(long lID) override;
    __KolxString const* GetParameterStringValue(long lID) override;
    __KolxString const* GetParameterUnit(long lID) override;
    void const* GetParameterValue(long lID) override;
    void const* GetParameterValueStrings(long lID) override;
    void const* GetProperty(void const* pID) final
    {
        return m_bSetUp ? OnGetProperty(pID) : CPlugInShell::OnGetProperty(pID);
    }
    void const* GetPropertyInfo(void const* pID) override;
    void const* GetSyncValueInfo(void const*) override { return nullptr; }
    void Notify(long lCode, void const* pData) override;
    void SetParameterFloatingValue(long lID, float fValue) override;
    void SetParameterPositionValue(long lID, long lPosition) override;
    void SetParameterState(long lID, void const* pState) override;
    void SetParameterStringValue(long lID, __KolxString const* pText) override;
    void SetProperty(void const* pID, void const* pValue) override;
    virtual void OnSettingDidChange();
    virtual void OnSettingWillChange();
    void PlugInUserWillDisconnect(long long llUser, bool bIsUserInterface) override;
    virtual void GetAllQuickHelpIDs(std::vector<std::string>& vIDs, std::vector<std::string>& vNames);
    long GetHostFlag() override { return 1; }
    char const* GetDelegateName() override { return GetNameText(); }
    void ParameterInfoChanged(long l, void const* p, bool b) override { BroadcastParameterInfoChange(l, p, b); }
    void ParameterMenuItemsChanged(long l, void const* p, bool b) override
    {
        BroadcastParameterMenuItemsChange(l, p, b);
    }
    void ParameterStateChanged(long l, void const* p, bool b) override { BroadcastParameterStateChange(l, p, b); }
    void ParameterValueChanged(long l, void const* p, bool b) override { BroadcastParameterValueChange(l, p, b); }

    // Parameters and rules, for the plug-in's set-up
    // Throws std::logic_error for an index that is taken or not below GetNumControllers()
    void AddController(int iIndex, float fPreset, std::unique_ptr<CCTRLController> pController);
    void AddController(int iIndex, float fPreset, CCTRLController* pController); // takes it over
    // A table that repeats, for bands or voices, is added once for each, with its first index and a prefix for its
    // names
    void AddControllers(std::span<TParamRow const> rows, long lFirstIndex = 0, char const* pPrefix = nullptr,
                        char const* pShortPrefix = nullptr);
    void ReplaceControllerAtID(int iIndex, float fPreset, std::unique_ptr<CCTRLController> pController);
    std::unique_ptr<CCTRLController> RemoveController(int iIndex);
    void IndexCtrlList();
    void NewDependency(std::unique_ptr<CDEPDependency> pRule);
    void NewDependency(CDEPDependency* pRule) { NewDependency(std::unique_ptr<CDEPDependency>(pRule)); }
    void ClearDependencies();
    long GetNumDependencies() const { return long(m_vDependencies.size()); }
    CDEPDependency* GetDependency(int iIndex) { return m_vDependencies[iIndex].get(); }
    CDEPDependency* GetLastDependency() { return m_vDependencies.back().get(); }
    void IdleRules() { m_bRulesWait = true; } // any thread: the next idle call also calls the rules' Idle
    void SetControllerEnabled(long lIndex, bool bEnabled);
    bool ControllerEnabled(long lIndex) const;
    void SetControllerHidden(long lIndex, bool bHidden);
    bool ControllerHidden(long lIndex) const;
    static bool CtrlIsHostAccessible(CCTRLController const* pController);
    long CtrlGetValueStringIntern(long lIndex, char* pBuffer, unsigned long uSize, long lPosition);
    char const* CtrlGetShortValueString(long lIndex, long lPosition);
    bool CtrlGetValueIntern(long lIndex, float& fValue) const;
    long CtrlGetFaderPosIntern(long lIndex) const;
    long CtrlGetPresetFaderPos(long lIndex) const;
    float CtrlValue(long lIndex) const; // 0 for a missing parameter
    void CtrlSetFaderPosition(long lIndex, long lPosition, long lMode, EventSource eSource);
    virtual bool CtrlSetValue(long lIndex, float fValue); // does nothing for a fixed parameter (kFlagFixed)
    // For changes that the plug-in makes by itself, also of parameters with kFlagFixed, but not of those that
    // ApplyFaderRestrictions has fixed; a missing one is ignored
    void SetParam(long lIndex, float fValue, long lMode = CCTRLController::kModeHost)
    {
        if (CCTRLController* const p = GetController(int(lIndex)))
            p->SetValue(fValue, lMode);
    }
    void CtrlSetNamePrefix(long lIndex, char const* pPrefix, char const* pShortPrefix);
    void CtrlSetNamePrefix(std::vector<int> const& vIndices, char const* pPrefix, char const* pShortPrefix);
    void ResetControllerToDefaultValue(long lIndex) { ResetController(lIndex, CCTRLController::kModeReset); }
    void ResetAllControllersToDefaultValue();
    void ApplyFaderRestrictions(EFaderRestrictions const& restrictions);
    bool NeedsFixedValueCheck(CCTRLController const* pController) const;
    void RandomizeSetting(float fPercent);
    void CheckAndHandleRPN(CMidiEvent<ZeroExtension> const* pEvent, int iZoneChannel);

    // State and services
    long Setup();
    bool IsSetUp() const override { return m_bSetUp; }
    long GetMaxFrames() const { return m_lMaxFrames; }
    long GetSetupMode() const { return m_lSetupMode; }
    bool IsOffline() const { return m_bOfflineRender; } // a bounce: nobody listens
    CHost* GetHost() const { return m_pHost; }
    bool SelectIOConfigurationByID(long lID);
    long GetNumChannelsOnInputBus(long lBus) const { return NumChannelsForFormat(GetInputBusFormat(lBus)); }
    long GetNumChannelsOnOutputBus(long lBus) const { return NumChannelsForFormat(GetOutputBusFormat(lBus)); }
    long NumInputChannels() const { return m_lInputChannels; } // of the first bus
    long NumOutputChannels() const { return m_lOutputChannels; }
    // The DSP channels sorted from left to right, by the host's angles
    long* CreateChannelMapUItoDSP(TAudioBusFormat eFormat);
    void DeleteChannelMap(long* pMap) { delete[] pMap; }
    // The input pointers become those of the outputs, where the host has put the input
    void ConvertBus0ToInplace(TProcessInfo* pInfo);
    void DoControlChange(bool bMuted = false); // hands the engine the parameters that have changed
    void HandlePendingControls();
    bool SettingOperation() const { return m_i32SettingOperations > 0; }
    void SetProcessDelayChanged() { NotifyHost(kNewsProcessDelay); }
    void SetNeedPermanentProcess(bool b) { SetNeed(m_bNeedPermanentProcess, b, kNewsPermanentProcess); }
    void SetNeedsContinueProcess(bool b) { SetNeed(m_bNeedsContinueProcess, b, kNewsContinueProcess); }
    void SetNeedsLiveMode(bool b) { SetNeed(m_bNeedsLiveMode, b, kNewsLiveMode); }
    void SetRegionGate(long lGate);
    void PendingTaskStarted() { ++m_i32PendingTasks; }
    void PendingTaskFinished(bool bAll);
    void SetSignalPresent(tSignal e) { m_eSignalPresent = e; }
    tSignal GetSignalPresent() const { return m_eSignalPresent; }
    void SetAutomationReports(bool bOn) { m_bReportsOff = !bOn; }
    static bool SwapSettingsHeader(unsigned char* pTo, unsigned char const* pFrom); // answers whether it had to swap
    static uint32_t GetPlugInIDFromSetting(void const* pBlob);                      // all ones: no setting, or Quasar's
    static __KolxString const* LocalizedString(__KolxString const* pKey, __KolxString const*, EAlertLocMode eMode);
    int LocalizableAlert(__KolxString const* pHeader, __KolxString const* pMessage, EAlertLocMode eMode);
    int LocalizableNotification(__KolxString const* pTitle, __KolxString const* pText, EAlertLocMode eMode);
    void ShowInScout(CFileRef& file);

protected:
    void SetPluginInfo(EPlugInID eID, long lInfoFlags, char const* pCategoryPath, char const* pLegacyCategoryPath,
                       char const* pSideChainMenuName = nullptr, char const* pSideChainDefaultItemName = nullptr);

    // Lists of layouts that several plug-ins offer. Behind each stand the layouts' numbers, which songs store.
    static tIOConfig const* const s_aptMono[];             // 3
    static tIOConfig const* const s_aptStereo[];           // 10
    static tIOConfig const* const s_aptMonoAndStereo[];    // 3, 10
    static tIOConfig const* const s_aptMonoToStereo[];     // 3, 7: mono to stereo, 10
    static tIOConfig const* const s_aptIntoStereo[];       // 7, 10
    static tIOConfig const* const s_aptMonoOut[];          // 2; no input, here and below
    static tIOConfig const* const s_aptStereoOut[];        // 6
    static tIOConfig const* const s_aptMonoAndStereoOut[]; // 2, 6
    static tIOConfig const* const s_aptNoSound[];          // 1: no busses

    // While such an object exists, the audio thread applies no change
    class CSettingOperation
    {
    public:
        explicit CSettingOperation(CPlugInShell* pShell) : m_pShell(pShell) { ++pShell->m_i32SettingOperations; }
        ~CSettingOperation() { --m_pShell->m_i32SettingOperations; }

    private:
        CPlugInShell* m_pShell;
    };

    // A key of SetValueForKey
    static constexpr char kOfflineKey[] = "OfflineRendering";
    static bool IsKey(void const* pKey, char const* pName);

    void CatchUp(); // calls OnCatchUp as an idle call does; for a set-up
    // The lock for bounces (see above): while one thread has such an object, no other calls OnCatchUp
    class CHold
    {
    public:
        explicit CHold(CPlugInShell* pShell, bool bForBlock = false);
        ~CHold();
        CHold(const CHold&) = delete;
        CHold& operator=(const CHold&) = delete;
        explicit operator bool() const { return m_Lock.owns_lock(); } // false: a block waited in vain

    private:
        CPlugInShell* const m_pShell;
        std::unique_lock<std::recursive_mutex> m_Lock;
    };
    // True: the output, before its gain, was silent lately, and so was an effect's input. Changes need neither glide
    // nor mute.
    bool Rests() const { return m_lQuietFrames >= FramesOfRest(); }

    char const *m_pName, *m_pShortName, *m_pMenuName;
    // Says what the plug-in does, in the words in which people look for it: "pitch shifter", "tunes a voice to a
    // scale"; up to 45 characters. Without it lists show the kind of plug-in.
    char const* m_pWhat = nullptr;
    long m_lPlugInSubID;
    EPlugInID m_ePlugInID = EPlugInID(-1);
    long m_lInfoFlags = 0;
    char const *m_pCategoryPath = "", *m_pLegacyCategoryPath = nullptr, *m_pSideChainMenuName = nullptr,
               *m_pSideChainDefaultItemName = nullptr;
    CHost* m_pHost = nullptr;
    float m_fSampleRate = 0.0f;
    long m_lMaxFrames = 4096;
    long m_lSetupMode = 0;
    renderQuality m_eRenderQuality = kNormalQuality;
    TShared<bool> m_bSetUp{ false };
    bool m_bIsOnBus = false;
    float m_fSameSettingTolerance = 0.005f; // difference, relative or absolute, of values that count as the same
    TShared<bool> m_bBypass{ false };
    TShared<float> m_fBPM{ 0.0f };

private:
    struct TEditor
    {
        KolxRef<KolxObject> m_pController;
        KolxRef<KolxObject const> m_pID;
    };

    // For plug-ins whose parameters have other numbers outside
    virtual long LocalIndex(long lIndex) const { return lIndex; }
    // Takes the host's 64-bit index; null if the plug-in has no such parameter
    CCTRLController* ControllerAt(long lIndex) const
    {
        return lIndex >= 0 && lIndex < GetNumControllers() ? GetController(int(lIndex)) : nullptr;
    }
    void CheckThread(char const* pWhat) const; // in debug builds, aborts unless this is the main thread
    void ResetController(long lIndex, long lMode);
    long TrySetup();
    bool ReadSetting(tSetHeader const& header, float const* pValues);
    void NotifyHost(long lCode);
    void CatchUp(CHold const& hold);
    bool TellsLater() const override { return m_bOfflineRender && m_Holder == std::this_thread::get_id(); }
    template <class F> void TellHost(F&& news)
    {
        if (TellsLater())
            m_vNews.emplace_back(std::forward<F>(news));
        else
            news();
    }
    void SetNeed(TShared<bool>& bFlag, bool b, long lCode);
    bool HasBus0(TProcessInfo const* pInfo) const;
    void ClearOutputs(TProcessInfo* pInfo) const;
    void ExecutePiece(TProcessInfo* pInfo);
    void PlayBlock(TProcessInfo* pInfo);
    void RunBlock(TProcessInfo* pInfo);
    void ListenForRest(TProcessInfo const* pInfo);
    // Longer than a low tone stays near 0 while it crosses it
    long FramesOfRest() const { return long(0.02f * m_fSampleRate); }
    void Restart();
    KolxRef<__KolxArray> BuildParameterTree(bool bWithSyncValues);
    void const* AnswerParameterQuestion(long lQuestion, void const* pCustomData);

    TShared<long> m_lSetupStatus{ kErrNotSetUp };
    TShared<bool> m_bOfflineRender{ false }; // a bounce: blocks wait for background work
    // CHold's lock; recursive, because a host that is told something live may call idle or save at once
    std::recursive_mutex m_CatchingUp;
    TShared<std::thread::id> m_Holder;          // the thread that has the lock
    long m_lHolds = 0;                          // nested CHold objects of m_Holder
    std::vector<std::function<void()>> m_vNews; // for the host, once the lock is free
    std::atomic<bool> m_bCatchesUp{ false };
    // A bounce's block is running; its last wait for CHold's lock failed
    TShared<bool> m_bInBounce{ false }, m_bWaitedInVain{ false };
    uint32_t m_uIdleBlocks = 0;              // m_uBlocks at the last idle call
    std::atomic<bool> m_bInExecute{ false }; // also while the plug-in is set up or reset
    std::atomic<uint32_t> m_uBlocks{ 0 };    // blocks that have ended
    // Changes that the engine hasn't got yet: one bit for every parameter, and whether there may be any
    std::vector<std::atomic<uint64_t>> m_vuChanged;
    TShared<bool> m_bChanged{ true };
    TShared<bool> m_bSoftMutePending{ false };
    std::atomic<int32_t> m_i32SettingOperations{ 0 }, m_i32PendingTasks{ 0 };

    // How a block gets the output's gain: Begins has it at once, Follows ramps to it from the last block's gain,
    // FadesOut ramps to 0. Muted: the output has faded out for changes that have waited for that.
    enum class EGain { Begins, Follows, FadesOut, Muted };
    TShared<EGain> m_eGain{ EGain::Begins };
    TShared<float> m_fOutputGain{ 1.0f }, m_fOutputGain2{ 1.0f };
    float m_fCurrentGain = 1.0f;
    long m_lQuietFrames = 0; // silent frames up to the last block's end
    TShared<long> m_lLastBlockPosition{ -1 }, m_lLastBlockFrames{ -1 };

    void (*m_pfnNotify)(void*, long) = nullptr;
    void* m_pNotifyContext = nullptr;
    TShared<bool> m_bNeedPermanentProcess{ false }, m_bNeedsContinueProcess{ false }, m_bNeedsLiveMode{ false };
    TShared<tSignal> m_eSignalPresent{ kSignalUnknown };
    TShared<long> m_lRegionGate{ 0 };
    long long m_llHostTag = 0;

    TShared<bool> m_bDirty{ false }, m_bReportsOff{ false };
    TShared<bool> m_bSettingChangedPending{ false };
    TShared<uint64_t> m_uRestrictionMask{ CCTRLController::kLoadsWhole };
    bool m_bFullSettingLoaded = false, m_bExtParsVisible = false, m_bSameSettingTest = false;
    TShared<bool> m_bValuesTouched{ false }, m_bValuesTouchedSticky{ true };
    int32_t m_aRPNMSB[16], m_aRPNLSB[16];

    // Calls that came before the set-up; it makes them at its end, in the same order
    std::vector<std::function<void()>> m_vWaiting;
    struct TWaitingSetting
    {
        std::unique_ptr<std::vector<char>> m_pBlob;
        KolxRef<__KolxDictionary> m_pDictionary;
    };
    std::optional<CStoredSetting> m_Measured; // the setting whose size the host has asked for
    // For GetSettings before the set-up: the last setting with a sound, and a dictionary that came alone after it
    std::shared_ptr<TWaitingSetting const> m_pWaitingSetting, m_pWaitingDictionary;

    long m_lNumIOConfigs = -1;
    tIOConfig const* m_pSelectedConfig = nullptr;
    long m_lInputChannels = 0, m_lOutputChannels = 0;

    std::vector<TEditor> m_vEditors;
    // Owns a controller that other threads may look up while the main thread puts another one in its place. A
    // controller that is taken out while something plays has to be kept for a while.
    class CPlace
    {
    public:
        CPlace() = default;
        CPlace(CPlace&& other) noexcept : m_p(other.m_p.exchange(nullptr)) {}
        ~CPlace() { delete m_p.load(); }
        CCTRLController* Get() const { return m_p.load(std::memory_order_acquire); }
        std::unique_ptr<CCTRLController> Exchange(std::unique_ptr<CCTRLController> p)
        {
            return std::unique_ptr<CCTRLController>(m_p.exchange(p.release(), std::memory_order_acq_rel));
        }

    private:
        std::atomic<CCTRLController*> m_p{ nullptr };
    };
    std::vector<CPlace> m_vControllers;
    // Replaced controllers, and how many blocks had ended then. They stay for two more: the current one may still read
    // them.
    struct TReplaced
    {
        std::unique_ptr<CCTRLController> m_pController;
        uint32_t m_uBlocks;
    };
    std::vector<TReplaced> m_vReplaced;
    std::vector<std::unique_ptr<CDEPDependency>> m_vDependencies;
    TShared<bool> m_bRulesWait{ false };
};
}

#pragma GCC diagnostic pop
