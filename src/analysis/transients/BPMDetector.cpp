/*
 * Collects transient positions for each detector and derives a tempo from how evenly they are
 * spaced. FollowBeat puts new transients into the histories, CompareIntervals sets the latest
 * interval against longer ones, and intervals that fit add score to candidates kept sorted by
 * rising score. Evaluate then takes the last candidate as the tempo, provided that its lead over
 * the next one is large enough. Until that happens, a row of taps, found by a separate detector,
 * may supply the tempo instead. Transients have to arrive in order of position, since a clear step
 * back drops the histories and all results.
 */
#include "analysis/transients/BPMDetector.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr size_t kMaxHistory = 31, kMaxCandidates = 10, kMaxTaps = 5;
// The best score is held at or below this, so 0.001 times a lead gives a confidence from 0 to 1.
static constexpr int32_t kTopScore = 1000;
static constexpr long kLowestMinBPM = 35, kHighestMinBPM = 70;

// The base class is constructed first, so NumDetectors() can already size the histories.
// m_lHoldCounter copies m_lHoldFrames and therefore has to stay declared behind it.
CBPMDetector::CBPMDetector(CProcData& procData, long lBands, bool bWhole, float fHoldSeconds, bool bRefine)
    : CTransientDetect(procData, lBands, bWhole, fHoldSeconds, bRefine, false), m_vHistories(size_t(NumDetectors())),
      m_vLatest(size_t(NumDetectors())), m_lHistoryAllowance(long(16.0f * procData.m_fFs)),
      m_lHoldFrames(long(2.0f * procData.m_fFs)), m_lHoldCounter(m_lHoldFrames),
      m_TapDetector(procData, 0, true, 0.0f, true, false)
{
    for (CTransients& history : m_vHistories)
        history.reserve(kMaxHistory + 1);
    m_vCandidates.reserve(kMaxCandidates);
    m_vTapHistory.reserve(kMaxTaps);
    m_TapDetector.SetTimeLock(300.0f, 300.0f, 1.0f);
    SetFrequencyRange(100.0f, 5000.0f);
    SetTableParam(0.42f);
    SetTimeLock(150.0f, 70.0f, 1.0f);
}

// The histories and their allowed age stay, so the next transient can be compared with earlier
// ones at once. The range goes back to 70 up to 140, and taps count again.
void CBPMDetector::Reset()
{
    CTransientDetect::Reset();
    m_TapDetector.Reset();
    m_vTapHistory.clear();
    m_bTapMode = true;
    m_fTapBPM = 0.0f;
    m_lTapAlive = 0;
    m_vCandidates.clear();
    m_fBPM = m_fBestBPM = 0.0f;
    m_lConfidence = m_lBestConfidence = 0;
    m_lMinBPM = kHighestMinBPM;
    m_lState = kNoSignal;
    m_lHoldCounter = m_lHoldFrames;
    m_llSamplesProcessed = 0;
}

void CBPMDetector::ResetHistory()
{
    for (CTransients& history : m_vHistories)
        history.clear();
    Reset();
}

// A lead of 1000 needs a candidate with the top score and no other beside it, so hardly any tempo
// found later replaces this one as the best. The current tempo m_fBPM isn't touched.
void CBPMDetector::SetKnownBPM(float fBPM)
{
    m_fBestBPM = fBPM;
    m_lBestConfidence = kTopScore;
}

// ---- Beats

