/*
 * Repairs a pitch track that has one note number per hop. pitchTrackErrorCorrection finds the
 * track's centre, bridges the gaps between notes, looks for steady runs, corrects groups of runs
 * that are reliable enough and fills what remains at the end. The order matters: each step reads
 * what earlier ones left in m_vPitch, m_vRuns and m_Track. The last function takes the track from
 * events and writes the corrected values back into them.
 */
#include "analysis/pitch/PitchCorrection.h"
#include "analysis/pitch/PitchResults.h"
#include "analysis/pitch/PitchTrackTools.h"
#include "platform/Transients.h"
#include <algorithm>
#include <cmath>
#include <map>

inline namespace vxdsp {

static constexpr float kFallback = 60.0f;

// Another thread may write it
static bool IsSet(bool const& b) { return __atomic_load_n(&b, __ATOMIC_RELAXED); }

// The index at a share of a sorted list, at most the last one: 0.35 of 20 values gives 7. An empty
// list gives 0 as well, so callers must have a value there.
static size_t Share(double d, size_t uCount)
{
    return std::min(size_t(std::lround(d * double(uCount))), uCount - std::min<size_t>(uCount, 1));
}

namespace {
// Works on its own copy of the pitch, but refers to the measured values, the doubts and the cancel
// flag, which must outlive it. Both lists need one value per frame.
class CTrackCorrection
{
public:
    CTrackCorrection(std::vector<float> const& vPitch, std::vector<float> const& vUnreliable, long lHop, float fFs,
                     CTransients const& onsets, bool const& bCancelled)
        : m_vMeasured(vPitch), m_vUnreliable(vUnreliable), m_vPitch(vPitch), m_iFrames(int(vPitch.size())),
          m_lHop(lHop), m_fFramesPerUnit(FramesPerUnit(double(lHop) / double(fFs))), m_bCancelled(bCancelled)
    {
        m_Track.m_dHop = double(lHop) / double(fFs);
        // The largest step that still counts as smooth shrinks as frames get denser: 4 frames per
        // unit allow 1.0, 16 allow 0.5.
        m_Track.m_dJump = 2.0 / std::sqrt(double(m_fFramesPerUnit));
        for (CTransient const& onset : onsets)
            m_Track.m_vOnsets.push_back(float(onset.m_llPosition) / float(lHop));
    }

    bool FindCentre(); // false: there is no pitch at all
    void BridgeNotes(CPliantPitchEvents const& notes);
    bool FindRuns(); // false: cancelled, or none
    void Describe();
    void CorrectGroups();
    void FillTail();

    // Valid only after FillTail, which may set the fallback; ModeNote also needs the runs.
    int Note() const { return m_iPreviousEnd > 0 ? ModeNote() : m_iFallback; }
    std::vector<float> const& Pitch() const { return m_vPitch; }

private:
    struct TRun
    {
        // The length counts steps, so End is the last frame itself: start 10 and length 5 cover
        // frames 10 to 15.
        int m_iStart, m_iLength;
        int End() const { return m_iStart + m_iLength; }
    };
    struct TEdges
    {
        int m_iLeft, m_iRight;
    };
    float At(int i) const { return m_vPitch[i]; }
    float Step(int i) const { return std::abs(At(i) - At(i - 1)); }
    bool IsInRange(float f) const { return double(f) > m_Track.m_dLow && double(f) < m_Track.m_dHigh; }
    void Bridge(int iFrom, int iTo, double dJitter)
    {
        smoothF0Section(iFrom, iTo, m_vPitch, m_Track.m_vOnsets, dJitter, false);
    }
    TEdges EdgesOf(CPliantPitchEvent const& note, int iPrevious, int iNext) const;
    void ScanForRuns(double dWidth, double dJump, int iLeast);
    double MeasureJitter() const;
    double MeasureSteadyShare() const;
    double UncoveredShare() const;
    float AnchorValue() const;
    bool IsAccepted(int iStart, int iEnd, int iMinLength) const;
    std::vector<std::pair<int, int>> CountNotes() const; // how often, which; the most frequent one first
    int ModeNote() const { return CountNotes().front().second; }

    std::vector<float> const &m_vMeasured, &m_vUnreliable;
    std::vector<float> m_vPitch;
    int m_iFrames;
    long m_lHop;
    float m_fFramesPerUnit;
    bool const& m_bCancelled;
    TTrackCharacter m_Track;
    double m_dCentre = 0.0;
    std::vector<TRun> m_vRuns; // steady stretches
    std::vector<float> m_vRunValues;
    double m_dUncovered = 0.0;
    int m_iPreviousEnd = -1; // of the last stretch that was accepted
    int m_iFallback = 60;
};
} // namespace

// ---- Steps in order

bool CTrackCorrection::FindCentre()
{
    std::vector<float> vVoiced;
    for (size_t u = 0; u < m_vMeasured.size(); ++u)
        if (m_vUnreliable[u] < 1.0f)
            vVoiced.push_back(m_vMeasured[u]);
    // With 70 % reliable frames or fewer, the reliable ones say too little about the track, and
    // all frames count.
    if (10 * vVoiced.size() <= 7 * m_vMeasured.size())
        vVoiced = m_vMeasured;
    std::sort(vVoiced.begin(), vVoiced.end());
    if (vVoiced.size() < 3 || !(vVoiced.back() > 0.0f))
        return false;
    // Values up to 0 mean no pitch. The check above guarantees that at least one value remains.
    vVoiced.erase(vVoiced.begin(), std::upper_bound(vVoiced.begin(), vVoiced.end(), 0.0f));
    m_dCentre = double(vVoiced[Share(0.35, vVoiced.size())]);
    // Only a first range around the centre; ScanForRuns widens it to take in the runs.
    m_Track.m_dLow = m_dCentre - 0.5;
    m_Track.m_dHigh = m_dCentre + 0.5;
    return true;
}

// The first and last frame of a note: inwards to a pitch near its median, then outwards as long as the pitch moves
// smoothly
CTrackCorrection::TEdges CTrackCorrection::EdgesOf(CPliantPitchEvent const& note, int iPrevious, int iNext) const
{
    static constexpr float kFar = 5.0f;
    const auto FrameOf = [&](long long llPosition) {
        return int(std::clamp<long long>(llPosition / m_lHop, 0, m_iFrames - 1));
    };
    const int iStart = FrameOf(note.Position()), iEnd = FrameOf(note.End());
    const int iMiddle = FrameOf(note.Position() + note.Length() / 2);
    // The end is raised to at least iStart + 1, so that even the shortest note has a frame for its
    // median.
    const float fMedian = MedianOf(m_vPitch, size_t(iStart), size_t(std::max(iEnd, iStart + 1)));
    TEdges edges{ iStart, iEnd };
    while (std::abs(At(edges.m_iLeft) - fMedian) > kFar && edges.m_iLeft < iMiddle)
        ++edges.m_iLeft;
    // Step looks one frame back. iPrevious is at least 0, so this stays inside the track, and the
    // note can't grow past the right edge of the one before.
    while (edges.m_iLeft > iPrevious && double(Step(edges.m_iLeft)) < m_Track.m_dJump)
        --edges.m_iLeft;
    while (std::abs(At(edges.m_iRight) - fMedian) > kFar && edges.m_iRight > iMiddle)
        --edges.m_iRight;
    while (edges.m_iRight < iNext && double(Step(edges.m_iRight + 1)) < m_Track.m_dJump)
        ++edges.m_iRight;
    return edges;
}

void CTrackCorrection::BridgeNotes(CPliantPitchEvents const& notes)
{
    // Fixed, because the track's own jitter is only measured later, in Describe.
    static constexpr double kJitter = 0.3;
    std::vector<TEdges> vEdges;
    int iPrevious = 0;
    for (size_t u = 0; u < notes.size(); ++u) {
        const bool bLast = u + 1 == notes.size();
        // A note may grow up to the frame before the next one: if that starts at 10240 with a hop
        // of 512, which is frame 20, the limit is 19.
        const int iNext = bLast ? m_iFrames - 1 : int(notes[u + 1]->Position() / m_lHop) - 1;
        vEdges.push_back(EdgesOf(*notes[u], iPrevious, std::min(iNext, m_iFrames - 1)));
        iPrevious = vEdges.back().m_iRight;
    }
    if (vEdges.empty())
        return;
    // Starts only when all edges are known, since bridging changes the pitches from which EdgesOf
    // takes its medians and steps.
    Bridge(0, vEdges.front().m_iLeft, kJitter);
    for (size_t u = 0; u + 1 < vEdges.size(); ++u)
        Bridge(vEdges[u].m_iRight, vEdges[u + 1].m_iLeft, kJitter);
    Bridge(vEdges.back().m_iRight, m_iFrames - 1, kJitter);
}

// Steady stretches; when there are none, less steady ones
bool CTrackCorrection::FindRuns()
{
    static constexpr double kWidest = 20000.0;
    int iLeast = int(5.0f * m_fFramesPerUnit);
    // Each failed round widens the band by a fifth, allows steps half as large again and asks for
    // one frame less, down to 2. There are at most 38 rounds. The relaxed m_dJump stays in force
    // for all later steps, so they judge the track by the standard that found its runs.
    for (double dWidth = 21.0; m_vRuns.empty() && dWidth < kWidest; dWidth *= 1.2) {
        if (IsSet(m_bCancelled))
            return false;
        ScanForRuns(dWidth, m_Track.m_dJump, iLeast);
        if (m_vRuns.empty())
            m_Track.m_dJump *= 1.5;
        iLeast -= m_vRuns.empty() && iLeast > 2;
    }
    return !m_vRuns.empty();
}

void CTrackCorrection::ScanForRuns(double dWidth, double dJump, int iLeast)
{
    int iStart = -1;
    for (int i = 1; i < m_iFrames; ++i) {
        // A frame too far from the centre or a large step ends the stretch; the next smooth step
        // begins a new one at the frame before it.
        if (std::abs(double(At(i)) - m_dCentre) >= dWidth || double(Step(i)) >= dJump + 0.5) {
            iStart = -1;
            continue;
        }
        if (iStart < 0)
            iStart = i - 1;
        const int iLength = i - iStart;
        if (iLength < std::max(iLeast, 1))
            continue;
        // A stretch becomes a run once it is long enough, and the values skipped so far are added
        // then. With iLeast 5 and start 10 this happens at frame 15: 11 to 14 are inserted, and 15
        // follows below. Later frames only extend the run.
        if (m_vRuns.empty() || m_vRuns.back().m_iStart != iStart) {
            m_vRuns.push_back({ iStart, 0 });
            m_vRunValues.insert(m_vRunValues.end(), m_vPitch.begin() + iStart + 1, m_vPitch.begin() + i);
        }
        m_vRuns.back().m_iLength = iLength;
        m_vRunValues.push_back(At(i));
    }
    // The track's range includes all pitches in runs
    for (const float f : m_vRunValues) {
        m_Track.m_dLow = std::min(m_Track.m_dLow, double(f));
        m_Track.m_dHigh = std::max(m_Track.m_dHigh, double(f));
    }
}

// Needs the runs and the range from FindRuns. CorrectGroups relies on the measures taken here.
void CTrackCorrection::Describe()
{
    m_dUncovered = UncoveredShare();
    m_Track.m_dJitter = MeasureJitter();
    m_Track.m_dSteadyShare = MeasureSteadyShare();
    float fLast = AnchorValue();
    // Gaps take the pitch before them, and leading ones the anchor: 0, 57, 0, 58 with anchor 56
    // becomes 56, 57, 57, 58.
    for (float& f : m_vPitch)
        fLast = f = f < 1.0f ? fLast : f;
}

double CTrackCorrection::UncoveredShare() const
{
    int iCovered = 0;
    for (TRun const& run : m_vRuns)
        iCovered += run.m_iLength;
    return double(m_iFrames - iCovered) / double(m_iFrames);
}

// The pitch at the calmest place near the first run's start
float CTrackCorrection::AnchorValue() const
{
    int iBest = std::max(m_vRuns.front().m_iStart - int(5.0f * m_fFramesPerUnit), 0), iLeastStep = 1 << 30;
    // Stops after two frames in a row without a calmer step. Steps are compared as whole numbers,
    // so 0.4 and 0.1 are equal and the earlier place wins.
    for (int i = iBest, iWorse = 0; i + 1 < m_iFrames && iWorse < 2; ++i)
        if (const int iStep = int(Step(i + 1)); iStep < iLeastStep) {
            iLeastStep = iStep;
            iBest = i;
            iWorse = 0;
        } else
            ++iWorse;
    return At(iBest);
}

// How much the measured pitch trembles, from 0 to 1, without its worst tenth
double CTrackCorrection::MeasureJitter() const
{
    std::vector<float> vSteps;
    for (size_t u = 1; u < m_vMeasured.size(); ++u) {
        const float fStep = std::abs(m_vMeasured[u] - m_vMeasured[u - 1]);
        // Jumps and frames outside the range are errors rather than trembling, so they don't
        // count.
        if (IsInRange(m_vMeasured[u]) && IsInRange(m_vMeasured[u - 1]) && double(fStep) < m_Track.m_dJump)
            vSteps.push_back(fStep);
    }
    std::sort(vSteps.begin(), vSteps.end());
    vSteps.resize(size_t(std::lround(0.9 * double(vSteps.size()))));
    // Without a single usable step the track counts as fully jittery.
    if (vSteps.empty())
        return 1.0;
    double dSum = 0.0;
    for (const float f : vSteps)
        dSum += double(f);
    // The mean step per second, relative to 30: a mean of 0.15 at a hop of 0.01 s gives 0.5.
    return std::min(dSum / double(vSteps.size()) / m_Track.m_dHop / 30.0, 1.0);
}

double CTrackCorrection::MeasureSteadyShare() const
{
    const int iLong = int(8.0f * m_fFramesPerUnit);
    int iInRange = 0, iSteady = 0, iLength = 0;
    float fFirst = 0.0f;
    // Runs one past the last frame, so that a stretch reaching the end is closed and counted too.
    for (size_t u = 1; u <= m_vMeasured.size(); ++u) {
        const bool bInRange = u < m_vMeasured.size() && IsInRange(m_vMeasured[u]);
        // Compared with the stretch's first value and not with the previous one, so a slow glide
        // ends it as well.
        if (bInRange && iLength > 0 && std::abs(m_vMeasured[u] - fFirst) < 0.5f) {
            ++iLength;
        } else {
            iSteady += iLength >= iLong ? iLength : 0;
            iLength = bInRange;
            fFirst = bInRange ? m_vMeasured[u] : 0.0f;
        }
        iInRange += bInRange;
    }
    return iInRange > 0 ? double(iSteady) / double(iInRange) : 0.0;
}

// ---- Groups of runs

// Frames from iStart to iEnd: long, sure and calm enough to build on?
bool CTrackCorrection::IsAccepted(int iStart, int iEnd, int iMinLength) const
{
    const double dJumps =
        computePropLargeJumps(iStart, iEnd, m_vMeasured, m_Track.m_dLow, m_Track.m_dHigh, m_Track.m_dJump);
    const int iLast = std::min(iEnd, m_iFrames - 1);
    std::vector<float> vDoubts(m_vUnreliable.begin() + iStart, m_vUnreliable.begin() + iLast + 1);
    std::sort(vDoubts.begin(), vDoubts.end());
    // The doubt that about 15 % of the frames stay below. Under 0.5 it shows that at least some of
    // them are reliable.
    const float fDoubt = vDoubts[Share(0.15, vDoubts.size())];
    const bool bJittery = m_Track.m_dJitter > 0.5 && m_dUncovered < 0.55;
    // Up to 5 % large jumps are normal; up to 15 % pass if the whole track trembles and runs cover
    // enough of it. The negated comparisons also reject NaN.
    if (iEnd - iStart <= iMinLength || !(fDoubt < 0.5f) || !(dJumps < 0.05 || (dJumps <= 0.15 && bJittery)))
        return false;
    if (m_Track.m_vOnsets.size() > 1)
        return true;
    const auto iInRange = std::count_if(m_vMeasured.begin() + iStart, m_vMeasured.begin() + iLast + 1,
                                        [&](float f) { return IsInRange(f); });
    // With at most one onset there is less evidence of notes, so fewer jumps are allowed, and a
    // doubtful group must lie mostly within the range.
    return dJumps <= 0.04 && !(double(iInRange) / double(vDoubts.size()) < 0.6 && fDoubt > 0.4f);
}

void CTrackCorrection::CorrectGroups()
{
    const int iMaxGap = int(35.0f * m_fFramesPerUnit);
    // 1000 frames at 4 per unit give the smaller of 390 and 360.
    const int iMinLength = int(std::min(std::round(0.39 * double(m_iFrames)), 90.0 * double(m_fFramesPerUnit)));
    int iCorrected = 0;
    for (size_t u = 0; u < m_vRuns.size() && m_iPreviousEnd < m_iFrames - 1; ++u) {
        const int iStart = m_vRuns[u].m_iStart;
        // Joins runs separated by short gaps into one group; advancing u here makes the outer loop
        // go on behind the group.
        while (u + 1 < m_vRuns.size() && m_vRuns[u + 1].m_iStart - m_vRuns[u].End() < iMaxGap)
            ++u;
        const int iEnd = m_vRuns[u].End();
        // The more frames were left out before and between earlier groups, the longer this one has to be
        const double dUnused = m_iPreviousEnd > 0 ? double(m_iPreviousEnd - iCorrected) / double(m_iFrames) : 0.0;
        if (!IsAccepted(iStart, iEnd, int(double(iMinLength) * (1.0 + dUnused))))
            continue;
        // Reaches back to the last accepted group, so it also covers groups rejected in between.
        Bridge(m_iPreviousEnd + 1, iStart - 1, m_Track.m_dJitter);
        fixOctErrorsAndSmoothLongSection(iStart, iEnd, m_vPitch, m_vUnreliable, m_Track);
        iCorrected += iEnd - iStart;
        m_iPreviousEnd = iEnd;
    }
}

std::vector<std::pair<int, int>> CTrackCorrection::CountNotes() const
{
    std::map<int, int> counts;
    for (const float f : m_vRunValues)
        ++counts[int(std::lround(f))];
    std::vector<std::pair<int, int>> v;
    for (auto const& [iNote, iCount] : counts)
        v.push_back({ iCount, iNote });
    // The map yields notes in ascending order and the sort is stable, so of two equally frequent
    // notes the lower comes first.
    std::stable_sort(v.begin(), v.end(), [](auto const& a, auto const& b) { return a.first > b.first; });
    return v;
}

void CTrackCorrection::FillTail()
{
    const int iFrom = std::max(m_iPreviousEnd, 0);
    if (iFrom >= m_iFrames - 1)
        return;
    // An accepted part that reaches at least a third of the track is continued smoothly; otherwise
    // the rest becomes one constant note.
    if (m_iPreviousEnd >= 1 && m_iPreviousEnd >= m_iFrames / 3)
        return Bridge(m_iPreviousEnd + 1, m_iFrames - 1, 0.0);

    // The most frequent note that isn't far above the others
    m_iFallback = ModeNote();
    // With centre 57, a frequent 69 is passed over and the next note, 58, is taken. Once the notes
    // get rarer than 3 % of the frames, a low value from the runs decides instead. If the list
    // ends first, the most frequent note stays.
    for (auto const& [iCount, iNote] : CountNotes()) {
        if (double(iNote) < m_dCentre + 3.0) {
            m_iFallback = iNote;
            break;
        }
        if (double(iCount) < 0.03 * double(m_iFrames)) {
            std::vector<float> sorted = m_vRunValues;
            std::sort(sorted.begin(), sorted.end());
            m_iFallback = int(std::lround(sorted[Share(0.3, sorted.size())]));
            break;
        }
    }
    std::fill(m_vPitch.begin() + iFrom, m_vPitch.end(), float(m_iFallback));
}

TCorrectedPitch pitchTrackErrorCorrection(std::vector<float> const& vPitch, std::vector<float> const& vUnreliable,
                                          std::vector<float> const& vLevels, CTransients const& onsets, long lHop,
                                          CPliantPitchEvents const& notes, float fFs, bool const& bCancelled)
{
    CTrackCorrection correction(vPitch, vUnreliable, lHop, fFs, onsets, bCancelled);
    const TCorrectedPitch constant{ std::vector<float>(vPitch.size(), kFallback) };
    if (!correction.FindCentre())
        return constant;
    correction.BridgeNotes(notes);
    // A cancelled correction returns the track as far as it was bridged; a track without runs
    // becomes constant.
    if (!correction.FindRuns())
        return IsSet(bCancelled) ? TCorrectedPitch{ correction.Pitch() } : constant;
    correction.Describe();
    correction.CorrectGroups();
    correction.FillTail();
    TCorrectedPitch result{ correction.Pitch(), correction.Note() };
    double dAgreement;
    result.m_bPitched = computeIsPitched(result.m_vPitch, vPitch, vLevels, result.m_iNote, dAgreement);
    return result;
}

// ---- Events

int VXDSPAKFAnalysisServicePitchErrorCorrection(bool* pbCancelled, CPliantPitchEvents* pPitch,
                                                CPliantPitchEvents* pConfidence, CPliantPitchEvents* pLevels,
                                                CTransients* pOnsets, float fFs)
{
    // The lists may differ in length; only frames present in all three are used, and two are
    // needed to tell the hop. The first distance stands for all, so the events must be evenly
    // spaced.
    const size_t uFrames = std::min({ pPitch->size(), pConfidence->size(), pLevels->size() });
    if (uFrames < 2)
        return 1;
    const long lHop = long((*pPitch)[1]->Position() - (*pPitch)[0]->Position());
    if (lHop < 1)
        return 1;
    std::vector<float> vPitch, vUnreliable, vLevels;
    for (size_t u = 0; u < uFrames; ++u) {
        vPitch.push_back((*pPitch)[u]->Value());
        // Confidence becomes doubt: 0.8 gives 0.2, and anything above 1 gives 0.
        vUnreliable.push_back(std::max(0.0f, 1.0f - (*pConfidence)[u]->Value()));
        vLevels.push_back((*pLevels)[u]->Value());
    }
    CPliantPitchEvents notes = FindNotes(*pPitch, *pConfidence, *pLevels, fFs, pOnsets);
    const TCorrectedPitch corrected =
        pitchTrackErrorCorrection(vPitch, vUnreliable, vLevels, *pOnsets, lHop, notes, fFs, *pbCancelled);
    // The notes belong to this function and are released only after the correction has read them.
    DeleteEvents(notes);
    for (size_t u = 0; u < uFrames; ++u)
        if (auto* const p = dynamic_cast<CPliantPitchEventConcrete*>((*pPitch)[u]))
            p->SetValue(corrected.m_vPitch[u]);
    return 1;
}
}
