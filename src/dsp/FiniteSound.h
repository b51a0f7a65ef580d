#pragma once
#include <cmath>

// For sound that enters a loop, where a damaged sample would go round for ever: it becomes silence. pOut may be pIn.
inline void CopyFinite(const float* pIn, float* pOut, long lFrames)
{
    for (long i = 0; i < lFrames; ++i)
        pOut[i] = std::abs(pIn[i]) < 1e10f ? pIn[i] : 0.0f;
}
