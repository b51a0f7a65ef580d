#pragma once
#include "analysis/pitch/MonoSound.h"
#include "analysis/pitch/MultiPeakAKF.h"
#include "platform/FileRef.h"
#include <span>

inline namespace vxdsp {

class CAKFAnalysisService;
class CAudioFileIO;

struct HVTimeMarker
{
    double m_dSeconds = 0.0; // when progress was last reported
};

// One of several analyses of a job, for a caller that runs each on a thread of its own. All share one list: an analysis
// that is cancelled marks every entry, and the others stop.
struct ThreadInfo
{
    CAKFAnalysisService* m_pService = nullptr;
    float const* m_pSamples = nullptr; // mono; null: m_pFile is analysed
    long long m_lNumFrames = 0;
    CAudioFileIO* m_pFile = nullptr;
    int m_iIndex = 0;
    bool m_bCorrectOctaveJumps = false; // the thread corrects them after the analysis
    bool m_bCancel = false;
    std::vector<ThreadInfo>* m_pThreads = nullptr;
};

// The pitch of a recording by autocorrelation: one record for each hop, with several periods to choose from.
// CorrectOctaveJumps then corrects octave errors by comparing neighbouring stretches. One thread at a time.
class CAKFAnalysisService
{
public:
    using TRecords = std::vector<CMultiPeakData>;
    using TProgress = std::function<bool(CFileRef const&, float)>; // true: stop

    // Windows of 2^iOrder samples, 16 of which overlap. Frames more than 40 dB below fLevel, a gain, have no pitch.
    CAKFAnalysisService(int iMaxFrames, int iFs, int iOrder, float fLevel);
    ~CAKFAnalysisService();
    CAKFAnalysisService(CAKFAnalysisService const&) = delete;
    CAKFAnalysisService& operator=(CAKFAnalysisService const&) = delete;
    // The order that suits a sample rate. iOrder: 11 for windows of about 50 ms, one more for each doubling.
    static int OrderFor(float fFs, int iOrder)
    {
        return iOrder + (fFs > 120000.0f ? 2 : fFs > 60000.0f ? 1 : fFs > 30000.0f ? 0 : fFs > 15000.0f ? -1 : -2);
    }

    void SetAnalyzerOverlap(long lOverlap); // rounded down to a power of two, 1 to 16
    void SetProgressBlockAndFileRef(TProgress fnProgress, CFileRef const& file);

    // Analyses a whole sound into m_pResults. Progress goes to the indicator, if there is one, and to the function set
    // above. Channels are summed. pSound null: silence.
    void Process(CAudioFileIO& io, HVTimeMarker& marker, unsigned long uIndicator, std::vector<ThreadInfo>& threads);
    void Process(float const* pSound, long long llFrames, HVTimeMarker& marker, unsigned long uIndicator,
                 std::vector<ThreadInfo>& threads);
    void ProcessNoProgressBar(float const* pSound, long long llFrames, std::vector<ThreadInfo>& threads);
    // The same into other records. fnProgress is called now and then and answers whether to stop; Process then answers
    // false.
    bool Process(TMonoSound const& sound, TRecords& records, std::function<bool(float)> const& fnProgress);
    // For sound that comes in pieces: fills given records, or adds those that are complete
    void Process(float const* pSound, CMultiPeakData* pBegin, CMultiPeakData* pEnd, long lPosition, long lFrames);
    void ProcessStreaming(float const* pSound, TRecords& records, long lPosition, long lFrames);

    void CorrectOctaveJumps(CMultiPeakData* pRecords, long lRecords); // null: those in m_pResults
    // A simpler correction, which only looks at second candidates. CheckSegment corrects between a jump and the jump
    // back; CorrectSegment corrects all, compares the first with the period fLag, and answers the last period.
    void CheckSegment(CMultiPeakData* pBegin, CMultiPeakData* pEnd);
    float CorrectSegment(CMultiPeakData* pBegin, CMultiPeakData* pEnd, float fLag);
    // Replaces records of low pitches by clearer ones of another service, whose windows are longer and whose hop is a
    // multiple of this one's
    bool CheckForMerge() const; // always true
    void Merge(CAKFAnalysisService& other);
    void MergeStreaming(CMultiPeakData* pRecords, long lRecords, CAKFAnalysisService const& other,
                        CMultiPeakData const* pOthers, long lOthers) const;

    long CheckForOptimalNumFrames(long lFrames); // 0: a sound of this length ends with a whole hop
    long WindowSize() const { return m_lWindow; }
    long Latency() const;
    long HopSize() const;
    // The position in the sound that a record stands for: an eighth of a window after the window's middle, because a
    // window hears the next note before its middle reaches it.
    long long PositionOf(long lRecord) const { return (long long)(lRecord)*m_lHop - 3 * m_lWindow / 8; }
    // The record at a position, or the last one before it
    long RecordAt(long long llPosition) const { return long((llPosition + 3 * m_lWindow / 8) / m_lHop); }
    long FirstRecord() const { return 3 * m_lWindow / 8 / m_lHop; } // the one at the start of the sound

    // In samples, as chunks keep it: below 0 where it is only a guess
    static float PeriodOf(CMultiPeakData const& record);

    CMultiPeakData* m_pResults = nullptr; // of the last whole sound
    long m_lNumResults = 0;

private:
    struct TSegment;
    class CReport;
    bool ProcessAll(TMonoSound const& sound, std::function<bool(float)> const& fnProgress);
    std::vector<TSegment> FindSegments(std::span<CMultiPeakData const> records) const;
    void MarkWeak(std::vector<TSegment>& segments) const;
    std::vector<TSegment> Join(std::vector<TSegment> const& segments) const;
    bool IsSuspect(TSegment& segment, bool bEither) const;

    const long m_lMaxFrames;
    CProcData m_ProcData;
    CMultiPeakAKF m_Analyzer;
    long m_lWindow, m_lHop;
    long m_lMinSegment; // in records: 50 ms, if 16 windows overlap
    float m_fMaxLag;    // longer periods are doubted only in short segments
    TRecords m_Results;
    TProgress m_fnProgress;
    CFileRef m_File;
};
}
