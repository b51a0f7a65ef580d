/*
 * Answers which range of the source belongs to a position in the output: unchanged, from a map
 * built during playback, or from a fixed one. The map built during playback has two phases. Until
 * the first transient, ranges are derived from the list of factors; from then on they come from a
 * short list, which transients cut or extend and changes of factor scale around the current
 * position. A reset leads back to the first phase.
 */
#include "analysis/stretch/WarpMarkerProviders.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

static int64_t Round(double d) { return ToInt64(std::round(d)); }

long WarpMarkerProvider_Dummy::FillRangesForPosition(tMarkerRange* pRange, double, bool)
{
    pRange->iOriginalPos = pRange->iWarpPos = 0;
    pRange->iOriginalLength = pRange->iWarpLength = tMarkerRange::kEndless;
    return 0;
}

void CRealTimeWarpMarkerProvider::Reset(long)
{
    // This alone puts m_Ranges out of use; old ranges stay in it until the next first transient
    // clears them.
    m_iLastTransient = -1;
    m_Tempi.clear();
    m_Tempi.push_back({ .m_dFactor = m_dStretchFactor });
}

void CRealTimeWarpMarkerProvider::SetOriginalTransientPosition(long lPosition)
{
    if (lPosition == m_iLastTransient)
        return;
    if (std::exchange(m_iLastTransient, lPosition) == -1) {
        m_Ranges.clear();
        for (size_t i = m_Tempi.size() - std::min(m_Tempi.size(), kMaxRanges); i < m_Tempi.size(); ++i)
            m_Ranges.push_back(Part(m_Tempi[i]));
    }
    tMarkerRange& last = m_Ranges.back();
    if (lPosition < last.iOriginalPos) // too late
        return;
    if (lPosition > last.OriginalEnd())
        return Append(lPosition - last.OriginalEnd(), true);
    // The transient ends the last range early without changing its factor: a range from 0,
    // stretched by 1.5 and cut at 5000, lasts 7500 frames of output.
    const double dStretch = 1.0 / last.StretchFactor();
    last.iOriginalLength = lPosition - last.iOriginalPos;
    last.iWarpLength = Round(dStretch * double(last.iOriginalLength));
    last.bEndAtTransient = true;
}

void CRealTimeWarpMarkerProvider::Append(int64_t iOriginalLength, bool bTransients)
{
    const tMarkerRange last = m_Ranges.back();
    m_Ranges.push_back({ last.OriginalEnd(), iOriginalLength, last.WarpEnd(),
                         Round(m_dStretchFactor * double(iOriginalLength)), bTransients, bTransients });
    if (m_Ranges.size() > kMaxRanges)
        m_Ranges.erase(m_Ranges.begin());
}

void CRealTimeWarpMarkerProvider::SetStretchFactorAtPosition(double dFactor, long lPosition)
{
    if (!(dFactor > 0.001))
        return;
    // Parts that begin at or behind the position are replaced. The first is left for the code
    // below, which needs a part to continue from.
    while (m_Tempi.size() > 1 && m_Tempi.back().m_iWarp >= lPosition)
        m_Tempi.erase(&m_Tempi.back());
    // A copy, as the list changes before its values are used. If a part with factor 2 starts at 0
    // in both times, a change at 1000 starts at source frame 500.
    if (const TTempo before = m_Tempi.back(); before.m_dFactor != dFactor) {
        if (before.m_iWarp >= lPosition)
            m_Tempi.clear();
        else if (m_Tempi.full())
            m_Tempi.erase(m_Tempi.begin() + 1); // the first part then reaches to the next one
        m_Tempi.push_back(
            { before.m_dOriginal + double(lPosition - before.m_iWarp) / before.m_dFactor, lPosition, dFactor });
    }
    if (std::exchange(m_dStretchFactor, dFactor) == dFactor || m_iLastTransient == -1) // hosts set it with each block
        return;
    if (m_Ranges.size() > 1 && !m_Ranges.back().bEndAtTransient && lPosition < m_Ranges.back().iWarpPos)
        m_Ranges.erase(&m_Ranges.back()); // only asked for ahead
    tMarkerRange& last = m_Ranges.back();
    if (!last.IsVoid() && lPosition < last.WarpEnd()) {
        // The range is scaled around the place that plays now, so that this place stays put. Going
        // from factor 1 to 2 at 1500, a range from 1000 to 2000 becomes 500 to 2500.
        const double dRatio = dFactor * last.StretchFactor(), w = double(std::max<int64_t>(lPosition, last.iWarpPos));
        const int64_t iStart = Round(w + dRatio * (double(last.iWarpPos) - w));
        const int64_t iEnd = Round(w + dRatio * (double(last.WarpEnd()) - w));
        last.iWarpPos = iStart;
        last.iWarpLength = std::max<int64_t>(iEnd - iStart, 0);
    }
    if (m_Ranges.size() > 1) {
        // Earlier ranges keep their lengths and only move, here by -500 in the same example, so
        // that they still end where the last one begins.
        const int64_t iShift = last.iWarpPos - (&last - 1)->WarpEnd();
        for (tMarkerRange* p = m_Ranges.begin(); p != &last; ++p)
            p->iWarpPos += iShift;
    }
}

