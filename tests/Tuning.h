#pragma once
#include "Sound.h"

// How far a partial lies off a frequency (cycles per frame), in cents: its phase slips between two stretches of n
// frames
inline double CentsOff(float const* p, long n, long lHop, double dFrequency)
{
    const double dTurn = 2.0 * M_PI * dFrequency * double(lHop);
    const double dSlip =
        std::arg(Partial(p + lHop, n, dFrequency) / Partial(p, n, dFrequency) * std::polar(1.0, -dTurn));
    return 1200.0 * std::log2(1.0 + dSlip / dTurn);
}
inline double CentsOff(std::vector<float> const& v, double dFrequency) // from one half to the other
{
    const long n = long(v.size()) / 2;
    return CentsOff(v.data(), n, n, dFrequency);
}
