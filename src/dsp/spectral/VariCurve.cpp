/*
 * Maps a setting to a hyperbola that bends values, one at a time or over the length that two
 * vectors share.
 */
#include "dsp/spectral/VariCurve.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void VariCurve::SetCurve(double dCurve)
{
    const double c = std::clamp(dCurve, -1.0, 1.0), a = std::abs(c) * std::pow(100.0, std::abs(c));
    // Below 0 it is the mirror image: a = 1 gives 1 or -0.5, which takes 0.5 to 0.667 or 0.333.
    m_dCurve = c < 0.0 ? -a / (a + 1.0) : a;
}

double VariCurve::Process(double x, double dMax) const
{
    if (x == 0.0 || m_dCurve == 0.0 || x == dMax)
        return x;
    return (1.0 - (dMax - x) / (m_dCurve * x + dMax)) * dMax;
}

void VariCurve::Process(std::vector<float>& vIn, std::vector<float>& vOut) const
{
    const float fCurve = float(m_dCurve);
    for (size_t i = 0; i < std::min(vIn.size(), vOut.size()); ++i)
        vOut[i] = float(1.0 - (1.0 - vIn[i]) / (fCurve * vIn[i] + 1.0));
}
}
