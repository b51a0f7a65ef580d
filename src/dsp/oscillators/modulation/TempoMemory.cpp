/*
 * Maps frames to quarter notes and back through a ring of tempo changes. Set appends points,
 * Convert interpolates between them for Quarters and Frame, and At takes a snapshot from which
 * Excess looks back.
 */
#include "dsp/oscillators/modulation/TempoMemory.h"
#include <algorithm>

inline namespace vxdsp {

void CTempoMemory::Clear()
{
    m_aChanges[m_uNewest = 0] = {};
    m_dQuarter = 1.0;
}

void CTempoMemory::Set(long lFrame, double dQuarter, long lHeld)
{
    if (dQuarter == m_dQuarter)
        return;
    // Quarters still uses the old tempo here, so m_dQuarter must change last to keep the map
    // continuous.
    const TChange now{ double(lFrame), Quarters(double(lFrame)) };
    // A tempo that changes all the time is kept in steps, so that they reach back far enough
    const double dStep = 2.0 * double(lHeld) / double(kChanges), dLast = Change(0).m_dFrame;
    // Overwrites the newest point if it and the new one both follow closely. With lHeld = 204800 a
    // step is 100 frames.
    if (m_uNewest == 0 || std::max(now.m_dFrame - dLast, dLast - Change(1).m_dFrame) >= dStep)
        ++m_uNewest;
    m_aChanges[m_uNewest % kChanges] = now;
    m_dQuarter = dQuarter;
}

// Converts frames to quarter notes or back: by interpolation between two changes, else by dRatio
double CTempoMemory::Convert(double d, double TChange::*pFrom, double TChange::*pTo, double dRatio) const
{
    size_t uAgo = 0;
    for (const size_t uOldest = std::min(m_uNewest, kChanges - 1); uAgo < uOldest && Change(uAgo).*pFrom > d;)
        ++uAgo;
    TChange const& from = Change(uAgo);
    if (uAgo > 0 && from.*pFrom <= d) {
        TChange const& to = Change(uAgo - 1);
        // The divisor can't be 0: the search has passed "to" because it lies behind d, and "from"
        // doesn't.
        dRatio = (to.*pTo - from.*pTo) / (to.*pFrom - from.*pFrom);
    }
    return from.*pTo + (d - from.*pFrom) * dRatio;
}

double CTempoMemory::Quarters(double dFrame) const
{
    return Convert(dFrame, &TChange::m_dFrame, &TChange::m_dQuarters, 1.0 / m_dQuarter);
}
double CTempoMemory::Frame(double dQuarters) const
{
    return Convert(dQuarters, &TChange::m_dQuarters, &TChange::m_dFrame, m_dQuarter);
}

CTempoMemory::CPlace CTempoMemory::At(long lFrame) const
{
    CPlace place;
    place.m_pMemory = this;
    place.m_dFrame = double(lFrame);
    place.m_dQuarters = Quarters(place.m_dFrame);
    place.m_dQuarter = m_dQuarter;
    place.m_dSince = place.m_dFrame - Change(0).m_dFrame;
    return place;
}

double CTempoMemory::CPlace::Excess(double dFrames) const
{
    if (!m_pMemory || dFrames <= m_dSince)
        return 0.0;
    // Quarters of 30000 frames, then 20000 from frame 60000: at 80000, looking back 40000 frames
    // means two quarters, which began at 30000, so the excess is 10000.
    return m_dFrame - dFrames - m_pMemory->Frame(m_dQuarters - dFrames / m_dQuarter);
}
}
