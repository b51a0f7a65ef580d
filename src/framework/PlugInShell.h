#pragma once
#include "framework/BasicFXHost.h"
#include "framework/ProcessInfo.h"
#include "framework/RuntimeFeatures.h"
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
#include <span>
#include <thread>
#include <vector>

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // they say what an override gets

// One layout of busses that a plug-in can run with. The host names it by its identifier.
struct tIOConfig
{
    long id;
    long numInputs;
    TAudioBusFormat inputs[32];
    long numOutputs;
    TAudioBusFormat outputs[32];
};

// The head of a settings blob; one float per parameter follows
struct tSetHeader
{
    uint32_t size; // of the whole blob
    uint16_t version;
    uint8_t swapped; // not 0: written in the other byte order
    uint8_t subType; // 0: any
    uint32_t count;
    uint32_t magic1, magic2;
    uint32_t plugInID;
};
static_assert(sizeof(tSetHeader) == 24);
tSetHeader ReadSetHeader(void const* pBlob); // as it stands; the blob may lie anywhere

// Something whose notes the host can retune
class CMIDINoteDetuneTarget
{
public:
    virtual ~CMIDINoteDetuneTarget() = default;
    virtual long NotifyTuningChanged(long lTime) = 0;
};

enum : long {
    kErrLayout = -1001,                                 // channel layout not selected or not supported
    kErrChannelCounts = -1002,                          // as many outputs as inputs are needed
    kErrAlreadySetUp = -1003,
    kErrNotSetUp = -1004,
    kErrNoHost = -1005,
    kErrSetting = -1006,                                // missing, of the wrong size or not applicable
    kErrSampleRate = -1007
};

