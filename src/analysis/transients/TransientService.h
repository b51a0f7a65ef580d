#pragma once
#include "analysis/transients/BPMDetector.h"
#include <atomic>
#include <memory>

inline namespace vxdsp {

class CAudioFileIO;
class CFileRef;
class __KolxString;

// The transients of recorded sound, for hosts: one record for every hit or note, its strength, and where to cut before
// it; the tempo; whether the material is percussive. Feed mono sound to Process and end with FinalProcess, or name a
// file. One thread at a time.
class VXDSPTransientService
{
public:
    // Bands up to fHighHz; normalise: strengths and peaks up to 1; borders: files begin and end with a transient.
    // 16 bands, 2 seconds and 5000 Hz are a good start.
    VXDSPTransientService(float fFs, long lBands, float fHoldSeconds, float fHighHz, bool bNormalise, bool bBorders);
    virtual ~VXDSPTransientService();

    // Answers the number of frames so far. pIn null: skips llFrames, and no transient before their end is kept.
    // ppProgress: points to an indicator's identifier, or null.
    long long Process(float const* pIn, long long llFrames, void** ppProgress);
    void ProcessAll(float const* pIn, long long llFrames);
    void FinalProcess();
    void CancelProcess(); // Process does nothing from then on
    bool IsCancelled() const;
    void Init();
    void SetBPMDefaultParams(int iWorker); // sets up a worker as Init does
    void Reset();

    void TapTempoAnalysis(long long llPosition, float const* pIn, long long llFrames);
    CTransients TapTempoList() const; // with tempi in place of strengths

    CTransients GetList() const;
    CTransients* GetListPointer();
    std::vector<CTransients>& GetLists(); // what each band found, and last the whole sound
    void SetList(CTransients& list);
    CTransients& GetNewTrs(bool bEmptyList); // found by Process since the last call; FinalProcess adds none

    float FrequencyLow() const;
    float FrequencyHigh() const;
    float GetBPM() const; // tempi found in sound are 70 to 140: 75 for 150
    float GetMostConfidentBPM(float& fConfidence) const;
    float GetRhythmness() const;
    float MaxSliceFrames() const;
    long Alive();
    CTransient* AverageEnergy(); // the newest transient; its visibility is the mean strength of the last ten
    float TransientNormalisationFactor() const;

    // Lists. Transients closer than a distance to the next one are one event, a bundle.
    bool NextBundle(CTransients& list, CTransient& out, unsigned& uStart, unsigned& uNext, long long llDistance);
    bool NextBundleV1(CTransients& list, CTransient& out, unsigned& uStart, unsigned& uNext, long long llDistance);
    CTransients BundleList(CTransients& list, unsigned uDistance);
    CTransients BundleListV1(CTransients& list, unsigned uDistance);
    void FilterList(CTransients& list);                          // leaves bundles of the visible transients
    void FilterHearing(CTransients& list, float fMs, float fdB); // removes those that louder neighbours drown
    float NormalizeWeights(CTransients& list, float fLeast, float fLargest);
    float NormalizeAmplitudes(CTransients& list, float fLeast, float fLargest);
    float MaxWeightFromList(CTransients& list);
    void CreateHistogram(CTransients& list, unsigned& uBins, float& fThreshold, float fFraction);
    float HistogramAction(CTransients& list, int iUseStored);
    int CompileMaterialType();
    bool IsPercussive(CTransients& list);
    float Percussiveness(CTransients& list, float& fAttackMs);
    float AverageAttackTime(CTransients& list);
    CTransients CreateStrumBundledList(float fSeconds);
    CTransients MergeLists(long lFirst, long lLast);
    void SetTimeScale(double d);
    void TimeScaleList();

    // Transients at times that the caller knows: vHints, in seconds and in order
    long long ProcessWithTimeHints(float* pIn, long long llFrames, std::vector<double>& vHints, bool bLast);
    CTransient TransientFromHint(float* pIn, long long llFrom, long long llTo);
    bool ProvideHintPosition(long long& llPosition, std::vector<double>& vHints);
    bool ProvideHintBorders(float* pIn, long long llFrames, std::vector<double>& vHints, bool bClip, long long& llFrom,
                            long long& llTo);
    unsigned FindSlicePosFromMax(float* pIn, long long llMax);
    void ProcessEnv(float* pIn, float* pOut, long long llFrames);
    void SquashEnvIndices(float* pEnv, unsigned& uStart, unsigned& uEnd, float fFraction);
    unsigned AttackIndex(float* pEnv, unsigned uStart, unsigned uEnd);
    long long NextMinMagnitudeIndex(float* pIn, unsigned uFrames, float fFraction);
    long long PrevMinMagnitudeIndex(float* pIn, unsigned uFrames, float fFraction);
    long long NextZeroCrossing(float* pIn, long long llFrames);
    long long PrevZeroCrossing(float* pIn, long long llFrames);

    // Edits of the markers in an editor. To take a marker out, make its m_fVisibility negative and set kEdited;
    // PlaceTransient at the same position brings it back.
    float SetDefaultVisibility(CTransients& list);
    // Also shows markers that were taken out, and hides added ones. To keep such edits, set m_fVisibility only where
    // IsEdited is false.
    void SetVisibility(CTransients& list, float fThreshold);
    bool ListHasVisibleTransients();
    bool ListIsEdited(CTransients const& list);
    long NextVisibleTransientIndex(CTransients& list, long lPosition, bool bBackwards);
    unsigned IndexOfClosestTr(CTransients& list, long long llPosition, long long llTolerance);
    enum ENearest : int { kStrongest, kClosest, kNearAndStrong };
    // The list's end when there is none. Without bAll nothing behind the list's first hidden one is found.
    CTransient* GetBestWithinTolerance(CTransients& list, long long llPosition, bool bAll, long long llTolerance,
                                       int iMode);
    // The one exactly at llPosition, as DragTransient needs it, but none behind the first hidden one. IndexOfClosestTr
    // finds what a mouse points at.
    CTransient* DragTestTransient(CTransients& list, long long llPosition);
    void DragTransient(CTransients& list, long long llFrom, long long llTo);
    void PlaceTransient(CTransients& list, long long llPosition, bool bMove);
    bool CanModifyVisibility(CTransients& list, int iDirection, long long llFrom, long long llTo);
    long ModifyVisibility(CTransients& list, long lDirection, long lFrom, long lTo);

    // Files. Positions count from the first frame asked for; a count of 0 means all the rest.
    CTransients TransientsFromFile(CFileRef const& file, long long llFirst, long long llCount,
                                   __KolxString const* pTitle, bool* pbCancelled, float* pUnused);
    CTransients TransientsFromFileWithHints(CFileRef const& file, std::vector<double>& vHints);
    CTransients TransientsFromFileWithHintsBlockProcessed(CFileRef const& file, std::vector<double>& vHints);
    void AddBorderTransients(CTransients& list, long long llFrames);
    void AnalyzeTransientEnergiesForFile(CFileRef const& file, CTransients& list);

    // The chunk that keeps transients and tempo in a sound file; 0 is success
    short WriteChunk(CFileRef const& file);
    short WriteChunk(CFileRef const& file, CTransients& list, float fBPM, bool bOnsetFile);
    long ReadChunk(CFileRef const& file, long lLeastVersion); // 1 too old, 2 too short, 3 none or not read
    short DeleteChunk(CFileRef const& file);
    float GetBPMFromList(CTransients& list, float& fConfidence);

private:
    static constexpr long kMaxFrames = 1024;
    static constexpr unsigned kMaxBins = 100;

    struct TFound
    {
        long long m_llTime; // when it was reported
        long m_lDetector;
        CTransient m_Transient;
    };
    // Watches some of the bands, on a thread of its own when there is much to do
    struct TWorker
    {
        TWorker(float fFs, long lBands, float fHoldSeconds) : m_Context(kMaxFrames, fFs, 0.0004f)
        {
            m_pDetector = std::make_unique<CBPMDetector>(m_Context, lBands, true, fHoldSeconds, true);
        }
        CProcData m_Context;
        std::unique_ptr<CBPMDetector> m_pDetector;
        long m_lFirst = 0, m_lLast = 0;
        std::vector<TFound> m_vFound;
    };
    // The part of the whole work that a call of Process does
    struct TShareOfWork
    {
        float At(float fShare) const { return m_fDone + fShare * m_fPart; }
        float m_fDone = 0.0f, m_fPart = 1.0f;
    };
    struct TPercussion
    {
        float m_fStrength = 0.0f, m_fAttackMs = 0.0f;
        bool IsPercussive() const { return m_fStrength > 0.3f && m_fAttackMs < 3.0f; }
    };
    using TNextBundle = bool (VXDSPTransientService::*)(CTransients&, CTransient&, unsigned&, unsigned&, long long);

    long NumDetectors() const { return m_lBands + 1; }
    void StartAnalysis();
    void Analyse(float const* pIn, long long llFrames, unsigned long uProgress);
    void Watch(TWorker& worker, float const* pIn, long long llFrames, long long llPosition);
    void TakeFound(TWorker& worker, long long llTime);
    std::vector<TFound> GatherFound();
    void FollowBeat(std::vector<TFound> const& vFound, long long llEnd);
    void Collect(std::vector<TFound> const& vFound);
    void BundleNew(long long llLimit);
    CTransients MakeBundles(CTransients& list, unsigned uDistance, TNextBundle next);
    TPercussion MeasurePercussion(CTransients const& list) const;
    void TakeMatch(CTransient& transient);
    bool AnalyseFile(CAudioFileIO& io, long long llFirst, long long llCount, unsigned long uProgress);
    void TakeMarks(CFileRef const& file, size_t uMarks, long long llFirst, long long llFrames);
    template <class F> CTransients FromFileWithHints(CFileRef const& file, F&& process);
    void KeepForHints(float const* pIn, long long llFrames);

    float m_fFs, m_fHoldSeconds, m_fHighHz;
    long m_lBands;
    bool m_bNormalise, m_bBorders;
    std::vector<std::unique_ptr<TWorker>> m_vWorkers;
    CBPMDetector* m_pTempo = nullptr; // the first worker's, which follows the beat for all
    long m_lTimeLock;                 // samples in which there is only one event
    long m_lHold;
    std::atomic<int> m_iCancelled{ 0 };
    long long m_llConsumed = 0, m_llSkipTo = 0;

    TShareOfWork m_Progress;

    std::vector<CTransients> m_vBandLists;
    std::vector<CTransient> m_vLatest; // by detector
    CTransients m_Collected;           // of all bands
    unsigned m_uBundleStart = 0, m_uBundleNext = 0;
    CTransients m_List, m_New, m_HandedOut, m_Taps, m_Strums;
    CTransient m_LastBundle{ .m_fStrength = 0.5f };
    float m_fBPM = 0.0f, m_fNormalisation = 1.0f;
    double m_dTimeScale = 1.0;
    float m_fHistogramThreshold = 0.0f;
    unsigned m_auHistogram[kMaxBins] = {};

    // Hints
    size_t m_uHint = 0;
    float m_fEnvelopeRelease;
    long m_lHintPrefix, m_lHintHalfWindow;
    std::vector<float> m_vHintHistory; // the newest 50 ms
};

// The transients that a sound file keeps; none and an unknown material if there are none
CTransients VXDSPTransientServiceReadTransientsFromFileChunk(CFileRef const& file);
}
