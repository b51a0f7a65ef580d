/*
 * Keeps tempo changes as pairs of frame and song position in a ring, with the newest one held
 * outside it in m_Last. Set adds to them; At copies the present state into a place, whose Excess
 * walks back through the ring and interpolates between two changes.
 */
#include "effects/remix/slicer/TempoMemory.h"
#include <algorithm>

void CTempoMemory::Clear()
{
    m_aChanges[m_uNewest = 0] = m_Last = {};
    m_dQuarter = 0.0;
}

void CTempoMemory::Set(long lFrame, double dQuarter, long lHeld)
{
    if (dQuarter == m_dQuarter)
        return;
    // The first tempo after Clear skips this and so counts from frame 0.
    if (m_dQuarter > 0.0) {
        // A tempo that changes all the time is kept in steps, so that they reach back as far as the recording
        const long lStep = 2 * lHeld / long(kChanges);
        // Of two neighbouring gaps in the ring at least one is lStep long, so 4096 entries span
        // about lHeld frames. A change that isn't kept still counts in m_dSong.
        if (std::max(lFrame - m_Last.m_lFrame, m_Last.m_lFrame - m_aChanges[m_uNewest % kChanges].m_lFrame) >= lStep)
            m_aChanges[++m_uNewest % kChanges] = m_Last;
        m_Last = { lFrame, m_Last.m_dSong + double(lFrame - m_Last.m_lFrame) / m_dQuarter };
    }
    m_dQuarter = dQuarter;
}

CTempoMemory::CPlace CTempoMemory::At(long lFrame) const
{
    CPlace place;
    place.m_pMemory = this;
    place.m_Last = m_Last;
    place.m_dSince = double(lFrame - m_Last.m_lFrame);
    place.m_dQuarter = m_dQuarter;
    return place;
}

double CTempoMemory::CPlace::Excess(double dFrames) const
{
    if (!m_pMemory || dFrames <= m_dSince)
        return 0.0;
    // With 24000 frames per quarter note up to frame 48000 and 12000 from there on, looking back
    // 12000 frames from 48000 leads to quarter note 1 at frame 24000: 24000 - 12000 = 12000 frames
    // more.
    const double dSong = m_Last.m_dSong - (dFrames - m_dSince) / m_dQuarter;
    const auto excess = [this](double dFrame, double d) {
        return double(m_Last.m_lFrame) - dFrame - m_dQuarter * (m_Last.m_dSong - d);
    };
    TChange later = m_Last;
    const size_t uNewest = m_pMemory->m_uNewest;
    for (size_t i = 0; i <= std::min(uNewest, kChanges - 1); ++i) {
        TChange const& change = m_pMemory->m_aChanges[(uNewest - i) % kChanges];
        // Skipping equal frames also keeps the divisor below from being 0.
        if (change.m_lFrame >= later.m_lFrame) // made since
            continue;
        if (change.m_dSong <= dSong) {
            const double dShare = (dSong - change.m_dSong) / (later.m_dSong - change.m_dSong);
            return excess(double(change.m_lFrame) + dShare * double(later.m_lFrame - change.m_lFrame), dSong);
        }
        later = change;
    }
    return excess(double(later.m_lFrame), later.m_dSong);
}
