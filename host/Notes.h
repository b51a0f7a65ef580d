#pragma once
#include <cstdint>
#include <string>
#include <vector>

// A MIDI event and when it happens, in seconds
struct TTimedEvent
{
    double m_dTime;
    uint8_t m_aBytes[3]; // status and data
};

// From m_dTime (seconds) on, which is m_dBeat quarter notes into the song: quarter notes a minute
struct TTempo
{
    double m_dTime, m_dBeat, m_dTempo;
};

// From m_dTime on, as above; the bytes are those of MIDI files
struct TSignature
{
    double m_dTime, m_dBeat;
    uint8_t m_aBytes[4];
};

struct TNotes
{
    std::vector<TTimedEvent> m_vEvents;
    std::vector<TTempo> m_vTempi; // from the start on; empty when the notes bring none
    std::vector<TSignature> m_vSignatures;
};

// What these events leave sounding gets its end, and a pedal that is left down comes up
std::vector<TTimedEvent> EndsOf(const std::vector<TTimedEvent>& vEvents, double dTime);

// As a user names them: a MIDI file, or "C3:0.0:0.5:100,E3:0.5:0.5:90" with note (C3 is 60, or a number), start and
// length in seconds, velocity. A tempo holds over those of a file; 0: none. Throws TFailure or TUsageError.
TNotes ReadNotes(const std::string& sText, double dTempo);
