#pragma once
#include "platform/Lanes.h"

inline namespace vxdsp {

// 1 / (1 + tan w), for w from 0 to 1.43: the coefficients of allpasses are calculated from it
inline TFloat4 OneOverOnePlusTan(TFloat4 w)
{
    const TFloat4 w2 = w * w;
    const TFloat4 vSin =
        w * (1.0f + w2 * (-1.6666667e-1f + w2 * (8.3333333e-3f + w2 * (-1.9841270e-4f + w2 * 2.7557319e-6f))));
    const TFloat4 vCos =
        1.0f + w2 * (-0.5f + w2 * (4.1666667e-2f + w2 * (-1.3888889e-3f + w2 * (2.4801587e-5f + w2 * -2.7557319e-7f))));
    return vCos / (vCos + vSin);
}

// First-order allpass. a = (tan(w/2) - 1) / (tan(w/2) + 1) turns the phase by 90 degrees at w radians a sample.
inline TFloat4 Allpass1(TFloat4 x, TFloat4 a, TFloat4& vState)
{
    const TFloat4 y = a * x + vState;
    vState = x - a * y;
    return y;
}

inline TFloat4 Kept(TFloat4 v) { return Abs4(v) < 1e15f ? v : TFloat4{}; } // for states: one bad sample must not stay
}
