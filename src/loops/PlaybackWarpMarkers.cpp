/*
 * Tells a stretch engine which part of the file belongs to which part of the player's time. Reset
 * stores one start and speed, and the other methods derive their answers from these and the file's
 * slice marks. Time kEntry corresponds to the entry, and times before it belong to the lead, if
 * there is one.
 */
#include "loops/PlaybackWarpMarkers.h"
#include "loops/LoopFile.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CPlaybackWarpMarkerProvider2::Reset(TLoopFile const& file, TPlaybackStart const& start, double dSpeed,
                                         double dUnstretched, bool bSlices)
{
    m_pFile = &file;
    m_Start = start;
    m_dSpeed = dSpeed;
    m_dUnstretched = dUnstretched;
    m_bSlices = bSlices;
}

int64_t CPlaybackWarpMarkerProvider2::PositionOf(double dSource) const
{
    // With an entry at 1000 and speed 2, frame 5000 lies at kEntry + 2000.
    return kEntry + ToInt64(std::round((dSource - m_Start.m_dEntry) / m_dSpeed));
}

double CPlaybackWarpMarkerProvider2::SliceStart(double dSource) const
{
    const auto& v = m_pFile->m_vSlices;
    const auto it = std::upper_bound(v.begin(), v.end(), dSource, [](double d, int64_t i) { return d < double(i); });
    // it[-1] is the last mark up to dSource. A slice entered midway counts from the entry, as
    // nothing before it was played.
    return it == v.begin() ? dSource : std::max(double(it[-1]), m_Start.m_dEntry);
}

double CPlaybackWarpMarkerProvider2::SliceLength(double dSource) const
{
    const auto& v = m_pFile->m_vSlices;
    const auto it = std::upper_bound(v.begin(), v.end(), dSource, [](double d, int64_t i) { return d < double(i); });
    return it == v.begin() || it == v.end() ? 0.0 : double(*it - it[-1]) / m_dSpeed;
}

long CPlaybackWarpMarkerProvider2::FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool)
{
    const auto& v = m_pFile->m_vSlices;
    const int64_t iEntry = std::llround(m_Start.m_dEntry);
    if (m_Start.m_lLead && ToInt64(dPosition) < kEntry) {
        // Engines that look far around need a longer lead than is heard, to find the hit after it. Engines that play
        // slices get no more than that, because they would repeat some of the sound far before.
        const int64_t iLead = m_bSlices ? m_Start.m_lLead : kEntry,
                      iLength = std::llround(double(iLead) * m_dUnstretched);
        *pRange = { std::llround(m_Start.m_dLeadEnd) - iLength, iLength, kEntry - iLead, iLead, false };
        return 0;
    }
    // Marks are compared after rounding to the player's time, so that neighbouring ranges meet
    // exactly. Earlier positions are raised to kEntry and get the entry's slice.
    const auto it = std::upper_bound(v.begin(), v.end(), std::max(ToInt64(dPosition), kEntry),
                                     [this](int64_t i, int64_t iSlice) { return i < PositionOf(double(iSlice)); });
    if (it == v.begin() || it == v.end()) // outside the file
        return 0;
    // A slice that began before the entry is cut there, and its remainder starts at kEntry.
    const bool bWhole = it[-1] >= iEntry;
    const int64_t iFrom = bWhole ? it[-1] : iEntry, iWarp = bWhole ? PositionOf(double(iFrom)) : kEntry;
    *pRange = { iFrom, *it - iFrom, iWarp, PositionOf(double(*it)) - iWarp, bWhole };
    return 0;
}
}
