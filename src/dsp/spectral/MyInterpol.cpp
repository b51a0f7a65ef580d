/*
 * Looks up a piecewise linear curve by searching for the first breakpoint above fX; outside the
 * breakpoints the end values hold.
 */
#include "dsp/spectral/MyInterpol.h"
#include <algorithm>

inline namespace vxdsp {

void CMyInterpol::SetBreakpoints(long lFrom, float fX)
{
    if (lFrom >= 0 && lFrom < long(m_vBreakpoints.size()))
        std::fill(m_vBreakpoints.begin() + lFrom, m_vBreakpoints.end(), fX);
}

float CMyInterpol::GetValue(float fX) const
{
    const std::vector<float>& x = m_vBreakpoints;
    if (x.empty() || !m_pValues)
        return 0.0f;
    if (!(fX >= x[0])) // also for NaN
        return m_pValues[0];
    // The point before is never above fX, so the divisor stays positive even where breakpoints
    // coincide.
    for (size_t k = 1; k < x.size(); ++k)
        if (x[k] > fX)
            return m_pValues[k - 1] + (m_pValues[k] - m_pValues[k - 1]) * (fX - x[k - 1]) / (x[k] - x[k - 1]);
    return m_pValues[x.size() - 1];
}
}
