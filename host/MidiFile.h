#pragma once
#include "Notes.h"
#include <string>
#include <vector>

// Standard MIDI files. These functions throw TFailure.
bool IsMidiFile(const std::string& sPath); // decides by the name
// All tracks; dTempo replaces the file's tempi, 0: keeps them
TNotes ReadMidiFile(const std::string& sPath, double dTempo);
// Writes one track that lasts dSeconds; vEvents are in order of time
void WriteMidiFile(const std::string& sPath, const std::vector<TTimedEvent>& vEvents, const std::vector<TTempo>& vTempi,
                   const std::vector<TSignature>& vSignatures, double dSeconds);
