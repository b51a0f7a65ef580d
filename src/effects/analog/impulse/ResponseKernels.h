#pragma once

// Adds one response to up to 64 samples, which lie lStep frames apart (1 or 3): pLevels holds how loud each one is, and
// zeros up to a multiple of eight. 64 zeros lie around the response. Reaches 7 steps and 15 frames further than lFrames
// after the last sample.
typedef void TAddResponse(float* pSums, const float* pResponse, const float* pLevels, long lCount, long lFrames);

// For registers of 64 bytes, which the processor must have; null where there is none
TAddResponse* WideAddResponse(long lStep);
