#pragma once
#include "platform/MidiEvent.h"
#include "platform/PlugInTypes.h"
#include "platform/SpeakerLayouts.h"
#include <vector>

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // they say what an override gets

class CFileRef;
class CHost;
class CMidiProcessorSamplerInterface;
class __KolxDictionary;
class __KolxString;
struct TProcessInfo;

// What a host drives a plug-in through; ../framework/README.md tells what it calls when, and on which thread. The order
// is the interface's: add at the end only.
class VXDSPPlugIn
{
public:
    enum renderQuality : int32_t { kNormalQuality = 0, kReducedQuality = 1 };
    enum TSpecialControl : int32_t {
        kControlAngle, kControlElevation, kControlDistance, kControlLeftRight, kControlBackFront, kControlHeight,
        kControlSpread, kControlSize, kControlLFELevel, kControlCentreLevel, kControlGainReduction, kControlLeftPan,
        kControlRightPan, kControlMidiMonoMode, kControlMonoModeBendRange, kControlNeedsLargeBuffer, kControlOnOff
    };
    // What SetSettings shall take from a setting. The player's part: who controls what, and what editors show. Each
    // parameter says where it belongs (CCTRLController::ERestriction).
    enum ELoadFlags : long {
        kLoadAsDefault = 1 << 0,           // all, and some parameters have it as their default from then on
        kLoadSound = 1 << 1,               // all but the player's part
        kLoadSoundAndControllers = 1 << 5, // all but what editors show
        kLoadPlayersPart = 1 << 6,         // nothing else
        kLoadFillsKit = 1 << 7,            // a drum kit that has no last drum gets one
        kLoadUpdate = 1 << 8,              // all, with what the plug-in had found out
        // Songs and steps of the undo history come with none but these: all is taken
        kLoadWhole = 1 << 3 | 1 << 4 | kLoadFillsKit | kLoadUpdate | 1 << 9
    };

