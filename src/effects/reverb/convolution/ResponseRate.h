#pragma once

inline namespace vxdsp {

struct TResponse;

// The rate at which responses are made: 44.1 or 48 kHz, whichever fFs is a multiple of. So they are the same room at
// whatever rate they are played. Only recorded ones that are played at a higher rate are made at that rate.
constexpr float FullRate(float fFs)
{
    constexpr float kHigh = 88000.0f;
    while (fFs >= kHigh)
        fFs *= 0.5f;
    return fFs;
}

void ConvertRate(TResponse& response, float fFrom, float fTo);
}
