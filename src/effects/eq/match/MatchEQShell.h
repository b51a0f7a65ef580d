#pragma once
#include "effects/eq/match/MatchEQ.h"
#include "effects/eq/match/MatchEQParams.h"
#include "framework/PlugInShell.h"
#include "platform/Worker.h"

inline namespace vxdsp {

// Match EQ as a plug-in. Settings and editor properties are files of their own.
class CMatchEQShell final : public CPlugInShell
{
public:
    using enum MatchEQ::EMatchEQParam;
    using enum MatchEQ::EMatchEQView;
    using enum MatchEQ::EMatchEQSpectrumAction;

    // Properties of Match EQ. Positions and heights go from 0 to 1. Up to 20 times a second, PropertyChanged announces
    // kAllGraphs, also if there is nothing new.
    enum EProperty : long {
        // "lines" by a text in Hz: "coPosition"; "labels": "text" and "lineID", the line's text
        kGridX = 1000, // never announced
        kGridY, // the same in dB; labels also have "labelGroupID": "gain" or "analyzer"
        // Floats by channel, 100 for each decade from 20 Hz on. They are heights of a picture of 60 dB; far below 0 is
        // silence. In kModificationGraph and kFilterGraph, 0 is 0 dB, and 0.5 is 30 dB.
        kAnalyzerGraph,
        kReferenceGraph,    // 0 dB everywhere: there is no spectrum yet
        kCurrentGraph,      // the same
        kModificationGraph, // the bell that the mouse draws, as channel 0
        kFilterGraph,       // if channels are linked, the first one has the filter of all, and the others have no bytes
        kAllGraphs,         // by their numbers, those that have changed since they were last asked for
        kReferenceProgress, // of reading a sound file: "active"; "value" from 0 to 1, -1: none is read; "name"
        kCurrentProgress,
        kReferenceFile,         // set to the URL of a sound file: takes its spectrum
        kReferenceFileToDelete, // the same, and deletes the file
        kCurrentFile,
        kCurrentFileToDelete,
        kHostState // 1 or 0: CHost::GetHostState
    };
    enum ENews : long { kNewsModificationCleared = 1002 }; // a new spectrum has undone what was drawn

    CMatchEQShell();
    ~CMatchEQShell() override;

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override { return kNumMatchParams; }
    long GetNumSavedControllers() const override { return kNumSavedMatchParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kMatchLearnCurrent, kMatchAmount }; }
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override;
    float GetPendingTaskProgress() override;
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void OnReset() override { m_pFX->Reset(); }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pWorker->WaitOffline();
        m_pFX->Process(pInfo);
    }
    void OnIdle() override;

    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        return LoadParts(CStoredSetting(pBlob, lSize), kAll);
    }

    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    void UserIdle() override;

private:
    using M = CMatchEQFX;
    enum EPart : unsigned { kParameters = 1, kReferencePart = 2, kCurrentPart = 4, kModificationPart = 8, kAll = 15 };

    void AddFrequency(int iIndex, float fPreset, char const* pName, char const* pShortName, int iFlags,
                      char const* pMin, char const* pMax);
    void AddChannelMenu();
    void AddRules();
    void PassOn(long lRoute);
    void FollowMouse(long lIndex, float fValue);
    float DistanceFromCurve(float fY) const;
    void ActOnSpectrum(long lSpectrum, long lAction);
    void AllowActions();
    void UpdateMatchEQPoints(); // tells editors which curves have changed
    void TellProperty(long lProperty) { BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false); }

    bool LoadParts(CStoredSetting const& setting, unsigned uParts);
    bool LoadSpectrum(CStoredSetting const& setting, long lChunk, long lSpectrum, bool bClear);
    void LoadParameters(CStoredSetting const& setting, bool const (&abHas)[M::kNumSpectra]);
    bool SpectrumFromSetting(long lSpectrum);
    void SpectrumFromSound(long lSpectrum, CFileRef const& file, bool bDelete);

    KolxRef<__KolxDictionary> MakeFreqGrid() const;
    KolxRef<__KolxDictionary> MakeLevelGrid() const;
    KolxRef<__KolxDictionary> MakeGraph(long lProperty);
    KolxRef<__KolxDictionary> MakeProgress(long lSpectrum);

    static constexpr float kRange = 60.0f; // dB that the graph shows

    std::unique_ptr<CMatchEQFX> m_pFX;
    float m_fDecades = 3.0f; // from 20 Hz to Nyquist
    bool m_abIsLFE[M::kMaxChannels] = {};
    std::atomic<uint32_t> m_uWaiting{ 0 }; // bits of the kRoutes whose values other threads have changed
    TShared<bool> m_bLinkChanged{ false }, m_bTopChanged{ false }, m_bActionsChanged{ true };

    // Only for the main thread
    struct TClipboard;
    std::shared_ptr<TClipboard> m_pClipboard; // shared by all Match EQs
    bool m_bCanPaste = false;
    bool m_bReadsFile = false, m_bModifyDone = false, m_bHostState = false;
    double m_dLastUserIdle = -1.0;
    std::string m_sFileName;
    CFileRef m_SettingFile, m_SoundFile;
    std::vector<std::vector<float>> m_vShownFilters; // as the editor has them: one for all channels, or each its own
    long m_lMousePoint = 0, m_lQStart = 0;

    std::unique_ptr<CWorker> m_pWorker; // last, so that it ends first
};
}
