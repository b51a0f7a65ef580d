#pragma once
#include "dsp/synthfilters/circuits/Saturation.h"

inline namespace vxdsp {

template <class V> struct TStateVarState
{
    V s1, s2; // band, low
    V g1, g2; // gains from the high output to band, and from band to low
    // The next high output with the gains of the sample before: inv * (in * input + rest - more * inv)
    V inv, in, rest, more;
};

// The start: a circuit at rest
template <class V> void ClearStateVar(TStateVarState<V>& s, float fCutoff, float fDamping)
{
    s.s1 = s.s2 = s.rest = s.more = V{};
    s.g1 = s.g2 = Splat<V>(fCutoff);
    s.inv = s.in = Splat<V>(1.0f);
}

inline constexpr float kSmoothSaturation = 0.19040366f; // how soon the smooth voicing saturates

// Like TSaturation, with a peak of 1.215
template <class V> struct THardSaturation
{
    explicit THardSaturation(V v)
    {
        const V vAbs = MaxLanes(v, -v), v2 = v * v, v4 = v2 * v2;
        const auto bNear = vAbs <= 3.473262f;
        m_vOver = bNear ? 231.0f * v4 + (1190.0f * v2 + 1155.0f) : Splat<V>(1.2149272f);
        m_vUnder = bNear ? v4 * (25.0f * v2 + 525.0f) + (1575.0f * v2 + 1155.0f) : vAbs;
    }
    V m_vOver, m_vUnder;
};

// tanh(f v) / (f v) as a quotient that takes fewer operations, but lacks the factor 21 / f^2
template <class V> struct TScaledSaturation
{
    TScaledSaturation(V v, float f)
    {
        const float p = 1.0f / (f * f);
        const V vAbs = MaxLanes(v, -v), v2 = v * v;
        const auto bNear = vAbs <= 4.373126f / f;
        m_vOver = bNear ? (v2 + 60.0f * p) * v2 + 495.0f * p * p : Splat<V>(0.9992816f * f / 21.0f);
        m_vUnder = bNear ? ((v2 + 210.0f * p) * v2 + 4725.0f * p * p) * v2 + 10395.0f * p * p * p : vAbs;
    }
    V m_vOver, m_vUnder;
};

template <bool bGritty, class V> auto OutputSaturation(V v)
{
    if constexpr (bGritty)
        return THardSaturation<V>(2.0f * v - 0.5f);
    else
        return TSaturation<V>(v, 1.0f / 15.0f);
}

// One sample of the smooth voicing while high, band and low (estimates, with the gains of the sample before) stay
// within kQuiet, as they nearly always do. There its saturations are polynomials, which need no divisions and are off
// by less than 4e-8.
inline constexpr float kQuiet = 4.0f;
template <class V, class TC, class FTap>
V QuietStateVarSample(V u, V h, V b, V l, TStateVarState<V>& s, const TC& c, FTap tap)
{
    const auto g = c.m_fCutoff;
    const V h2 = h * h, h4 = h2 * h2, b2 = b * b, b4 = b2 * b2, l2 = l * l;
    const V vFirst = (0.99999997f - 0.012084371f * h2) +
                     h4 * ((1.7513118e-4f - 2.5402034e-6f * h2) + h4 * (3.3691469e-8f - 2.9134909e-10f * h2));
    const V vSecond = (0.99999997f - 0.013565836f * b2) + // times vBand
                      b4 * ((1.9565512e-4f - 2.8327945e-6f * b2) + b4 * (3.7559582e-8f - 3.2478109e-10f * b2));
    const auto output = [](V v2, V v4) {
        return (1.0f - 0.0014814733f * v2) + v4 * (2.6311616e-6f - 4.4758083e-9f * v2);
    };
    const V vBand = output(b2, b4), vLow = output(l2, l2 * l2);

    // The damping grows by n / (1 + n), where n is b4: everything is multiplied by n1 = 1 + n
    const V n1 = 1.0f + b4, vLoop = vLow * ((g * n1) * vSecond) + (c.m_fResonance * n1 + b4) * vBand;
    s.g1 = g * vFirst;
    s.g2 = g * vSecond;
    const V vInv = 1.0f / (s.g1 * vLoop + n1);

    // Only single steps wait for the division, also in the next sample
    const V vFrom2 = vLow * n1, vHigh = n1 * (u - vLow * s.s2) - vLoop * s.s1;
    const V vRise1 = s.g1 * vHigh, vRise2 = s.g2 * vRise1, q0 = s.s2 + s.g2 * s.s1, s2 = q0 + s.g2 * s.s1;
    const V p = s.s1 + vRise1 * vInv, q = q0 + vRise2 * vInv;
    s.inv = vInv;
    s.in = n1;
    s.rest = -(vLoop * s.s1) - vFrom2 * s2;
    s.more = (2.0f * vRise1) * (vLoop + s.g2 * vFrom2);
    s.s1 += (2.0f * vRise1) * vInv;
    s.s2 = s2 + (2.0f * vRise2) * vInv;
    return c.m_fLevel * tap([&] { return vHigh * vInv; }, [&] { return p * vBand; }, [&] { return q * vLow; });
}

// Nonlinear state-variable filter in two voicings: gritty, with strong and biased saturation, and smooth. Its damping
// grows with the level of the band output, which tames the resonance. tap(high, band, low) is the output, each of them
// a function.
//
// Each sample is solved with the gains of the sample before, and once more with its own. These are quotients; brought
// to one denominator, the loop waits for a single division. The low output's saturation is ready last, so it comes in
// last. What follows the division is grouped so that the next sample can begin early.
template <bool bGritty, class V, class TC, class FTap>
V StateVarSample(V vIn, TStateVarState<V>& s, const TC& c, FTap tap)
{
    constexpr float kScale = bGritty ? 0.7541478f : kSmoothSaturation, kLimit = bGritty ? 4.5f : 14.0f;
    const auto g = c.m_fCutoff * (21.0f / (kScale * kScale)); // with the factor of two saturations
    const V u = c.m_fDrive * vIn;

    V h = s.in * u + s.rest;
    if constexpr (!bGritty)
        h = s.inv * (h - s.more * s.inv);
    const V b = s.s1 + s.g1 * h, l = bGritty ? s.s2 + s.g2 * b : (s.s2 + s.g2 * s.s1) + (s.g1 * s.g2) * h;
    if constexpr (!bGritty)
        if (!AnyNegativeLane(kQuiet * kQuiet - MaxLanes(MaxLanes(h * h, b * b), l * l))) [[likely]]
            return QuietStateVarSample(u, h, b, l, s, c, tap);
    const TScaledSaturation<V> first(h, kScale), second(b, kScale);
    const auto band = OutputSaturation<bGritty>(b), low = OutputSaturation<bGritty>(l);
    // The damping grows by n / (1 + n)
    const V b2 = (bGritty ? 0.25f : 1.0f) * b * b, n = MinLanes(b2 * b2, Splat<V>(1e8f));
    const V n1 = 1.0f + n, vDamping = c.m_fResonance * n1 + n; // the damping, times n1

    const V v1 = g * first.m_vOver, v2 = (g * second.m_vOver) * band.m_vOver, vUnder2 = second.m_vUnder * band.m_vUnder;
    const V vAll = (n1 * first.m_vUnder) * vUnder2;
    const V vBand = vDamping * (second.m_vUnder * band.m_vOver), vLow = n1 * v2;
    const V vInput = low.m_vUnder * vAll, vFrom2 = low.m_vOver * vAll;
    const V vBoth = low.m_vUnder * vBand + low.m_vOver * vLow, vFrom1 = first.m_vUnder * vBoth;
    const V vInv = 1.0f / (v1 * vBoth + vInput), vHigh = (vInput * u - vFrom1 * s.s1) - vFrom2 * s.s2;
    h = vHigh * vInv;
    s.g1 = v1 / first.m_vUnder;
    s.g2 = v2 / vUnder2;

    const V vRise1 = s.g1 * vHigh, p = s.s1 + vRise1 * vInv, q = s.s2 + s.g2 * p;
    if (AnyNegativeLane(kLimit - MaxLanes(MaxLanes(p, -p), MaxLanes(q, -q)))) { // hardly ever
        s.s1 = vRise1 * vInv + ClampLanes(p, -kLimit, kLimit);
        s.s2 = s.g2 * p + ClampLanes(q, -kLimit, kLimit);
    } else {
        s.s1 += 2.0f * vRise1 * vInv;
        s.s2 += 2.0f * s.g2 * p;
    }
    s.inv = Splat<V>(1.0f); // such large values mustn't be multiplied any further
    s.in = vInput * vInv;
    s.rest = -(vFrom1 * vInv) * s.s1 - (vFrom2 * vInv) * s.s2;
    s.more = V{};
    return c.m_fLevel * tap([&] { return h; }, [&] { return p * (band.m_vOver / band.m_vUnder); },
                            [&] { return q * (low.m_vOver / low.m_vUnder); });
}
}
