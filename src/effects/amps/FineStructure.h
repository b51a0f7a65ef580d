#pragma once
#include <span>

inline namespace vxdsp {

// The many small peaks and dips in an amplifier's frequency response that its filters don't describe: eight curves,
// numbered from 1. The first call makes them all, which takes time: it belongs to a set-up.
struct TFineStructure
{
    std::span<const float> m_Freqs, m_Levels; // Hz, dB
};
TFineStructure FineStructure(unsigned uNumber);
}
