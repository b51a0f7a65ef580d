#pragma once
#include "dsp/CubicInterpolation.h"
#include <span>

inline namespace vxdsp {

// The polynomial through 4 or 8 samples, read between the two middle ones: 0 is the first of them, 1 the second.
// Fewer samples give 0.
inline float LagrangeInterpolation4(std::span<const float> s, float fFraction)
{
    if (s.size() < 4)
        return 0.0f;
    return Lagrange(s[0], s[1], s[2], s[3], fFraction);
}

inline float LagrangeInterpolation8(std::span<const float> s, float fFraction)
{
    if (s.size() < 8)
        return 0.0f;
    static constexpr float kScale[8] = { -1.0f / 5040, 1.0f / 720, -1.0f / 240, 1.0f / 144,
                                         -1.0f / 144,  1.0f / 240, -1.0f / 720, 1.0f / 5040 };
    float aBelow[8], fAbove = 1.0f, fSum = 0.0f; // products of the distances to all nodes before and after one
    aBelow[0] = 1.0f;
    for (int k = 1; k < 8; ++k)
        aBelow[k] = aBelow[k - 1] * (fFraction + float(4 - k));
    for (int k = 7; k >= 0; --k) {
        fSum += aBelow[k] * fAbove * s[k] * kScale[k];
        fAbove *= fFraction + float(3 - k);
    }
    return fSum;
}
}
