#include "effects/pitch/PeriodDetector.h"

inline namespace vxdsp {

CPeriodDetector::CPeriodDetector(float fFs) : m_fWeight(1.0f - std::exp(-2.0f * float(M_PI) * 40.0f / fFs))
{
    for (CTwoPole& filter : m_aLowPass)
        filter.SetPrototype(1000.0f, 1.4123572, 0.9774289, fFs); // Q 0.7
}

void CPeriodDetector::Reset()
{
    for (CTwoPole& filter : m_aLowPass)
        filter.Reset();
    m_fTop = m_fBottom = 0.0f;
    m_bAbove = false;
}

long CPeriodDetector::Process(const float* pIn, long* pStarts, long lFrames)
{
    CTwoPole filter1 = m_aLowPass[0], filter2 = m_aLowPass[1]; // in registers
    float fTop = m_fTop, fBottom = m_fBottom;
    bool bAbove = m_bAbove;
    long lStarts = 0;
    for (long i = 0; i < lFrames; ++i) {
        // A wave begins where the sound rises above the mean of its positive part, after it was below the mean of the
        // negative one
        const float f = filter2.LowPass(filter1.LowPass(pIn[i]));
        fTop += m_fWeight * (std::max(f, 0.0f) - fTop);
        fBottom += m_fWeight * (std::min(f, 0.0f) - fBottom);
        const bool bWasAbove = bAbove;
        bAbove = f > fTop || (bAbove && f >= fBottom);
        if (bAbove && !bWasAbove)
            pStarts[lStarts++] = i;
    }
    m_aLowPass[0] = filter1;
    m_aLowPass[1] = filter2;
    m_fTop = fTop;
    m_fBottom = fBottom;
    m_bAbove = bAbove;
    return lStarts;
}
}
