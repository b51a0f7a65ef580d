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

// A tempo in quarter notes per minute. It holds from m_dTime on (seconds), which is m_dBeat quarter notes into the
// song.
struct TTempo
{
    double m_dTime, m_dBeat, m_dTempo;
};

// A time signature that holds from m_dTime on, as above; the bytes are those of MIDI files
struct TSignature
{
    double m_dTime, m_dBeat;
    uint8_t m_aBytes[4];
};

struct TNotes
{
    std::vector<TTimedEvent> m_vEvents;
    std::vector<TTempo> m_vTempi; // from the start on; empty if the notes bring none
    std::vector<TSignature> m_vSignatures;
};

// Events that end all notes that vEvents leave sounding, and release pedals that are left down
std::vector<TTimedEvent> EndsOf(const std::vector<TTimedEvent>& vEvents, double dTime);

// Reads notes as a user writes them: a MIDI file, or "C3:0.0:0.5:100,E3:0.5:0.5:90" with note (C3 is 60, or a number),
// start and length in seconds, velocity. dTempo replaces a file's tempi; 0: keeps them. Throws TFailure or TUsageError.
TNotes ReadNotes(const std::string& sText, double dTempo);
