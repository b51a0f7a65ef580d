#pragma once
#include "Notes.h"
#include <string>
#include <vector>

// Standard MIDI files. Throw TFailure.
bool IsMidiFile(const std::string& sPath);                    // by its name
TNotes ReadMidiFile(const std::string& sPath, double dTempo); // all tracks; a tempo holds over the file's, 0: none
// One track that lasts dSeconds; the events are in order of time
void WriteMidiFile(const std::string& sPath, const std::vector<TTimedEvent>& vEvents, const std::vector<TTempo>& vTempi,
                   const std::vector<TSignature>& vSignatures, double dSeconds);
