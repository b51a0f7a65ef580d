/*
 * Keeps the times of a zone's markers in ascending order, together with the indexes of the two
 * that bound the loop. Because the loop is stored as indexes, each insertion must shift them, and
 * replacing the times must set them anew. Key markers from outside pass through a final repair,
 * which falls back to a new zone's markers if the times can't be used.
 */
#include "quasar/preset/zones/ZoneMarkers.h"
#include <algorithm>
#include <cmath>

namespace QuasarSharedLib2 {

static constexpr double kNewSound = 1.5; // seconds
static const double kNewLoopEnd = double(1.5f - 1.0f / 130.0f);

ZoneMarkers::ZoneMarkers() { set({ 0.0, 1.0, kNewLoopEnd, kNewSound }, 1, 2); }

double ZoneMarkers::timeOf(int iMarker) const
{
    const int iLast = times.getNumPoints() - 1;
    return iLast < 0 ? 0.0 : times.getX(std::clamp(iMarker, 0, iLast));
}

void ZoneMarkers::set(std::initializer_list<double> newTimes, int iLoopStart, int iLoopEnd)
{
    times.clear();
    // Equal times are kept as separate markers, otherwise a loop of length 0 would lose one and
    // the given indexes would point elsewhere.
    for (double d : newTimes)
        times.insertEvenIfExists(d);
    loopStart = iLoopStart;
    loopEnd = iLoopEnd;
}

void ZoneMarkers::set(ZoneKeyMarkers const& keys, bool bAllFour)
{
    const bool bLoop = keys.m_dLoopEnd > keys.m_dRegionStart && keys.m_dLoopEnd >= keys.m_dLoopStart;
    const double dLoopStart = bLoop ? keys.m_dLoopStart : keys.m_dRegionStart,
                 dLoopEnd = bLoop ? keys.m_dLoopEnd : keys.m_dRegionEnd;
    if (bAllFour || dLoopStart > 0.01 || dLoopEnd < keys.m_dRegionEnd - 0.01)
        set({ keys.m_dRegionStart, dLoopStart, dLoopEnd, keys.m_dRegionEnd }, 1, 2);
    else
        set({ keys.m_dRegionStart, keys.m_dRegionEnd }, 0, 1);
    repair();
}

int ZoneMarkers::insert(double dTime)
{
    const int i = times.insertEvenIfExists(dTime);
    // A marker at or before a loop end pushes it up: with a loop of 1 to 2, inserting at 2 gives 1
    // to 3.
    loopEnd += loopEnd >= i;
    loopStart += loopStart >= i;
    return i;
}

void ZoneMarkers::insertAt(int iMarker, double dTime)
{
    times.insert(iMarker, dTime, {});
    loopEnd += loopEnd >= iMarker;
    loopStart += loopStart >= iMarker;
}

void ZoneMarkers::limitLoop()
{
    const int iLast = std::max(times.getNumPoints() - 1, 0);
    // The start comes first, as it is the lower bound for the end.
    loopStart = std::clamp(loopStart, 0, iLast);
    loopEnd = std::clamp(loopEnd, loopStart, iLast);
}

void ZoneMarkers::repair()
{
    bool bGood = times.getNumPoints() >= 2;
    for (int i = 0; bGood && i < times.getNumPoints(); ++i)
        bGood = std::isfinite(times.getX(i)) && (i == 0 || times.getX(i - 1) <= times.getX(i));
    if (bGood)
        limitLoop();
    else
        *this = ZoneMarkers();
}

void ZoneMarkers::fillUp(WarpPoints const& from)
{
    constexpr double kSame = 1e-9; // seconds, for rounding errors of the scaling
    const int iWanted = from.getNumPoints();
    const double dSpan = from.maxX() - from.minX(), dFirst = times.minX();
    const double dScale = dSpan > 0.0 ? (times.maxX() - dFirst) / dSpan : 1.0;
    for (int i = 0, j = 0; times.getNumPoints() < iWanted && i < times.getNumPoints() && j < iWanted;) {
        // Markers at 0 and 2 filled from 0, 1, 2, 4 have a scale of 0.5 and become 0, 0.5, 1, 2.
        const double d = (from.getX(j) - from.minX()) * dScale + dFirst, dHere = times.getX(i);
        if (std::abs(d - dHere) <= kSame) {
            ++i;
            ++j;
        } else if (d < dHere) {
            insertAt(i, i ? std::max(d, times.getX(i - 1)) : d);
            ++i;
            ++j;
        } else
            ++i;
    }
    while (times.getNumPoints() < iWanted)
        insertAt(times.getNumPoints(), times.maxX());
}

void ZoneMarkers::reduceToKeyMarkers()
{
    // Read before set() clears the times and overwrites the loop indexes.
    const double dStart = times.minX(), dEnd = times.maxX(), dLoopStart = timeOf(loopStart), dLoopEnd = timeOf(loopEnd);
    set({ dStart, dLoopStart, dLoopEnd, dEnd }, 1, 2);
}

} // namespace QuasarSharedLib2
