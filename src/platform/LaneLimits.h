#pragma once
#include "platform/Lanes.h"

// The smaller and the larger, lane by lane. Written out, the compiler takes three instructions for one when a bound is
// a constant.
#if defined(__AVX__)
inline TFloat8 Min8(TFloat8 a, TFloat8 b) { return __builtin_ia32_minps256(a, b); }
inline TFloat8 Max8(TFloat8 a, TFloat8 b) { return __builtin_ia32_maxps256(a, b); }
#else
inline TFloat8 Min8(TFloat8 a, TFloat8 b) { return a < b ? a : b; }
inline TFloat8 Max8(TFloat8 a, TFloat8 b) { return a > b ? a : b; }
#endif
inline TFloat8 Clamp8(TFloat8 v, float fMin, float fMax) { return Min8(Max8(v, Splat8(fMin)), Splat8(fMax)); }
