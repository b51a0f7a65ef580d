#include "analysis/pitch/AKFAnalysisService.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

static constexpr long kMaxFrames = 4096;
using TCandidate = CMultiPeakData::TCandidate;

static float LagOf(CMultiPeakData const& record) { return record.m_aCandidates[0].m_fLag; }

CAKFAnalysisService::CAKFAnalysisService(float fFs, int iOrder, float fLevel, int iOverlap)
    : m_ProcData(kMaxFrames, fFs, 1L), m_Analyzer(m_ProcData), m_lWindow(1L << iOrder), m_lHop(m_lWindow / iOverlap),
      m_lMinSegment(long(0.05f * fFs / float(m_lWindow / 16))), m_fMaxLag(fFs / 73.5f)
{
    static constexpr float kHighestHz = 4000.0f, kGate = 40.0f;
    m_Analyzer.SetOverlap(iOverlap);
    m_Analyzer.SetMaxFrequency(kHighestHz);
    m_Analyzer.m_fLevelGateDB = DbFromGain(fLevel) - kGate;
    m_Analyzer.m_bUseLevelGate = true;
    m_Analyzer.SetOrder(iOrder);
}

float CAKFAnalysisService::PeriodOf(CMultiPeakData const& record)
{
    static constexpr float kNoPeriod = 100.0f, kClear = 0.5f;
    const float fPeriod = LagOf(record) > 0.0f ? LagOf(record) : kNoPeriod;
    return record.m_fClarity < kClear ? -fPeriod : fPeriod;
}

// ---- Analysis

void CAKFAnalysisService::ProcessStreaming(float const* pSound, long lFrames, TRecords& records)
{
    for (long l = 0; l < lFrames; l += kMaxFrames) {
        m_ProcData.BeginBlock(std::min(kMaxFrames, lFrames - l), l);
        m_Analyzer.SetInput(0, const_cast<float*>(pSound + l)); // it only reads
        m_Analyzer.ProcessStreaming(records);
    }
}

bool CAKFAnalysisService::Process(TMonoSound const& sound, TRecords& records,
                                  std::function<bool(float)> const& fnProgress)
{
    const long lAll = sound.m_lFrames + m_lWindow / 2; // until the last window's middle has passed the end
    std::vector<float> vBlock(kMaxFrames);
    for (long l = 0; l < lAll; l += kMaxFrames) {
        const long lFrames = std::clamp(sound.m_lFrames - l, 0L, kMaxFrames);
        std::fill(vBlock.begin() + lFrames, vBlock.end(), 0.0f);
        if (lFrames > 0)
            sound.m_fnRead(vBlock.data(), l, lFrames);
        ProcessStreaming(vBlock.data(), std::min(kMaxFrames, lAll - l), records);
        if (fnProgress && fnProgress(float(l) / float(lAll)))
            return false;
    }
    records.resize(std::min(records.size(), size_t((lAll + m_lHop - 1) / m_lHop)));
    return true;
}

void CAKFAnalysisService::Merge(TRecords& records, CAKFAnalysisService const& other, TRecords const& others) const
{
    static constexpr float kClearer = 0.9f, kLowHz = 120.0f;
    const float fLeastLag = m_ProcData.m_fFs / kLowHz;
    const long lRatio = std::max(other.m_lHop / m_lHop, 1L);
    const long lStart = m_lWindow / 2 / m_lHop, lOther = other.m_lWindow / 2 / other.m_lHop;
    for (long l = lStart; l < long(records.size()) && lOther + (l - lStart) / lRatio < long(others.size()); ++l) {
        CMultiPeakData const& better = others[lOther + (l - lStart) / lRatio];
        if (records[l].m_fClarity < kClearer * better.m_fClarity && LagOf(better) > fLeastLag)
            records[l] = better;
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

std::vector<CAKFAnalysisService::TSegment> CAKFAnalysisService::FindSegments(TRecords const& records) const
{
    static constexpr float kJump = 1.8877f, kUnclear = 0.4f;
    std::vector<TSegment> segments;
    TSegment sums{ 0, 0 };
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
        if (last.m_uEnd != s.m_uFirst || s.m_uEnd != next.m_uFirst)
            continue;
        s.m_bWeakerThanLast = s.m_fMaxClarity < kWeaker * last.m_fMaxClarity;
        s.m_bWeakerThanNext = s.m_fMaxClarity < kWeaker * next.m_fMaxClarity;
    }
}

// A short segment always is, a high one when its neighbours are stronger
bool CAKFAnalysisService::IsSuspect(TSegment& segment, bool bEither) const
{
    if (segment.m_lCount < m_lMinSegment)
        segment.m_bWeakerThanLast = segment.m_bWeakerThanNext = true;
    const bool bWeak = segment.m_bWeakerThanLast || (bEither && segment.m_bWeakerThanNext);
    return segment.m_lCount < m_lMinSegment || (segment.m_fLag < m_fMaxLag && bWeak);
}

std::vector<CAKFAnalysisService::TSegment> CAKFAnalysisService::Join(std::vector<TSegment> const& segments) const
{
    std::vector<TSegment> joined{ segments.front() };
    for (size_t u = 1; u < segments.size(); ++u) {
        TSegment s = segments[u], &last = joined.back();
        const bool bLast = IsSuspect(last, true), bThis = IsSuspect(s, false);
        if (!bLast || !bThis || !last.m_bWeakerThanNext) {
            joined.push_back(s);
            continue;
        }
        const float fLast = float(last.m_lCount), fThis = float(s.m_lCount);
        last.m_fClarity = (last.m_fClarity * fLast + s.m_fClarity * fThis) / (fLast + fThis);
        last.m_fLag = (last.m_fLag * fLast + s.m_fLag * fThis) / (fLast + fThis);
        last.m_fMaxClarity = std::max(last.m_fMaxClarity, s.m_fMaxClarity);
        last.m_lCount += s.m_lCount;
        last.m_uEnd = s.m_uEnd;
    }
    return joined;
}

// Chooses a period between two limits: another candidate, or a multiple or fraction of one
static void MoveInto(CMultiPeakData& record, float fLow, float fHigh)
{
    const auto Fits = [=](float fLag) { return fLag >= fLow && fLag < fHigh; };
    TCandidate* const p = record.m_aCandidates;
    TCandidate* const pEnd = p + record.m_iCount;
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
    for (TCandidate const& candidate : record.m_aCandidates)
        for (int k = 2; k <= 9; ++k) {
            const float fLag = candidate.m_fLag >= fHigh ? candidate.m_fLag / float(k) : candidate.m_fLag * float(k);
            if (Fits(fLag)) {
                p->m_fLag = fLag;
                return;
            }
        }
}

void CAKFAnalysisService::CorrectOctaveJumps(TRecords& records) const
{
    static constexpr float kAround = 1.059f; // a semitone
    std::vector<TSegment> segments = FindSegments(records);
    if (segments.size() < 3)
        return;
    MarkWeak(segments);
    for (TSegment& s : Join(segments)) {
        if (!IsSuspect(s, true) || s.m_uFirst < 2 || s.m_uEnd + 1 >= records.size())
            continue;
        const auto [fLow, fHigh] = std::minmax({ LagOf(records[s.m_uFirst - 1]), LagOf(records[s.m_uEnd]) });
        for (size_t u = s.m_uFirst; u < s.m_uEnd; ++u)
            MoveInto(records[u], fLow / kAround, fHigh * kAround);
    }
}

long CAKFAnalysisService::HopSize() const { return m_lHop; }