// Base of every plug-in. What an author writes stands first; behind it the host's interface and services.
//
// How a knob reaches the sound: an engine belongs to the audio thread. A changed parameter calls two functions.
// - ControlChange, at once, on the thread that turned the knob: what people see. Texts, hidden parameters, other
//   parameters, latency and news for the host, all from the parameters' values, never from the engine.
// - EngineChange, on the audio thread before its next block, or before the note that comes with a MIDI controller: the
//   newest value, once, however often it was turned. Parameters flagged for soft muting come after the output has faded
//   out. Then ControllerChange(nullptr), for engines that rather take all values together.
// So an engine's setters need neither atomics nor locks: they store and mark, and the engine designs once a block.
// While a setting is being loaded the engine hears nothing, and then all at once. What allocates or takes long is made
// aside (platform/Preparation.h) and handed over whole (platform/HandOver.h, RefCountRT.h).
//
// How a bounce gets on with the main thread, which may idle, save and show things meanwhile: what idle calls do for the
// sound (OnCatchUp), the blocks of a bounce do themselves, under a lock.
// - Live blocks never take it. Idle calls leave the work to a bounce as long as its blocks come.
// - Saving and loading take it, and so does whatever else on the main thread needs what OnCatchUp changes (CHold).
// - Nobody is told anything under it. Hosts may hold a lock of their own around blocks and notices, or let notices wait
//   for the main thread; so in a bounce news waits until the lock is free. Without a bounce it is told at once.
// - A host may be asked something under it, as where the song lies. Should it wait for the block's end to answer, the
//   block goes on after a second, and the next one catches up.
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
    // What the host's callback is told to ask again for
    enum EHostNews : long {
        kNewsProcessDelay = 527, kNewsPermanentProcess = 528, kNewsContinueProcess = 529, kNewsLiveMode = 533
    };
    // Properties of every plug-in; own ones count from 1000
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
        kFlag20 = 1 << 20, // MIDI effects and Sample Quasar; of an instrument: it plays samples
        kMidiEffect = kFlag19 | kFlag20, // of any other plug-in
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

    // Written by the author. The main thread:
    virtual tIOConfig const* const* GetIOConfigList() const { return s_aptMonoAndStereo; } // ended by null
    virtual void OnSelectIOConfiguration() {}
    virtual long OnSetup() = 0; // makes engine, parameters and rules; 0, or the status that Setup answers
    // Parameters stand at the indices from 1 to below GetNumControllers() (VXDSPPlugIn)

    // The thread that changed a parameter, often the main one, with automation the audio thread:
    void ControlChange(long lIndex) override {}
    void ControlChange(long lIndex, EventSource) override { ControlChange(lIndex); } // or this one, which knows who

    // What the host and editors ask now and then, once the plug-in is set up:
    virtual void OnIdle() {}
    // The part of an idle call that the sound depends on; OnIdle behind it only tells host and editors. In a bounce the
    // thread that renders does this, before and behind each block, and may wait for what is made aside.
    virtual void OnCatchUp() {}
    virtual void OnTickleMemory() {} // touch what will be played, so that it stays resident
    virtual long OnSetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld, bool b)
    {
        return 0;
    }
    virtual void const* OnGetProperty(void const* pID); // before the set-up, the base answers
    // Recorded automation of an older setting. False: it stays as it is
    virtual bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                           void const* pBlob, long lSize)
    {
        return false;
    }

    // The audio thread; after a set-up and before OnReset the main thread, while nothing plays:
    virtual void EngineChange(long lIndex, float fValue) {} // lIndex as GetController counts
    virtual void ControllerChange(CCTRLController*) {}      // always null: something has changed
    virtual void OnReset() = 0;                             // what comes follows nothing
    virtual void OnExecute(TProcessInfo* pInfo) = 0;

    // Whichever thread brings a new tempo, or says that a bounce begins or has ended:
    virtual void OnBPMChange(float fBPM) {}
    virtual void OnOffline(bool bOffline) {} // for engines that have to be told; a set-up within a bounce tells it, too

    // What can't be expected of this plug-in, though of nearly all others; the life test leaves it out. Say why.
    enum EPeculiarity : unsigned {
        kGoesOnThroughReset = 1, // a phase or a level does
        kOwnTimeGrid = 2,        // other block lengths sound a little different
        kLeavesOutputs = 4,      // writes nothing
        kMeasuresInFrames = 8,   // another effect at another sample rate
        kEarlyMonitor = 16,      // lets something through earlier than it reports
        kIsDelay = 32,           // to be late is what it is for
        kRemembersLoudness = 64, // one loud moment may change what comes much later
        kPlaysWhatItRecorded = 128, // which is no setting
        kLetsGoOnLoad = 256,        // of what people held: no setting has that
        kFollowsHost = 512          // whatever settings say
    };
    virtual unsigned GetPeculiarities() const { return 0; }
    // The same for one parameter: settings have it, but may bring it back with another value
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
    // Before the set-up, settings, files and the bypass wait for it
    long SetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    long SetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld, bool b) final;
    // A plug-in that can tell without its parameters overrides this one, all others OnConvertLegacyAutomation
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

    // Behind the host's interface
    virtual char const* GetDisplayName() { return GetNameText(); }
    virtual void SetPBRangeFromRPN(int iRange, bool bOtherChannel) {}
    virtual bool GetBypass() { return m_bBypass; }
    virtual long OnSetBypass() { return long(m_fSampleRate * 0.01f); }
    virtual long OnClrBypass() { return long(m_fSampleRate * 0.01f); }
    virtual long long GetHostTag() { return m_llHostTag; }
    virtual long GetNumSavedControllers() const { return GetNumControllers(); }
    virtual bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue);
    // Those that are set before all others when a setting is loaded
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
    uint32_t GetNumBlocks() const { return m_uBlocks; } // that have ended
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
    virtual long OnGetSettings(void* pBuffer);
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
    virtual bool TakesNonPSTSettings(void const* pBlob, long lSize, __KolxDictionary* pDictionary) // before the set-up
    {
        return false;
    }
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
    void IdleRules() { m_bRulesWait = true; } // any thread: the next idle call is for them, too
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
    bool CtrlSetValue(long lIndex, float fValue); // unless the host has fixed the parameter
    // What the plug-in changes by itself, fixed or not; a missing parameter is left out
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
    long* CreateChannelMapUItoDSP(TAudioBusFormat eFormat); // DSP channels from left to right as the host sees them
    void DeleteChannelMap(long* pMap) { delete[] pMap; }
    void ConvertBus0ToInplace(TProcessInfo* pInfo); // the input is read where the host has put it, in the outputs
    void DoControlChange(bool bMuted = false);      // hands the engine what has changed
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
    static uint32_t GetPlugInIDFromSetting(void const* pBlob);                      // all ones when it is no setting
    static __KolxString const* LocalizedString(__KolxString const* pKey, __KolxString const*, EAlertLocMode eMode);
    int LocalizableAlert(__KolxString const* pHeader, __KolxString const* pMessage, EAlertLocMode eMode);
    int LocalizableNotification(__KolxString const* pTitle, __KolxString const* pText, EAlertLocMode eMode);
    void ShowInScout(CFileRef& file);

