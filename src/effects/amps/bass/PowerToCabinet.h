#pragma once
#include <span>

// How the power amplifier and the cabinet at its end change each other: magnitudes over frequency, for three amplifiers
// and three kinds of cabinet
struct TPowerToCabinet
{
    std::span<const float> m_Freqs, m_Magnitudes; // Hz, linear
};
TPowerToCabinet PowerToCabinet(long lAmp, long lCabinet); // made at the first call, which belongs to a set-up
