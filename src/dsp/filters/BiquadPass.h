#pragma once
#include "platform/Lanes.h"

// Up to eight second-order sections in series on one or two channels, in one pass over the audio. The sections sit side
// by side in lanes, each one sample behind the one before it; two channels share the registers. T is float or double.
//
// A section runs in transposed form with its feed-forward part folded in. At low frequencies its two states nearly
// cancel, so the second one is kept as their sum; that makes single precision do where the plain form loses half its
// bits:
//   y = through x + gain z1,   z1' = z1 + (in1 x - back1 z1 + sum),   sum' = inSum x - backSum z1 + sum
// with back1 = 2 + a1 and backSum = 1 + a1 + a2.
template <class T> struct alignas(64) TBiquadPass
{
    enum ECoeff { kThrough, kIn1, kInSum, kBack1, kBackSum, kGain, kNumCoeffs };
    // The gain moves only in fades: they cost a little more. Far moves cost twice as much.
    enum ERamp { kSettled, kCoeffsMove, kGainMoves, kFarMoves };

    static constexpr long kMaxSections = 8;
    static constexpr long kMaxChannels = kWideLanes ? 2 : 1;
    static constexpr long kGroup = 16 / sizeof(T); // sections that share a register

    // Where section s of channel c of lChannels has its values
    static long Lane(long lChannels, long c, long s) { return (s / kGroup * lChannels + c) * kGroup + s % kGroup; }

    // At a lower frequency the same motion swings further: what sounds when a filter is turned down would ring up. So
    // the sum shrinks with the frequency, the root of backSum, but for what a first-order section, which can't swing,
    // has there. Run does it in far moves. In small ones its share is the same in each frame, and comes with the
    // coefficients.
    template <class V> static V SumAt(V vSum, V vZ1, V vBack1, V vBackSum, V vRoot)
    {
        const V vRest = (vBack1 - vBackSum) * vZ1;
        return vRest + vRoot * (vSum - vRest);
    }

    void Run(); // leaves the states behind the last frame

    long m_lFrames;
    long m_lChannels, m_lSections;
    ERamp m_eRamp;
    const float* m_apIn[2];
    float* m_apOut[2]; // may be the inputs
    // Values reach m_aTo at the last frame, m_aStep is their way back by one frame. Lanes without a section pass on.
    T m_aTo[kNumCoeffs][2 * kMaxSections], m_aStep[kNumCoeffs][2 * kMaxSections];
    T m_aMore[2 * kMaxSections]; // share of the sum that each frame of a small move adds to it
    T m_aZ1[2 * kMaxSections], m_aSum[2 * kMaxSections];
};
