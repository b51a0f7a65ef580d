#pragma once

struct TResponse;

// The rate at which responses are made: 44.1 or 48 kHz, whichever the given one is a multiple of. Played at a lower
// one, or at more than needed, they are still the same room.
constexpr float FullRate(float fFs)
{
    constexpr float kHigh = 88000.0f;
    while (fFs >= kHigh)
        fFs *= 0.5f;
    return fFs;
}

void ConvertRate(TResponse& response, float fFrom, float fTo);
