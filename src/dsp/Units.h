#pragma once
#include <cmath>

inline float GainFromDb(float fDB) { return std::pow(10.0f, fDB * 0.05f); }

// For y += weight * (x - y) at fRate steps a second: 90 % of a jump within the time; 0 ms follows at once
inline float SmoothingWeight(float fMilliseconds, float fRate)
{
    return fMilliseconds == 0.0f ? 1.0f : -std::expm1(-2300.0f / (fMilliseconds * fRate));
}
