/*
 * Keeps one pass between two lines of the song and moves it on, while telling the caller when the
 * song no longer fits.
 */
#include "effects/remix/SongPasses.h"
#include <algorithm>
#include <cstdlib>

inline namespace vxdsp {

void CSongPasses::Start(CLiveRemixerLFObank const& song, double dNotes, long lFrame, double dShift)
{
    m_dNotes = dNotes;
    m_dShift = dShift;
    m_dTicks = song.TicksOfNote(dNotes);
    m_Pass = song.PassAt(m_dTicks, lFrame, dShift);
}

bool CSongPasses::Next(CLiveRemixerLFObank const& song)
{
    const CLiveRemixerLFObank::TPass pass = song.PassAt(m_dTicks, m_Pass.m_lTo, m_dShift);
    const bool bInTime = std::abs(pass.m_lFrom - m_Pass.m_lTo) <= 1;
    if (bInTime)
        m_Pass = pass;
    else
        RunOn();
    return bInTime;
}

bool CSongPasses::Follow(CLiveRemixerLFObank const& song, long lKeeps)
{
    constexpr long kNear = 64; // frames between a tempo that changes and one that jumps
    if (song.TicksOfNote(m_dNotes) != m_dTicks)
        return false;
    const CLiveRemixerLFObank::TPass pass = song.PassAt(m_dTicks, song.Now(), m_dShift);
    // A line that moved to before now is the start of the song's current pass: with the end at
    // 1000, now 990 and the line at 985, m_lFrom matches and the end becomes 990.
    for (long lLine : { pass.m_lTo, pass.m_lFrom })
        if (std::abs(lLine - m_Pass.m_lTo) <= kNear) {
            // Close to the end it stays put, so a fade that was timed to it still fits.
            if (m_Pass.m_lTo - song.Now() > lKeeps)
                m_Pass.m_lTo = std::max(lLine, song.Now());
            return true;
        }
    return false;
}
}
