#pragma once
#include <cmath>

inline namespace vxdsp {

// Phases counted in turns, from -0.5 to 0.5, without branches, so that loops take them in lanes. Within 1e-6 of the
// exact value.

template <class T> inline T WrapTurns(T x) { return x - std::floor(x + T(0.5)); }

inline float TurnsOf(float fRe, float fIm) // 0 for 0
{
    const float fAbsRe = std::abs(fRe), fAbsIm = std::abs(fIm);
    const bool bSteep = fAbsIm > fAbsRe;
    const float fSmall = bSteep ? fAbsRe : fAbsIm, fLarge = bSteep ? fAbsIm : fAbsRe;
    const float x = fSmall / (fLarge + 1e-37f), x2 = x * x;
    // atan(x) for x from 0 to 1, over 2 pi
    float t =
        x * 0.15915494f *
        (1.0f + x2 * (-0.3333314528f +
                      x2 * (0.1999355085f +
                            x2 * (-0.1420889944f +
                                  x2 * (0.1065626393f +
                                        x2 * (-0.0752896400f +
                                              x2 * (0.0429096138f + x2 * (-0.0161657367f + x2 * 0.0028662257f))))))));
    t = bSteep ? 0.25f - t : t;
    t = fRe < 0.0f ? 0.5f - t : t;
    return fIm < 0.0f ? -t : t;
}

inline void UnitOfTurns(float fTurns, float& fCos, float& fSin)
{
    // Taylor series of the half angle, which is at most a quarter turn
    const float x = fTurns * 3.14159265f, x2 = x * x;
    const float s =
        x * (1.0f + x2 * (-1.0f / 6 +
                          x2 * (1.0f / 120 + x2 * (-1.0f / 5040 + x2 * (1.0f / 362880 - x2 * (1.0f / 39916800))))));
    const float c =
        1.0f + x2 * (-1.0f / 2 +
                     x2 * (1.0f / 24 + x2 * (-1.0f / 720 +
                                             x2 * (1.0f / 40320 + x2 * (-1.0f / 3628800 + x2 * (1.0f / 479001600))))));
    fCos = 1.0f - 2.0f * s * s;
    fSin = 2.0f * s * c;
}
}
