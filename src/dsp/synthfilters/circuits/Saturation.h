#pragma once
#include "platform/LaneLimits.h"

inline namespace vxdsp {

// Parts of the modelled circuits. V is TFloat4 or TFloat8: channels and voices side by side.

// A constant in all lanes
template <class V> V Splat(float f) { return V{} + f; }

// tanh(v) / v as a quotient, flat from where its rational form would turn back
template <class V> struct TSaturation
{
    explicit TSaturation(V v)
    {
        const V vAbs = MaxLanes(v, -v), v2 = v * v, v4 = v2 * v2;
        const auto bNear = vAbs <= 4.373126f;
        m_vOver = bNear ? 21.0f * v4 + (1260.0f * v2 + 10395.0f) : Splat<V>(0.9992816f);
        m_vUnder = bNear ? v4 * (v2 + 210.0f) + (4725.0f * v2 + 10395.0f) : vAbs;
    }
    // tanh(f v) / (f v). Both parts are 1 at 0, so that products of many don't grow too large.
    TSaturation(V v, float f)
    {
        const float f2 = f * f, f4 = f2 * f2;
        const V vAbs = MaxLanes(v, -v), v2 = v * v, v4 = v2 * v2;
        const auto bNear = vAbs <= 4.373126f / f;
        m_vOver = bNear ? 0.0020202020f * f4 * v4 + (0.12121212f * f2 * v2 + 1.0f) : Splat<V>(0.9992816f / f);
        m_vUnder =
            bNear ? v4 * (9.6200096e-5f * f4 * f2 * v2 + 0.020202020f * f4) + (0.45454545f * f2 * v2 + 1.0f) : vAbs;
    }
    V m_vOver, m_vUnder;
};

template <class V> V SaturationFactor(V v)
{
    const TSaturation<V> sat(v);
    return sat.m_vOver / sat.m_vUnder;
}

// Low-, band- and high-pass of second order, then of fourth, out of four one-pole stages. Calls with(tap), where
// tap(input, stages 1 to 4) is the output of the mode; not at all for an unknown one.
template <class F> void WithCascadeTap(long lMode, F&& with)
{
    switch (lMode) {
    case 0: with([](auto, auto, auto y2, auto, auto) { return y2; }); break;
    case 1: with([](auto, auto y1, auto y2, auto, auto) { return 1.5f * (y1 - y2); }); break;
    case 2: with([](auto x, auto y1, auto y2, auto, auto) { return x - 2.0f * y1 + y2; }); break;
    case 3: with([](auto, auto, auto, auto, auto y4) { return y4; }); break;
    case 4: with([](auto, auto, auto y2, auto y3, auto y4) { return 3.0f * (y2 - 2.0f * y3 + y4); }); break;
    case 5:
        with([](auto x, auto y1, auto y2, auto y3, auto y4) { return x - 4.0f * (y1 + y3) + 6.0f * y2 + y4; });
        break;
    default: break;
    }
}
}
