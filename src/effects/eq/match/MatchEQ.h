#pragma once
#include "dsp/filters/FFTFilterInt.h"
#include "dsp/filters/FIRFilter.h"
#include "dsp/filters/ResponseDesign.h"
#include "dsp/glide/TakeOver.h"
#include "dsp/spectral/SpectrumAnalyzer.h"
#include "effects/eq/match/FileSpectrum.h"
#include "effects/eq/match/MatchEQGrid.h"

inline namespace vxdsp {

// Gives a sound the average spectrum of another one. Both spectra are learnt from what plays, from files, or handed in;
// their smoothed difference becomes a filter for each channel, which users may modify by hand.
//
// The audio thread calls OnProcess and Reset. Everything else is for any other thread, also while it plays: what
// Coefficients changes has reached the filter when it returns.
class CMatchEQFX : public CBasicFX
{
public:
    static constexpr long kMaxChannels = 16;
    enum ESpectrum : long { kReference, kCurrent, kModification, kNumSpectra };
    enum EParam : long {
        kAnalyzer = 1, kAnalyzerBehind,                 // switches, like the parameters marked so
        kLearn,                                         // ELearn
        kMatch,                                         // switch
        kLink,                                          // 0 to 1
        kSmoothing,                                     // semitones
        kAmount = 8,                                    // percent
        kPhase,                                         // EPhase
        kTrim,                                          // dB from a response's peak: kZeroLatency cuts a quieter end
        kUseModification,                               // switch
        kSelectedChannel,                               // -1: all
        kModify,                                        // EModify
        kBellFreq, kBellQ, kBellGain,                   // Q 0: the gain for all frequencies
        kFadeExtremes,                                  // switch
        kEaseInLow, kEaseInHigh, kEaseOutLow, kEaseOutHigh, // Hz
        kBypassLFE,                                     // switch
        kLimitBoost, kBoostMax, kBoostKnee,             // switch, dB, dB
        kLimitCut, kCutMax, kCutKnee                    // the same for cuts, in positive dB
    };
    enum ELearn : long { kLearnNothing, kLearnReference, kLearnCurrent };
    enum EPhase : long { kLinear, kMinimal, kZeroLatency };
    enum EModify : long { kModifyNothing, kModifyStart, kModifyEnd, kModifyAbort };
    enum EGraph : long {
        kGraphLive, kGraphReference, kGraphCurrent, kGraphFilter, kGraphFilterAll, kGraphBell,
        kProgressReference, kProgressCurrent, kNumGraphs
    };

    // Spectra for SetSpecData and from GetSpecData, in dB
    struct CSpecData
    {
        CSpecData(long lChannels, long lPoints, float const* pHz, float const* const* ppSpectra); // null: zeros
        long m_lChannels, m_lPoints;
        std::vector<float> m_vHz;
        std::vector<float> m_avSpectra[kMaxChannels];
    };

    CMatchEQFX(float fFs, long lChannels, CBasicFXHost* pHost); // std::invalid_argument unless 1 to 16 channels
    ~CMatchEQFX() override;
    void UseSideChain() { m_lNumKeys = m_lNumInputs; } // the reference is learnt from the inputs behind the main ones

    void Coefficients(long lParam, float fValue);
    void SetChannelIsLFE(long lChannel, bool bLFE);
    void Suspend(bool bOn);      // on: changes wait until it is off, as while a setting is loaded
    void UpdateCoeffAndCaches(); // call it after SetSpecData
    long GetDelay() const { return DelayOf(EPhase(m_lPhase.Get())); }
    long DelayOf(EPhase ePhase) const;
    long GetRegionGate() const { return m_lRegionGate; }
    long GetProcessDelay() override { return GetDelay(); }

    // With another number of channels, a single spectrum is used for all channels, and several are averaged. Spectra on
    // another grid are kept but not applied. Answers how many points the grid has, 0 for an unknown set.
    long SetSpecData(long lSet, long lChannels, long lPoints, float const* pHz, float const* const* ppSpectra);
    long SetSpecData(long lSet, CSpecData const& data);
    void ClearSpecData(long lSet) { SetSpecData(lSet, m_lNumInputs, m_Grid.Count(), m_Grid.Hz(), nullptr); }
    std::unique_ptr<CSpecData> GetSpecData(long lSet, bool bRefresh); // never set or learnt: null, with bRefresh zeros
    static bool IsNonZero(float const* const* ppCurves, long lChannels, long lCount);

    // For editors, from the lowest frequency above 0 on. Without a valid channel: the highest value of all channels.
    // Answers the number of points.
    long GetGraphData(long lGraph, long lChannel, float* pOut, long lCapacity);
    long GetNumGraphPoints() const { return m_Grid.Count() - 1; }
    bool IsGraphChanged(long lGraph) const { return m_abGraphChanged[lGraph]; }
    float GraphRelXToFreq(float fX) const;
    float GraphFreqToRelX(float fHz) const;
    bool UsesModification();
    bool IsModificationOutdated(); // made for other spectra: cleared when the match is on again
    bool TakeModificationCleared() { return m_bModificationCleared.Take(); } // by a new spectrum

    // Finds four frequencies for the ease parameters. They lie around the two where the current spectrum falls below
    // its peak by fThreshold, a negative number of dB: fOuter semitones outside and fInner inside.
    void FadeExtremesFromCurrent(float fThreshold, float* pHz, float fOuter, float fInner) const;

    // The main thread: spectra from files
    bool GenerateSpectrumFromAudioFile(long lSet, CFileRef const* pFile, bool bDeleteWhenDone);
    bool IsReadingFile() const { return m_File.IsBusy(); }
    bool DoIdleTasks(); // call it regularly; true when the work on a file has ended

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // One pass over a curve. The width is in semitones; the first point, 0 Hz, stays out of it.
    virtual void Smooth(float fWidth, long lCount, float const* pHz, float const* pIn, float* pOut) const;

protected:
    static float AverageAround(float const* pIn, long lCount, long lPoint, float fHalfWidth);
    float PerSemitone() const { return m_Grid.PerSemitone(); }

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up
    using TCurve = std::vector<float>;
    using TCurves = std::vector<TCurve>; // by channel

    // Used under the lock, in MatchEQCurves.cpp
    struct TSettings
    {
        bool m_bMatch = false, m_bModification = false, m_bFade = false, m_bLimitBoost = false, m_bLimitCut = false;
        float m_fLink = 1.0f, m_fSmoothing = 0.0f, m_fAmount = 1.0f, m_fTrim = -70.0f;
        float m_fBoostMax = 12.0f, m_fBoostKnee = 0.0f, m_fCutMax = 12.0f, m_fCutKnee = 0.0f;
        float m_fBellHz = 1000.0f, m_fBellQ = 1.0f, m_fBellGain = 0.0f;
        long m_lSelected = -1;
        long m_aEase[4] = {}; // points of the grid
    };
    void Set(EParam eParam, float fValue);
    void SetMatch(bool bOn);
    void SetLearn(ELearn eLearn);
    void FinishLearning();
    void Modify(EModify eModify);
    void CommitModification();
    void FindModification();
    void MoveBell();
    void Accept(long lSet);
    void Update();
    void FindDifference();
    void FindFadeWeights();
    void MakeFilterCurves();
    void Limit(TCurve& curve) const;
    void LoadResponses();
    static void Average(TCurves const& curves, TCurve& mean);
    void TellGraph(long lGraph) { m_abGraphChanged[lGraph] = true; }

    // For the audio thread
    void Analyze(float** ppInputs, float** ppOutputs, long lFrames, long lLearning);
    void Filter(TProcessInfo* pInfo);

    CProcData m_ProcData;
    const CMatchEQGrid m_Grid;
    const long m_lOrder; // of the analysis; responses are half as long
    CSpectrumAnalyzer m_Analyzer;
    CFFTFilterInt m_FFTFilter;
    CFIRFilter m_FIRFilter;
    long m_lRegionGate;

    mutable std::mutex m_Mutex; // the audio thread never takes it
    TSettings m_Settings;
    TCurves m_aSpectra[kNumSpectra], m_aSmoothed[2], m_Difference, m_Filters;
    TCurve m_MeanDifference, m_MeanModification, m_Bell, m_Fade; // m_Fade: share of the difference that counts
    float m_fMeanLevel = 0.0f;                                   // mean of the difference, dB
    std::unique_ptr<CSpecData> m_apRecords[kNumSpectra];         // spectra as last handed in or out
    bool m_abChanged[kNumSpectra] = {};                          // spectra that have changed since then
    bool m_abSmooth[2] = {}, m_bNewDifference = false, m_bNewResponses = true, m_bSpectrumLearned = false;
    bool m_bSuspended = false, m_bHasModification = false, m_bModifies = false, m_bFirstMoveClears = false;
    bool m_bFreshModification = false;  // handed in since the last update
    bool m_bParkedModification = false; // comes back with the match
    CResponseDesign m_Design;
    TCurve m_Magnitudes, m_Scratch;
    TCurves m_Responses, m_Bins;

    // Shared with the audio thread
    TShared<long> m_lPhase{ kLinear }, m_lLearning{ -1 }; // m_lLearning: an ESpectrum, -1: none
    TShared<bool> m_bAnalyzer{ true }, m_bAnalyzerBehind{ false }, m_bBypassLFE{ false }, m_abLFE[kMaxChannels];
    TShared<bool> m_bHasLearnt{ false }; // there is an average of what is being learnt
    TShared<bool> m_abGraphChanged[kNumGraphs], m_bModificationCleared{ false };

    // Only for the audio thread
    long m_lFilter = 0; // 0: m_FFTFilter, with latency; 1: m_FIRFilter, without
    CTakeOver m_NewFilter;
    std::vector<float> m_vOld; // output of the other filter while the new one takes over
    bool m_bAnalyzes = false;

    long m_lFileSpectrum = -1; // the ESpectrum that a file is read for; -1: none
    CFileSpectrum m_File;
};

// For automatic mastering: low frequencies are smoothed half as much
class CMatchEQAMFX final : public CMatchEQFX
{
public:
    using CMatchEQFX::CMatchEQFX;
    void Smooth(float fWidth, long lCount, float const* pHz, float const* pIn, float* pOut) const override;
};
}
