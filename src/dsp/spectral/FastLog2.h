#pragma once
#include <cstdint>
#include <cstring>

// Binary logarithm for displays, exact at whole numbers and within 0.01 between them; 0 gives -127
inline float FastLog2(float f)
{
    uint32_t uBits;
    std::memcpy(&uBits, &f, 4);
    const float fExponent = float(int32_t(uBits >> 23 & 255) - 127);
    uBits = (uBits & 0x7fffffu) | 0x3f800000u;
    float m;
    std::memcpy(&m, &uBits, 4);
    return fExponent + m - 0.9150375f - 0.33985f * (m - 1.5f) * (m - 1.5f);
}

inline float FastPowerToDb(float fPower) { return 3.0103002f * FastLog2(fPower); }
