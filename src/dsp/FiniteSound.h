#pragma once
#include <cmath>

inline namespace vxdsp {

// Copies a sound that enters a feedback loop and replaces NaN, infinite and huge samples (1e10 and above) by 0, because
// they would go round for ever. pOut may be pIn.
inline void CopyFinite(const float* pIn, float* pOut, long lFrames)
{
    for (long i = 0; i < lFrames; ++i)
        pOut[i] = std::abs(pIn[i]) < 1e10f ? pIn[i] : 0.0f;
}
}
