#pragma once
#include <cstdint>
#include <vector>

namespace QuasarAudioLib2 {

// Whether a sound begins abruptly: within 6 ms it has more than a quarter of the peak in the first half of its samples
bool isSharpAttack(const float* pSamples, int iSamples, float fSampleRate);

// Whether there were peaks in the neighbouring bins of a spectrum. vPeaks in ascending order
void analysePrevPeaks(const std::vector<uint16_t>& vPeaks, int iBin, bool& bBelow, bool& bAbove);
}
