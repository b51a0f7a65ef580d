#pragma once
#include <cstdint>
#include <vector>

namespace QuasarAudioLib2 {

// Whether a sound begins abruptly: it is soon nearly as loud as in all of the first half of its samples
bool isSharpAttack(const float* pSamples, int iSamples, float fSampleRate);

// Whether there were peaks in the neighbouring bins of a spectrum. vPeaks in ascending order
void analysePrevPeaks(const std::vector<uint16_t>& vPeaks, int iBin, bool& bBelow, bool& bAbove);
}
