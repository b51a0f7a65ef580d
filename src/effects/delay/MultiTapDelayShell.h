#pragma once
#include "effects/delay/MultiTapDelay.h"
#include "effects/delay/MultiTapRules.h"
#include "framework/PlugInShell.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// The multi-tap delay as a plug-in. MultiTapEditing.cpp has what its buttons do to the taps, MultiTapSettings.cpp its
// settings, MultiTapEditor.cpp what editors ask for.
class CMultiTapDelayShell final : public CPlugInShell
{
public:
    // Properties of Delay Jigsaw. Never announced: ask in each IdleTick.
    enum EProperty : long {
        kPairLength = 1000, // of two steps of the grid, ms
        kRecords,           // whether taps are being recorded
        kSinceRecordStart,  // time since the last recording began, s
        kRecorded,          // how many taps were recorded so far; -1: none are being recorded
        kUsed,              // how many taps are in use
        // What the editor has to draw anew: true once after a change
        kNewSteps, // the grid's steps
        kNewZoom,
        kNewGraph,
        kNewSetting // everything: a setting was loaded
    };
    enum ECommand : long {
        kGridAsked = 1000, // while "Sync to Tempo" is on: sends kGridBegins and each kGridLine, if the grid is new
        kGridAskedAgain    // the next kGridAsked sends them in any case
    };
    enum ENews : long {
        kGridBegins = 1002, // the lines follow
        kGridLine,          // "time" in ms; "index"; "priority", 0: a bar, 1: a beat, 2: an eighth, 3: another step
        kManyChanged,       // a host has called EnableGraphValueSync(true)
        kManyChange,        // many parameters are about to change: show them together
        kRecordingBegins,
        kRecordingTimedOut, // after kRecordingEnded
        kTimesScaled,       // times of taps were doubled or halved
        kAllTapsRecorded,   // before kRecordingEnds
        kRecordingEnds,
        kRecordingEnded
    };

    CMultiTapDelayShell();

    long GetNumControllers() const override { return MultiTap::kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override;
    std::vector<int> GetMostImportantParameterIDs() override { return { MultiTap::kDry, MultiTap::kWet }; }
    bool SupportsEditorViewControllers() override { return true; }
    unsigned GetPeculiarities() const override { return kIsDelay; }
    long SetControlsForBusUsage() override; // only the echoes

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void OnBPMChange(float) override { m_bNewTempo.Exchange(true); }
    void OnIdle() override;
    void OnCatchUp() override;
    void EngineChange(long lIndex, float fValue) override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override { m_pFX->Reset(); }

    CStoredSetting MakeSetting() override;
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

    void const* OnGetProperty(void const* pID) override;
    void Notify(long lCode, void const* pData) override;
    // bOn: editors follow every single value again; false: they wait until many have changed
    bool EnableGraphValueSync(bool bOn, int iID);
    void RequestUpdateTimeEditStepsSize();

private:
    void Tell(ENews e, long lValue = -1);

    long Position(int iIndex) const { return GetController(iIndex)->GetPosition(); }
    // Change a parameter as the plug-in itself, with all rules that follow from it
    void Set(int iIndex, float fValue, long lMode = CCTRLController::kModeRule);
    void SetPosition(int iIndex, long lPosition, long lMode = CCTRLController::kModeRule);
    void SetToDefault(int iIndex, long lMode);

    // Sound
    CMultiTapDelay::TTap ReadTap(long lTap) const;
    void UpdateRegionGate();

    // The buttons
    void AddTapBehindLast();
    void DeleteDisplayedTap();
    void RecordButton(bool bLast, bool bSong);
    void RecordTap(double dSeconds);
    void StartClock();
    double SinceStart(bool bSong) const;
    void EndRecording(bool bFull, bool bTimedOut);
    std::vector<long> CollectTaps(long lMask) const; // by time
    void CopyBetweenTaps(std::vector<long> const& vFrom, std::vector<long> const& vTo);
    void DoAction();
    void ScaleTimes(std::vector<long> const& vTaps, bool bDouble);

    // Settings
    bool IsSurround() const { return NumOutputChannels() > 2; }
    void LoadGlobals(CStoredSetting const& setting, std::initializer_list<int> indices);
    // bStereo, bSurround: whether to take the setting's places in stereo and in surround. Places that aren't taken
    // follow from the others.
    void LoadTap(long lTap, float const* pfValues, long lCount, bool bStereo, bool bSurround);

    void SendGridLines();

    std::unique_ptr<CMultiTapDelay> m_pFX;
    CDEPTapQuantize* m_pQuantize = nullptr; // both rules are owned by the plug-in's list
    CDEPTapOrdering* m_pOrdering = nullptr;
    MultiTap::TMeter m_Meter;
    TShared<bool> m_bNewTempo{ false }, m_bNewGrid{ false }; // editors hear of them in OnCatchUp
    uint32_t m_uChangedTaps = 0;                             // used by the audio thread
    float m_fPlayedBPM = 0.0f;

    static constexpr double kLongestRecording = 10.1; // seconds
    // Tap recording: how many so far (-1: none runs), and when it began, in seconds
    int m_iRecorded = -1;
    double m_dRecordStart, m_dPlayedStart = 0.0; // m_dPlayedStart: value of m_dPlayed
    bool m_bFull = false;                        // the last recording has used all taps
    TShared<double> m_dPlayed{ 0.0 };
    TShared<bool> m_bSongRecords{ false }; // the song's automation has begun the recording
    TShared<bool> m_bFeedbackSuspended{ false };
    std::vector<std::array<long, std::size(MultiTap::kSoundParams)>> m_vCopied;

    // Places of the taps are kept for stereo and for surround: whether they were changed, and whether they are valid
    struct TPans
    {
        TShared<bool> m_bStereoEdited{ false }, m_bSurroundEdited{ false }; // on any thread
        bool m_bStereoValid = true, m_bSurroundValid = false;
    };
    TPans m_Pans;

    // The grid as editors were told last, and flags that they ask for
    MultiTap::TGrid m_SentGrid{ -1.0f, -1.0f };
    long m_lSentNumerator = 0, m_lSentDenominator = 0;
    bool m_bGridAsked = false, m_bStepsChanged = false, m_bZoomRestored = false, m_bGraphRestored = false,
         m_bSettingRestored = false;
};
}
