#pragma once
#include <cmath>

inline namespace vxdsp {

// By how many frames the filters of a string's loop delay a sine. w: radians per frame.

inline float AllpassDelay(float fCoeff, float w) // (c + z^-1) / (1 + c z^-1)
{
    return 1.0f - 2.0f * std::atan(fCoeff * std::sin(w) / (1.0f + fCoeff * std::cos(w))) / w;
}

inline float LowPassDelay(float fWeight, float w) // y += weight * (x - y)
{
    const float b = 1.0f - fWeight;
    return std::atan2(b * std::sin(w), 1.0f - b * std::cos(w)) / w;
}
}
