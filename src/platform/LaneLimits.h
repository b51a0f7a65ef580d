/*
 * Gives minimum, maximum, clamping and a sign test for eight lanes, and overloads them with the
 * four-lane versions, so that a template can call one name for either vector type.
 */
#pragma once
#include "platform/Lanes.h"

inline namespace vxdsp {

// Min4 and Max4 for eight lanes
#if defined(__AVX__)
inline TFloat8 Min8(TFloat8 a, TFloat8 b) { return __builtin_ia32_minps256(a, b); }
inline TFloat8 Max8(TFloat8 a, TFloat8 b) { return __builtin_ia32_maxps256(a, b); }
#else
inline TFloat8 Min8(TFloat8 a, TFloat8 b)
{
    return LaneByLane([](TFloat4 x, TFloat4 y) { return Min4(x, y); }, a, b);
}
inline TFloat8 Max8(TFloat8 a, TFloat8 b)
{
    return LaneByLane([](TFloat4 x, TFloat4 y) { return Max4(x, y); }, a, b);
}
#endif
// The bound is the second operand of Max8, so a NaN lane becomes fMin and doesn't pass through. If
// fMin is above fMax, the answer is fMax.
inline TFloat8 Clamp8(TFloat8 v, float fMin, float fMax) { return Min8(Max8(v, Splat8(fMin)), Splat8(fMax)); }
inline TFloat8 ClampLanes(TFloat8 v, float fMin, float fMax) { return Clamp8(v, fMin, fMax); }
inline TFloat4 ClampLanes(TFloat4 v, float fMin, float fMax) { return Min4(Max4(v, Splat4(fMin)), Splat4(fMax)); }
// For code that is compiled for four lanes and for eight
inline TFloat4 MinLanes(TFloat4 a, TFloat4 b) { return Min4(a, b); }
inline TFloat8 MinLanes(TFloat8 a, TFloat8 b) { return Min8(a, b); }
inline TFloat4 MaxLanes(TFloat4 a, TFloat4 b) { return Max4(a, b); }
inline TFloat8 MaxLanes(TFloat8 a, TFloat8 b) { return Max8(a, b); }
inline bool AnyNegativeLane(TFloat4 v) { return AnyNegative4(v); }
inline bool AnyNegativeLane(TFloat8 v) { return AnyNegative8(v); }
}
