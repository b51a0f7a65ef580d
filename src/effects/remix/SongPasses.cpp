#include "effects/remix/SongPasses.h"
#include <cstdlib>

void CSongPasses::Start(CLiveRemixerLFObank const& song, double dNotes, long lFrame, double dShift)
{
    m_dNotes = dNotes;
    m_dShift = dShift;
    m_dTicks = song.TicksOfNote(dNotes);
    m_Pass = song.PassAt(m_dTicks, lFrame, dShift);
}

bool CSongPasses::Follow(CLiveRemixerLFObank const& song)
{
    if (song.TicksOfNote(m_dNotes) != m_dTicks)
        return false;
    const long lNow = song.Now();
    const CLiveRemixerLFObank::TPass pass = song.PassAt(m_dTicks, lNow, m_dShift);
    const bool bEnds = m_Pass.m_lTo <= lNow;
    if (song.Jump() != 0.0) {
        if (std::abs((bEnds ? pass.m_lFrom : pass.m_lTo) - m_Pass.m_lTo) > 1)
            return false;
        m_Pass.m_dNumber = bEnds ? pass.m_dNumber - 1.0 : pass.m_dNumber;
    }
    if (pass.m_dNumber == m_Pass.m_dNumber)
        m_Pass.m_lTo = pass.m_lTo;
    else if (!bEnds) // a faster tempo: the next one is due
        m_Pass.m_lTo = lNow;
    return true;
}
