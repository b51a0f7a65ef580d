/*
 * Runs an autocorrelation analyser over sound, keeps a record of candidate periods for each hop,
 * and then corrects or merges these records. The Process calls for a whole sound in m_pResults
 * meet in ProcessAll, which resets the analyser and reads on half a window past the end; after
 * each block a callback answers whether to stop. Corrections and merges work on finished records
 * alone. The first candidate is the chosen period, so a correction puts another one there.
 * SetAnalyzerOverlap belongs before the analysis, because the count and positions of records
 * follow from m_lHop.
 */
#include "analysis/pitch/AKFAnalysisService.h"
#include "dsp/Units.h"
#include "platform/AudioFileIO.h"
#include "platform/Bundles.h"
#include "platform/Clocks.h"
#include "platform/Progress.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>

inline namespace vxdsp {

using TCandidate = CMultiPeakData::TCandidate;

static float LagOf(CMultiPeakData const& record) { return record.m_aCandidates[0].m_fLag; }

// 44100 Hz and order 11 give a window of 2048, a hop of 128, a shortest segment of 17 records
// (2205 / 128) and a longest doubted period of 600 samples. The lower limit of 4 for iOrder keeps
// the hop at 1 or more. With iMaxFrames 0 the block loops below do nothing, while m_ProcData still
// gets a size of 1.
CAKFAnalysisService::CAKFAnalysisService(int iMaxFrames, int iFs, int iOrder, float fLevel)
    : m_lMaxFrames(std::clamp(long(iMaxFrames), 0L, CGen::kMaxFrames)),
      m_ProcData(std::max(m_lMaxFrames, 1L), float(iFs), 1L), m_Analyzer(m_ProcData),
      m_lWindow(1L << std::clamp(iOrder, 4, CMultiPeakAKF::kMaxOrder)), m_lHop(m_lWindow / 16),
      m_lMinSegment(long(0.05f * float(iFs) / float(m_lHop))), m_fMaxLag(float(iFs) / 73.5f)
{
    static constexpr float kHighestHz = 4000.0f, kGate = 40.0f;
    m_Analyzer.SetMaxFrequency(kHighestHz);
    // A gain of 0.1 is -20 dB, which puts the gate at -60 dB.
    m_Analyzer.m_fLevelGateDB = DbFromGain(fLevel) - kGate;
    m_Analyzer.m_bUseLevelGate = true;
    // Takes the order back from the window, 11 for 2048, so that the limits put on iOrder hold
    // here too.
    m_Analyzer.SetOrder(std::countr_zero(size_t(m_lWindow)));
}

CAKFAnalysisService::~CAKFAnalysisService() = default;

void CAKFAnalysisService::SetAnalyzerOverlap(long lOverlap)
{
    // Limited before the conversion, so a negative overlap becomes 1 and not a huge unsigned
    // number. 12 becomes 8, which makes the hop 256 at a window of 2048.
    const auto uOverlap = std::bit_floor(unsigned(std::clamp(lOverlap, 1L, 16L)));
    m_Analyzer.SetOverlap(int(uOverlap));
    m_lHop = m_lWindow / long(uOverlap);
}

void CAKFAnalysisService::SetProgressBlockAndFileRef(TProgress fnProgress, CFileRef const& file)
{
    m_fnProgress = std::move(fnProgress);
    m_File = file;
}

float CAKFAnalysisService::PeriodOf(CMultiPeakData const& record)
{
    // A period of 200 with a clarity of 0.3 becomes -200. Without a pitch the answer is 100, or
    // -100 if unclear, so the sign can always carry the doubt.
    static constexpr float kNoPeriod = 100.0f, kClear = 0.5f;
    const float fPeriod = LagOf(record) > 0.0f ? LagOf(record) : kNoPeriod;
    return record.m_fClarity < kClear ? -fPeriod : fPeriod;
}

// ---- Analysis

void CAKFAnalysisService::Process(float const* pSound, CMultiPeakData* pBegin, CMultiPeakData* pEnd, long lPosition,
                                  long lFrames)
{
    m_ProcData.BeginBlock(lFrames, lPosition);
    m_Analyzer.SetInput(0, const_cast<float*>(pSound)); // it only reads
    m_Analyzer.SetDataOutput(pBegin, pEnd);
    m_Analyzer.Process();
    // Takes the caller's range away again, so that later calls can't write to records that may be
    // gone by then.
    m_Analyzer.SetDataOutput(nullptr, nullptr);
}

void CAKFAnalysisService::ProcessStreaming(float const* pSound, TRecords& records, long lPosition, long lFrames)
{
    // With m_lMaxFrames 0 the step would be 0 and the loop endless, hence the second condition.
    for (long l = 0; l < lFrames && m_lMaxFrames > 0; l += m_lMaxFrames) {
        m_ProcData.BeginBlock(std::min(m_lMaxFrames, lFrames - l), lPosition + l);
        m_Analyzer.SetInput(0, const_cast<float*>(pSound ? pSound + l : nullptr));
        m_Analyzer.ProcessStreaming(records);
    }
}

bool CAKFAnalysisService::Process(TMonoSound const& sound, TRecords& records,
                                  std::function<bool(float)> const& fnProgress)
{
    const long lAll = sound.m_lFrames + m_lWindow / 2; // until the last window's middle has passed the end
    // Rounds up: 1000 frames, a window of 2048 and a hop of 128 give 2024 / 128, so 16 records.
    // There is room for one more, which the resize below would cut off.
    const auto uRecords = size_t((lAll + m_lHop - 1) / m_lHop);
    records.reserve(uRecords + 1);
    std::vector<float> vBlock(size_t(m_lMaxFrames), 0.0f);
    for (long l = 0; l < lAll && m_lMaxFrames > 0; l += m_lMaxFrames) {
        // With blocks of 512, a sound of 1000 frames is read as 512, 488, 0 and 0 frames. The rest
        // is zeroed each time because vBlock still holds the block before.
        const long lFrames = std::clamp(sound.m_lFrames - l, 0L, m_lMaxFrames);
        std::fill(vBlock.begin() + lFrames, vBlock.end(), 0.0f);
        if (lFrames > 0)
            sound.m_fnRead(vBlock.data(), l, lFrames);
        ProcessStreaming(vBlock.data(), records, l, std::min(m_lMaxFrames, lAll - l));
        if (fnProgress && fnProgress(float(l) / float(lAll)))
            return false;
    }
    records.resize(std::min(records.size(), uRecords));
    return true;
}

// Tells a job's progress now and then, and answers whether to stop
class CAKFAnalysisService::CReport
{
public:
    // Marker and list are references because std::function copies the report: each copy must keep
    // time in the caller's marker and cancel the caller's list.
    CReport(CAKFAnalysisService const& service, HVTimeMarker& marker, unsigned long uIndicator, double dInterval,
            std::vector<ThreadInfo>& threads)
        : m_Service(service), m_Marker(marker), m_uIndicator(uIndicator), m_dInterval(dInterval), m_Threads(threads)
    {}

    bool operator()(float fShare) const
    {
        static constexpr double kIndicatorInterval = 0.25;
        if (IsCancelled(m_Threads))
            return true;
        const bool bIndicator = m_uIndicator != kVXProgressIndicatorEmptyID;
        // An indicator that is due ends the call, so the function waits for a later block.
        // CancelAll answers true and is joined to the test for its effect on the list.
        if (bIndicator && IsDue(m_Marker, kIndicatorInterval))
            return VXSetProgressIndicatorValue(m_uIndicator, fShare, 0.0f) == 1 && CancelAll();
        if (m_Service.m_fnProgress && IsDue(bIndicator ? m_OwnMarker : m_Marker, m_dInterval))
            return m_Service.m_fnProgress(m_Service.m_File, fShare) && CancelAll();
        return false;
    }

    static bool IsCancelled(std::vector<ThreadInfo>& threads)
    {
        // The flags are plain bools shared between threads, hence the atomic access. One marked
        // entry is enough to stop.
        return std::any_of(threads.begin(), threads.end(),
                           [](ThreadInfo& thread) { return std::atomic_ref(thread.m_bCancel).load(); });
    }

private:
    static bool IsDue(HVTimeMarker& marker, double dInterval)
    {
        const double dNow = MonotonicSeconds();
        // The marker moves only when a report is due, so the interval counts from the last report,
        // not from the last question.
        if (dNow - marker.m_dSeconds <= dInterval)
            return false;
        marker.m_dSeconds = dNow;
        return true;
    }
    bool CancelAll() const
    {
        for (ThreadInfo& thread : m_Threads) {
            // The order matters: a thread that finds this entry cancelled finds its octave
            // correction off as well.
            std::atomic_ref(thread.m_bCorrectOctaveJumps).store(false);
            std::atomic_ref(thread.m_bCancel).store(true);
        }
        return true;
    }

    CAKFAnalysisService const& m_Service;
    HVTimeMarker& m_Marker;
    // Time of the function's last call if there is an indicator, too: with a common marker, one of them would always
    // put off the other
    mutable HVTimeMarker m_OwnMarker;
    const unsigned long m_uIndicator;
    const double m_dInterval; // seconds between calls of the function
    std::vector<ThreadInfo>& m_Threads;
};

// Records that a cancelled analysis doesn't reach have no pitch
bool CAKFAnalysisService::ProcessAll(TMonoSound const& sound, std::function<bool(float)> const& fnProgress)
{
    m_Analyzer.Reset();
    m_Results.clear();
    const bool bDone = Process(sound, m_Results, fnProgress);
    // The same count as in Process, now also after a stop. m_pResults is set afterwards because
    // resizing may move the records; pointers to an earlier analysis are no longer valid.
    m_Results.resize(size_t((sound.m_lFrames + m_lWindow / 2 + m_lHop - 1) / m_lHop));
    m_pResults = m_Results.data();
    m_lNumResults = long(m_Results.size());
    return bDone;
}

void CAKFAnalysisService::Process(CAudioFileIO& io, HVTimeMarker& marker, unsigned long uIndicator,
                                  std::vector<ThreadInfo>& threads)
{
    // So short that the function is due at practically every block.
    static constexpr double kInterval = 1e-6;
    VXSetProgressIndicatorInfoText(uIndicator, VXLocalizedKolxString("Pitch Analysis"));
    TMonoSound sound = SoundOfFile(io);
    // The capture copies the old reader before the assignment replaces it. Mean times channels is
    // the sum: 0.5 and 0.3 in stereo are read as 0.4 and become 0.8.
    sound.m_fnRead = [fnMean = sound.m_fnRead, fChannels = float(io.GetNumChannels())](float* p, long lFrom, long l) {
        fnMean(p, lFrom, l);
        Vec::Scale(p, fChannels, p, Vec::TLen(l));
    };
    ProcessAll(sound, CReport(*this, marker, uIndicator, kInterval, threads));
}

static TMonoSound SoundOrSilence(float const* pSound, long long llFrames, float fFs)
{
    // A negative length counts as 0. For null, only the reader is replaced.
    TMonoSound sound = SoundOfBuffer(pSound, long(std::max(llFrames, 0LL)), fFs);
    if (!pSound)
        sound.m_fnRead = [](float* p, long, long l) { std::fill_n(p, l, 0.0f); };
    return sound;
}

void CAKFAnalysisService::Process(float const* pSound, long long llFrames, HVTimeMarker& marker,
                                  unsigned long uIndicator, std::vector<ThreadInfo>& threads)
{
    static constexpr double kInterval = 0.25;
    VXSetProgressIndicatorInfoText(uIndicator, VXLocalizedKolxString("Pitch Analysis"));
    ProcessAll(SoundOrSilence(pSound, llFrames, m_ProcData.m_fFs),
               CReport(*this, marker, uIndicator, kInterval, threads));
    // The middle of each window, counted from the start of the sound: with a window of 2048 and a
    // hop of 128, record 0 gets -1024 and record 8 gets 0. PositionOf answers 256 for record 8, an
    // eighth of a window later.
    for (long l = 0; l < m_lNumResults; ++l)
        m_pResults[l].m_lPosition = l * m_lHop - m_lWindow / 2;
}

void CAKFAnalysisService::ProcessNoProgressBar(float const* pSound, long long llFrames,
                                               std::vector<ThreadInfo>& threads)
{
    // Neither the indicator nor m_fnProgress hears of this analysis; it only stops when an entry
    // of the list is cancelled.
    ProcessAll(SoundOrSilence(pSound, llFrames, m_ProcData.m_fFs),
               [&](float) { return CReport::IsCancelled(threads); });
}

void CAKFAnalysisService::Merge(CAKFAnalysisService& other)
{
    // Needs the results of both services; if either has none, nothing changes.
    MergeStreaming(m_pResults, m_lNumResults, other, other.m_pResults, other.m_lNumResults);
}

void CAKFAnalysisService::MergeStreaming(CMultiPeakData* pRecords, long lRecords, CAKFAnalysisService const& other,
                                         CMultiPeakData const* pOthers, long lOthers) const
{
    static constexpr float kClearer = 0.9f, kLowHz = 120.0f;
    const float fLeastLag = m_ProcData.m_fFs / kLowHz;
    const long lRatio = std::max(other.m_lHop / m_lHop, 1L);
    // Both starts are the records whose window has its middle at the start of the sound. With
    // windows of 2048 and 8192 and hops of 128 and 512, both are 8 and the ratio is 4, so records
    // 8 to 11 are compared with the other's 8, and 12 to 15 with its 9.
    const long lStart = m_lWindow / 2 / m_lHop, lOther = other.m_lWindow / 2 / other.m_lHop;
    for (long l = lStart; l < lRecords && lOther + (l - lStart) / lRatio < lOthers; ++l) {
        CMultiPeakData const& better = pOthers[lOther + (l - lStart) / lRatio];
        // Against a clarity of 0.8, a record of 0.7 is replaced and one of 0.75 stays, as the
        // limit is 0.72. At 44100 Hz the other period must also exceed 367.5 samples.
        if (pRecords[l].m_fClarity < kClearer * better.m_fClarity && LagOf(better) > fLeastLag)
            pRecords[l] = better;
    }
}

// ---- Octaves

// Records between two jumps of the period
struct CAKFAnalysisService::TSegment
{
    size_t m_uFirst, m_uEnd;
    float m_fClarity = 0.0f, m_fLag = 0.0f, m_fMaxClarity = 0.0f; // the first two are means
    long m_lCount = 0;
    bool m_bWeakerThanLast = false, m_bWeakerThanNext = false;
};

std::vector<CAKFAnalysisService::TSegment> CAKFAnalysisService::FindSegments(
    std::span<CMultiPeakData const> records) const
{
    static constexpr float kJump = 1.8877f, kUnclear = 0.4f;
    std::vector<TSegment> segments;
    TSegment sums{ 0, 0 };
    // Turns the sums into means. An unclear segment is dropped, which leaves a gap between the
    // indices of its neighbours; MarkWeak relies on that.
    const auto Close = [&](size_t uEnd) {
        sums.m_uEnd = uEnd;
        sums.m_fClarity /= float(sums.m_lCount);
        sums.m_fLag /= float(sums.m_lCount);
        if (sums.m_fClarity > kUnclear)
            segments.push_back(sums);
        sums = { uEnd, uEnd };
    };
    float fBefore = records.empty() ? 0.0f : LagOf(records.front());
    for (size_t u = 0; u < records.size(); ++u) {
        // From 200, a period of 400 or 100 is a jump and one of 370 is not. Losing the pitch gives
        // a ratio of 0 and cuts; getting it back counts as 1 and doesn't. The first record is
        // compared with itself, so Close doesn't meet an empty segment there.
        const float fLag = LagOf(records[u]), fRatio = fBefore == 0.0f ? 1.0f : fLag / fBefore;
        if (!(fRatio >= 1.0f / kJump && fRatio <= kJump))
            Close(u);
        const float fClarity = std::max(records[u].m_fClarity, 0.0f);
        sums.m_fClarity += fClarity;
        sums.m_fLag += fLag;
        sums.m_fMaxClarity = std::max(sums.m_fMaxClarity, fClarity);
        ++sums.m_lCount;
        fBefore = fLag;
    }
    if (sums.m_lCount > 0)
        Close(records.size() - 1);
    return segments;
}

void CAKFAnalysisService::MarkWeak(std::vector<TSegment>& segments) const
{
    static constexpr float kWeaker = 0.97f;
    for (size_t u = 1; u + 1 < segments.size(); ++u) {
        TSegment &s = segments[u], &last = segments[u - 1], &next = segments[u + 1];
        // Only segments that touch are compared, not those with a dropped one between them. The
        // first and last segment have one neighbour and get no marks here.
        if (last.m_uEnd != s.m_uFirst || s.m_uEnd != next.m_uFirst)
            continue;
        s.m_bWeakerThanLast = s.m_fMaxClarity < kWeaker * last.m_fMaxClarity;
        s.m_bWeakerThanNext = s.m_fMaxClarity < kWeaker * next.m_fMaxClarity;
    }
}

// Whether a segment may be an octave error: a short one always, a high one if the segment before it is stronger; with
// bEither also if the next one is
bool CAKFAnalysisService::IsSuspect(TSegment& segment, bool bEither) const
{
    // The marks are stored in the segment itself: Join reads m_bWeakerThanNext after this call and
    // so finds it set for short ones.
    if (segment.m_lCount < m_lMinSegment)
        segment.m_bWeakerThanLast = segment.m_bWeakerThanNext = true;
    const bool bWeak = segment.m_bWeakerThanLast || (bEither && segment.m_bWeakerThanNext);
    return segment.m_lCount < m_lMinSegment || (segment.m_fLag < m_fMaxLag && bWeak);
}

std::vector<CAKFAnalysisService::TSegment> CAKFAnalysisService::Join(std::vector<TSegment> const& segments) const
{
    // Needs at least one segment; CorrectOctaveJumps calls it with three or more.
    std::vector<TSegment> joined{ segments.front() };
    for (size_t u = 1; u < segments.size(); ++u) {
        TSegment s = segments[u], &last = joined.back();
        // Must come before the test of m_bWeakerThanNext, which it may set. The last segment is
        // asked again each time because it may have grown.
        const bool bLast = IsSuspect(last, true), bThis = IsSuspect(s, false);
        if (!bLast || !bThis || !last.m_bWeakerThanNext) {
            joined.push_back(s);
            continue;
        }
        // Weighted by length: 10 records with period 100 and 30 with 200 give 175. m_lCount
        // changes only after the means, which need the old one.
        const float fLast = float(last.m_lCount), fThis = float(s.m_lCount);
        last.m_fClarity = (last.m_fClarity * fLast + s.m_fClarity * fThis) / (fLast + fThis);
        last.m_fLag = (last.m_fLag * fLast + s.m_fLag * fThis) / (fLast + fThis);
        last.m_fMaxClarity = std::max(last.m_fMaxClarity, s.m_fMaxClarity);
        last.m_lCount += s.m_lCount;
        // If an unclear segment was dropped in between, the joined range covers its records too,
        // though m_lCount leaves them out.
        last.m_uEnd = s.m_uEnd;
    }
    return joined;
}

// Moves the chosen period towards a range: to a candidate within it, or else to the nearest one. If that is chosen
// already, to a multiple or fraction within the range.
static void MoveInto(CMultiPeakData& record, float fLow, float fHigh)
{
    const auto Fits = [=](float fLag) { return fLag >= fLow && fLag < fHigh; };
    TCandidate* const p = record.m_aCandidates;
    TCandidate* const pEnd = p + record.m_iCount;
    // Takes the first that fits, not the nearest. If that is the chosen one, the swap changes
    // nothing.
    TCandidate* const pFits = std::find_if(p, pEnd, [&](TCandidate const& c) { return Fits(c.m_fLag); });
    if (pFits != pEnd) {
        std::swap(*p, *pFits);
        return;
    }
    const float fMiddle = 0.5f * (fLow + fHigh);
    TCandidate* const pNearest = std::min_element(p, pEnd, [=](TCandidate const& a, TCandidate const& b) {
        return std::abs(a.m_fLag - fMiddle) < std::abs(b.m_fLag - fMiddle);
    });
    if (pNearest != pEnd && pNearest != p) {
        *p = *pNearest;
        return;
    }
    // With a range of 189 to 212, a period of 100 is doubled to 200 and one of 600 is divided by
    // 3. If no factor up to 9 fits, the record stays as it is.
    for (TCandidate const& candidate : record.m_aCandidates)
        for (int k = 2; k <= 9; ++k) {
            const float fLag = candidate.m_fLag >= fHigh ? candidate.m_fLag / float(k) : candidate.m_fLag * float(k);
            if (Fits(fLag)) {
                p->m_fLag = fLag;
                return;
            }
        }
}

void CAKFAnalysisService::CorrectOctaveJumps(CMultiPeakData* pRecords, long lRecords)
{
    const bool bGiven = pRecords && lRecords > 0;
    const std::span records(bGiven ? pRecords : m_pResults, size_t(bGiven ? lRecords : m_lNumResults));
    static constexpr float kAround = 1.059f; // a semitone
    std::vector<TSegment> segments = FindSegments(records);
    // A segment is corrected by the ones on both sides, which takes three.
    if (segments.size() < 3)
        return;
    MarkWeak(segments);
    for (TSegment& s : Join(segments)) {
        // The limits keep the records on either side, read next, within the span.
        if (!IsSuspect(s, true) || s.m_uFirst < 2 || s.m_uEnd + 1 >= records.size())
            continue;
        // Periods of 200 and 210 around the segment give a range of about 189 to 222. Segments are
        // handled in order, so the record before may already be corrected.
        const auto [fLow, fHigh] = std::minmax({ LagOf(records[s.m_uFirst - 1]), LagOf(records[s.m_uEnd]) });
        for (size_t u = s.m_uFirst; u < s.m_uEnd; ++u)
            MoveInto(records[u], fLow / kAround, fHigh * kAround);
    }
}

void CAKFAnalysisService::CheckSegment(CMultiPeakData* pBegin, CMultiPeakData* pEnd)
{
    static constexpr float kUp = 1.9f, kDown = 0.526f;
    CMultiPeakData* pFirst = pBegin;
    float fReference = 0.0f, fBefore = pBegin < pEnd ? LagOf(*pBegin) : 0.0f;
    bool abSeen[2] = {}; // jumps down and up
    for (CMultiPeakData* p = pBegin; p < pEnd; fBefore = LagOf(*p++)) {
        const bool bUp = LagOf(*p) > kUp * fBefore;
        if (!bUp && !(LagOf(*p) < kDown * fBefore))
            continue;
        // Has there been a jump the other way? In 200, 200, 400, 400, 200 the third record jumps
        // up and sets the start and the reference 200; the last one jumps back, and the two
        // records of 400 are corrected.
        if (abSeen[!bUp]) {
            CorrectSegment(pFirst, p, fReference);
        } else {
            pFirst = p;
            fReference = fBefore;
        }
        abSeen[bUp] = true;
    }
}

float CAKFAnalysisService::CorrectSegment(CMultiPeakData* pBegin, CMultiPeakData* pEnd, float fLag)
{
    static constexpr float kAround = 0.1f, kUp = 1.9f;
    for (CMultiPeakData* p = pBegin; p < pEnd; ++p) {
        TCandidate &first = p->m_aCandidates[0], &second = p->m_aCandidates[1];
        const float fStep = std::abs(kAround * fLag);
        // With fLag 200, a first candidate of 400 gives way to a second between 180 and 220. A
        // first of 100 doesn't, because 200 is more than 1.9 times as long: only periods that are
        // too long are corrected by an octave.
        if (second.m_fLag <= kUp * first.m_fLag && second.m_fLag >= fLag - fStep && second.m_fLag < fLag + fStep)
            std::swap(first, second);
        // Each record is the reference for the next, so a gliding pitch can be followed.
        fLag = first.m_fLag;
    }
    return fLag;
}

bool CAKFAnalysisService::CheckForMerge() const { return true; }
// Counts the half window that Process reads past the end: with a window of 2048 and a hop of 128,
// 1024 frames leave 0 and 1000 leave 104.
long CAKFAnalysisService::CheckForOptimalNumFrames(long lFrames) { return (m_lWindow / 2 + lFrames) % m_lHop; }
long CAKFAnalysisService::Latency() const { return m_lWindow / 2; }
long CAKFAnalysisService::HopSize() const { return m_lHop; }
}
