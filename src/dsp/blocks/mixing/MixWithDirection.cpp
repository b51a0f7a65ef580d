#include "dsp/blocks/mixing/MixWithDirection.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CMixWithDirection::CMixWithDirection(CProcData& procData, float fRampMs, bool bAdd)
    : CMixNtoM(procData, 2, 2, fRampMs, bAdd)
{
    CalcCoeficients();
}

void CMixWithDirection::CalcCoeficients()
{
    const float fAngle = m_fDirection * float(M_PI / 180.0), fSide = std::min(m_fWidth, 1.0f);
    // Beyond 1 the middle gets softer, by 10 dB at 2: songs rely on it
    const float fMid = m_fWidth < 1.0f ? 1.0f : 1.0f - 0.7f * (m_fWidth - 1.0f);
    const float s = fSide * std::sin(fAngle), c = fSide * std::cos(fAngle);
    // What middle and side send to the left and to the right; left and right are their sum and difference
    const float aMid[2] = { fMid + s, fMid - s }, aSide[2] = { c, -c };
    const bool bMidSide = m_eMode == eMidSide || m_eMode == eSideMid;
    const unsigned uSwap = m_eMode == eRightLeft || m_eMode == eSideMid;
    for (unsigned uOut = 0; uOut < 2; ++uOut) {
        const float fFirst = bMidSide ? aMid[uOut] : aMid[uOut] + aSide[uOut];
        const float fSecond = bMidSide ? aSide[uOut] : aMid[uOut] - aSide[uOut];
        SetLevelForInOut(0.5f * fFirst, uSwap, uOut, 0.0f);
        SetLevelForInOut(0.5f * fSecond, 1 - uSwap, uOut, 0.0f);
    }
}
}
