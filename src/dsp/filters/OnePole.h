#pragma once
#include "dsp/glide/Glide.h"
#include "platform/Lanes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// A first-order low-pass. Its memory holds output values, so that a moving frequency never makes it louder. The
// high-pass is the input less the low-pass.
class COnePole
{
public:
    // The weight for -3 dB at fHz, which is limited to 0.45 of the sample rate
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
        Run(weight, pInOut, lFrames, [](auto, auto low) { return low; });
    }
    void HighPass(TRamp const& weight, float* pInOut, long lFrames)
    {
        Run(weight, pInOut, lFrames, [](auto x, auto low) { return x - low; });
    }

private:
    template <class F> void Run(TRamp const& weight, float* pInOut, long lFrames, F&& pass)
    {
        COnePole filter = *this; // in a register
        long i = 0;
        for (; i < std::min(weight.m_lMoving, lFrames); ++i)
            pInOut[i] = pass(pInOut[i], filter.LowPass(pInOut[i], weight.At(i)));
        i += filter.RunFours(weight.m_fTo, pInOut + i, lFrames - i, pass);
        for (; i < lFrames; ++i)
            pInOut[i] = pass(pInOut[i], filter.LowPass(pInOut[i], weight.m_fTo));
        m_fState = std::isfinite(filter.m_fState) ? filter.m_fState : 0.0f; // NaN and infinity don't stay
    }

    // Four frames at once, so that only every fourth waits for the state; answers how many frames that were
    template <class F> long RunFours(float fWeight, float* pInOut, long lFrames, F&& pass)
    {
        const float fTwice = 2.0f * fWeight, fKeep = 1.0f - fTwice;
        const double d = double(fKeep);
        const TFloat4 keep = { fKeep, float(d * d), float(d * d * d), float(d * d * d * d) };
        const TFloat4 one = { 0.0f, fKeep, fKeep, fKeep }, two = { 0.0f, 0.0f, keep[1], keep[1] };
        TFloat4 state = Splat4(m_fState);
        long i = 0;
        for (; i + 4 <= lFrames; i += 4) {
            const TFloat4 x = Load4(pInOut + i);
            TFloat4 sum = fTwice * x;
            sum += one * __builtin_shufflevector(sum, sum, 0, 0, 1, 2);
            sum += two * __builtin_shufflevector(sum, sum, 0, 0, 0, 1);
            const TFloat4 now = sum + keep * state;
            const TFloat4 before = __builtin_shufflevector(state, now, 3, 4, 5, 6);
            Store4(pInOut + i, pass(x, 0.5f * (before + now)));
            state = __builtin_shufflevector(now, now, 3, 3, 3, 3);
        }
        m_fState = state[3];
        return i;
    }

    float m_fState = 0.0f;
};
}
