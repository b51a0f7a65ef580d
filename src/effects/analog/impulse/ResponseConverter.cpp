/*
 * Resamples one response per call: Convert notes where the input lies and how long it is, and the
 * converter fetches it piecewise through FillBuffer, which returns 0 at the end.
 */
#include "effects/analog/impulse/ResponseConverter.h"
#include <algorithm>

inline namespace vxdsp {

void CResponseConverter::Convert(const float* pIn, long lIn, float* pOut, long lOut, double dPhase)
{
    m_pIn = pIn;
    m_lLeft = lIn;
    m_Converter.SetInitialPhase(dPhase);
    m_Converter.Reset();
    m_Converter.RenderOutput(pOut, (unsigned long)(lOut));
}

unsigned long CResponseConverter::FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames)
{
    const long n = std::min(m_lLeft, long(uFrames));
    std::copy_n(m_pIn, n, vBuffers[0].begin());
    m_pIn += n;
    m_lLeft -= n;
    return (unsigned long)(n);
}
}
