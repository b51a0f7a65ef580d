/*
 * Edits a pattern's slice list in place and computes the graphs of its slices. Each edit that goes
 * through ends in UpdateDiscontinuity(), because a slice's fades depend on its neighbours, with
 * the first following the last. The list is held by reference and has to outlive the handler.
 * SetValue() and SplitSlice() rely on the order of output times that Repair() establishes, so a
 * list from elsewhere goes through Repair() first.
 */
#include "effects/remix/slicer/SliceHandler.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace Chopshop {

static constexpr double kSame = 1e-6;           // shares of a loop closer than this are equal: input times are floats
static constexpr double kShortest = 1.0 / 1024; // distance of an output time from its neighbours

static double Fraction(double d) { return d - std::floor(d); }

double SliceHandler::Value(Param eParam, int iSlice) const
{
    if (iSlice < 0 || iSlice >= NumSlices())
        return 0.0;
    Slice const& s = m_vSlices[iSlice];
    switch (eParam) {
    case InputTimeStart: return double(s.m_fInputTimeStart);
    case InputTimeSlope: return double(s.m_fInputTimeSlope);
    case InputTimeCurve: return double(s.m_fInputTimeCurve);
    case OutputTime: return s.m_dOutputTime;
    case Repetitions: return double(s.m_iRepetitions);
    case VolumeStart: return double(s.m_fVolumeStart);
    case VolumeSlope: return double(s.m_fVolumeSlope);
    case VolumeCurve: return double(s.m_fVolumeCurve);
    default: return 0.0;
    }
}

// Apart from output times and repetitions, values are stored as given; Repair() is where their
// ranges are applied.
void SliceHandler::SetValue(Param eParam, int iSlice, double dValue)
{
    if (iSlice < 0 || iSlice >= NumSlices())
        return;
    Slice& s = m_vSlices[iSlice];
    const float f = float(dValue);
    switch (eParam) {
    case InputTimeStart: s.m_fInputTimeStart = f; break;
    case InputTimeSlope: s.m_fInputTimeSlope = f; break;
    case InputTimeCurve: s.m_fInputTimeCurve = f; break;
    case OutputTime:
        // The first slice stays at 0. With neighbours at 0.25 and 0.5 the range is about 0.251 to
        // 0.499. If they are too close together the old time stays, since std::clamp needs its
        // bounds in order.
        if (iSlice > 0) {
            const double dLow = m_vSlices[size_t(iSlice) - 1].m_dOutputTime + kShortest,
                         dHigh = EndOf(m_vSlices, size_t(iSlice)) - kShortest;
            if (dLow <= dHigh)
                s.m_dOutputTime = std::clamp(dValue, dLow, dHigh);
        }
        break;
    case Repetitions: s.m_iRepetitions = std::max(int(dValue), 1); break;
    case VolumeStart: s.m_fVolumeStart = f; break;
    case VolumeSlope: s.m_fVolumeSlope = f; break;
    case VolumeCurve: s.m_fVolumeCurve = f; break;
    default: break;
    }
    UpdateDiscontinuity();
}

void SliceHandler::SetNumSlices(int iSlices)
{
    m_vSlices.resize(size_t(std::clamp(iSlices, 1, kMaxSlices)));
    // Slices that remain keep their slope, curve, repeats and volume. Both start times are
    // overwritten, so that each reads its own place again: four slices start at 0, 0.25, 0.5 and
    // 0.75.
    for (size_t i = 0; i < m_vSlices.size(); ++i) {
        m_vSlices[i].m_dOutputTime = double(i) / double(m_vSlices.size());
        m_vSlices[i].m_fInputTimeStart = float(m_vSlices[i].m_dOutputTime);
    }
    UpdateDiscontinuity();
}

bool SliceHandler::SplitSlice(double dPhase)
{
    constexpr double kLeast = 1.0 / 32;
    // The negated form turns NaN away as well.
    if (!(dPhase >= 0.0 && dPhase < 1.0) || NumSlices() >= kMaxSlices)
        return false;
    size_t u = m_vSlices.size() - 1;
    // Ends at the first slice at the latest, as that one starts at 0 and dPhase isn't negative.
    while (m_vSlices[u].m_dOutputTime > dPhase)
        --u;
    const double dStart = m_vSlices[u].m_dOutputTime, dEnd = EndOf(m_vSlices, u);
    if (dEnd - dStart < 2.0 * kLeast || dStart == dPhase)
        return false;
    Slice second = m_vSlices[u];
    // Both halves keep at least 1/32 of the loop, so the cut may move: a slice from 0 to 0.25 that
    // is hit at 0.01 is cut at 0.03125. The length check above keeps the bounds in order.
    second.m_dOutputTime = std::clamp(dPhase, dStart + kLeast, dEnd - kLeast);
    // The second half begins where a straight way would have arrived: from 0.75 at slope 2, an
    // eighth of a loop later, that is 1.0, which wraps to 0.
    second.m_fInputTimeStart = float(Fraction(double(second.m_fInputTimeStart) +
                                              double(second.m_fInputTimeSlope) * (second.m_dOutputTime - dStart)));
    second.m_fInputTimeCurve = 0.0f;
    m_vSlices.insert(m_vSlices.begin() + long(u) + 1, second);
    UpdateDiscontinuity();
    return true;
}

