#pragma once
#include <string>

// Names of notes: 60 is "C3"
namespace QuasarSharedLib2 {

int noteLetterToMidiPitch(char cLetter);             // C is 0; -1: no note
int stringToMidiPitch(std::string const& sText);     // "Db3"; -1: no note. May lie beyond 0 to 127
std::string midiPitchToString(int iNote, bool bPad); // bPad: pads letters, so that octaves are aligned in lists
}
