#pragma once
#include "params/SentMoment.h"
#include "platform/Host.h"
#include "platform/SyncValues.h"
#include "quasar/PlayingThread.h"
#include "quasar/QuasarProperties.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include "quasar/shell/QuasarBaseShell.h"

inline namespace vxdsp {

// The sample instrument as a plug-in: the base with a preset of its own, recordings that come from the host, and live
// values for the editor. Parameters, properties and messages are in SampleProperties.cpp, settings and recordings in
// HostRecordings.cpp
class SampleQuasarShell final : public QuasarBaseShell
{
public:
    // For its properties see QuasarProperties.h
    enum ECommand : long {
        kNoteOnDisplay = 1000, // "sourceIndex"; "onPosition", 1: a note of this source begins, else it ends
        kClear,                // everything
        kClearSources,         // sources and modulation
        kSourceCommand = 1007, // to the current source. 0: clear, 1: default values, 2: copy, 3: paste, 4: copy to all
        kClearMotion = 1009,
        kClearPartOfMotion, // with three times the source, plus 0: position, 1: height, 2: volume
        kClearMotionToo = 1012,
        kDeriveTempo, // finds the recording's tempo
        kNothing,     // does nothing
        kOpenGroup, // true: "Add Sample", false: "Replace Sample". All changes until kCloseGroup are one step to undo.
        kCloseGroup,
        kHostCommand = 1018 // CHost::RunSampleInstrumentCommand
    };
    enum ENews : long { kLoopHandleMoved = 1017 }; // by the user or the host

    SampleQuasarShell();
    ~SampleQuasarShell() override;

    tIOConfig const* const* GetIOConfigList() const override;
    long OnSetup() override;
    void OnReset() override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnIdle() override;
    void OnCatchUp() override;
    void* MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel eChannel) override;
    bool CloseEditor(long lIndex) override;
    bool SupportsEditorViewControllers() override { return true; }
    int DelayedParameterChangeCapacity() override { return 40; }

    long GetNumControllers() const override { return QuasarParams::kSampleInstrumentParams.m_iLast; }
    long CtrlGetRange(long id) override;
    long CtrlGetFlags(long id) override;
    void CtrlGetPath(long id, char* pBuffer, unsigned long uSize) override;
    long CtrlGetFaderPosition(long id) override;
    void CtrlSetFaderPosition(long id, long lPosition, EventSource eSource) override;
    bool CtrlSetValue(long id, float fValue) override;
    void GetAllQuickHelpIDs(std::vector<std::string>& vIDs, std::vector<std::string>& vNames) override;
    void const* OnGetProperty(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    void const* GetSyncValueInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;
    bool CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions) override;
    using QuasarBaseShell::OnGetSettings;
    long OnGetSettings(void* pBuffer, __KolxDictionary* pDictionary) override;
    long OnSetNonPSTSettings(void const* pData, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    long OnSetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld,
                        bool bRenameOnly) override;
    bool TakesNonPSTSettings(void const* pData, long lSize, __KolxDictionary* pDictionary) override;

    void handleNoteEvent(QuasarMidiEvent const& event, int iLow, int iHigh) override;
    void notifyControlTouched(int id) override;
    void notifyControlReleased(int id) override;
    void notifyControlChanged(int id, EventSource eSource, int iValue) override;
    int countTriggeredNotes() const override;

private:
    std::unique_ptr<QuasarSharedLib2::QuasarPreset> CreatePreset() override;
    QuasarSharedLib2::SampleQuasarPreset* Preset() const // null before the set-up
    {
        return static_cast<QuasarSharedLib2::SampleQuasarPreset*>(m_pPreset.get());
    }
    // Lock this to change or read the preset. The thread that plays gets no lock, because it never waits: it sets
    // parameters for controllers
    std::unique_lock<std::recursive_mutex> Change() const
    {
        return m_pPreset && !CPlayingThread::Here() ? std::unique_lock(Preset()->m_ChangeMutex)
                                                    : std::unique_lock<std::recursive_mutex>();
    }
    struct TSentKnob // the last position that automation sent to a knob
    {
        TShared<long> m_lBefore{ 0 }, m_lPosition{ 0 };
        CSentMoment m_Sent;
    };
    TSentKnob* SentKnob(long id); // null: no menu brings a new value for this knob
    void Automate(long id, long lPosition);
    TSentKnob m_aSentKnobs[16 + 10]; // of synth modes, depths of slots

    bool m_bChangeTakesLong = false; // OnCatchUp has given up waiting for it

    void OnRendered() override;
    void OnEngineReset() override;
    bool IsRecordedMotion(int id) const;

    // Editors
    void HoldNote(int iSource, bool bOn); // on its display; one note sounds for all sources
    void Touch(int id, bool bBegins);
    void SelectParameter(int id);
    void OpenChangeGroup(char const* pName);

    // Recordings
    bool HasSamplerSettings(void const* pData, long lSize) const;
    long ImportSamplerSettings(void const* pData, long lSize);
    void Import(std::string const& sPath, bool bIntoProject, long lStart = -1, long lEnd = -1);
    void ProceedWithImport(CFileRef const& file);
    void ImportNow(std::string const& sPath);
    static KolxRef<__KolxArray> ImportQuestion(std::string const& sFile); // message and file; empty: there is none

    std::unique_ptr<VXDSP::PluginNotificationHandler> m_pChangeGroups;
    std::unique_ptr<VXDSP::PluginNotificationContext> m_pOpenChangeGroup;
    bool m_abHeld[kQuasarSources] = {};
    std::string m_sWaitingFile; // a long recording, until the user has answered
    long m_lImportStart = -1, m_lImportEnd = -1;

    // Values that the editor draws while notes play: read with the preset's mutex, once for each of the host's blocks
    enum EDisplay : unsigned {
        kPlayPosition = 0,
        kMotionX = 16,
        kMotionY = 32,
        kMotionVolume = 48,
        kModValue = 64,
        kPlayhead = 80,
        kNumDisplays
    };
    void Show(unsigned uIndex, float fValue);
    std::unique_ptr<CSyncValues> m_pDisplay;
    float m_afDisplay[kNumDisplays] = {};
    uint64_t m_auFresh[2] = {}; // a bit for each value that hasn't been posted yet
    bool m_bDisplayRead = false;
};
}
