#pragma once
#include "platform/Lanes.h"
#include <bit>
#include <cstdint>

inline namespace vxdsp {

// Powers and logarithms to the base 2 without branches, so that the compiler can vectorise loops that call them. The
// error is below 3e-7: relative for powers; for logarithms absolute, or relative where the result is above 1.

inline float ExactExp2(float x) // x is clamped to -126 to 127; NaN counts as 127
{
    x = x < 127.0f ? x : 127.0f;
    x = x > -126.0f ? x : -126.0f;
    const int32_t i = int32_t(x + 126.5f) - 126; // the nearest whole number
    const float f = x - float(i);
    const float f2 = f * f; // terms in pairs: a shorter chain of dependent operations than Horner's scheme
    const float fMantissa = 1.0f + f * 0.69314718f + f2 * (0.24022651f + f * 0.055504109f) +
                            f2 * f2 * (0.0096181291f + f * 0.0013333558f + f2 * 0.00015403530f);
    return fMantissa * std::bit_cast<float>((i + 127) << 23);
}

inline float ExactLog2(float x) // x: normal and positive
{
    const int32_t iBits = std::bit_cast<int32_t>(x);
    const int32_t i = (iBits - 0x3f3504f3) >> 23; // the exponent that leaves a mantissa between sqrt(1/2) and sqrt(2)
    const float m = std::bit_cast<float>(iBits - (i << 23));
    const float s = (m - 1.0f) / (m + 1.0f), s2 = s * s;
    return float(i) +
           s * (2.88539008f + s2 * 0.96179669f + s2 * s2 * (0.57707802f + s2 * 0.41219859f + s2 * s2 * 0.32059890f));
}

// The logarithm to the base 2 within 0.01, exact at powers of 2: a parabola approximates the logarithm of the mantissa.
// The sign of x is ignored; 0 gives -127.
inline float FastLog2(float x)
{
    const uint32_t uBits = std::bit_cast<uint32_t>(x);
    const float m = std::bit_cast<float>((uBits & 0x7fffff) | 0x3f800000);
    return float(int((uBits >> 23) & 255) - 127) + m - 0.9150375f - 0.33985f * (m - 1.5f) * (m - 1.5f);
}

inline TFloat4 ExactExp2(TFloat4 x)
{
    x = Max4(Min4(x, Splat4(127.0f)), Splat4(-126.0f));
    const TInt4 i = __builtin_convertvector(x + 126.5f, TInt4) - 126;
    const TFloat4 f = x - __builtin_convertvector(i, TFloat4), f2 = f * f;
    const TFloat4 vMantissa = 1.0f + f * 0.69314718f + f2 * (0.24022651f + f * 0.055504109f) +
                              f2 * f2 * (0.0096181291f + f * 0.0013333558f + f2 * 0.00015403530f);
    return vMantissa * (TFloat4)((i + 127) << 23);
}
inline TFloat4 ExactLog2(TFloat4 x)
{
    const TInt4 vBits = (TInt4)x, i = (vBits - 0x3f3504f3) >> 23;
    const TFloat4 m = (TFloat4)(vBits - (i << 23)), s = (m - 1.0f) / (m + 1.0f), s2 = s * s;
    return __builtin_convertvector(i, TFloat4) +
           s * (2.88539008f + s2 * 0.96179669f + s2 * s2 * (0.57707802f + s2 * 0.41219859f + s2 * s2 * 0.32059890f));
}
}
