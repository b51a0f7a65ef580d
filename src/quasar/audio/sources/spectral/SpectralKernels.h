#pragma once
#include "platform/Random.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/audio/sources/spectral/Spectrum.h"

// How analysed frames become spectra again

namespace QuasarAudioLib2 {

// A frame of a recording, as it is played. Phases fill 32 bits, so that they wrap by themselves
struct AnalysedFrame
{
    // fBetween: how far the place is on its way to the next frame; 0: this one alone
    void ReadTones(ZoneSpectralData const& data, int iFrame, int iChannel, float fBetween, float fGain);
    void ReadNoise(ZoneSpectralData const& data, int iFrame, int iChannel, float fBetween, float fGain, int iBins);
    void Mask(ZoneSpectralData const& data, int iFrame, int iChannel, int iHighest);

    float m_aAmps[Spectrum::kSize];
    uint32_t m_aPhases[Spectrum::kSize];
    int m_iPeaks = 0;
    uint16_t const* m_pPeaks = nullptr;              // their bins
    float m_aPeakPlaces[Spectrum::kMaxBins / 2 + 8]; // where their frequencies really are, in bins
    int m_aEnds[Spectrum::kMaxBins / 2 + 8];         // for each peak, the end of the bins that move with it

private:
    void FindEnds();
};

// Kept from frame to frame: the phases that have been played, the levels, and how far peaks have been moved
struct TonePhases
{
    bool m_bFirst; // the rest may hold anything
    uint32_t m_aPhases[Spectrum::kSize];
    float m_aAmps[Spectrum::kSize];
    int16_t m_aMoves[Spectrum::kSize]; // how many bins the last peak there went up
};

// Adds the frame's peaks, each with its surroundings, moved to another pitch. Phases go on from frame to frame, but a
// peak that has become twice as loud begins with its recorded phase. Frames are a quarter of their length apart.
void AddTones(AnalysedFrame const& frame, float fRatio, int iHighest, TonePhases& phases, Spectrum& out);

// Sets bins to levels at random phases
void SetNoise(AnalysedFrame const& frame, float fRatio, int iBins, int iHighest, VXRandomnessSource& random,
              Spectrum& out);

float LoudestPeak(Spectrum const& spectrum, int iBins);
}
