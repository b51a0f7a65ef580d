#pragma once
#include "platform/MidiEvent.h"
#include "platform/PlugInTypes.h"
#include "platform/SpeakerLayouts.h"
#include <vector>

inline namespace vxdsp {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // their names say what an override gets

class CFileRef;
class CHost;
class CMidiProcessorSamplerInterface;
class __KolxDictionary;
class __KolxString;
struct TProcessInfo;

// The interface through which a host drives a plug-in; guide/session.md tells what a host calls when, and on which
// thread. The order of the functions is part of the interface: add new ones at the end only.
class VXDSPPlugIn
{
public:
    enum renderQuality : int32_t { kNormalQuality = 0, kReducedQuality = 1 };
    enum TSpecialControl : int32_t {
        kControlAngle, kControlElevation, kControlDistance, kControlLeftRight, kControlBackFront, kControlHeight,
        kControlSpread, kControlSize, kControlLFELevel, kControlCentreLevel, kControlGainReduction, kControlLeftPan,
        kControlRightPan, kControlMidiMonoMode, kControlMonoModeBendRange, kControlNeedsLargeBuffer, kControlOnOff
    };
    // What SetSettings takes from a setting. The player's part is which controls move what, MIDI channels, and what
    // editors show. Each parameter says where it belongs (CCTRLController::ERestriction).
    enum ELoadFlags : long {
        kLoadAsDefault = 1 << 0,           // all; some parameters also take their value as their new default
        kLoadSound = 1 << 1,               // all but the player's part
        kLoadSoundAndControllers = 1 << 5, // all but MIDI channels and what editors show
        kLoadPlayersPart = 1 << 6,         // only the player's part
        kLoadFillsKit = 1 << 7,            // a drum kit without a last drum gets one
        kLoadUpdate = 1 << 8,              // all, including what the plug-in had found out by itself
        // Songs and undo steps are loaded with no flags but these, and everything in them is taken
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
    // Answers 0 for success; later calls then answer 0, too, and change nothing: another rate takes a new plug-in. Any
    // other status is a refusal, after which it may be called again. lMaxFrames: 1 to 8192; longer blocks are played in
    // pieces.
    virtual long Setup(float fFs, long lMaxFrames, long lMode, renderQuality eQuality) = 0;
    // True: the effect gets its sound from sends. Reverbs, delays, choruses and others then leave out the dry sound, at
    // once and after each preset; a song's setting keeps its own mix.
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
    // Once, before Setup; false: refused. Execute then needs a pointer for each channel of all busses of the layout
    // (GetNumInputBusses): often also of a side chain, which compressors and some instruments have in every layout.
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
    // Leaves pBuffer as it is for a key without a label
    virtual bool GetKeyLabel(int iKey, char* pBuffer, unsigned long uSize) const { return true; }
    virtual bool GetRespondsToNoteNr(int iNote) const = 0;
    virtual int GetArticulationIDLimit() const { return 0; }
    virtual int GetArticulationLabel(int iID, char* pBuffer, unsigned long uSize) const { return 0; }
    virtual bool SetRootKey(unsigned char uKey, bool b) { return false; }
    virtual int GetRootKey() const { return 0; }
    virtual int GetIconId() const { return -1; }
    // Answers a parameter's index; -1: none
    virtual long GetSpecialControl(TSpecialControl eControl) const { return -1; }
    virtual long GetProcessDelay() { return 0; } // latency in frames; the notification callback tells when it changes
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
    // The callback is told what to ask again, on any thread. Its number is a CPlugInShell::EHostNews, such as
    // kNewsProcessDelay for GetProcessDelay.
    virtual void SetHostNotificationCallback(void (*pCallback)(void*, long), void* pContext) = 0;
    virtual bool GetNeedPermanentProcess() = 0; // true: needs its blocks in silence, too
    virtual bool GetNeedsContinueProcess() = 0; // true: a looper plays on, also after its patch has stopped
    virtual bool GetNeedsLiveMode() = 0;
    virtual float GetPendingTaskProgress() = 0; // -1 while it reads a file or prepares a sound, else 100
    virtual bool SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary) { return false; }
    virtual __KolxDictionary const* GetFaderEventDict(int iSlot) { return nullptr; }
    virtual long ReservedD() { return 0; }
    virtual void SetBPM(float fBPM) = 0; // for each plug-in, new ones too; the same tempo as in SetTransportState
    virtual void Reset() = 0; // ends all notes and tails at once; on the audio thread, or while nothing plays
    virtual long Execute(TProcessInfo* pInfo) = 0; // answers 0, or the status of a set-up that failed or never came
    virtual long NotifyTuningChanged(long lTime) = 0;
    virtual long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) { return 0; } // on the thread that calls Execute
    virtual void Idle() {} // on the main thread, together with MainLoop::RunOnce(), which runs timers
    virtual void TickleMemory() {}
    // How long the plug-in may ring after its input has ended, in frames; the greatest long: for ever. Some instruments
    // don't know and answer 0, such as Quasar, organs, electric pianos and drums: they play on until they are silent.
    virtual long GetRegionGate() = 0;
    virtual float GetSampleRate() = 0;
    // While bypassed, pedals, Chopshop, Sashay and most MIDI effects let everything pass. All others sound as before,
    // and the host does the bypass: it mutes an instrument, and replaces an effect by its input, delayed by
    // GetProcessDelay.
    virtual void SetBypass() = 0;
    virtual void ClrBypass() = 0;
    virtual void SetHostTag(long long llTag) = 0;
    virtual long GetNumControllers() const = 0;
    virtual long CtrlGetRange(long lIndex) = 0; // the highest position; may depend on the sample rate
    virtual long CtrlGetFlags(long lIndex) = 0; // CCTRLController::EFlags
    virtual bool CtrlSetUIHighlightFlag(long lIndex) = 0;
    virtual bool CtrlClrUIHighlightFlag(long lIndex) = 0;
    // Empty if hosts can't reach the parameter, but not in Quasar
    virtual void CtrlGetName(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    // Also names parameters that hosts can't reach, but none of Quasar's
    virtual void CtrlGetNameNoAccessCheck(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual void CtrlGetShortName(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual void CtrlGetPath(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual void CtrlGetPathNoAccessCheck(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual long CtrlGetValueString(long lIndex, char* pBuffer, unsigned long uSize, long lPosition) = 0;
    // The unit of the text that CtrlGetValueString answered last, which may be µs, ms or s; so ask right after it
    virtual long CtrlGetUnitString(long lIndex, char* pBuffer, unsigned long uSize) = 0;
    virtual bool CtrlGetValue(long lIndex, float& fValue) = 0;
    virtual long CtrlGetFaderPosition(long lIndex) = 0;
    // Does nothing if hosts can't reach the parameter (SetParameterPositionValue can), or while another one leads it,
    // as "Beat Sync" leads a delay's time
    virtual void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) = 0;
    virtual float CtrlGetPresetValue(long lIndex) = 0; // the default value
    virtual bool CtrlGetFaderPosEnabled(long lIndex, long lPosition) = 0;
    virtual bool CtrlMapFaderPosToValue(long lIndex, long lPosition, float& fValue) = 0;
    virtual bool CtrlMapValueToFaderPos(long lIndex, float fValue, long& lPosition) = 0;
    // Most parameters take the number in the unit that they show, whatever unit pText has: "1 s" may be 1 ms
    virtual bool CtrlMapStringToFaderPos(long lIndex, char const* pText, long& lPosition) = 0;
    virtual bool ReservedE() { return true; }
    // True: SetSettings takes this kind of setting, if its values are right
    virtual bool CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions) = 0;
    virtual bool ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                         void const* pBlob, long lSize)
    {
        return false;
    }
    // Call it twice: with pBuffer null it answers the setting's size in bytes, and writes new recordings to files;
    // right after that it fills a buffer of this size. pDictionary may be null, and needn't be saved.
    virtual long GetSettings(void* pBuffer, __KolxDictionary* pDictionary) = 0;
    // lFlags: ELoadFlags. Answers 0 for success, also if recordings are missing. Before Setup, 0 only means that
    // Setup will try to load it.
    virtual long SetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) = 0;
    // Lists the recordings that the plug-in plays, also new ones that GetSettings hasn't written yet; pass an empty
    // vFiles. guide/songs.md shows how to use it.
    virtual long GetUsedFiles(std::vector<CFileRef>& vFiles) { return 0; }
    // The same for a setting that isn't loaded; -1: Quasar has to load it first
    virtual long GetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles) { return 0; }
    // vOld: all that GetUsedFiles lists; vNew: where these files are now. b true: the plug-in plays on, and its
    // settings name the new places. False: it also loads the files from there.
    virtual long SetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld, bool b)
    {
        return 0;
    }
    virtual bool IsSettingDirty() = 0; // since the last SetSettings, or GetSettings with a buffer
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
    // No plug-in has one; curves are properties (guide/editors.md)
    virtual long GetXYPath(long lIndex, long& lPoints, float** ppX, float** ppY) { return 0; }
    virtual std::vector<int> GetMostImportantParameterIDs() = 0;
    // pKey "OfflineRendering" (a text object): a bounce begins with kKolxTrue and ends with kKolxFalse
    virtual void SetValueForKey(void const* pKey, void const* pValue) {}
    virtual void const* GetValueForKey(void const* pKey); // kKolxNull for unknown keys
    virtual void SetMidiProcessorSamplerInterface(CMidiProcessorSamplerInterface* pInterface) {}
    virtual long ReservedI() { return 0; }
    virtual long ReservedJ() { return 1; }

    long long m_llHostField1 = -1, m_llHostField2 = -1; // for the host's use
};
}

#pragma GCC diagnostic pop
