/*
 * Stands in for the shell that presets and engine code call back into, and gives them neutral
 * answers. Pointers are null, flags false, numbers 0 and strings empty, except for 32 voices and
 * the 2 that the three path resolvers return. Notifications, setters and task reports have empty
 * bodies, so no call influences a later answer. Arguments meant for results are left as the caller
 * passed them.
 */
#pragma once
#include "quasar/ShellInterface.h"

// A plug-in around nothing: no host, no engine, no files. Tests derive from it and answer what they are about.
class EmptyShell : public QuasarShellInterface
{
public:
    CHost* getHost() override { return {}; }
    QuasarPresetInterface* getPreset() override { return {}; }
    QuasarAudioInterface* getAudio() override { return {}; }
    // Not 0, so that storage sized by the number of voices has room for some.
    int getMaxVoices() const override { return 32; }
    void* getEditorInterface() override { return {}; }
    // Null: code that locks through this pointer needs an override that returns a real mutex.
    std::shared_mutex* getSharedMutex() override { return {}; }
    std::shared_ptr<QuasarPresetDatabase> getPresetDatabase() override { return {}; }
    QuasarSystemFeatures* getSystemFeatures() override { return {}; }
    VXProgressIndicatorManager* getProgressIndicatorManager() override { return {}; }
    AudioAssetManager* getAudioAssetManager() override { return {}; }
    int64_t getInstanceCount() override { return {}; }
    bool isSetUp() override { return {}; }
    long getPlugInSubID() override { return {}; }
    // At 0, and with the tempo below also 0, a duration computed by dividing by either isn't
    // finite. Subjects that do so need overrides.
    float getSampleRate() override { return {}; }
    float getBPM() override { return {}; }
    void setNeedPermanentProcess(bool) override {}
    void setProcessDelayChanged() override {}
    void setSettingDirty(bool) override {}
    void pendingTaskStarted() override {}
    void pendingTaskFinished(bool) override {}
    VXWorkerThread* getImportThread() override { return {}; }
    void clearImportHistory() override {}
    // Adds nothing: isInImportHistory still gives 0 for the same file, and getImportHistory leaves
    // the caller's vector unchanged.
    int addToImportHistory(CFileRef const&) override { return {}; }
    int isInImportHistory(CFileRef const&) const override { return {}; }
    void getImportHistory(std::vector<CFileRef>&) override {}
    int buildLegacyAutomationMap(AutomationMapping, bool, bool) override { return {}; }
    void reset(bool) override {}
    void clearNotes() override {}
    void clearFade() override {}
    void handleNoteEvent(QuasarMidiEvent const&, int, int) override {}
    void triggerMidiNote(MidiTriggerEventMode, int, int) override {}
    void switchToSnapshot(int) override {}
    void updateEditorGUI() override {}
    void setParamDirty(int, EventSource) override {}
    void notifyControlTouched(int) override {}
    void notifyControlReleased(int) override {}
    void notifyControlChanged(int, EventSource, int) override {}
    void broadcastParameterInfoChange(int) override {}
    void broadcastParameterMenuItemsChange(int) override {}
    void broadcastParameterStateChange(int) override {}
    void notifyParameterListChanged(int) override {}
    void broadcastPropertyChange(void const*) override {}
    void broadcastNotification(long) override {}
    void notifyParameterMoved(int) override {}
    void notifyAllParametersHint7() override {}
    void notifyAllParametersHint21() override {}
    // Stays false even after setValueBroadcastSuppressed(true), since that stores nothing.
    bool isValueBroadcastSuppressed() override { return {}; }
    void setValueBroadcastSuppressed(bool) override {}
    void requestParameterListRefresh() override {}
    void triggerFullSettingUndoStep() override {}
    bool isCurrModDifferentFromVisibleMod(int) override { return {}; }
    int countTriggeredNotes() const override { return {}; }
    void showAlert(char const*, bool) const override {}
    // Returns at once without a dialog, and the path keeps what the caller had in it.
    int fileLoadDialog(std::string&, eAudioFileTypeMask, std::string const&) override { return {}; }
    int fileSaveDialog(std::string&, eAudioFileTypeMask, std::string const&, std::string const&) override { return {}; }
    void showInTrovel(char const*) override {}
    std::string projectDirectory(QuasarProjDirType) const override { return {}; }
    // Like the next two, returns 2 for any path and doesn't write the output string, so a caller
    // mustn't take that for a resolved path.
    int resolveResourcePath(std::string const&, std::string&, bool, bool) override { return 2; }
    int resolvePresetPath(std::string const&, std::string&, bool) const override { return 2; }
    int resolveSamplePath(std::string const&, std::string&, bool, bool, bool, __KolxDictionary*) override { return 2; }
    void enumerateResources() override {}
    void reenumerateResource(ResourceType, bool) override {}
    // A null pointer and not an empty tree; the list below is null too, so neither can be iterated
    // without a check.
    KATree const* getResourceFileTree(ResourceType, bool) const override { return {}; }
    std::vector<std::string> const* getResourceFileList(ResourceType, bool) const override { return {}; }
    void setSampleSearchBudget(int) override {}
    void enableInteractiveSampleSearch() override {}
    void setReportMissingSample(bool) override {}
    bool isRenderQualityOne() override { return {}; }
    bool hasModDisplayValues() const override { return {}; }
    bool canChangeMIDIMonoMode() const override { return {}; }
    bool hasPresetBrowser() const override { return {}; }
    bool isTestHost() const override { return {}; }
};
