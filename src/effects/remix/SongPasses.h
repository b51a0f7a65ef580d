#pragma once
#include "effects/remix/LiveRemixerLFObank.h"

inline namespace vxdsp {

// Follows a note value through the song: a pass lasts from one of its lines to the next
class CSongPasses
{
public:
    // dNotes: how many go into a whole note; dShift: shifts the lines by this share of a pass
    void Start(CLiveRemixerLFObank const& song, double dNotes, long lFrame, double dShift = 0.0);
    // At the start of each block: slowly changing tempos move the pass's end, as long as it is more than lKeeps frames
    // away. False: the song has jumped, or the notes have another length.
    bool Follow(CLiveRemixerLFObank const& song, long lKeeps = 0);
    bool Next(CLiveRemixerLFObank const& song); // false: the song has no line there, and the next pass is like this one
    void RunOn()                                // a pass like the last one, whatever the song does
    {
        m_Pass = { m_Pass.m_lTo, m_Pass.m_lTo + Frames() };
    }

    CLiveRemixerLFObank::TPass const& Pass() const { return m_Pass; }
    long From() const { return m_Pass.m_lFrom; }
    long To() const { return m_Pass.m_lTo; }
    long Frames() const { return m_Pass.m_lTo - m_Pass.m_lFrom; }
    double Notes() const { return m_dNotes; }

private:
    CLiveRemixerLFObank::TPass m_Pass;
    double m_dNotes = 1.0, m_dShift = 0.0, m_dTicks = 0.0;
};
}
