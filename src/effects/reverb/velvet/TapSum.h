#pragma once
#include "platform/Lanes.h"
#include <algorithm>

inline namespace vxdsp {

// Adds up many taps of delay lines: tap(k) answers the first sample that tap k reads, and its gain. The sum stays in
// registers, so that a tap costs little more than its reading.
struct TTapSound
{
    const float* m_p;
    float m_fGain;
};

template <int kVectors, class F> void SumTapLanes(long lTaps, F&& tap, long lFrom, float* pOut)
{
    TFloat8 av[kVectors] = {};
    for (long k = 0; k < lTaps; ++k) {
        const TTapSound sound = tap(k);
        for (int v = 0; v < kVectors; ++v)
            av[v] += sound.m_fGain * Load8(sound.m_p + lFrom + 8 * v);
    }
    for (int v = 0; v < kVectors; ++v)
        Store8(pOut + lFrom + 8 * v, av[v]);
}

template <class F> void SumTaps(long lTaps, F&& tap, float* pOut, long lFrames) // up to 64
{
    if (lFrames == 64)
        return SumTapLanes<8>(lTaps, tap, 0, pOut);
    long i = 0;
    for (; i + 32 <= lFrames; i += 32)
        SumTapLanes<4>(lTaps, tap, i, pOut);
    for (; i + 8 <= lFrames; i += 8)
        SumTapLanes<1>(lTaps, tap, i, pOut);
    if (i == lFrames)
        return;
    std::fill(pOut + i, pOut + lFrames, 0.0f);
    for (long k = 0; k < lTaps; ++k) {
        const TTapSound sound = tap(k);
        for (long j = i; j < lFrames; ++j)
            pOut[j] += sound.m_fGain * sound.m_p[j];
    }
}
}
