#pragma once
#include "Sound.h"

// The frequency of the partial next to fHz, by how its phase moves on
inline double FrequencyNear(const std::vector<float>& v, double dHz, double dFs)
{
    const long n = long(v.size()) / 2;
    const std::complex<double> a = Partial(v.data(), n, dHz / dFs), b = Partial(v.data() + n, n, dHz / dFs);
    return dHz +
           std::arg(b / a * std::polar(1.0, -2.0 * M_PI * dHz / dFs * double(n))) / (2.0 * M_PI) * dFs / double(n);
}
