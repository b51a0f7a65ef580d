#pragma once
#include "quasar/audio/samples/ZoneData.h"

namespace QuasarAudioLib2 {

// Finds what spectral sources need to know of a sound
class SpectralSoundAnalyser
{
public:
    // The peaks of one frame, and how far each frequency lies from its bin: told by the phases of this frame and the
    // one before, whose peaks have to be there
    static void computeZoneSpectralPeakBinsForFrame(ZoneSpectralData& data, int iFrame, int iBins);
};
}
