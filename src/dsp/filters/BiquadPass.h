#pragma once
#include "platform/Lanes.h"

inline namespace vxdsp {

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

    // When the frequency of a sounding filter falls, the same states mean a larger swing, and it would ring up. So the
    // sum shrinks with the frequency, which is the root of backSum (vRoot: the new one divided by the old one). What a
    // first-order section has in the sum is left out, since it can't swing. In far moves Run does this for each
    // frame. In small moves the factor is the same in each frame, and comes with the coefficients and m_aMore.
    template <class V> static V SumAt(V vSum, V vZ1, V vBack1, V vBackSum, V vRoot)
    {
        const V vRest = (vBack1 - vBackSum) * vZ1;
        return vRest + vRoot * (vSum - vRest);
    }

    void Run(); // afterwards the states are those behind the last frame

    long m_lFrames;
    long m_lChannels, m_lSections;
    ERamp m_eRamp;
    const float* m_apIn[2];
    float* m_apOut[2]; // may be the inputs
    // The coefficients reach m_aTo at the last frame; m_aStep leads from there back by one frame. Lanes without a
    // section pass the signal on.
    T m_aTo[kNumCoeffs][2 * kMaxSections], m_aStep[kNumCoeffs][2 * kMaxSections];
    T m_aMore[2 * kMaxSections]; // share of the sum that each frame of a small move adds to it
    T m_aZ1[2 * kMaxSections], m_aSum[2 * kMaxSections];
};
}
