#pragma once
#include "platform/Lanes.h"

inline namespace vxdsp {

// sin(pi x) for x from -0.5 to 0.5, for a float or for lanes: exact and flat at the ends, at most 0.0004 off in between
template <class V> inline V SineOfHalfTurns(V x)
{
    const V x2 = x * x;
    return x * (x2 * (x2 * 2.2654839f - 5.132742f) + 3.1415927f);
}

template <class V> inline V RaisedCosine(V x) // 0.5 + 0.5 cos(pi x), x from -1 to 1
{
    const V fAbs = x < 0.0f ? -x : x;
    return SineOfHalfTurns(0.5f - fAbs) * 0.5f + 0.5f;
}

// sin(pi x) for x from -1 to 1, within 3e-7 of its value
template <class V> inline V ExactSine(V x)
{
    const V s = x - x * (x < 0.0f ? -x : x), q = s < 0.0f ? -s : s; // symmetrical around each half-wave's middle
    return s * (3.1415919f + q * (3.1416861f + q * (1.1136093f + q * 0.21665439f)));
}
}
