#include "analysis/stretch/WarpMarkerProviders.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cmath>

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
    m_dOriginalAnchor = m_dWarpAnchor = 0.0;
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
    if (!(dFactor > 0.001) || dFactor == m_dStretchFactor) // hosts may set it with each block
        return;
    m_dOriginalAnchor += (double(lPosition) - m_dWarpAnchor) / m_dStretchFactor;
    m_dWarpAnchor = double(lPosition);
    m_dStretchFactor = dFactor;
    if (m_Ranges.empty())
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
        pRange->iOriginalPos = Round(m_dOriginalAnchor);
        pRange->iOriginalLength = Round(kLength);
        pRange->iWarpPos = Round(m_dWarpAnchor);
        pRange->iWarpLength = Round(kLength * m_dStretchFactor);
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