void CBPMDetector::ProcessTransient(const CTransient* pTransient, bool bAdaptive)
{
    if (!GetUsed())
        return;
    if (pTransient) {
        // Only the first slot carries the caller's transient. The others are overwritten so that
        // results of an earlier block don't count along with it.
        std::fill(m_vLatest.begin(), m_vLatest.end(), CTransient{ .m_llPosition = -1 });
        m_vLatest.front() = *pTransient;
        FollowBeat(m_vLatest.data(), m_pProcData.m_lFrames, bAdaptive);
        return;
    }
    // A block may take several steps. The latest transients are handed on after each of them,
    // together with that step's own number of frames.
    for (long lDone = 0; lDone < m_pProcData.m_lFrames;) {
        const long lFrames = ProcessStep(lDone);
        lDone += lFrames;
        for (long l = 0; l < NumDetectors(); ++l)
            m_vLatest[l] = *GetTransient(l, false);
        FollowBeat(m_vLatest.data(), lFrames, bAdaptive);
    }
}

void CBPMDetector::FollowBeat(const CTransient* pLatest, long lFrames, bool bAdaptive)
{
    // An onset may swell in two steps, of which the second may lie before the first
    const int64_t llSwell = int64_t(0.1f * m_pProcData.m_fFs);
    m_llSamplesProcessed += lFrames;
    bool bUpdated = false;
    for (CTransients& history : m_vHistories) {
        const CTransient& latest = *pLatest++;
        // Zero means that the same transient was reported again, a small positive value that it
        // lies just before the last one; both are skipped. Positions in a history therefore rise
        // strictly, and no interval is 0.
        const int64_t llBack = history.empty() ? -1 : history.back().m_llPosition - latest.m_llPosition;
        if (!latest.IsFound() || (llBack >= 0 && llBack < llSwell))
            continue;
        if (llBack > 0) {
            ResetHistory(); // the song was wound back
            return;
        }
        bUpdated |= AddToHistory(history, latest) && CompareIntervals(history, bAdaptive);
    }
    if (bUpdated)
        Evaluate();
    // Evaluate leaves tap mode as soon as it is confident, so a tempo of taps can't overwrite one
    // found from the beat.
    if (m_bTapMode && m_fTapBPM > 0.0f) {
        m_fBPM = m_fTapBPM;
        m_lState = kConfident;
    }
    if (m_lHoldCounter > 0)
        m_lHoldCounter -= lFrames;
}

// Answers whether there is enough to compare
bool CBPMDetector::AddToHistory(CTransients& history, const CTransient& transient)
{
    const auto IsOld = [&](const CTransient& old) {
        return transient.m_llPosition > old.m_llPosition + m_lHistoryAllowance;
    };
    // A history of 31 loses its oldest entry here, so that there are 31 again after the new one is
    // added. Those that lie further back than the allowance, 16 seconds at first, go as well.
    const size_t uTooMany = history.size() < kMaxHistory ? 0 : history.size() - kMaxHistory + 1;
    history.erase(history.begin(), std::find_if_not(history.begin() + long(uTooMany), history.end(), IsOld));
    history.push_back(transient);
    m_lHoldCounter = m_lHoldFrames;
    m_lState = std::max<long>(m_lState, kAnalyzing);
    // Two intervals need three transients.
    return history.size() >= 3;
}

