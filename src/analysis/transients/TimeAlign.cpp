/*
 * Finds which moments of two recordings correspond, as pairs of shares of their lengths from (0,
 * 0) to (1, 1). Onsets and tempo first decide how far the two may drift apart. Within that band
 * FindSteps computes the cheapest way through all pairs of feature rows, and FindPath follows the
 * stored steps back from the end. The path is then smoothed and thinned out until it has few
 * enough points.
 */
#include "analysis/transients/TimeAlign.h"
#include "analysis/transients/TransientService.h"
#include "dsp/spectral/FloatMatrix.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <limits>

inline namespace vxdsp {

static constexpr float kSecondsPerRow = 256.0f / 44100.0f;

// Positions and beat are shares of the length, so recordings of different length and sample rate
// compare directly. At 120 BPM a beat in 60 seconds is 0.0083.
struct CTimeAlign::TRecording
{
    TRecording(CFloatMatrix const& features, VXDSPTransientService& transients, float fFs)
    {
        const float fSeconds = float(features.m_uNumRows) * kSecondsPerRow;
        for (CTransient const& transient : *transients.GetListPointer())
            m_vOnsets.push_back(float(transient.m_llPosition) / (fFs * fSeconds));
        m_fBeat = 60.0f / (fSeconds * transients.GetMostConfidentBPM(m_fConfidence));
        // Has to follow the call above, which fills in the confidence. From 0.25 on it counts as
        // full.
        m_fConfidence = std::min(4.0f * m_fConfidence, 1.0f);
    }
    std::vector<float> m_vOnsets;
    float m_fBeat;              // share of the recording's length; infinite without a tempo
    float m_fConfidence = 0.0f; // of the tempo
};

// The width of the band around the diagonal in which the path is looked for, as a share of the recordings' length
float CTimeAlign::MaxTimeDiff(TRecording const& a, TRecording const& b)
{
    static constexpr float kNarrowest = 0.1f, kWidest = 0.5f, kSure = 0.55f;
    TRecording const& fewer = b.m_vOnsets.size() < a.m_vOnsets.size() ? b : a;
    TRecording const& more = &fewer == &a ? b : a;
    const size_t uFewer = fewer.m_vOnsets.size(), uMore = more.m_vOnsets.size();
    float fFarthest = 0.0f; // onset from its nearest counterpart
    for (const float f : fewer.m_vOnsets) {
        // More than any distance between two shares, so the first counterpart replaces it.
        float fNearest = 10000.0f;
        for (const float fOther : more.m_vOnsets)
            fNearest = std::min(fNearest, std::abs(f - fOther));
        fFarthest = std::max(fFarthest, fNearest);
    }
    // Up to here only two onsets against two can show a match.
    if (uMore < 3)
        return uFewer >= 2 && fFarthest < 0.1f ? 0.25f : kWidest;

    // Onsets count as matching if the farthest is off by less than a quarter of a beat and the
    // numbers are similar. An infinite beat passes the first test.
    const bool bMatch = fFarthest / fewer.m_fBeat < 0.25f && float(uFewer) / float(uMore) > 0.75f && uFewer < 8;
    const float fByOnsets = bMatch ? std::max(2.0f * fFarthest, kNarrowest) : kWidest;
    // The path may leave the diagonal by up to half of the value returned: every onset has to be in reach, with room
    // around it
    const float fReach = std::min(3.0f * fFarthest, kWidest);
    const float fConfidence = std::max(a.m_fConfidence, b.m_fConfidence);
    if (!(fConfidence > kSure))
        return std::max(fByOnsets, fReach);
    // A recording with an unsure tempo counts as having one beat as long as itself, so it doesn't
    // narrow the band.
    const auto BeatOf = [](TRecording const& r) { return r.m_fConfidence < kSure ? 1.0f : r.m_fBeat; };
    const float fByBeat = std::min(0.25f * std::min(BeatOf(a), BeatOf(b)), kWidest);
    // A confidence of 0.73 gives a trust of 0.5. With a shortest beat of 0.4, a quarter of which
    // is 0.1, the band becomes 0.5 * 0.5 + 0.5 * 0.1 = 0.3.
    const float fTrust = std::clamp((fConfidence - kSure) / 0.36f, 0.0f, 1.0f);
    // A beat that both keep may still drift against the other's
    const float fByTempo = std::max((1.0f - fTrust) * kWidest + fTrust * fByBeat, kNarrowest);
    return std::max(std::min(fByTempo, fByOnsets), fReach);
}

// ---- The path

// Features with rows of length 1, the onsets' column weighted
static std::vector<double> UnitRows(CFloatMatrix const& features, double dOnsetWeight, size_t uStride)
{
    // The stride may exceed the number of columns. The rest stays 0 and changes neither lengths
    // nor products.
    std::vector<double> v(features.m_uNumRows * uStride);
    for (unsigned long r = 0; r < features.m_uNumRows; ++r) {
        double* const pRow = v.data() + r * uStride;
        for (unsigned long c = 0; c < features.m_uNumCols; ++c)
            pRow[c] = features(r, c) * (c == 29 ? dOnsetWeight : 1.0);
        const double dLength = std::sqrt(Vec::SumSquares(pRow, uStride));
        // An empty row stays 0 and so costs 1 against any other, neither alike nor opposed.
        Vec::Scale(pRow, dLength > 0.0 ? 1.0 / dLength : 0.0, pRow, uStride);
    }
    return v;
}

namespace {
enum EStep : uint8_t { kBoth, kOnlyA, kOnlyB };

// The cheapest step to every pair of rows that lie near each other; four of them a byte
class CStepTable
{
public:
    CStepTable(long lRows, long lWidth)
        : m_lWidth((lWidth + 3) / 4 * 4), m_vSteps(size_t(lRows * m_lWidth / 4)), m_vFirst(size_t(lRows))
    {}
    // Needed before the first Set of a row, as the columns are counted from here.
    void SetBand(long i, long lFirst) { m_vFirst[i] = lFirst; }
    void Set(long i, long j, EStep e)
    {
        const long l = j - m_vFirst[i];
        // The bits are only added, so each pair may be set once. Pairs never set read as kBoth.
        m_vSteps[(i * m_lWidth + l) / 4] |= uint8_t(e << (l % 4 * 2));
    }
    EStep Get(long i, long j) const // outside of the band the way leads back to it
    {
        const long l = j - m_vFirst[i];
        if (l < 0 || l >= m_lWidth)
            return l < 0 ? kOnlyA : kOnlyB;
        return EStep(m_vSteps[(i * m_lWidth + l) / 4] >> (l % 4 * 2) & 3);
    }

private:
    long m_lWidth;
    std::vector<uint8_t> m_vSteps;
    std::vector<long> m_vFirst;
};

// How many steps in a row may go on in one recording only
struct TRunLimits
{
    // Both limits together make twice fSlope, divided like the lengths: half as many rows in A and
    // a slope of 2 give 1.33 and 2.67.
    TRunLimits(float fRatio, float fSlope)
    {
        const float a = fRatio < 1.0f ? fSlope : fRatio * fSlope, b = fRatio < 1.0f ? fSlope / fRatio : fSlope;
        const float fScale = 2.0f * fSlope / (a + b);
        m_fOnlyA = a * fScale;
        m_fOnlyB = b * fScale;
        // A limit below 1 is raised to 1 and the other one with it: 1.6 and 0.4 become 4 and 1.
        // With a slope of at least 1 this can concern only one of them.
        if (m_fOnlyB < 1.0f) {
            m_fOnlyA = std::round(m_fOnlyA / m_fOnlyB);
            m_fOnlyB = 1.0f;
        } else if (m_fOnlyA < 1.0f) {
            m_fOnlyB = std::round(m_fOnlyB / m_fOnlyA);
            m_fOnlyA = 1.0f;
        }
    }
    float m_fOnlyA, m_fOnlyB;
};
} // namespace

// Replaces stairs by slopes
static void Smooth(CTimeAlign::TMapping& mapping, float std::pair<float, float>::*pValue)
{
    size_t uStart = 0;
    for (size_t k = 1; k < mapping.size(); ++k) {
        const float fHere = mapping[k].*pValue;
        if (fHere == mapping[k - 1].*pValue && k + 1 < mapping.size())
            continue;
        // The slope starts at the point before the run of equal values and ends at the next
        // different one: 0, 0.1, 0.1, 0.1, 0.4 becomes 0, 0.1, 0.2, 0.3, 0.4. The first and last
        // points never change.
        const size_t uBase = std::max<size_t>(uStart, 1) - 1;
        const float fBase = mapping[uBase].*pValue, fStep = (fHere - fBase) / float(k - uBase);
        if (uStart + 1 != k)
            for (size_t u = uBase + 1; u < k; ++u)
                mapping[u].*pValue = fBase + fStep * float(u - uBase);
        uStart = k;
    }
}

namespace {
// The cheapest way to a pair of rows, and how many steps in a row one recording took alone at its end
struct TWay
{
    double m_dCost = std::numeric_limits<double>::max();
    int m_iOnlyA = 0, m_iOnlyB = 0;
};
} // namespace

// Keeps the costs of two rows only; the way itself is in the table of steps. Index 0 in both is a
// border in front of the first row.
static CStepTable FindSteps(std::vector<double> const& vA, std::vector<double> const& vB, size_t uStride, float fBand,
                            TRunLimits const& limits)
{
    static constexpr double kBarrier = std::numeric_limits<double>::max();
    const long n = long(vA.size() / uStride), m = long(vB.size() / uStride);
    // For 1000 rows and a band of 0.2 the path may be 100 rows off the diagonal to either side.
    const long lReach = std::lround(float(m) * fBand * 0.5f);
    CStepTable steps(n, 2 * lReach + 1);
    std::vector<TWay> vBefore(size_t(m) + 1), vWays(size_t(m) + 1);
    // The only free start. After the first row this border is a barrier too, so each way begins
    // with the first rows of both.
    vBefore[0].m_dCost = 0.0;
    for (long i = 1; i <= n; ++i) {
        const long lCentre = std::lround(double(i) / double(n) * double(m));
        // The middle term leaves out pairs that the run limits make unreachable: after m_fOnlyA
        // steps in A alone, B has to move.
        const long lFrom = std::max({ lCentre - lReach, long(float(i) / (limits.m_fOnlyA + 1.0f)), 1L });
        const long lTo = std::min({ lCentre + lReach, long(std::ceil((limits.m_fOnlyB + 1.0f) * float(i))), m });
        // The swap brings back costs from two rows ago, which would look like valid ways outside
        // the new band.
        std::fill(vWays.begin(), vWays.end(), TWay());
        steps.SetBand(i - 1, lFrom - 1);
        for (long j = lFrom; j <= lTo; ++j) {
            TWay const &both = vBefore[j - 1], &onlyA = vBefore[j], &onlyB = vWays[j - 1];
            const double dBoth = both.m_dCost;
            const double dOnlyA = float(onlyA.m_iOnlyA) < limits.m_fOnlyA ? onlyA.m_dCost : kBarrier;
            const double dOnlyB = float(onlyB.m_iOnlyB) < limits.m_fOnlyB ? onlyB.m_dCost : kBarrier;
            // On a tie both recordings move on, which is also the answer if no way leads here.
            const EStep eStep = dOnlyA < dBoth && dOnlyA < dOnlyB ? kOnlyA : dOnlyB < dBoth ? kOnlyB : kBoth;
            const double dAlike =
                Vec::Dot(vA.data() + size_t(i - 1) * uStride, vB.data() + size_t(j - 1) * uStride, uStride);
            // Rows of length 1 make the product a cosine, so equal rows cost 0. Adding so little
            // to a barrier leaves it the largest double.
            vWays[j] = { 1.0 - dAlike + std::min({ dBoth, dOnlyA, dOnlyB }), eStep == kOnlyA ? onlyA.m_iOnlyA + 1 : 0,
                         eStep == kOnlyB ? onlyB.m_iOnlyB + 1 : 0 };
            steps.Set(i - 1, j - 1, eStep);
        }
        vWays.swap(vBefore);
    }
    return steps;
}

CTimeAlign::TMapping CTimeAlign::FindPath(CFloatMatrix const& a, CFloatMatrix const& b, float fBand, float fSlope)
{
    const long n = long(a.m_uNumRows), m = long(b.m_uNumRows);
    // A single row has no length to divide by below, so the diagonal is the answer.
    if (n < 2 || m < 2)
        return { { 0.0f, 0.0f }, { 1.0f, 1.0f } };
    // Both recordings use the stride taken from a, so b must not have more columns than fit into
    // it.
    const size_t uStride = (a.m_uNumCols + 7) / 8 * 8;
    // The narrower the band, the more the onsets count: 15 at 0.1, 6 at 0.25 and 4 at 0.5.
    const double dOnsetWeight = std::clamp(1.5 / double(fBand), 4.0, 15.0);
    const TRunLimits limits(float(n) / float(m), fSlope);
    const CStepTable steps =
        FindSteps(UnitRows(a, dOnsetWeight, uStride), UnitRows(b, dOnsetWeight, uStride), uStride, fBand, limits);

    TMapping path{ { 1.0f, 1.0f } };
    // Runs from the end until one recording is at its first row; what is left of the other is
    // covered by the point (0, 0) added below.
    for (long i = n - 1, j = m - 1; i > 0 && j > 0;) {
        const EStep eStep = steps.Get(i, j);
        i -= eStep != kOnlyB;
        j -= eStep != kOnlyA;
        path.push_back({ float(i) / float(n - 1), float(j) / float(m - 1) });
    }
    if (path.back() != std::pair(0.0f, 0.0f))
        path.push_back({ 0.0f, 0.0f });
    std::reverse(path.begin(), path.end());
    Smooth(path, &std::pair<float, float>::first);
    Smooth(path, &std::pair<float, float>::second);
    return path;
}

// ---- Fewer points

static double DistanceFromLine(std::pair<float, float> a, std::pair<float, float> b, std::pair<float, float> p)
{
    // The cross product divided by the line's length is the distance at a right angle: for (0.5,
    // 0.6) and the diagonal, 0.1 / 1.41 = 0.07.
    const double dX = double(b.first) - double(a.first), dY = double(b.second) - double(a.second);
    const double dLength = std::hypot(dX, dY);
    const double dArea = dY * (double(p.first) - double(a.first)) - dX * (double(p.second) - double(a.second));
    return dLength > 0.0 ? std::abs(dArea) / dLength : 0.0;
}

// The Douglas-Peucker method with a list of open stretches instead of recursion. Each is split at
// its farthest point until none is off by more than the tolerance. Both ends always stay.
CTimeAlign::TMapping CTimeAlign::SimplifyMapping(TMapping const& mapping, double dTolerance)
{
    if (mapping.size() < 3)
        return mapping;
    std::vector<bool> vKept(mapping.size());
    vKept.front() = vKept.back() = true;
    std::vector<std::pair<size_t, size_t>> vOpen{ { 0, mapping.size() - 1 } };
    while (!vOpen.empty()) {
        const auto [uFirst, uLast] = vOpen.back();
        vOpen.pop_back();
        double dFarthest = 0.0;
        size_t uFarthest = uFirst;
        for (size_t u = uFirst + 1; u < uLast; ++u)
            if (const double d = DistanceFromLine(mapping[uFirst], mapping[uLast], mapping[u]); d > dFarthest) {
                dFarthest = d;
                uFarthest = u;
            }
        if (uFarthest == uFirst || dFarthest <= dTolerance)
            continue;
        vKept[uFarthest] = true;
        vOpen.push_back({ uFirst, uFarthest });
        vOpen.push_back({ uFarthest, uLast });
    }
    TMapping simple;
    for (size_t u = 0; u < mapping.size(); ++u)
        if (vKept[u])
            simple.push_back(mapping[u]);
    return simple;
}

void CTimeAlign::ComputeTimeAlignment(bool&, CFloatMatrix const& a, CFloatMatrix const& b,
                                      VXDSPTransientService& transientsA, VXDSPTransientService& transientsB,
                                      float fFsA, float fFsB, int iMaxPoints, TMapping& mapping)
{
    static constexpr double kLeastTolerance = 1e-6;
    static constexpr int kRefinements = 20;
    const float fMaxDiff = MaxTimeDiff({ a, transientsA, fFsA }, { b, transientsB, fFsB });
    const TMapping path = FindPath(a, b, fMaxDiff, std::max(20.0f * fMaxDiff, 1.0f));
    const size_t uMost = size_t(std::max(iMaxPoints, 2));
    mapping = path;
    // The smallest tolerance that leaves few enough points
    double dLow = 0.0, dHigh = 2.0;
    // The first round tries the least tolerance, which suffices if the path is nearly straight in
    // pieces. The others halve the span between a tolerance that leaves too many points and one
    // that leaves few enough.
    for (int i = 0; i < kRefinements && path.size() > uMost; ++i) {
        const double dTolerance = i == 0 ? kLeastTolerance : 0.5 * (dLow + dHigh);
        TMapping simple = SimplifyMapping(path, dTolerance);
        const bool bFewEnough = simple.size() <= uMost;
        // dHigh only falls, so a later fit has a smaller tolerance and replaces the one before.
        if (bFewEnough || i == 0)
            mapping = std::move(simple);
        if (bFewEnough && (i == 0 || mapping.size() == uMost))
            return;
        (bFewEnough ? dHigh : dLow) = dTolerance;
    }
    // Reached with too many points only if no round fitted. dHigh is then still 2, more than any
    // distance between shares, which leaves just the two ends.
    if (mapping.size() > uMost)
        mapping = SimplifyMapping(path, dHigh);
}
}
