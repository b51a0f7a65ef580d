#pragma once
#include "quasar/Types.h"
#include "platform/PlugInTypes.h" // EventSource
#include <cstdint>
#include <memory>
#include <shared_mutex>
#include <string>
#include <vector>

inline namespace vxdsp {

class AudioAssetManager;
class CFileRef;
class CHost;
class KATree;
class QuasarAudioInterface;
class QuasarPresetDatabase;
class QuasarPresetInterface;
class QuasarSystemFeatures;
class VXProgressIndicatorManager;
class VXWorkerThread;
class __KolxDictionary;
enum eAudioFileTypeMask : uint64_t; // content/FileTypes.h

// The plug-in as engine, preset and importers see it
class QuasarShellInterface
{
public:
    virtual ~QuasarShellInterface() = default;

    // Objects around the preset. None of these functions creates one
    virtual CHost* getHost() = 0;
    virtual QuasarPresetInterface* getPreset() = 0; // null before the set-up
    virtual QuasarAudioInterface* getAudio() = 0;   // may be null
    virtual int getMaxVoices() const = 0;
    virtual void* getEditorInterface() = 0;          // null: no editor
    virtual std::shared_mutex* getSharedMutex() = 0; // guards the editor
    virtual std::shared_ptr<QuasarPresetDatabase> getPresetDatabase() = 0;
    virtual QuasarSystemFeatures* getSystemFeatures() = 0;
    virtual VXProgressIndicatorManager* getProgressIndicatorManager() = 0;
    virtual AudioAssetManager* getAudioAssetManager() = 0;
    virtual int64_t getInstanceCount() = 0;
    virtual bool isSetUp() = 0;
    virtual long getPlugInSubID() = 0; // 366: the sample instrument
    virtual float getSampleRate() = 0;
    virtual float getBPM() = 0;

    // News for the host
    virtual void setNeedPermanentProcess(bool bNeed) = 0;
    virtual void setProcessDelayChanged() = 0;
    virtual void setSettingDirty(bool bDirty) = 0;
    virtual void pendingTaskStarted() = 0;
    virtual void pendingTaskFinished(bool bAll) = 0;

    // Imports
    virtual VXWorkerThread* getImportThread() = 0;
    virtual void clearImportHistory() = 0;
    virtual int addToImportHistory(CFileRef const& file) = 0;
    virtual int isInImportHistory(CFileRef const& file) const = 0;
    virtual void getImportHistory(std::vector<CFileRef>& vFiles) = 0;
    virtual int buildLegacyAutomationMap(AutomationMapping eMapping, bool bPerSourceVoice, bool bArpSource) = 0;

    // Sound and notes
    virtual void reset(bool bForce) = 0; // false: only after a new sample rate
    virtual void clearNotes() = 0;       // fades out; waits for the audio thread, 130 ms at most
    virtual void clearFade() = 0;
    virtual void handleNoteEvent(QuasarMidiEvent const& event, int iNote, int iVelocity) = 0;
    virtual void triggerMidiNote(MidiTriggerEventMode eMode, int iNote, int iVelocity) = 0;
    virtual void switchToSnapshot(int iSnapshot) = 0;

    // News for editor and host about parameters
    virtual void updateEditorGUI() = 0;
    virtual void setParamDirty(int id, EventSource eSource) = 0;
    virtual void notifyControlTouched(int id) = 0;
    virtual void notifyControlReleased(int id) = 0;
    virtual void notifyControlChanged(int id, EventSource eSource, int iValue) = 0;
    virtual void broadcastParameterInfoChange(int id) = 0;
    virtual void broadcastParameterMenuItemsChange(int id) = 0;
    virtual void broadcastParameterStateChange(int id) = 0;
    virtual void notifyParameterListChanged(int id) = 0;
    virtual void broadcastPropertyChange(void const* pProperty) = 0;
    virtual void broadcastNotification(long lCode) = 0;
    virtual void notifyParameterMoved(int id) = 0;
    virtual void notifyAllParametersHint7() = 0;
    virtual void notifyAllParametersHint21() = 0;
    virtual bool isValueBroadcastSuppressed() = 0;
    virtual void setValueBroadcastSuppressed(bool bSuppressed) = 0;
    virtual void requestParameterListRefresh() = 0; // with the next idle work
    virtual void triggerFullSettingUndoStep() = 0;
    virtual bool isCurrModDifferentFromVisibleMod(int id) = 0;
    virtual int countTriggeredNotes() const = 0;

    // Dialogs. Ask first and lock afterwards: a dialog may stay open for minutes
    virtual void showAlert(char const* pMessage, bool bForce) const = 0;
    virtual int fileLoadDialog(std::string& sPath, eAudioFileTypeMask eTypes, std::string const& sFolder) = 0;
    virtual int fileSaveDialog(std::string& sPath, eAudioFileTypeMask eTypes, std::string const& sFolder,
                               std::string const& sName) = 0;
    virtual void showInTrovel(char const* pPath) = 0;

    // Files
    virtual std::string projectDirectory(QuasarProjDirType eType) const = 0;
    virtual int resolveResourcePath(std::string const& sPath, std::string& sResult, bool bEditorLibraries,
                                    bool bNoCheck) = 0;
    virtual int resolvePresetPath(std::string const& sPath, std::string& sResult, bool bNoCheck) const = 0;
    virtual int resolveSamplePath(std::string const& sPath, std::string& sResult, bool bHostKind3, bool bInteractive,
                                  bool bQuiet, __KolxDictionary* pDictionary) = 0;
    virtual void enumerateResources() = 0;
    virtual void reenumerateResource(ResourceType eType, bool bUser) = 0;
    virtual KATree const* getResourceFileTree(ResourceType eType, bool bUser) const = 0;
    virtual std::vector<std::string> const* getResourceFileList(ResourceType eType, bool bUser) const = 0;
    virtual void setSampleSearchBudget(int iBudget) = 0;
    virtual void enableInteractiveSampleSearch() = 0;
    virtual void setReportMissingSample(bool bReport) = 0;

    // The host, and what it allows
    virtual bool isRenderQualityOne() = 0;
    virtual bool hasModDisplayValues() const = 0;
    virtual bool canChangeMIDIMonoMode() const = 0;
    virtual bool hasPresetBrowser() const = 0;
    virtual bool isTestHost() const = 0;
};
}
