#pragma once
#include "quasar/audio/signals/Envelope.h"

inline namespace vxdsp {

// Where region and loop begin and end, in seconds of the recording. The loop lies in the region; if the file
// has none, it is at 0 until analyseLoopMarkers.
struct ZoneKeyMarkers
{
    double m_dRegionStart = 0.0, m_dLoopStart = 0.0, m_dLoopEnd = 0.0, m_dRegionEnd = 0.0;
};
}

namespace QuasarAudioLib2 {

// Markers of a recording, in seconds: the first and the last one are the bounds of playback. getX answers them
class WarpPoints : public EnvelopeTemplate<double>
{
public:
    WarpPoints() : EnvelopeTemplate(0) {}
};
}
