#pragma once
#include <bit>
#include <cmath>
#include <cstdint>

inline float GainFromDb(float fDB) { return std::pow(10.0f, fDB * 0.05f); }

// The level in dB within 0.03 dB, from the number's bits: a parabola stands in for the logarithm of the mantissa.
// Silence is -764.6.
inline float FastLinToDB(float fGain)
{
    const uint32_t uBits = std::bit_cast<uint32_t>(fGain);
    const float m = std::bit_cast<float>((uBits & 0x7fffff) | 0x3f800000);
    const float fOctaves = float(int((uBits >> 23) & 255) - 127) + m - 0.9150375f - 0.33985f * (m - 1.5f) * (m - 1.5f);
    return 6.0206003f * fOctaves;
}

// For y += weight * (x - y) at fRate steps a second: 90 % of a jump within the time; 0 ms follows at once
inline float SmoothingWeight(float fMilliseconds, float fRate)
{
    return fMilliseconds == 0.0f ? 1.0f : -std::expm1(-2300.0f / (fMilliseconds * fRate));
}