// The argument has to be an element of m_Tempi itself, not a copy, as the next part is looked up
// right behind it in memory.
tMarkerRange CRealTimeWarpMarkerProvider::Part(TTempo const& tempo) const
{
    TTempo const* const pNext = &tempo + 1;
    const bool bLast = pNext == m_Tempi.end();
    const int64_t iOriginal = Round(tempo.m_dOriginal);
    return { .iOriginalPos = iOriginal,
             .iOriginalLength = bLast ? Round(kOpen) : std::max<int64_t>(Round(pNext->m_dOriginal) - iOriginal, 1),
             .iWarpPos = tempo.m_iWarp,
             .iWarpLength = bLast ? Round(kOpen * tempo.m_dFactor) : pNext->m_iWarp - tempo.m_iWarp,
             .bStartAtTransient = false,
             .bEndAtTransient = false };
}

long CRealTimeWarpMarkerProvider::FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool)
{
    if (m_iLastTransient == -1) {
        *pRange = Part(std::upper_bound(m_Tempi.begin() + 1, m_Tempi.end(), dPosition,
                                        [](double d, TTempo const& tempo) { return d < double(tempo.m_iWarp); })[-1]);
    } else {
        const int64_t iPosition = ToInt64(dPosition);
        // Up to a transient that isn't known yet. It doesn't count as begun at one: engines play the start unstretched
        // then, and make up for it by the end, which is far away here.
        if (iPosition >= m_Ranges.back().WarpEnd())
            Append(Round(kOpen), false);
        size_t i = m_Ranges.size() - 1;
        while (i > 0 && iPosition < m_Ranges[i].iWarpPos)
            --i;
        *pRange = m_Ranges[i];
    }
    return 0;
}

void CQuillonLoopHQWarpMarkerProvider::SetTransientsAndFactor(std::vector<long> const& vTransients, double dFactor)
{
    if (vTransients.size() < 2)
        return;
    m_dFactor = dFactor;
    m_vRanges.resize(vTransients.size());
    // Goes from the back, as each length needs the start of the next range. Output lengths are
    // differences of converted starts, so the ranges meet without gaps: transients 0 and 1000 at
    // factor 1.5 start at 0 and 1500.
    for (size_t i = m_vRanges.size(); i-- > 0;) {
        tMarkerRange& range = m_vRanges[i];
        range.iOriginalPos = vTransients[i];
        range.iWarpPos = ToInt64(double(vTransients[i]) * dFactor);
        const bool bLast = i + 1 == m_vRanges.size();
        range.iOriginalLength = bLast ? kLastLength : m_vRanges[i + 1].iOriginalPos - range.iOriginalPos;
        range.iWarpLength = bLast ? kLastLength : m_vRanges[i + 1].iWarpPos - range.iWarpPos;
    }
}

long CQuillonLoopHQWarpMarkerProvider::FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool)
{
    const int64_t iPosition = ToInt64(dPosition);
    auto it = std::upper_bound(m_vRanges.begin(), m_vRanges.end(), iPosition,
                               [](int64_t i, tMarkerRange const& range) { return i < range.iWarpPos; });
    const bool bFound = it != m_vRanges.begin();
    tMarkerRange range = bFound ? *--it : tMarkerRange{ iPosition, 1, iPosition, 1 };
    if (range.CheckLocation(iPosition) > 0) { // behind the last range, others like it follow
        // Whole steps of kLastLength move both places alike: with the last range at 1500, position
        // 251600 gives 200000 ahead, so the range answered begins at 201500.
        const int64_t iAhead = (iPosition - range.iWarpPos) / kLastLength * kLastLength;
        range.iOriginalPos += iAhead;
        range.iWarpPos += iAhead;
    }
    // Copied one by one, which leaves the caller's transient flags in pRange as they were.
    pRange->iOriginalPos = range.iOriginalPos;
    pRange->iOriginalLength = range.iOriginalLength;
    pRange->iWarpPos = range.iWarpPos;
    pRange->iWarpLength = range.iWarpLength;
    return bFound ? it - m_vRanges.begin() : 0;
}
}
