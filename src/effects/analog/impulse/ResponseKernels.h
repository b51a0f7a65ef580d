#pragma once

inline namespace vxdsp {

// Adds one response to up to 64 samples, which lie lStep frames apart (1 or 3). pLevels: the level of each sample, then
// zeros up to a multiple of eight. The response has 64 zeros on both sides. Sums change up to 7 steps and 15 frames
// beyond lFrames after the last sample.
typedef void TAddResponse(float* pSums, const float* pResponse, const float* pLevels, long lCount, long lFrames);

// For processors with registers of 64 bytes; callers check that. Null: none for this step or this kind of processor.
TAddResponse* WideAddResponse(long lStep);
}
