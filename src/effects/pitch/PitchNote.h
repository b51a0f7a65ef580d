#pragma once
#include "analysis/pitch/PitchTrackerBase.h"
#include <algorithm>

inline namespace vxdsp {

// A note as editors show it, small enough to cross threads in one piece
struct TPitchNote
{
    int16_t m_iOctave = -1; // 60 is in octave 3
    int16_t m_iNote = -1;   // C = 0; -1: none
    int16_t m_iCents = 0;   // how far the sound is from it
    int16_t m_iCorrection = 0;

    static TPitchNote Input(CPitchTrackerBase const& tracker)
    {
        return Of(tracker, &CPitchTrackerBase::GetLastNote, 0);
    }
    static TPitchNote Output(CPitchTrackerBase const& tracker)
    {
        return Of(tracker, &CPitchTrackerBase::GetLastQuantizedNote, 1);
    }

private:
    static TPitchNote Of(CPitchTrackerBase const& tracker, void (CPitchTrackerBase::*pGet)(int&, int&, int&) const,
                         int iFirstOctave)
    {
        int iOctave, iNote, iCents, iCorrection;
        (tracker.*pGet)(iOctave, iNote, iCents);
        tracker.GetLastDeviation(iCorrection);
        return { int16_t(std::max(iOctave - iFirstOctave, -1)), int16_t(iNote), int16_t(iCents), int16_t(iCorrection) };
    }
};
}
