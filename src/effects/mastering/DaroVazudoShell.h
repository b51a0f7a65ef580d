#pragma once
#include "effects/mastering/DaroVazudoFX.h"
#include "framework/PlugInShell.h"
#include "platform/Progress.h"

inline namespace vxdsp {

// Automatic mastering as a plug-in: asks the host to play the song, analyses it, and then masters it
class CDaroVazudoShell final : public CPlugInShell
{
public:
    // Properties of Finisher. Graphs are "y", a VXPlugInUserDataCpp_Data of 800 floats from 20 Hz to 20 kHz, evenly
    // spaced in octaves; 1 is 12 dB. The others are one float.
    enum EProperty : long {
        kUserGraph = 1006, // the user's equaliser, and its three bands
        kLowGraph,
        kMidGraph,
        kHighGraph,
        kSumGraph,        // the equaliser that the analysis has found, with the user's if that is on
        kAsksForAnalysis, // 1: too little was played for an analysis, else 0
        kSpectrum,        // a graph, but 1 is 120 dB; announced in each IdleTick
        kStatus,          // 2: it masters, 0: not yet; 1 more if CMusicalContext::bStatus is true
        kProgress         // of the analysis, from 0 to 1
    };
    enum ECommand : long { kResetPeaks = 1000 }; // of the level meters

    CDaroVazudoShell();
    ~CDaroVazudoShell() override;

    // For the editor, on the main thread and after set-up
    bool ApplyMode();
    bool UndefinedMode();
    bool BypassMode();
    bool RecordingMode();
    bool AnalyzeMode(); // also true when the analysis has just ended
    void SetBypassMode();
    void SetRecordMode();
    void SetAnalyzeMode(); // analyses the recording; if it is too short, collects again
    void SetApplyMode();   // nothing happens before there are findings
    void InitiateBounce();
    void AbortBounce();
    void ClearCompAndLCStatus();
    void ActivateReAnalysisButton();
    void DeactivateReAnalysisButton();
    bool ReAnalysisButtonActive();
    void DeactivateLoudnessMeterButtons();
    void ClearGraphData(); // the graphs are drawn again
    void BuildModelMenu(long);
    void InitCookBookFeatures(); // does nothing: the chain always has its usual stages
    void ResetPeakMeters();
    void DefineAllUISMMeters();
    void UndefineAllUISMMeters();
    void GetAndReportNewProcessDelay(); // the host hears of it when it has changed
    static bool Polyglot();             // the process is translated from another processor's code

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override;
    std::vector<int> GetMostImportantParameterIDs() override;
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override;
    long OnSetBypass() override { return EnableReanalysis(false); }
    long OnClrBypass() override { return EnableReanalysis(true); }
    void OnIdle() override;
    void OnCatchUp() override;
    void UserIdle() override;

    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void const* GetSyncValueInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;

private:
    static constexpr auto kStopBounce = TAutoCallbackHint(18);

    void TellProperty(long lProperty) { BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false); }
    long EnableReanalysis(bool b);
    CDaroVazudo& Engine() { return m_pFX->m_Engine; }
    CDaroVazudo::TUserEQ UserEQ() const;
    void ReleaseProgress();
    void TakeAnalysis();
    void GiveUp(); // ends without an analysis; collects again
    void GiveUpForMemory();

    std::unique_ptr<CDaroVazudoFX> m_pFX;
    CSyncValues m_Meters{ this };
    TShared<bool> m_bWanted{ false }, m_bAmountChanged{ true }, m_bGraphsChanged{ false };
    TShared<bool> m_bAnalysed{ false }; // an analysis has ended, and OnIdle hasn't shown it yet
    // Only for the main thread
    bool m_bFirstIdle = false, m_bAsks = false, m_bHostStatus = false, m_bStopped = false;
    long m_lReportedDelay = 0;
    unsigned long m_uProgress = kVXProgressIndicatorEmptyID;
    float m_afGraph[CDaroVazudo::kGraphPoints] = {};
};
}
