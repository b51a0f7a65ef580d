#pragma once
#include "loops/LoopPlaybackFX.h"
#include "loops/LooperParams.h"
#include "loops/LooperShell.h"
#include "platform/Host.h"

inline namespace vxdsp {

// "Dudidava", the loop player. Transport buttons become commands of the engine and actions of its group; the idle pass
// shows what the engine does. Positions count in beats while the file follows the song, else in seconds.
class CLoopPlayerShell final : public CLooperShell, public CLoopStreamSource
{
public:
    enum EShellNews : unsigned { // for view data sources
        kTransportChanged = 2, kFileChanged, kMarkersChanged, kCurrentMarkerChanged, kTimeSignatureChanged
    };
    // Properties of Dudidava. Positions and lengths are in beats while the file follows the song, else in seconds. Only
    // kPropFileName is announced, with its value: for the others see ENews.
    enum EPlayerProperty : long {
        // A part of the waveform, as a __KolxData: for each point two floats from -1 to 1, the highest and the lowest
        // sample. Null: there is no file, or the part is empty. Custom data: a dictionary of "from" and "to", which may
        // go on at the file's start; "numPoints" of this part; "numPointsToDisplay" of a whole picture, which is
        // kPropDisplayLength long: the answer has so many points, and those behind the part are 0.
        kPropWaveform = 1000,
        kPropDisplayLength, // show no more at once
        kPropLength,
        kPropMarkers, // names by position; null: none
        kPropPosition,
        kPropInSeconds, // 1: seconds, 0: beats
        kPropAlwaysTrue,
        kPropPlaying,
        kPropFileName, // with its extension; empty: none
        kPropFileHasBeats,
        kPropFileLoaded,
        kPropMode,      // the value of "Pliant Mode"
        kPropDropTypes, // an array of the types of data that can be dropped; sub-identifier: the target, always 0
        kPropTestDrop   // 1 if a file can be dropped, else 0; custom data: as the data of kNewsDrop
    };
    enum ECommand : long { // while it plays, markers can't be edited
        kNewsAddMarker = 1002, // "position" and "name"; on a beat if the file follows the song
        kNewsRenameMarker,     // "position" and the new "name" of the first marker from there on
        kNewsRemoveMarker,     // a position: removes the last marker before it
        kNewsRemoveAllMarkers,
        kNewsMarkerMenu, // a position: enables the entries of the menu of marker commands that are possible there
        kNewsDrop = 1009 // "targetID", 0, and "filePath", the URL of a sound file: loads it
    };
    enum ENews : long {
        kNewsRedraw = 1000,        // waveform, markers or position have changed
        kNewsRefresh = 1007,       // everything may have changed
        kNewsPlaying,              // whether it plays
        kNewsMarkersEnabled = 1010 // whether markers have an effect
    };
    enum EPlayFrom : long { kFromHere, kFromStart, kFromMarker, kFromSong }; // values of "Play from"
    static constexpr double kAhead = 0.2;     // beats or seconds: a marker counts as reached a little before
    static constexpr double kRounded = 0.001; // markers stand on whole frames, just before their beats
    struct TRegion                            // between two markers
    {
        double m_dStart = 0.0, m_dEnd = 0.0;
        double Length() const { return m_dEnd - m_dStart; }
    };

    CLoopPlayerShell();
    ~CLoopPlayerShell() override;

    long GetNumControllers() const override { return kPlayerNumParams; }
    long GetSpecialControl(TSpecialControl e) const override
    {
        return e == kControlNeedsLargeBuffer ? long(kPlayerLargeBuffer) : -1;
    }
    unsigned GetPeculiarities() const override { return kGoesOnThroughReset | kOwnTimeGrid; }
    long OnSetup() override;
    void OnReset() override { m_pEngine->Reset(); }
    void OnExecute(TProcessInfo* pInfo) override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnIdle() override;
    void OnTickleMemory() override { m_pEngine->TickleMemory(); }

    void DoGroupAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long) override;
    CLoopBaseFX* GetLoopEngine() const override { return m_pEngine.get(); }

    // What plays, for any thread
    CLoopPlaybackFX const& Engine() const { return *m_pEngine; }
    bool isEmpty() const { return !m_pEngine->hasAudioDataToPlay(); }
    bool isUsingBeats() const { return CtrlValue(kPlayerSync) != 0.0f && m_pEngine->fileReallyHasBeats(); }
    double Length() const { return isUsingBeats() ? m_pEngine->fileTotalBeats() : m_pEngine->fileTotalSeconds(); }
    double CurrentPosition() const;
    double NextPosition() const; // the target of a jump or start that waits; else the current position
    double SecondsOf(double dPosition) const
    {
        return isUsingBeats() ? m_pEngine->BeatsToSeconds(dPosition) : dPosition;
    }
    long Numerator() const // of the bars in which positions are shown
    {
        return m_pEngine->BeatsPerBar(long(CtrlValue(kPlayerNumerator)), long(CtrlValue(kPlayerDenominator)));
    }
    int MeasureAt(double dBeat) const { return int(dBeat + kRounded) / int(Numerator()); }
    TRegion MarkerRegion(double dPosition, bool bBeats) const; // the whole file without markers
    TRegion ShownRegion(double dPosition, bool bBeats) const { return MarkerRegion(dPosition + kRounded, bBeats); }
    int NumMarkers() const;
    std::string MarkerText(long lIndex) const;
    std::string FileName(bool bExtension) const;
    void overviewData(float fStart, float fSpan, int iPoints, float* pPairs) const override;
    void Seek(double dPosition);

    // LoopPlayerSettings.cpp
    using CPlugInShell::OnSetSettings;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    long OnGetUsedFiles(std::vector<CFileRef>& vFiles) override;
    long OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles) override;
    long OnSetUsedFiles(std::vector<CFileRef> const& vFiles, std::vector<CFileRef> const&, bool bRecordOnly) override;
    CAudioDataProvider* OpenDiskStream(CFileRef const& file) override;

    // LoopPlayerEditor.cpp
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;
    void UserIdle() override;
    void PlugInUserDidConnect(long long llUser, bool bIsUserInterface) override;
    void* MakeViewDataSource(VXDSPViewDataSourceType eType) override;
    static void NotificationHandler(void* pShell, unsigned uCode, void*);
    float GetLength() const override { return float(Length()); }
    float GetDisplayLength() const override { return std::min(GetLength(), isUsingBeats() ? 32.0f : 20.0f); }
    KolxRef<__KolxArray> CreateMarkerArray() const; // null without markers

