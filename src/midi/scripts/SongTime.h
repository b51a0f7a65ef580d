#pragma once
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Song positions to frames and back, at the tempo of the block
inline double UnitsPerFrame(CMusicalContext const& c)
{
    return c.fSampleRate > 0.0f ? double(c.lTempo) / (60000.0 * double(c.fSampleRate)) * kSongUnitsPerQuarter : 1.0;
}
inline double UnitsPerBeat(CMusicalContext const& c) { return 4.0 * kSongUnitsPerQuarter / double(c.lDenominator); }
// Positions are rounded: one that lies less than this before a frame belongs to the frame
constexpr double kHair = 0.01; // frames
inline long WholeFrames(double dFrames) { return long(std::floor(std::clamp(dFrames, 0.0, 1e15) + kHair)); }
}
