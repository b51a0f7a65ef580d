#pragma once
#include <span>

// The many small peaks and dips that are left of an amplifier's response beside its knobs. Each number from 1 to 8 has
// its own. The first call makes them all and belongs to a set-up.
struct TFineStructure
{
    std::span<const float> m_Freqs, m_Levels; // Hz, dB
};
TFineStructure FineStructure(unsigned uNumber);
