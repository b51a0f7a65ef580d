#pragma once
#include "quasar/audio/signals/Envelope.h"
#include <vector>

namespace QuasarAudioLib2 {

// An inverse filter takes the formants out of a sound's spectrum: a gain for each of the 1024 points b * 44100 / 2048
// Hz. Only 254 of them are kept, dense below 1700 Hz and some 48 an octave above, with straight lines between.
constexpr int kFormantPoints = 1024, kFormantPointsKept = 254;
const float* FormantEmphasis();    // of high frequencies, before formants are looked for: a gain for each point
int InverseFilterPoint(int iKept); // the point that was kept as number iKept; kFormantPointsKept stands for the end

// For each frame of line spectral pairs, in cycles a sample and ascending, its gains at the points that are kept
void computeInverseFilterCompressed(Envelope const& formants, std::vector<float>& vOut);
}
