#pragma once
#include <span>

inline namespace vxdsp {

// How a power amplifier and its cabinet influence each other: magnitudes over frequency, for three amplifiers and three
// kinds of cabinet
struct TPowerToCabinet
{
    std::span<const float> m_Freqs, m_Magnitudes; // Hz, linear
};
TPowerToCabinet PowerToCabinet(long lAmp, long lCabinet); // made at the first call, which belongs to a set-up
}
