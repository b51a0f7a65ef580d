#pragma once
#include "loops/LoopRecorderFX.h"
#include "loops/LooperParams.h"
#include "loops/LooperShell.h"

inline namespace vxdsp {

// "Reelspin", the loop recorder. Transport buttons become commands of the engine and actions of its group; the idle
// pass shows what the engine does.
class CLoopRecorderShell final : public CLooperShell
{
public:
    enum EShellNews : unsigned { kBufferChanged = 3, kTimeSignatureChanged = 5 }; // for view data sources
    // Properties of Reelspin. Positions and lengths are in beats. Never announced: see ENews.
    enum ERecorderProperty : long {
        kPropWaveform = 1000, // as CLoopPlayerShell::kPropWaveform
        kPropDisplayLength,   // show no more at once
        kPropLength,
        kPropPosition,
        kPropZero, // always 0
        kPropAlwaysTrue,
        kPropPlaying,
        kPropRecording,
        kPropFileHasBeats,
        kPropTrue, // always true
        kPropEmpty,
        kPropHasLength, // whether the first take has set the loop's length
        kPropSync       // the value of "Synchronization"
    };
    enum ENews : long {
        kNewsPositionMoved = 1000, // in each IdleTick while it plays
        kNewsWaveformChanged
    };

    CLoopRecorderShell();
    ~CLoopRecorderShell() override;

    long GetNumControllers() const override { return kRecNumParams; }
    unsigned GetPeculiarities() const override { return kGoesOnThroughReset | kOwnTimeGrid | kPlaysWhatItRecorded; }
    long OnSetup() override;
    void OnReset() override { m_pEngine->Reset(); }
    void OnExecute(TProcessInfo* pInfo) override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnCatchUp() override;
    void OnIdle() override;

    void DoGroupAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long) override;
    CLoopBaseFX* GetLoopEngine() const override { return m_pEngine.get(); }

    // LoopRecorderSettings.cpp
    using CPlugInShell::OnGetSettings;
    using CPlugInShell::OnSetSettings;
    long OnGetSettings(void* pBuffer) override;
    CStoredSetting MakeSetting() override { return NewLooperSetting(m_pSavedFile.Get()); }
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    long OnGetUsedFiles(std::vector<CFileRef>& vFiles) override;
    long OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles) override;
    long OnSetUsedFiles(std::vector<CFileRef> const& vFiles, std::vector<CFileRef> const&, bool bRecordOnly) override;

    // LoopRecorderEditor.cpp
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void UserIdle() override;
    void PlugInUserDidConnect(long long llUser, bool bIsUserInterface) override;
    void* MakeViewDataSource(VXDSPViewDataSourceType eType) override;
    static void NotificationHandler(void* pShell, unsigned uCode, void*);
    float GetLength() const override { return float(m_pEngine->looperLength()); } // beats
    float GetDisplayLength() const override { return std::min(GetLength(), 32.0f); }
    void overviewData(float fStart, float fSpan, int iPoints, float* pPairs) const override;
    CLoopRecorderFX const& Engine() const { return *m_pEngine; }
    long Numerator() const // of the bars that takes consist of
    {
        return m_pEngine->BeatsPerBar(long(CtrlValue(kRecNumerator)), long(CtrlValue(kRecDenominator)));
    }
    long GetMeasureNumberAtBeat(float fBeat) const { return long(fBeat) / std::max(Numerator(), 1L); }

private:
    void UpdateUsingAutomation(long lIndex, float fValue) { SetAndReport(lIndex, fValue, kHintChangedSilently); }
    void Show(long lIndex, float fValue) // if the value is a new one
    {
        if (CtrlValue(lIndex) != fValue)
            UpdateUsingAutomation(lIndex, fValue);
    }
    void AddOwnControllers();

    void ControlChangeInternal(long lIndex, float fValue);
    void SendToGroup(long lIndex, float fValue);
    void RecordWithOrWithoutSync();
    void PlayWithOrWithoutSync();
    void WaitForSong();
    void CloseFirstTake();
    void RecordOff();
    void DoModeAction(long lMode);
    void ClearLoop();
    void ChooseFile(bool bImport);
    void SetNumerator(long lNumerator);
    bool IsLengthEditable() const;
    long WhenClockStarts() const;
    void LooperBufferChanged(); // marks the setting as changed, too
    void RefreshFaderStates();
    void ShowButtons();
    void ShowTransport();
    void Tell(EShellNews eNews);
    void ShowPosition();

    int ImportTapeLoop(CFileRef const& file);
    void SaveTapeLoop();
    void ReportFailure(CFileRef const& file);

    std::unique_ptr<CLoopRecorderFX> m_pEngine;

    TShared<bool> m_bBufferChanged{ false }, m_bTimeSignatureChanged{ false }, m_bRefresh{ false };
    TShared<double> m_dUndoPressed{ -1.0 }; // in seconds, or -1
    eLooperTransportMode m_eLastMode = kLooperStopped;
    TShared<long> m_lNumerator{ 4 }, m_lDenominator{ 4 }; // these and the next: the values before a change
    TShared<bool> m_bSync{ false };
    double m_dShownTempo = 120.0;
    long m_lShownNumerator = 4;

    // The file that holds the loop, or that a setting has named and nobody has found yet
    CFileRef m_TapeLoop;
    bool m_bFileMissing = false, m_bNamed = true; // m_bNamed: a setting may name the file, so it stays
    std::vector<CFileRef> m_vTold;                // a file that can't be read: the user knows of it
    uint32_t m_uSavedVersion = 0;
    KolxRef<__KolxData> m_pSavedFile; // its name in the setting that is being saved
};
}
