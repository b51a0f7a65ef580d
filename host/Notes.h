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

// As a user names them: a MIDI file, or "C3:0.0:0.5:100,E3:0.5:0.5:90" with note (C3 is 60, or a number), start and
// length in seconds, velocity. A file brings its tempi from the start on. Throws TFailure or TUsageError.
std::vector<TTimedEvent> ReadNotes(const std::string& sText, std::vector<TTempo>& vTempi);
