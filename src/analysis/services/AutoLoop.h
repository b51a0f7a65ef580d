#pragma once
#include <functional>

inline namespace vxdsp {

// Proposes a loop for a sustained sound, such as a sampled note: spectra find it roughly, then both points move to
// where the waveforms match. The loop lies between iSearchStart and iSearchEnd and is at least about fLeastShare
// (below 0.5) of this range long, if there is such a loop. Reads the first channel of interleaved frames. Answers how
// well it fits: below 0.07 it loops well; 0 also if the range or its least share is too short for spectra, or the range
// longer than five minutes. fnProgress gets the share that is done, or -1 if it is unknown, also on other threads, and
// answers whether to stop: then the score means nothing.
float ZAZA7AutoLoopLowRes(float* pSound, int iChannels, int iFrames, float fFs, float fLeastShare, int iSearchStart,
                          int iSearchEnd, int& iLoopStart, int& iLoopEnd, std::function<bool(float)> const& fnProgress);

// The second step alone, for hosts that know a loop roughly: moves both points to where the waveforms behind them are
// most alike. AutoLoopFineTune moves the start in steps and both points by at most iRange frames; AutoLoopShortSearch
// moves them by up to 1024 frames, keeps them from iLow to iHigh and at least iLeastLength apart.
void AutoLoopFineTune(float* pSound, int iChannels, int iFrames, int iStart, int iEnd, int iRange, int iStep,
                      int* piStart, int* piEnd);
void AutoLoopShortSearch(float* pSound, int iChannels, int iFrames, int iStart, int iEnd, int iLeastLength, int iStep,
                         int* piStart, int* piEnd, int iLow, int iHigh);
}
