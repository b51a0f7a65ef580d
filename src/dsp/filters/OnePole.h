#pragma once
#include "dsp/glide/Glide.h"
#include <algorithm>
#include <cmath>

// A first-order low-pass. It remembers its output, so that a frequency which moves never makes it louder; what it takes
// away from the input is the high-pass.
class COnePole
{
public:
    // For -3 dB at a frequency, which is held below half the sample rate
    static float Weight(float fHz, float fFs)
    {
        const float t = std::tan(float(M_PI) * std::min(fHz / fFs, 0.45f));
        return t / (1.0f + t);
    }

    void Reset() { m_fState = 0.0f; }
    float LowPass(float x, float fWeight)
    {
        const float fOld = m_fState, fTwice = 2.0f * fWeight;
        m_fState = (1.0f - fTwice) * fOld + fTwice * x;
        return 0.5f * (fOld + m_fState);
    }
    void LowPass(TRamp const& weight, float* pInOut, long lFrames)
    {
        Run(pInOut, lFrames, [&](COnePole& filter, float x, long i) { return filter.LowPass(x, weight.At(i)); });
    }
    void HighPass(TRamp const& weight, float* pInOut, long lFrames)
    {
        Run(pInOut, lFrames, [&](COnePole& filter, float x, long i) { return x - filter.LowPass(x, weight.At(i)); });
    }

private:
    template <class F> void Run(float* pInOut, long lFrames, F&& pass)
    {
        COnePole filter = *this; // in a register
        for (long i = 0; i < lFrames; ++i)
            pInOut[i] = pass(filter, pInOut[i], i);
        m_fState = std::isfinite(filter.m_fState) ? filter.m_fState : 0.0f; // a damaged sample doesn't stay
    }

    float m_fState = 0.0f;
};
