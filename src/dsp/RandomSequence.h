#pragma once
#include <cstdint>

inline namespace vxdsp {

// Pseudo-random numbers from -1 to 1, uniformly distributed. The same m_uState (the seed) starts the same sequence.
struct TRandomSequence
{
    uint32_t m_uState = 0;
    float operator()() { return float(int32_t(m_uState = m_uState * 1664525u + 1013904223u)) * 0x1p-31f; }
};
}
