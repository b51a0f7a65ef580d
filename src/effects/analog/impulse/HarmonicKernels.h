#pragma once
#include <vector>

inline namespace vxdsp {

class CFileRef;

inline constexpr int kMaxHarmonics = 9;

// A measured device as a sum of convolutions: kernel 0 for the input, kernel 1 for its square, and so on. The file
// holds the response to a swept sine, in which each harmonic has an impulse response of its own, one before the other.
// Empty for a file that cannot be used; fewer than asked for when it has fewer harmonics.
std::vector<std::vector<float>> LoadHarmonicKernels(const CFileRef& file, int iHarmonics, float fFs);
}
