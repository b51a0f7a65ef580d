#pragma once
#include "analysis/pitch/MonoSound.h"
#include "analysis/pitch/MultiPeakAKF.h"

// The pitch of a recording by autocorrelation: one record for each hop, with several periods to choose from. Afterwards
// jumps by octaves are put right with a view to what lies around them. One thread at a time.
class CAKFAnalysisService
{
public:
    using TRecords = std::vector<CMultiPeakData>;

    // Windows of 2^iOrder samples; what lies 40 dB below the level has no pitch
    CAKFAnalysisService(float fFs, int iOrder, float fLevel, int iOverlap);
    // What suits a sample rate: 11 for windows of about 50 ms, one more for each doubling
    static int OrderFor(float fFs, int iOrder) { return iOrder + (fFs > 120000.0f ? 2 : fFs > 60000.0f ? 1 : 0); }

    void ProcessStreaming(float const* pSound, long lFrames, TRecords& records); // adds those that are complete
    // All of it. The progress is told now and then, and answers whether to stop; false then.
    bool Process(TMonoSound const& sound, TRecords& records, std::function<bool(float)> const& fnProgress);

    void CorrectOctaveJumps(TRecords& records) const;
    // Takes clearer records of another service's longer windows, for low pitches. Its hop is a multiple of this one's.
    void Merge(TRecords& records, CAKFAnalysisService const& other, TRecords const& others) const;

    long WindowSize() const { return m_lWindow; }
    long HopSize() const;
    // The sound that a record tells of. A window hears the next note before its middle reaches it, hence not the
    // middle.
    long long PositionOf(long lRecord) const { return (long long)(lRecord)*m_lHop - 3 * m_lWindow / 8; }
    long RecordAt(long long llPosition) const { return long((llPosition + 3 * m_lWindow / 8) / m_lHop); } // or before
    long FirstRecord() const { return 3 * m_lWindow / 8 / m_lHop; } // the one at the start of the sound

    // In samples, as chunks keep it: below 0 where it is only a guess
    static float PeriodOf(CMultiPeakData const& record);

private:
    struct TSegment;
    std::vector<TSegment> FindSegments(TRecords const& records) const;
    void MarkWeak(std::vector<TSegment>& segments) const;
    std::vector<TSegment> Join(std::vector<TSegment> const& segments) const;
    bool IsSuspect(TSegment& segment, bool bBoth) const;

    CProcData m_ProcData;
    CMultiPeakAKF m_Analyzer;
    long m_lWindow, m_lHop;
    long m_lMinSegment; // records; in 50 ms, if 16 windows overlap
    float m_fMaxLag;    // longer periods are not doubted
};
