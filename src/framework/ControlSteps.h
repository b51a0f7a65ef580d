#pragma once
#include "framework/Gen.h"
#include <cmath>

// The control blocks of the call at hand. The last one may be short: what moves from value to value then moves by its
// share of a whole step, so that times hold at any block length.
struct TControlSteps
{
    explicit TControlSteps(const CProcData& procData)
        : m_lCount(procData.m_lNumSubBlocks),
          m_fLast(procData.m_bWholeSubBlocks ? 1.0f
                                             : float(procData.m_lFrames - (m_lCount - 1) * procData.m_lControlBlockSize) / float(procData.m_lControlBlockSize)) {}
    float Share(long j) const { return j == m_lCount - 1 ? m_fLast : 1.0f; }

    long m_lCount;
    float m_fLast;
};

// What a one-pole with this weight per control block moves in a share of one
inline float WeightOfShare(float fWeight, float fShare)
{
    return fShare == 1.0f || fWeight >= 1.0f ? fWeight : 1.0f - std::pow(1.0f - fWeight, fShare);
}

// Weight per control block that covers 90 % of a jump in this time; 1 for no time
inline float WeightOfTime(const CProcData& procData, float fMilliseconds)
{
    return fMilliseconds > 0.0f ? 1.0f - std::exp(-2300.0f / (procData.m_fFs * procData.m_fInvControlRate * fMilliseconds)) : 1.0f;
}