// An interval to an earlier transient gives a tempo if it is 2, 4, 6 or up to 16 times the latest interval
bool CBPMDetector::CompareIntervals(const CTransients& history, bool bAdaptive)
{
    static constexpr double kMostBeats = 17.0, kOffBeat = 0.01;
    float fThreshold = 0.0f;
    if (bAdaptive) {
        for (const CTransient& transient : history)
            fThreshold += transient.m_fStrength;
        // Weak means below 0.6 of the history's mean strength. When not adaptive, the threshold
        // stays at 0.
        fThreshold *= 0.6f / float(history.size());
    }
    const auto IsWeak = [=](const CTransient& transient) { return transient.m_fStrength < fThreshold; };
    const CTransient& newest = history.back();
    // The search skips weak transients and stops short of the oldest one, because something
    // earlier must remain to compare the latest interval with.
    const auto before = std::find_if_not(history.rbegin() + 1, history.rend() - 1, IsWeak);
    if (IsWeak(newest) || before == history.rend() - 1)
        return false;

    bool bUpdated = false;
    const int64_t llBeat = newest.m_llPosition - before->m_llPosition;
    for (auto earlier = before + 1; earlier != history.rend(); ++earlier) {
        const int64_t llInterval = newest.m_llPosition - earlier->m_llPosition;
        // With transients at 0, 1.5 and 2 seconds the latest interval is 0.5 and the whole one 2,
        // which makes 4 beats. The ratio may be off by 1 % of the whole number, here by 0.04.
        const double dBeats = double(llInterval) / double(llBeat), dWhole = std::round(dBeats);
        if (IsWeak(*earlier) || dBeats > kMostBeats || dWhole < 2.0 || std::fmod(dWhole, 2.0) != 0.0 ||
            std::abs(dBeats - dWhole) >= kOffBeat * dWhole)
            continue;
        // The tempo comes from the long interval, in which an error of position weighs less: 4
        // beats in 88200 samples at 44100 Hz give 120.
        const float fBPM = ValidBPM(float(60.0 * double(m_pProcData.m_fFs) * dWhole / double(llInterval)), 3);
        const int32_t i32Score = fBPM > 0.0f ? Score(newest, *earlier, llBeat) : 0;
        if (i32Score == 0)
            continue;
        AddCandidate(fBPM, i32Score);
        LimitScores();
        bUpdated = true;
    }
    return bUpdated;
}

// Strong transients far apart count most
int32_t CBPMDetector::Score(const CTransient& newest, const CTransient& earlier, int64_t llBeat) const
{
    if (NumBands() == 0)
        return 0;
    const double dBeat = double(llBeat) / double(m_pProcData.m_fFs);
    const double dInterval = double(newest.m_llPosition - earlier.m_llPosition) / double(m_pProcData.m_fFs);
    const double dStrengths = (1.0 + double(newest.m_fStrength)) * (1.0 + double(earlier.m_fStrength));
    // For one band, two strengths of 1, a beat of 0.5 s and an interval of 2 s: the root of 4 *
    // 1.5 * 3 is 4.24, and the root of 4240 gives a score of 65.
    return int32_t(std::sqrt(1000.0 / double(NumBands()) * std::sqrt(dStrengths * (1.0 + dBeat) * (1.0 + dInterval))));
}

// ---- Candidates

bool CBPMDetector::IsSame(float fBPM, float fOther) const
{
    return fOther > (1.0f - m_fBPMTolerance) * fBPM && fOther < (1.0f + m_fBPMTolerance) * fBPM;
}

static bool ScoresLess(const auto& a, const auto& b) { return a.m_i32Score < b.m_i32Score; }

void CBPMDetector::AddCandidate(float fBPM, int32_t i32Score)
{
    const auto match = std::find_if(m_vCandidates.begin(), m_vCandidates.end(),
                                    [&](const TBPMCandidate& c) { return IsSame(c.m_fBPM, fBPM); });
    if (match != m_vCandidates.end()) {
        // The old tempo is weighted with the sum that already contains the new score. A score of
        // 100 at 120 BPM, met by 50 at 120.3, becomes 150 at (120 * 150 + 120.3 * 50) / 200 =
        // 120.075.
        const float fOld = float(match->m_i32Score += i32Score), fNew = float(i32Score);
        match->m_fBPM = (match->m_fBPM * fOld + fBPM * fNew) / (fOld + fNew);
        MergeCandidates();
    } else if (m_vCandidates.size() < kMaxCandidates)
        m_vCandidates.push_back({ i32Score, fBPM });
    else
        m_vCandidates.front() = { i32Score, fBPM };
    // Other methods rely on this order: the front is the weakest, which a new tempo replaces when
    // the list is full, and the back is the leader.
    std::sort(m_vCandidates.begin(), m_vCandidates.end(), ScoresLess<TBPMCandidate, TBPMCandidate>);
}