protected:
    void SetPluginInfo(EPlugInID eID, long lInfoFlags, char const* pCategoryPath, char const* pLegacyCategoryPath,
                       char const* pSideChainMenuName = nullptr, char const* pSideChainDefaultItemName = nullptr);

    // Lists of layouts that several plug-ins offer, with the numbers that songs have
    static tIOConfig const* const s_aptMono[];             // 3
    static tIOConfig const* const s_aptStereo[];           // 10
    static tIOConfig const* const s_aptMonoAndStereo[];    // 3, 10
    static tIOConfig const* const s_aptMonoToStereo[];     // 3, 7: mono to stereo, 10
    static tIOConfig const* const s_aptIntoStereo[];       // 7, 10
    static tIOConfig const* const s_aptMonoOut[];          // 2; no input, here and below
    static tIOConfig const* const s_aptStereoOut[];        // 6
    static tIOConfig const* const s_aptMonoAndStereoOut[]; // 2, 6
    static tIOConfig const* const s_aptNoSound[];          // 1: no busses

    // While one lives, the audio thread applies no change
    class CSettingOperation
    {
    public:
        explicit CSettingOperation(CPlugInShell* pShell) : m_pShell(pShell) { ++pShell->m_i32SettingOperations; }
        ~CSettingOperation() { --m_pShell->m_i32SettingOperations; }

    private:
        CPlugInShell* m_pShell;
    };

    // Of SetValueForKey and GetValueForKey
    static constexpr char kOfflineKey[] = "OfflineRendering";
    static bool IsKey(void const* pKey, char const* pName);

    void CatchUp(); // as an idle call does; for a reset on the main thread
    // While one lives, no other thread catches up
    class CHold
    {
    public:
        explicit CHold(CPlugInShell* pShell, bool bForBlock = false);
        ~CHold();
        CHold(const CHold&) = delete;
        CHold& operator=(const CHold&) = delete;
        explicit operator bool() const { return m_Lock.owns_lock(); } // false: for a block that waited in vain

    private:
        CPlugInShell* const m_pShell;
        std::unique_lock<std::recursive_mutex> m_Lock;
    };
    // Lately nothing went into an effect or came out, before its gain: what changes now needs neither glide nor mute
    bool Rests() const { return m_lQuietFrames >= FramesOfRest(); }

    char const *m_pName, *m_pShortName, *m_pMenuName;
    // What people hear, in the words in which they look for it: "pitch shifter", "tunes a voice to a scale"; up to 45
    // characters. Without it lists show the kind of plug-in.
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
    float m_fSameSettingTolerance = 0.005f; // relative difference up to which two settings count as the same
    TShared<bool> m_bBypass{ false };
    TShared<float> m_fBPM{ 0.0f };

