#pragma once
#include "dsp/glide/Glide.h"

inline namespace vxdsp {

// Where an LFO jumps, takes it to its new place within a moment, or the sound would click
class CLfoGlide
{
public:
    explicit CLfoGlide(long lValues) : m_Away(lValues) {} // length of a glide
    void Reset()
    {
        m_Away.JumpTo(0.0f);
        m_bStarts = true;
    }
    void Run(float* pValues, long lStride, long lCount, bool bJumps) // bJumps: at the first of these values
    {
        if (bJumps && !m_bStarts)
            m_Away.JumpTo(m_fReached - pValues[0]);
        const TRamp away = m_Away.To(0.0f, lCount);
        for (long i = 0; away.Moves() && i < lCount; ++i)
            pValues[i * lStride] += away.At(i);
        m_fReached = pValues[(lCount - 1) * lStride];
        m_bStarts = false;
    }

private:
    CGlide m_Away; // the distance from the new place
    float m_fReached = 0.0f;
    bool m_bStarts = true;
};
}
