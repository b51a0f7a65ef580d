#pragma once
#include "platform/Random.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/audio/sources/spectral/Spectrum.h"

// How analysed frames become spectra again

namespace QuasarAudioLib2 {

// A frame of a recording, as it is played. Phases fill 32 bits, so that turns fall away by themselves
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
    int m_aEnds[Spectrum::kMaxBins / 2 + 8];         // of the bins that move with each

private:
    void FindEnds();
};

// What goes on from frame to frame: the phases that have been played, the levels, the ways of the peaks
struct TonePhases
{
    bool m_bFirst; // the rest may hold anything
    uint32_t m_aPhases[Spectrum::kSize];
    float m_aAmps[Spectrum::kSize];
    int16_t m_aMoves[Spectrum::kSize]; // how many bins the last peak there went up
};

// Adds the peaks, each with its surroundings, where they belong at another pitch. Phases go on from frame to frame, but
// where a peak becomes twice as loud it begins with its own. Frames are a quarter of their length apart.
void AddTones(AnalysedFrame const& frame, float fRatio, int iHighest, TonePhases& phases, Spectrum& out);

// Sets bins to levels at random phases
void SetNoise(AnalysedFrame const& frame, float fRatio, int iBins, int iHighest, VXRandomnessSource& random,
              Spectrum& out);

float LoudestPeak(Spectrum const& spectrum, int iBins);
}
