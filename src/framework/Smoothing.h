#pragma once
#include <cmath>

inline namespace vxdsp {

// The weight for y += weight * (x - y) at fRate steps a second: y covers 90 % of a jump in fMilliseconds, or all at
// once for 0
inline float SmoothingWeight(float fMilliseconds, float fRate)
{
    return fMilliseconds > 0.0f ? -std::expm1(-2300.0f / (fMilliseconds * fRate)) : 1.0f;
}

// The weight that moves y for a part of a step, such as a short last control block
inline float WeightOfShare(float fWeight, float fShare)
{
    return fShare == 1.0f || fWeight >= 1.0f ? fWeight : 1.0f - std::pow(1.0f - fWeight, fShare);
}
}
