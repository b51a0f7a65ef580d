#pragma once
#include "dsp/synthfilters/circuits/Saturation.h"

template <class V> struct TStateVarState
{
    V m, g1, g2; // damping, gains of the integrators
    V s1, s2;    // band, low
    V d, fb, fl; // 1 / loop, saturation of the band and low outputs
};

inline constexpr float kSmoothSaturation = 0.19040366f; // how soon the smooth voicing saturates

// Like SaturationFactor, with a peak of 1.215
template <class V> V HardSaturationFactor(V v)
{
    const V vAbs = MaxLanes(v, -v), v2 = v * v, v4 = v2 * v2;
    const auto bNear = vAbs <= 3.473262f;
    return (bNear ? 231.0f * v4 + (1190.0f * v2 + 1155.0f) : Splat<V>(1.2149272f)) /
           (bNear ? v4 * (25.0f * v2 + 525.0f) + (1575.0f * v2 + 1155.0f) : vAbs);
}

// Nonlinear state-variable filter in two voicings: gritty, with strong and biased saturation, and smooth. Its damping
// grows with the level of the band output, which tames the resonance. tap(high, band, low) is the output.
template <bool bGritty, class V, class TC, class FTap>
V StateVarSample(V vIn, TStateVarState<V>& s, const TC& c, FTap tap)
{
    constexpr float kScale = bGritty ? 0.7541478f : kSmoothSaturation, kLimit = bGritty ? 4.5f : 14.0f;
    const auto g = c.m_fCutoff, fDrive = c.m_fDrive;
    const V u = fDrive * vIn, vOne = Splat<V>(1.0f);

    V h = s.d * (u - (s.m + s.fl * s.g2) * s.fb * s.s1 - s.fl * s.s2);
    V b = s.s1 + s.g1 * h;
    V l = s.s2 + s.g2 * s.fb * b;
    const V b2 = (bGritty ? 0.25f : 1.0f) * b * b, n = b2 * b2;
    // Far out the quotient is 1, also where the fourth power overflows
    s.m = c.m_fResonance + (n < 1e30f ? n / (1.0f + n) : vOne);
    s.g1 = g * SaturationFactor(kScale * h);
    s.g2 = g * SaturationFactor(kScale * b);
    s.fb = bGritty ? HardSaturationFactor(2.0f * (b - 0.25f)) : SaturationFactor(0.06666667f * b);
    s.fl = bGritty ? HardSaturationFactor(2.0f * (l - 0.25f)) : SaturationFactor(0.06666667f * l);
    s.d = 1.0f / (1.0f + s.g1 * s.fb * (s.m + s.fl * s.g2));

    h = s.d * (u - (s.m + s.fl * s.g2) * s.fb * s.s1 - s.fl * s.s2);
    const V p = s.s1 + s.g1 * h;
    b = s.fb * p;
    l = s.s2 + s.g2 * b;
    s.s1 = s.g1 * h + MinLanes(MaxLanes(p, Splat<V>(-kLimit)), Splat<V>(kLimit));
    s.s2 = s.g2 * b + MinLanes(MaxLanes(l, Splat<V>(-kLimit)), Splat<V>(kLimit));
    return c.m_fLevel * tap(h, b, s.fl * l);
}
