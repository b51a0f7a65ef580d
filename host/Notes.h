#pragma once
#include "HostedPlugIn.h"
#include <string>
#include <vector>

// A MIDI event and when it happens, in seconds
struct TTimedEvent
{
    double m_dTime;
    uint8_t m_aBytes[3]; // status and data
};

// "C3:0.0:0.5:100,E3:0.5:0.5:90": note (C3 is 60, or a number), start and length in seconds, velocity. Throws
// TUsageError.
std::vector<TTimedEvent> ReadNotes(const std::string& sText);
// A standard MIDI file: all tracks, and its tempo from the start on. Throws TFailure.
std::vector<TTimedEvent> ReadMidiFile(const std::string& sPath, std::vector<TTempo>& vTempi);