    virtual ~VXDSPPlugIn() = default;
    virtual EPlugInID GetPlugInID() = 0;
    virtual long GetPlugInSubID() = 0;
    virtual long long GetHostField1() { return m_llHostField1; }
    virtual long long GetHostField2() { return m_llHostField2; }
    virtual void* MakeEditorViewController(long lIndex, VXPlugInUserCommunicationChannel eChannel) = 0;
    virtual bool CloseEditor(long lIndex) = 0;
    virtual bool CloseEditorView(void* pView) = 0;
    virtual void* GetCommunicator(VXPlugInUserCommunicationChannel eChannel) = 0;
    virtual void* CreateCommunicator(VXPlugInUserCommunicationChannel eChannel) = 0;
    virtual long ReservedA() { return 0; }
    virtual void ReservedB() {}
    virtual void SetHost(CHost* pHost) = 0;
    // Counts once: later calls answer 0 and change nothing. Another rate or longer blocks take a new plug-in.
    virtual long Setup(float fFs, long lMaxFrames, long lMode, renderQuality eQuality) = 0;
    virtual void SetIsOnBus(bool bOnBus) = 0;
    virtual renderQuality GetRenderQuality() = 0;
    virtual long GetNumIOConfigurations() = 0;
    virtual long GetIndexForIOConfigurationID(long lID) = 0;
    virtual long QueryNumInputBusses(long lConfiguration) = 0;
    virtual TAudioBusFormat QueryInputBusFormat(long lConfiguration, long lBus) = 0;
    virtual long QueryNumOutputBusses(long lConfiguration) = 0;
    virtual TAudioBusFormat QueryOutputBusFormat(long lConfiguration, long lBus) = 0;
    virtual long GetNumInputBusses() = 0;
    virtual long GetNumOutputBusses() = 0;
    virtual TAudioBusFormat GetInputBusFormat(long lBus) const = 0;
    virtual TAudioBusFormat GetOutputBusFormat(long lBus) const = 0;
    virtual bool SelectIOConfiguration(long lConfiguration) = 0;
    virtual bool ReservedC() { return false; }
    virtual void GetName(char* pBuffer, unsigned long uSize) const = 0;
    virtual void GetMenuName(char* pBuffer, unsigned long uSize) const = 0;
    virtual char const* GetNameText() = 0;
    virtual char const* GetShortNameText() = 0;
    virtual char const* GetMenuNameText() = 0;
    virtual char const* GetCategoryPath() = 0;
    virtual char const* GetLegacyCategoryPath() = 0;
    virtual char const* ReservedK() { return nullptr; }
    virtual char const* GetSideChainMenuName() = 0;
    virtual char const* GetSideChainDefaultItemName() = 0;
    virtual char const* GetPatchName() const { return nullptr; }
    virtual bool GetKeyLabel(int iKey, char* pBuffer, unsigned long uSize) const { return true; }
    virtual bool GetRespondsToNoteNr(int iNote) const = 0;
    virtual int GetArticulationIDLimit() const { return 0; }
    virtual int GetArticulationLabel(int iID, char* pBuffer, unsigned long uSize) const { return 0; }
    virtual bool SetRootKey(unsigned char uKey, bool b) { return false; }
    virtual int GetRootKey() const { return 0; }
    virtual int GetIconId() const { return -1; }
    virtual long GetSpecialControl(TSpecialControl eControl) const { return -1; } // a parameter's index
    virtual long GetProcessDelay() { return 0; } // frames; when it changes, SetHostNotificationCallback's is told
    virtual long GetMaxNumUsedVoices(bool bReset) { return -1; }
    virtual long GetNumUsedVoices() { return -1; }
    virtual DrvPlugInType GetPlugInType() const = 0;
    virtual bool GetInfoFlagBit18() = 0;
    virtual bool IsInstrument() const = 0;
    virtual bool GetInfoFlagBit8Or19() = 0;
    virtual bool GetInfoFlagBit20() = 0;
    virtual bool GetInfoFlagBit6() = 0;
    virtual bool GetInfoFlagBit7() = 0;
    virtual bool GetInfoFlagBit21() = 0;
    virtual bool UsesNonPSTSettings() = 0;
    // Is told what to ask again, on any thread: CPlugInShell::EHostNews, as kNewsProcessDelay for GetProcessDelay
    virtual void SetHostNotificationCallback(void (*pCallback)(void*, long), void* pContext) = 0;
    virtual bool GetNeedPermanentProcess() = 0;
    virtual bool GetNeedsContinueProcess() = 0;
    virtual bool GetNeedsLiveMode() = 0;
    virtual float GetPendingTaskProgress() = 0;
    virtual bool SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary) { return false; }
    virtual __KolxDictionary const* GetFaderEventDict(int iSlot) { return nullptr; }
    virtual long ReservedD() { return 0; }
    virtual void SetBPM(float fBPM) = 0; // each plug-in, new ones too; the same tempo as in SetTransportState
    virtual void Reset() = 0;
    virtual long Execute(TProcessInfo* pInfo) = 0; // 0, or the status of the set-up that failed or never came
    virtual long NotifyTuningChanged(long lTime) = 0;
    virtual long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) { return 0; } // on the thread that calls Execute
    virtual void Idle() {} // the main thread, beside MainLoop::RunOnce(), which moves meters and timers
    virtual void TickleMemory() {}
    // How long it may ring once its input has ended, in frames; the highest number: for ever. Some instruments don't
    // know and answer 0 (Quasar, organs, electric pianos, drums): they play on until they are silent.
    virtual long GetRegionGate() = 0;
    virtual float GetSampleRate() = 0;
    // Pedals, Chopshop and most MIDI effects then let everything pass. All others sound as before: the host mutes an
    // instrument, and instead of an effect it plays what goes in, as late as GetProcessDelay says.
    virtual void SetBypass() = 0;
    virtual void ClrBypass() = 0;
    virtual void SetHostTag(long long llTag) = 0;
    virtual long GetNumControllers() const = 0;
    virtual long CtrlGetRange(long lIndex) = 0; // the highest position
    virtual long CtrlGetFlags(long lIndex) = 0; // CCTRLController::EFlags
    virtual bool CtrlSetUIHighlightFlag(long lIndex) = 0;
    virtual bool CtrlClrUIHighlightFlag(long lIndex) = 0;
    virtual void CtrlGetName(long lIndex, char* pBuffer, unsigned long uSize) = 0; // an internal one has none
    virtual void CtrlGetNameNoAccessCheck(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual void CtrlGetShortName(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual void CtrlGetPath(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual void CtrlGetPathNoAccessCheck(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual long CtrlGetValueString(long lIndex, char* pBuffer, unsigned long uSize, long lPosition) = 0;
    // Of the text that CtrlGetValueString has answered last, as µs, ms or s; so ask right behind it
    virtual long CtrlGetUnitString(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual bool CtrlGetValue(long lIndex, float& fValue) = 0;
    virtual long CtrlGetFaderPosition(long lIndex) = 0;
    virtual void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) = 0;
    virtual float CtrlGetPresetValue(long lIndex) = 0; // the default
    virtual bool CtrlGetFaderPosEnabled(long lIndex, long lPosition) = 0;
    virtual bool CtrlMapFaderPosToValue(long lIndex, long lPosition, float& fValue) = 0;
    virtual bool CtrlMapValueToFaderPos(long lIndex, float fValue, long& lPosition) = 0;
    virtual bool CtrlMapStringToFaderPos(long lIndex, char const* pText, long& lPosition) = 0;
    virtual bool ReservedE() { return true; }
    virtual bool CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions) = 0;
    virtual bool ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                         void const* pBlob, long lSize)
    {
        return false;
    }
    virtual long GetSettings(void* pBuffer, __KolxDictionary* pDictionary) = 0;
    virtual long SetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) = 0;
    virtual long GetUsedFiles(std::vector<CFileRef>& vFiles) { return 0; }
    virtual long GetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles) { return 0; }
    // Where the files are now, and where they were
    virtual long SetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld, bool b)
    {
        return 0;
    }
    virtual bool IsSettingDirty() = 0;
    virtual __KolxString const* GetCurrentSettingPath() { return nullptr; } // the caller releases it
    virtual long GetNumEditors() const = 0;
    virtual void* MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel eChannel) = 0;
    virtual char const* GetEditorName(long lIndex) { return nullptr; }
    virtual void ExtParsVisibilityChange(bool bVisible) = 0;
    virtual void DisableEditor(bool b) = 0;
    virtual void EnableEditor() = 0;
    virtual float ReservedF() { return 1.0f; }
    virtual int ReservedG() { return 0; }
    virtual void* MakeViewDataSource(VXDSPViewDataSourceType eType) { return nullptr; } // the caller releases it
    virtual long ReservedH() { return 0; }
    virtual long GetXYPath(long lIndex, long& lPoints, float** ppX, float** ppY) { return 0; }
    virtual std::vector<int> GetMostImportantParameterIDs() = 0;
    virtual void SetValueForKey(void const* pKey, void const* pValue) {} // "OfflineRendering": a bounce begins or ends
    virtual void const* GetValueForKey(void const* pKey);                // kKolxNull for unknown keys
    virtual void SetMidiProcessorSamplerInterface(CMidiProcessorSamplerInterface* pInterface) {}
    virtual long ReservedI() { return 0; }
    virtual long ReservedJ() { return 1; }

    long long m_llHostField1 = -1, m_llHostField2 = -1; // the host's
};

#pragma GCC diagnostic pop
