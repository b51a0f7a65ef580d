#pragma once
#include <functional>

// Proposes a loop for a sound that lasts, such as a sampled note: spectra find where, then the waves are laid on each
// other. It lies between the search's ends and is at least fLeastShare of that long, if there is one. Reads the first
// channel of interleaved frames. Answers how well it fits: below 0.07 it loops well; 0 also for what is too short for
// spectra or longer than five minutes. The progress is told, also on other threads, and answers whether to stop.
float ZAZA7AutoLoopLowRes(float* pSound, int iChannels, int iFrames, float fFs, float fLeastShare, int iSearchStart,
                          int iSearchEnd, int& iLoopStart, int& iLoopEnd, std::function<bool(float)> const& fnProgress);

// The second half alone, for hosts that know a loop roughly: moves both points to where the waves behind them are most
// alike. The start goes in steps, at most iRange frames; or by up to 1024, between two bounds and at least so far
// apart.
void AutoLoopFineTune(float* pSound, int iChannels, int iFrames, int iStart, int iEnd, int iRange, int iStep,
                      int* piStart, int* piEnd);
void AutoLoopShortSearch(float* pSound, int iChannels, int iFrames, int iStart, int iEnd, int iLeastLength, int iStep,
                         int* piStart, int* piEnd, int iLow, int iHigh);
