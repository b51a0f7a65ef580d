#pragma once
#include <bit>
#include <cstdint>

// Powers and logarithms that loops over buffers can do in lanes, within 3e-7. Only for finite numbers.

// x below -126 gives 2^-126, above 127 2^127
inline float FastExp2(float x)
{
    x = x > -126.0f ? (x < 127.0f ? x : 127.0f) : -126.0f;
    constexpr float kRound = 12582912.0f;               // adding it leaves the nearest whole number in the low bits
    const float fRounded = x + kRound, f = x - (fRounded - kRound);
    const float p = 1.0f + f * (0.69314718f + f * (0.24022651f + f * (0.055504109f + f * (0.0096181291f + f * (0.0013333558f + f * 0.00015403530f)))));
    return p * std::bit_cast<float>((std::bit_cast<int32_t>(fRounded) - 0x4b400000 + 127) << 23);
}

// For normal numbers above 0
inline float FastLn(float x)
{
    const int32_t iBits = std::bit_cast<int32_t>(x), iExponent = (iBits - 0x3f3504f3) >> 23;                // the mantissa from 0.707 to 1.414
    const float m = std::bit_cast<float>(iBits - (iExponent << 23)), s = (m - 1.0f) / (m + 1.0f), q = s * s;
    return 0.69314718f * float(iExponent) + 2.0f * s * (1.0f + q * (1.0f / 3.0f + q * (0.2f + q * (1.0f / 7.0f + q * (1.0f / 9.0f)))));
}

inline float FastGainFromDb(float fDB) { return FastExp2(0.16609640f * fDB); }
