#pragma once
#include "platform/BoundedList.h"
#include <cstddef>
#include <cstdint>

inline namespace vxdsp {

// What the parts of the arpeggiator hand to one another

struct CArpMidiNote
{
    // In place of a note: steps that were entered without one
    enum EMarker : uint8_t { kRest = 128, kTie, kChord };

    uint8_t m_ucNote = 0, m_ucChannel = 0, m_ucVelocity = 0, m_ucArticulation = 0;
    int8_t m_i8Detune = 0;
    bool m_bReleased = false;  // held by the latch alone
    bool m_bTemporary = false; // was there before notes were added temporarily
    int32_t m_i32Arrival = 0;

    bool IsNote() const { return m_ucNote < kRest; }
};

struct CArpStep
{
    enum EType : uint8_t { kNote, kRest, kChord };

    uint8_t m_ucVelocity = 80;
    EType m_eType = kNote;
    float m_fLength = 1.0f; // steps
};

constexpr size_t kMaxArpNotes = 128, kMaxArpSteps = 128, kMaxArpOrder = 100;
using TArpNotes = TBoundedList<CArpMidiNote, kMaxArpNotes>;
using TArpSteps = TBoundedList<CArpStep, kMaxArpSteps>;
using TArpOrder = TBoundedList<uint8_t, kMaxArpOrder>; // for each step the note that plays, counted from the lowest

struct TArpPattern
{
    TArpSteps m_Steps;
    int m_iLength = 0; // steps that are played; 0: there is none
};
}
