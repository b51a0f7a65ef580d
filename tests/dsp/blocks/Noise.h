/*
 * Repeatable pseudo-random samples in [-1, 1): the same seed gives the same signal.
 */
#pragma once
#include <cstddef>
#include <vector>

inline std::vector<float> Noise(std::size_t uCount, unsigned uSeed = 1)
{
    std::vector<float> v(uCount);
    for (float& f : v)
        f = float((uSeed = uSeed * 1664525u + 1013904223u) >> 8) / 8388608.0f - 1.0f;
    return v;
}
