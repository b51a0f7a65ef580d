#pragma once
#include "quasar/audio/signals/Envelope.h"

namespace QuasarAudioLib2 {

// Markers of a recording, in seconds: the first and the last one bound what is played. getX tells them
class WarpPoints : public EnvelopeTemplate<double>
{
public:
    WarpPoints() : EnvelopeTemplate(0) {}
};
}