bool SliceHandler::MergeSlice(int iSlice)
{
    if (iSlice < 1 || iSlice >= NumSlices())
        return false;
    // The slice before now lasts to the end of the removed one, because ends follow from the next
    // start. The removed slice's own values are lost.
    m_vSlices.erase(m_vSlices.begin() + iSlice);
    UpdateDiscontinuity();
    return true;
}

// Limits a number from a file; fElse: if it isn't finite
static void Limit(float& f, float fLow, float fHigh, float fElse)
{
    f = std::isfinite(f) ? std::clamp(f, fLow, fHigh) : fElse;
}

bool SliceHandler::Repair()
{
    for (Slice& s : m_vSlices) {
        // A time that isn't finite becomes the loop's end, so the loop below removes that slice.
        s.m_dOutputTime = std::isfinite(s.m_dOutputTime) ? std::max(s.m_dOutputTime, 0.0) : 1.0;
        Limit(s.m_fInputTimeStart, 0.0f, 1.0f, 0.0f);
        Limit(s.m_fInputTimeSlope, -8.0f, 8.0f, 1.0f);
        Limit(s.m_fInputTimeCurve, -1.0f, 1.0f, 0.0f);
        s.m_iRepetitions = std::max(s.m_iRepetitions, 1);
        Limit(s.m_fVolumeStart, -60.0f, 6.0f, 0.0f);
        Limit(s.m_fVolumeSlope, -8.0f, 8.0f, 0.0f);
        Limit(s.m_fVolumeCurve, -1.0f, 1.0f, 0.0f);
    }
    // A slice ends where a later one of the list starts. One that starts there, or behind it, is never heard.
    const size_t uBefore = m_vSlices.size();
    double dNext = 1.0;
    // Going backwards, an erased entry doesn't shift those still to be checked. Starts of 0, 0.5,
    // 0.3 and 0.7 leave 0, 0.3 and 0.7, as 0.5 lies behind the later 0.3.
    for (size_t i = uBefore; i-- > 0;)
        if (m_vSlices[i].m_dOutputTime < dNext - kSame)
            dNext = m_vSlices[i].m_dOutputTime;
        else
            m_vSlices.erase(m_vSlices.begin() + long(i));
    // Taken before the list is refilled or cut to kMaxSlices, so neither of these counts as
    // removing a slice.
    const bool bRemoved = m_vSlices.size() != uBefore;
    if (m_vSlices.empty())
        m_vSlices.resize(1);
    if (m_vSlices.size() > size_t(kMaxSlices))
        m_vSlices.resize(size_t(kMaxSlices));
    // The first start is the smallest by now, so moving it to 0 keeps the order and only lengthens
    // that slice.
    m_vSlices[0].m_dOutputTime = 0.0;
    UpdateDiscontinuity();
    return bRemoved;
}

void SliceHandler::UpdateDiscontinuity()
{
    const size_t n = m_vSlices.size();
    for (Slice& s : m_vSlices)
        s.m_bFadeIn = s.m_bFadeOut = false;
    for (size_t i = 0; i < n; ++i) {
        Slice &s = m_vSlices[i], &next = m_vSlices[(i + 1) % n];
        const double dLast = double(s.m_fInputTimeStart) +
                             double(s.m_fInputTimeSlope) * (EndOf(m_vSlices, i) - s.m_dOutputTime),
                     dStep = dLast - double(next.m_fInputTimeStart);
        // Whole loops are no step: a last slice whose input ends at 1.0 leads into a first one
        // that starts at 0. An offset, a repeat or a curve counts as a cut in any case.
        const bool bCut = s.Offset() != 0.0 || s.m_iRepetitions != 1 || s.m_fInputTimeCurve != 0.0f ||
                          std::abs(dStep - std::round(dStep)) > kSame;
        s.m_bFadeOut = bCut;
        next.m_bFadeIn = next.m_bFadeIn || bCut;
    }
}

std::vector<float> MakeGraph(std::vector<Slice> const& vSlices, size_t uSlice, EGraph eGraph)
{
    Slice const& s = vSlices[uSlice];
    const double dLength = EndOf(vSlices, uSlice) - s.m_dOutputTime;
    // The small addition makes up for rounding: a length just below 0.25 still gets its 200
    // points. Graphs that nothing below fills stay at 0.5.
    std::vector<float> v(size_t(dLength * 800.0 + 1e-6), 0.5f);
    if (eGraph == EGraph::Repetitions)
        std::fill(v.begin(), v.end(), std::clamp(float(s.m_iRepetitions - 1) / 7.0f, 0.0f, 1.0f));
    const CVolumeEnvelope volume(s, dLength);
    const CBend bend(s.m_fInputTimeCurve);
    for (size_t i = 0; i < v.size(); ++i) {
        const double x = double(i) / double(v.size());
        if (eGraph == EGraph::Volume) {
            v[i] = volume.Root(x);
        } else if (eGraph == EGraph::InputTime) {
            // Each repetition plays the first 1/r of the way again: with r = 2, x = 0.75 gives
            // Fraction(1.5) / 2 = 0.25, the same place as x = 0.25.
            const double r = double(s.m_iRepetitions),
                         d = double(s.m_fInputTimeStart) +
                             double(s.m_fInputTimeSlope) * dLength * bend(Fraction(x * r) / r),
                         dFraction = Fraction(d);
            // Whole numbers would all wrap to 0; this way an input of 1.0 is drawn at the top and
            // 0 at the bottom.
            v[i] = float(dFraction != 0.0 ? dFraction : std::clamp(d, 0.0, 1.0));
        }
    }
    return v;
}
}
}
