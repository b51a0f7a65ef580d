#pragma once
#include "effects/panning/BinauralPanData.h"

inline namespace vxdsp {

// Filters that prepare a binaural sound for headphones or loudspeakers. They are designed at set-up.

// For headphones: the inverse of the ears' mean frequency response, because the listener's own ears add theirs again.
// fAzimuths and fElevations: degrees around the front over which the mean is taken. The filter has no delay and lasts
// 1.3 ms.
std::vector<float> DesignHeadphoneEqualizer(CEarMeasurements const& measured, float fAzimuths, float fElevations);

// For two loudspeakers: cancels the part of each speaker's sound that reaches the ear on the other side. fSpeakerAngle:
// degrees between the speakers.
struct TCrossTalkCanceller
{
    std::vector<float> m_aavPaths[2][2]; // by input, then speaker; 2^uOrder frames each
    long m_lDelay;                       // frames
};
TCrossTalkCanceller DesignCrossTalkCanceller(CBinauralPanData& data, float fSpeakerAngle, unsigned uOrder);
}