private:
    struct TEditor
    {
        KolxRef<KolxObject> m_pController;
        KolxRef<KolxObject const> m_pID;
    };

    virtual long LocalIndex(long lIndex) const { return lIndex; } // for parameters that others know by another number
    // By the host's 64-bit number; null for every number that is none of ours
    CCTRLController* ControllerAt(long lIndex) const
    {
        return lIndex >= 0 && lIndex < GetNumControllers() ? GetController(int(lIndex)) : nullptr;
    }
    void CheckThread(char const* pWhat) const; // in debug builds: host calls that belong on the main thread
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
    void PlayBlock(TProcessInfo* pInfo);
    void RunBlock(TProcessInfo* pInfo);
    void ListenForRest(TProcessInfo const* pInfo);
    long FramesOfRest() const { return long(0.02f * m_fSampleRate); } // longer than a low wave stays near 0
    void Restart();
    KolxRef<__KolxArray> BuildParameterTree(bool bWithSyncValues);
    void const* AnswerParameterQuestion(long lQuestion, void const* pCustomData);

    TShared<long> m_lSetupStatus{ kErrNotSetUp };
    TShared<bool> m_bOfflineRender{ false }; // nobody listens: sound waits for what is made aside
    std::recursive_mutex m_CatchingUp; // CHold's; a host that is told something live may call idle or save at once
    TShared<std::thread::id> m_Holder;
    long m_lHolds = 0; // the holder's, as what it has to tell the host
    std::vector<std::function<void()>> m_vNews;
    std::atomic<bool> m_bCatchesUp{ false };
    TShared<bool> m_bInBounce{ false }, m_bWaitedInVain{ false }; // a block of one, now and for the lock
    uint32_t m_uIdleBlocks = 0;                                   // that had ended with the last idle call
    std::atomic<bool> m_bInExecute{ false };                      // or being reset
    std::atomic<uint32_t> m_uBlocks{ 0 };                         // that have ended
    // What the engine has not heard of yet: one bit for every parameter, and whether there is anything to look for
    std::vector<std::atomic<uint64_t>> m_vuChanged;
    TShared<bool> m_bChanged{ true };
    TShared<bool> m_bSoftMutePending{ false };
    std::atomic<int32_t> m_i32SettingOperations{ 0 }, m_i32PendingTasks{ 0 };

    // A block begins with the output's gain, or ramps to it from what the last one had; or it fades out, and leaves the
    // output muted for changes that have waited for that
    enum class EGain { Begins, Follows, FadesOut, Muted };
    TShared<EGain> m_eGain{ EGain::Begins };
    TShared<float> m_fOutputGain{ 1.0f }, m_fOutputGain2{ 1.0f };
    float m_fCurrentGain = 1.0f;
    long m_lQuietFrames = 0; // up to the last block's end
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

    // What came before the set-up and is done behind it, in the same order
    std::vector<std::function<void()>> m_vWaiting;
    struct TWaitingSetting
    {
        std::unique_ptr<std::vector<char>> m_pBlob;
        KolxRef<__KolxDictionary> m_pDictionary;
    };
    // For GetSettings: the last one with a sound, and a dictionary alone that came behind it
    std::shared_ptr<TWaitingSetting const> m_pWaitingSetting, m_pWaitingDictionary;

    long m_lNumIOConfigs = -1;
    tIOConfig const* m_pSelectedConfig = nullptr;
    long m_lInputChannels = 0, m_lOutputChannels = 0;

    std::vector<TEditor> m_vEditors;
    // Owns a controller that other threads may look up while the main thread puts another one in its place. Who takes
    // one out while something plays keeps it for a while.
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
    // Replaced ones, and how many blocks had ended then. They stay for two more: the one at hand may still read them.
    struct TReplaced
    {
        std::unique_ptr<CCTRLController> m_pController;
        uint32_t m_uBlocks;
    };
    std::vector<TReplaced> m_vReplaced;
    std::vector<std::unique_ptr<CDEPDependency>> m_vDependencies;
    TShared<bool> m_bRulesWait{ false };
};

#pragma GCC diagnostic pop
