#pragma once
#include <cmath>

// For y += weight * (x - y) at fRate steps a second: 90 % of a jump within the time; without a time it follows at once
inline float SmoothingWeight(float fMilliseconds, float fRate)
{
    return fMilliseconds > 0.0f ? -std::expm1(-2300.0f / (fMilliseconds * fRate)) : 1.0f;
}

// What such a weight moves in a share of its step
inline float WeightOfShare(float fWeight, float fShare)
{
    return fShare == 1.0f || fWeight >= 1.0f ? fWeight : 1.0f - std::pow(1.0f - fWeight, fShare);
}
