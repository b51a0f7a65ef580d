#pragma once
#include "framework/Gen.h"
#include "framework/Smoothing.h"

inline namespace vxdsp {

// The control blocks of the current processing call. The last one may be short: a value that moves in steps then moves
// by the same share of a step, so that times hold at any block length.
struct TControlSteps
{
    explicit TControlSteps(const CProcData& procData)
        : m_lCount(procData.m_lNumSubBlocks),
          m_fLast(procData.m_bWholeSubBlocks
                      ? 1.0f
                      : float(procData.m_lFrames - (m_lCount - 1) * procData.m_lControlBlockSize) /
                            float(procData.m_lControlBlockSize))
    {}
    float Share(long j) const { return j == m_lCount - 1 ? m_fLast : 1.0f; }

    long m_lCount;
    float m_fLast;
};

// The smoothing weight per control block for a time
inline float WeightOfTime(const CProcData& procData, float fMilliseconds)
{
    return SmoothingWeight(fMilliseconds, procData.m_fFs * procData.m_fInvControlRate);
}
}
