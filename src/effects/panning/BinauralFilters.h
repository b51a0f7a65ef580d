#pragma once
#include "effects/panning/BinauralPanData.h"

// Filters that adapt a binaural sound to what plays it. Made at set-up.

// For headphones: takes out what the ears do to sound on average over directions within so many degrees around the
// front, since the listener's own ears do it again. It begins at once and lasts 1.3 ms.
std::vector<float> DesignHeadphoneEqualizer(CEarMeasurements const& measured, float fAzimuths, float fElevations);

// For two loudspeakers: what each ear shall hear reaches the other one from the same speaker, and this takes it away
struct TCrossTalkCanceller
{
    std::vector<float> m_aavPaths[2][2]; // from a side of the sound to a speaker, 2^uOrder frames
    long m_lDelay;                       // frames
};
TCrossTalkCanceller DesignCrossTalkCanceller(CBinauralPanData& data, float fSpeakerAngle, unsigned uOrder);
