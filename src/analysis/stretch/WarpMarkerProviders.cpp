#include "analysis/stretch/WarpMarkerProviders.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cmath>
#include <utility>

static int64_t Round(double d) { return ToInt64(std::round(d)); }

long WarpMarkerProvider_Dummy::FillRangesForPosition(tMarkerRange* pRange, double, bool)
{
    pRange->iOriginalPos = pRange->iWarpPos = 0;
    pRange->iOriginalLength = pRange->iWarpLength = tMarkerRange::kEndless;
    return 0;
}

void CRealTimeWarpMarkerProvider::Reset(long lLength)
{
    m_Ranges.clear();
    m_Ranges.push_back({ .iOriginalLength = lLength, .iWarpLength = lLength });
    m_iLastTransient = -1;
    m_Tempi.clear();
    m_Tempi.push_back({ .m_dFactor = m_dStretchFactor });
}

void CRealTimeWarpMarkerProvider::SetOriginalTransientPosition(long lPosition)
{
    if (lPosition == m_iLastTransient || m_Ranges.empty())
        return;
    const bool bFirst = m_iLastTransient == -1;
    m_iLastTransient = lPosition;
    tMarkerRange& last = m_Ranges.back();
    if (bFirst || (lPosition >= last.iOriginalPos && lPosition < last.OriginalEnd())) {
        const double dStretch = last.iOriginalLength ? double(last.iWarpLength) / double(last.iOriginalLength) : 1.0;
        last.iOriginalLength = std::max<int64_t>(lPosition - last.iOriginalPos, 0);
        last.iWarpLength = Round(dStretch * double(last.iOriginalLength));
        return;
    }
    tMarkerRange next;
    next.iOriginalPos = last.OriginalEnd();
    next.iWarpPos = last.WarpEnd();
    next.iOriginalLength = std::max<int64_t>(lPosition - next.iOriginalPos, 0);
    next.iWarpLength = Round(m_dStretchFactor * double(next.iOriginalLength));
    m_Ranges.push_back(next);
    if (m_Ranges.size() > kMaxRanges)
        m_Ranges.erase(m_Ranges.begin());
}

void CRealTimeWarpMarkerProvider::SetStretchFactorAtPosition(double dFactor, long lPosition)
{
    if (!(dFactor > 0.001))
        return;
    while (m_Tempi.size() > 1 && m_Tempi.back().m_iWarp >= lPosition)
        m_Tempi.erase(&m_Tempi.back());
    if (const TTempo before = m_Tempi.back(); before.m_dFactor != dFactor) {
        if (before.m_iWarp >= lPosition)
            m_Tempi.clear();
        else if (m_Tempi.full())
            m_Tempi.erase(m_Tempi.begin() + 1); // the first part then reaches to the next one
        m_Tempi.push_back(
            { before.m_dOriginal + double(lPosition - before.m_iWarp) / before.m_dFactor, lPosition, dFactor });
    }
    if (std::exchange(m_dStretchFactor, dFactor) == dFactor || m_Ranges.empty()) // hosts may set it with each block
        return;
    tMarkerRange& last = m_Ranges.back();
    if (!last.IsVoid() && last.CheckLocation(lPosition) == 0) {
        const double dRatio = dFactor * last.StretchFactor(), w = double(lPosition);
        const int64_t iStart = Round(w + dRatio * (double(last.iWarpPos) - w));
        const int64_t iEnd = Round(w + dRatio * (double(last.WarpEnd()) - w));
        last.iWarpPos = iStart;
        last.iWarpLength = std::max<int64_t>(iEnd - iStart, 0);
    }
    if (m_Ranges.size() > 1) {
        const int64_t iShift = last.iWarpPos - (&last - 1)->WarpEnd();
        for (tMarkerRange* p = m_Ranges.begin(); p != &last; ++p)
            p->iWarpPos += iShift;
    }
}

long CRealTimeWarpMarkerProvider::FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool)
{
    if (m_iLastTransient == -1) {
        static constexpr double kLength = 1e9; // frames of the source; the end is not known yet
        TTempo const* pNext = std::upper_bound(m_Tempi.begin() + 1, m_Tempi.end(), dPosition,
                                               [](double d, TTempo const& tempo) { return d < double(tempo.m_iWarp); });
        TTempo const& tempo = pNext[-1];
        const bool bLast = pNext == m_Tempi.end();
        pRange->iOriginalPos = Round(tempo.m_dOriginal);
        pRange->iOriginalLength =
            bLast ? Round(kLength) : std::max<int64_t>(Round(pNext->m_dOriginal) - pRange->iOriginalPos, 1);
        pRange->iWarpPos = tempo.m_iWarp;
        pRange->iWarpLength = bLast ? Round(kLength * tempo.m_dFactor) : pNext->m_iWarp - tempo.m_iWarp;
        pRange->bStartAtTransient = pRange->bEndAtTransient = false;
    } else {
        const int64_t iPosition = ToInt64(dPosition);
        for (size_t i = m_Ranges.size(); i-- > 0;)
            if (m_Ranges[i].CheckLocation(iPosition) == 0) {
                *pRange = m_Ranges[i];
                return 0;
            }
        tMarkerRange& last = m_Ranges.back();
        if (iPosition >= last.WarpEnd()) {
            last.iWarpLength = iPosition + 1 - last.iWarpPos; // no transient yet: it goes on
            last.iOriginalLength = Round(double(last.iWarpLength) / m_dStretchFactor);
            *pRange = last;
        } else { // before the ranges that are kept
            *pRange = m_Ranges.front();
        }
    }
    return 0;
}

void CQuillonLoopHQWarpMarkerProvider::SetTransientsAndFactor(std::vector<long> const& vTransients, double dFactor)
{
    static constexpr int64_t kLastLength = 100000; // behind the last transient
    if (vTransients.size() < 2)
        return;
    m_dFactor = dFactor;
    m_vRanges.resize(vTransients.size());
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
    const bool bFound = it != m_vRanges.begin() && (--it)->CheckLocation(iPosition) == 0;
    const tMarkerRange range = bFound ? *it : tMarkerRange{ iPosition, 1, iPosition, 1 };
    pRange->iOriginalPos = range.iOriginalPos;
    pRange->iOriginalLength = range.iOriginalLength;
    pRange->iWarpPos = range.iWarpPos;
    pRange->iWarpLength = range.iWarpLength;
    return bFound ? it - m_vRanges.begin() : 0;
}
