#pragma once
#include "quasar/audio/samples/ZoneData.h"

inline namespace vxdsp {
struct QuasarJob;
}

namespace QuasarAudioLib2 {

// Turns a sound at 44100 Hz into the spectra that spectral sources play: frames of 2 * iBins samples, a quarter of that
// apart
class SpectralSoundAnalyser
{
public:
    // Levels and phases of all bins, and phases at onsets; no peaks. Right may be null. Sharp: the sound begins with a
    // sharp attack. To part a sound into tones and noise, the autocorrelation of each frame has to be kept. False: it
    // was cancelled, and there is no data.
    static bool analyse(int iBins, int iSamples, float const* pLeft, float const* pRight, ZoneSpectralData& data,
                        bool& bSharp, QuasarJob const& job, bool bKeepAutocorrelation);

    // The peaks of one frame, and how far each frequency lies from its bin: told by the phases of this frame and the
    // one before, whose peaks have to be there. The first frame is compared with the second.
    static void computeZoneSpectralPeakBinsForFrame(ZoneSpectralData& data, int iFrame, int iBins);
    // Does the same, then leaves only the tones or the noise of the frame. The pitch over the time and the
    // transposition add up to a note: no noise is left below it.
    static void computeZoneSpectralPeakBinsForAddSpecFrame(ZoneSpectralData& data, int iFrame, int iBins, bool bNoise,
                                                           Envelope const& pitch, float fTranspose);
    // Finds the peaks of all frames anew, with the noise alone if asked to
    static void computeZoneSpectralPeakBins(ZoneSpectralData& data, bool bNoise, Envelope const& pitch,
                                            float fTranspose);
};
}
