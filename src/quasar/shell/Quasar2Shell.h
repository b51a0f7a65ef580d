#pragma once
#include "quasar/shell/EditorFramework.h"
#include "quasar/shell/QuasarBaseShell.h"

inline namespace vxdsp {

// The synthesizer as a plug-in: the base with its editor, the database of its presets, and menus of presets for single
// modules
class Quasar2Shell final : public QuasarBaseShell
{
public:
    Quasar2Shell();
    ~Quasar2Shell() override;

    long OnSetup() override;
    long OnSetNonPSTSettings(void const* pData, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    __KolxString const* GetCurrentSettingPath() override;
    // Automation of old projects: OldAutomation.cpp
    using QuasarBaseShell::CheckCompatibility;
    bool CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions) override;
    bool ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut, void const*,
                                 long) override;
    int buildLegacyAutomationMap(AutomationMapping eMapping, bool bPerSourceVoice, bool bArpSource) override;
    int convertLegacyAutomationIndex(long lIndex) const; // today's parameter; -1: none
    void* MakeEditorViewController(long, VXPlugInUserCommunicationChannel) override { return nullptr; }
    void* MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel eChannel) override;
    bool CloseEditor(long lIndex) override;
    bool CloseEditorView(void*) override { return true; }
    void* GetEditorView(long) override { return m_pEditorView; }
    void DisableEditor(bool) override;
    void EnableEditor() override;

    void* getEditorInterface() override { return m_pEditor; }
    std::shared_ptr<QuasarPresetDatabase> getPresetDatabase() override;
    void handleNoteEvent(QuasarMidiEvent const& event, int iLow, int iHigh) override;
    void updateEditorGUI() override;
    void setParamDirty(int id, EventSource eSource) override;
    bool isCurrModDifferentFromVisibleMod(int id) override;
    void enumerateResources() override;
    void reenumerateResource(ResourceType eType, bool bUser) override;
    KATree const* getResourceFileTree(ResourceType eType, bool bUser) const override;
    std::vector<std::string> const* getResourceFileList(ResourceType eType, bool bUser) const override;
    bool hasPresetBrowser() const override;

    // Looks through the library, on a thread of its own; a hidden instrument does it for all others
    bool scan() { return m_ScanThread.start(presetScanner, this); }
    static void RefreshLibrary();
    static void CancelRefresh(); // waits for the end
    // The property list into which another host has wrapped a setting; new, or null
    KolxObject const* isPropertyList(char const* pData, long lSize) const;

private:
    static __KolxData const* SettingIn(__KolxDictionary const& wrapper); // null: it has none
    static int presetScanner(void* pShell);
    TResourceFolder const* ModuleFolder(ResourceType eType, bool bUser) const;
    template <class F> void WithEditor(F&& f) const // unless it is just being made or deleted
    {
        const std::shared_lock<std::shared_mutex> lock(const_cast<std::shared_mutex&>(m_EditorMutex), std::try_to_lock);
        if (lock && m_pEditor)
            f(*m_pEditor);
    }

    const TEditorFramework m_Framework;
    std::atomic<Quasar2EditorInterface*> m_pEditor{ nullptr }; // changes with m_EditorMutex held
    void* m_pEditorView = nullptr;
    VXWorkerThread m_ScanThread{ "QuasarPresetScanner" };
    std::shared_ptr<TResourceFolder const> m_apModules[kNumResourceTypes - kResourceLfo]
                                                      [2]; // the factory's, the user's

    // Of the last setting that was checked: the generation of its automation, and today's parameters by their numbers
    // in that generation
    enum { kOldNumbers = 1, kOldLoopEnds, kTodaysAutomation };
    int m_iAutomation = kTodaysAutomation;
    int m_iSongVersion = 1 << 30; // none yet
    std::vector<int> m_vOldAutomation;
};
}
