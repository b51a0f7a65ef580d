#pragma once
#include "Sound.h"

// Seconds to fall by 60 dB, from the fall between two levels of what is still to come
inline double DecayTime(const std::vector<float>& v, double dFs)
{
    std::vector<double> vRest(v.size() + 1);
    for (size_t i = v.size(); i-- > 0;)
        vRest[i] = vRest[i + 1] + double(v[i]) * double(v[i]);
    const auto below = [&](double dDB) {
        size_t i = 0;
        while (i < v.size() && vRest[i] > vRest[0] * std::pow(10.0, 0.1 * dDB))
            ++i;
        return double(i);
    };
    return (below(-30.0) - below(-10.0)) * 3.0 / dFs;
}
