#pragma once
#include "quasar/audio/sources/analog/ValuePair.h"
#include "quasar/audio/sources/granular/GranularVoice.h"

inline namespace vxdsp {
class QuasarPresetInterface;
}

namespace QuasarAudioLib2 {

// Sets the part of its sample that a zone plays, and its loop; the file and the loop's mode are set before. A zone
// without markers has the whole sample and no loop. loopPlace: 0 to 1, for loops that have no markers
void ReadSampleRegion(QuasarPresetInterface& preset, int iSource, int iZone, ValuePair loopPlace,
                      SamplePlayer::Settings& settings);
}
