#pragma once
#include "dsp/glide/Glide.h"

inline namespace vxdsp {

// Where an LFO jumps, takes it to its new place within a moment, or the sound would click
class CLfoGlide
{
public:
    explicit CLfoGlide(long lValues) : m_Old(lValues) {} // length of a glide
    void Reset()
    {
        m_Old.JumpTo(0.0f);
        m_bStarts = true;
    }
    void Run(float* pValues, long lStride, long lCount, bool bJumps) // bJumps: at the first of these values
    {
        if (bJumps && !m_bStarts) {
            m_fOld = m_fReached;
            m_Old.JumpTo(1.0f);
        }
        const TRamp old = m_Old.To(0.0f, lCount);
        for (long i = 0; old.Moves() && i < lCount; ++i)
            pValues[i * lStride] += old.At(i) * (m_fOld - pValues[i * lStride]);
        m_fReached = pValues[(lCount - 1) * lStride];
        m_bStarts = false;
    }

private:
    CGlide m_Old; // share of the value before the jump. The new course may turn meanwhile, and stays within its range
    float m_fOld = 0.0f, m_fReached = 0.0f;
    bool m_bStarts = true;
};
}