private:
    // The last seek, which others of the group repeat; in beats or seconds
    struct TSeekRecord
    {
        TShared<double> m_dTarget{ -1.0 }, m_dCycleStart{ 0.0 }, m_dCycleEnd{ 0.0 };
        TShared<bool> m_bRelative{ false }, m_bCycle{ false };
        bool IsEmpty() const { return m_dTarget < 0.0 && m_dCycleStart == 0.0 && m_dCycleEnd == 0.0; }
    };
    void Show(long lIndex, float fValue) // if the value is a new one
    {
        if (CtrlValue(lIndex) != fValue)
            SetAndReport(lIndex, fValue, kHintChanged);
    }
    void AddOwnControllers();

    // LoopPlayerControls.cpp
    void ControlChangeInternal(long lIndex, float fValue);
    void SendToGroup(long lIndex, float fValue);
    void StartAt(long lIndex);
    void PlayWithOrWithoutSync();
    void StopPlaying();
    void MasterSeek(double dPosition, bool bRelative = false);
    void SeekAndShow(double dPosition);
    void SeekAs(TSeekRecord const& record);
    void SlaveSeek(CLoopPlayerShell const& sender);
    void RefreshPosition(double dPosition);
    int MarkerAt(TLoopFile const& file, double dPosition) const; // its index, or -1
    void GoToPreviousMarker();
    void GoToNextMarker();
    void ChangeSync(bool bOn);

    void UpdateTimeFaders();
    void ShowButtons();
    void ShowTransport();
    void ShowMarkers();
    void RefreshFaderStates();
    void UpdatePitchFaders();
    void Tell(EShellNews eNews);

    // LoopPlayerSettings.cpp
    struct TMarkers // with length and sample rate of their file, as far as known
    {
        KolxRef<__KolxData> m_pData;
        long m_lFrames = 0;
        double m_dFs = 0.0;
        bool Fit(TLoopFile const& file) const;
    };
    eLooperErrorCodes OpenFile(CFileRef const& file);
    // bTheirs: the markers belong to the file; else they are only taken if they fit it
    eLooperErrorCodes OpenFile(CFileRef const& file, TMarkers const& markers, bool bTheirs);
    void LocateFile(CFileRef file, TMarkers const& markers, bool bTheirs, __KolxDictionary* pDictionary);
    TMarkers GetMarkersOfFile() const;
    bool HandleErrorReturnCode(eLooperErrorCodes eCode);
    void FileOpenUI(char const* pPrompt) { FileOpenUI(pPrompt, TMarkers()); }
    void FileOpenUI(char const* pPrompt, TMarkers const& markers);
    void RemoveFile();
    void RefreshAfterFileLoaded(bool bByUser);
    static int PreviewCB(void* pShell, CFileRef* pFile, eAudioFileDialogFlags eFlags);

    // LoopPlayerEditor.cpp
    void const* GetMarkers() const;
    template <class F> void EditMarkers(double dPosition, F&& edit);
    void TriggerMarkerAction(double dPosition);
    void CheckMarkerEnableState();
    void HandleUINotification(unsigned uCode);
    void MakeGotoMarker();
    bool OnTestDrop(long lTarget, __KolxString const* pPath) const;
    void OnDrop(long lTarget, __KolxString const* pPath);

    static TShared<bool> m_sbWarnedAboutMultipleTempoMarkers; // once is enough
    std::unique_ptr<CLoopPlaybackFX> m_pEngine;
    CFileRef m_File;           // the file that settings name, even if it is missing
    CFileRef m_Told;           // the last setting's file if it can't be played: the user knows of it
    TMarkers m_MissingMarkers; // the markers of a missing file

    TShared<float> m_fFraction{ 0.0f }; // position in the file, playing or not
    TSeekRecord m_Seek;
    // The change at hand has set a position, which the group follows. "Play/Stop" sets none while this player runs.
    TShared<bool> m_bSought{ false };
    TShared<long> m_lMode{ 0 }; // this and the next: the last values, since a change stops the file
    TShared<bool> m_bSync{ false };
    TShared<unsigned> m_uNews{ 0 }; // news that wait for the main thread, a bit for each
    TShared<bool> m_bRefreshEditor{ false }, m_bRedraw{ false }, m_bFileChanged{ false }, m_bPitchWanted{ false };
    eLooperTransportMode m_eLastMode = kLooperStopped;
    float m_fLastDrawn = 0.0f;
    long m_lShownNumerator = 4;
    bool m_bMarkersDisabled = false;

    // Steps from marker to marker
    TShared<double> m_dLastPress{ -1e9 };
    double m_dDoubleClick = 0.35;
    TShared<int> m_iLastMarker{ -1 }, m_iMarkerStep{ 0 };
};
}
