#pragma once
#include "platform/BoundedList.h"
#include <cstdint>

namespace QuasarAudioLib2 {

// A key that is down, or that only the sustain pedal or a latch still holds
struct HeldNote
{
    uint64_t m_uID; // running number of its note-on
    int m_iNote;
    float m_fPitchOffset; // semitones
    int m_iVelocity;
    int m_iChannel;
    bool m_bHeld;             // false: only the pedal or a latch holds the note
    float m_fPressure = 0.0f; // the key's own or that of all keys, whichever moved last
    bool m_bEnds = false;     // its note-off comes later in this block
};

typedef TBoundedList<HeldNote, 128> HeldNotes; // the newest last
}