// Merges tempi that have moved so close to each other that they are the same
void CBPMDetector::MergeCandidates()
{
    for (size_t a = 0; a < m_vCandidates.size(); ++a)
        for (size_t b = a + 1; b < m_vCandidates.size(); ++b) {
            TBPMCandidate &first = m_vCandidates[a], &second = m_vCandidates[b];
            if (!IsSame(first.m_fBPM, second.m_fBPM))
                continue;
            const float fSum = float(first.m_i32Score += second.m_i32Score), fSecond = float(second.m_i32Score);
            first.m_fBPM = (first.m_fBPM * fSum + second.m_fBPM * fSecond) / (fSum + fSecond);
            m_vCandidates.erase(m_vCandidates.begin() + long(b));
            a = size_t(-1); // compare all pairs again
            break;
        }
}

// A tempo that leads for long pushes the others out
void CBPMDetector::LimitScores()
{
    // Taking the same amount from all keeps their leads: 40, 300 and 1030 become 10, 270 and 1000.
    // The leader always remains, so the list can't become empty here.
    const int32_t i32Above = m_vCandidates.back().m_i32Score - kTopScore;
    if (i32Above <= 0)
        return;
    for (TBPMCandidate& candidate : m_vCandidates)
        candidate.m_i32Score -= i32Above;
    std::erase_if(m_vCandidates, [](const TBPMCandidate& c) { return c.m_i32Score <= 0; });
}

// A candidate without a rival leads by its whole score.
long CBPMDetector::Margin() const
{
    const size_t u = m_vCandidates.size();
    return u == 0 ? 0 : m_vCandidates[u - 1].m_i32Score - (u > 1 ? m_vCandidates[u - 2].m_i32Score : 0);
}

// Needs at least one candidate, which FollowBeat ensures by calling it only after one was added.
void CBPMDetector::Evaluate()
{
    m_lConfidence = Margin();
    const float fTop = m_vCandidates.back().m_fBPM;
    if (m_lConfidence >= m_lBestConfidence) {
        m_lBestConfidence = m_lConfidence;
        m_fBestBPM = fTop;
    }
    // Too small a lead changes the state only; m_fBPM keeps the tempo found before.
    if (m_lConfidence <= m_lConfidenceThreshold) {
        m_lState = kAnalyzing;
        return;
    }
    m_fBPM = fTop;
    m_lState = kConfident;
    m_bTapMode = false;
    AdjustRange();
}

// Moves the range of tempi, because a tempo near one end would jump between both ends
void CBPMDetector::AdjustRange()
{
    // At 72 BPM and a range from 70 the tempo lies below 77, so the range becomes 63 to 126 and 72
    // has room on both sides. It never starts above 70, so the upper branch only takes back
    // earlier moves down.
    if (m_fBPM < 1.1f * float(m_lMinBPM))
        m_lMinBPM = std::max(long(0.9f * float(m_lMinBPM)), kLowestMinBPM);
    else if (m_fBPM > 1.8f * float(m_lMinBPM))
        m_lMinBPM = std::min(long(1.1f * float(m_lMinBPM)), kHighestMinBPM);
}

// From 70, 400 is halved twice to 100. With only two steps 600 gets no further than 150, which is
// outside, and the answer is 0. The upper end itself doesn't belong to the range.
float CBPMDetector::ValidBPM(float fBPM, int iSteps) const
{
    const float fLeast = float(m_lMinBPM);
    for (int i = 0; i < iSteps && fBPM < fLeast; ++i)
        fBPM *= 2.0f;
    for (int i = 0; i < iSteps && fBPM >= 2.0f * fLeast; ++i)
        fBPM *= 0.5f;
    return fBPM >= fLeast && fBPM < 2.0f * fLeast ? fBPM : 0.0f;
}

float CBPMDetector::GetBPMFromList(const CTransients& transients, float& fConfidence, bool bAdaptive)
{
    ResetHistory();
    for (const CTransient& transient : transients)
        if (transient.IsVisible())
            ProcessTransient(&transient, bAdaptive);
    // The best lead of the whole list counts, not the one at its end.
    fConfidence = 0.001f * float(m_lBestConfidence);
    return m_fBestBPM;
}

