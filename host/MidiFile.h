#pragma once
#include "Notes.h"
#include <string>
#include <vector>

// Standard MIDI files. Throw TFailure.
bool IsMidiFile(const std::string& sPath);                                                    // by its name
std::vector<TTimedEvent> ReadMidiFile(const std::string& sPath, std::vector<TTempo>& vTempi); // all tracks
// One track that lasts dSeconds; the events are in order of time
void WriteMidiFile(const std::string& sPath, const std::vector<TTimedEvent>& vEvents, const std::vector<TTempo>& vTempi,
                   double dSeconds);
