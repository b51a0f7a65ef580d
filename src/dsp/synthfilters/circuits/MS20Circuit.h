#pragma once
#include "dsp/synthfilters/circuits/Saturation.h"

inline namespace vxdsp {

template <class V> struct TMS20State
{
    V g1, g2, k;       // gains of the integrators and of the feedback, of the sample before
    V yz, y1, y2, yIn; // shares of the high-pass, the integrators and the input in the output
    V r1, r2, kMean;   // gain / (1 + gain), feedback: averaged with the sample before
    V s1, s2, z;       // integrators, high-pass
};

// The start: gains of a circuit at rest
template <class V> void ClearMS20(TMS20State<V>& s, float g, float k, float a)
{
    const float n = 1.0f / ((1.0f + g) * (1.0f + g) * (1.0f + a) - k * g);
    s = TMS20State<V>{};
    s.g1 = s.g2 = Splat<V>(g);
    s.k = s.kMean = Splat<V>(k);
    s.r1 = s.r2 = Splat<V>(g / (1.0f + g));
    s.yz = Splat<V>((1.0f + g) * (1.0f + g) * n);
    s.y1 = Splat<V>(g * n);
    s.y2 = Splat<V>((1.0f + g) * n);
    s.yIn = Splat<V>(g * g * n);
}

// Two saturating integrators in a resonant loop whose feedback saturates too. Where the input enters the circuit, with
// one of the last three arguments at 1, makes it a low-, band- or high-pass; a bias makes the saturation asymmetric,
// and a high-pass behind it, of coefficient a, takes away the offset.
//
// Every sample waits for the last one, so only a single step depends on the output y: a sum and a share of y. Of two
// products that are added, the later one stands first, because the compiler fuses it with the addition.
template <class V, class TC>
V MS20Sample(V vIn, TMS20State<V>& s, const TC& c, float a, float fLow, float fBand, float fHigh)
{
    const auto g = c.m_fCutoff, k = c.m_fResonance;
    const V u = c.m_fDrive * vIn, xL = fLow * u, xB = fBand * u, xH = fHigh * u;

    // With the gains of the sample before
    V d1 = 1.0f - s.r1, vFeedback = d1 * s.kMean;
    const V d2 = 1.0f - s.r2;
    V y = (s.y1 * s.s1 + (s.yz * s.z + s.y1 * xB)) + (s.y2 * s.s2 + (s.y2 * xH + s.yIn * xL));
    const V vBias = 0.4139696f * (d2 * (s.r1 * (xL - xB) + (xB - xH)) + 0.35f);
    const TSaturation<V> first((0.4139696f * (d1 * (xL - xB) + 0.35f) - (0.4139696f * d1) * s.s1) -
                               (0.4139696f * vFeedback) * y),
        second((0.4139696f * d2 * vFeedback) * y + ((0.4139696f * d2) * (d1 * s.s1 - s.s2) + vBias));
    const V v = 0.6912f * k * y, v2 = v * v, v4 = v2 * v2;
    const V vOver = v4 + (105.0f * v2 + 945.0f), vUnder = 15.0f * v4 + (420.0f * v2 + 945.0f);

    // The new gains are averages with the last ones. All are quotients, brought to one division for the output:
    // g1 = n1 / (2 under1), 1 + g1 = m1 / (2 under1)
    const V n1 = g * first.m_vOver + s.g1 * first.m_vUnder, n2 = g * second.m_vOver + s.g2 * second.m_vUnder;
    const V m1 = 2.0f * first.m_vUnder + n1, m2 = 2.0f * second.m_vUnder + n2;
    const V nk = 0.404f * k * vOver + (0.096f * k + 0.5f * s.k) * vUnder;
    const V n = vUnder / (((1.0f + a) * vUnder * m1) * m2 - (2.0f * first.m_vUnder * nk) * n2);
    y = n *
        (m1 * (m2 * s.z + 2.0f * second.m_vUnder * (xH + s.s2)) + n2 * (2.0f * first.m_vUnder * (xB + s.s1) + n1 * xL));
    s.yz = n * (m1 * m2);
    s.y1 = n * (2.0f * first.m_vUnder * n2);
    s.y2 = n * (2.0f * second.m_vUnder * m1);
    s.yIn = n * (n1 * n2);
    s.r1 = n1 / m1;
    s.r2 = n2 / m2;
    s.kMean = nk / vUnder;
    s.g1 = g * first.m_vOver / first.m_vUnder;
    s.g2 = g * second.m_vOver / second.m_vUnder;
    s.k = k * (0.192f + 0.808f * vOver / vUnder);

    d1 = 1.0f - s.r1;
    vFeedback = 2.0f * s.kMean;
    const V f = d1 * s.s1 + (s.r1 * (xL - xB) + (xB - xH));
    s.s1 = (s.s1 + 2.0f * s.r1 * (xL - xB - s.s1)) - (s.r1 * vFeedback) * y;
    s.s2 = (s.r2 * d1 * vFeedback) * y + (s.s2 + 2.0f * s.r2 * (f - s.s2));
    s.z -= 2.0f * a * y;
    return c.m_fLevel * y;
}
}