float CBPMDetector::GetRhythmness() const
{
    float f = 0.001f * float(Margin());
    // Little sound can't have built up a large lead yet, so it is scaled up: a lead of 300 after 8
    // of 16 seconds gives 0.6.
    if (m_llSamplesProcessed >= 1 && m_llSamplesProcessed < m_lHistoryAllowance)
        f *= float(m_lHistoryAllowance) / float(m_llSamplesProcessed);
    return std::min(f, 1.0f);
}

// ---- Taps

float CBPMDetector::RestartTaps(const CTransient& tap)
{
    m_vTapHistory.assign(1, tap);
    return m_fTapBPM = 0.0f;
}

// Some ways out return 0 but leave m_fTapBPM alone, so FollowBeat goes on using it: no input, no
// tap in this block, or a tap that is too weak. The others clear or replace it.
float CBPMDetector::DetectTapTempo()
{
    static constexpr float kClosest = 0.2f, kFarthest = 3.0f; // seconds
    static constexpr double kOffBeat = 0.1;
    if (!m_bTapMode)
        return m_fTapBPM = 0.0f;
    if (!m_pInput)
        return 0.0f;
    m_TapDetector.SetInput(0, m_pInput);
    m_TapDetector.Process();
    const CTransient tap = *m_TapDetector.GetTransient(0, true);
    if (!tap.IsFound())
        return 0.0f;

    const float fFs = m_pProcData.m_fFs;
    const int64_t llSince = m_vTapHistory.empty() ? 0 : tap.m_llPosition - m_vTapHistory.back().m_llPosition;
    // A pause of over 3 seconds or a jump back by over 0.2 starts a new row with this tap.
    if (m_vTapHistory.empty() || llSince > int64_t(kFarthest * fFs) || llSince < -int64_t(kClosest * fFs))
        return RestartTaps(tap);
    // Too close to the last tap to be a beat of its own: the row stays as it is, but its tempo is
    // dropped.
    if (llSince <= int64_t(kClosest * fFs))
        return m_fTapBPM = 0.0f;

    if (m_vTapHistory.size() >= kMaxTaps)
        m_vTapHistory.erase(m_vTapHistory.begin());
    // Counted before the new tap is added, so this is also the number of intervals in the row.
    const size_t uTaps = m_vTapHistory.size();
    float fSum = 0.0f;
    for (const CTransient& earlier : m_vTapHistory)
        fSum += earlier.m_fStrength;
    if (tap.m_fStrength < 0.5f * fSum / float(uTaps))
        return 0.0f;
    m_vTapHistory.push_back(tap);
    if (uTaps < 2)
        return m_fTapBPM = 0.0f;

    const int64_t llFirst = m_vTapHistory.front().m_llPosition;
    m_lTapAlive = std::max<long>(0, m_pProcData.m_lPosition + m_pProcData.m_lFrames + long(0.1f * fFs) - llFirst);
    // Each distance to the new tap must be within 10 % of a whole number of latest intervals. Taps
    // at 0, 0.5 and 1.2 s give 1.2 / 0.7 = 1.71, too far from 2, and the row starts again.
    for (size_t i = 0; i + 1 < uTaps; ++i) {
        const double dBeats = double(tap.m_llPosition - m_vTapHistory[i].m_llPosition) / double(llSince);
        if (std::abs(std::round(dBeats) / dBeats - 1.0) > kOffBeat)
            return RestartTaps(tap);
    }
    // Taps at 0, 0.5, 1 and 1.5 s are 3 intervals in 1.5 s, which is 120 BPM.
    return m_fTapBPM = ValidBPM(60.0f * fFs * float(uTaps) / float(tap.m_llPosition - llFirst), 2);
}
}
