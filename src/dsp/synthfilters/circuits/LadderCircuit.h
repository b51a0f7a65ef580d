#pragma once
#include "dsp/synthfilters/circuits/Saturation.h"

inline namespace vxdsp {

template <class V> struct TLadderState
{
    V s1, s2, s3, s4; // stages
    V r1, r2, r3;     // gain / (1 + gain)
    V t0, d4;         // saturation at the input, 1 / loop
    V z;              // feedback high-pass
};

// The signals from the input and from each stage to the next one: each is q - h * y4, where y4 is the last stage's
// output
template <class V> struct TLadderFlow
{
    TLadderFlow(const TLadderState<V>& s, V vFirst, V vShare) : q0(vFirst), h0(vShare)
    {
        q1 = s.r1 * q0 + s.r1 * s.s1;
        h1 = s.r1 * h0;
        q2 = s.r2 * q1 + s.r2 * s.s2;
        h2 = s.r2 * h1;
        q3 = s.r3 * q2 + s.r3 * s.s3;
        h3 = s.r3 * h2;
    }
    V q0, q1, q2, q3, h0, h1, h2, h3;
};

// Limits a stage. Only a loop that overshoots gets there: full drive and resonance close to Nyquist.
template <class V> V BoundLadder(V v) { return MinLanes(MaxLanes(v, Splat<V>(-8.0f)), Splat<V>(8.0f)); }

// Transistor ladder: four one-pole stages whose gains saturate, the last one fed back through a high-pass. Each sample
// is solved without delay in the loop, with the gains of the sample before, and once more with its own. w is the
// coefficient of the high-pass, hw = 1 / (1 + w). With a shared gain the last stage saturates like the third.
//
// Every sample waits for the last one, so only a single step depends on y4: a sum less a share of y4. Of two products
// that are added, the one that is ready last stands first, because the compiler fuses it with the addition.
template <bool bSharedGain, class V, class TC, class FTap>
V LadderSample(V vIn, TLadderState<V>& s, const TC& c, float w, float hw, FTap tap)
{
    const auto g = c.m_fCutoff, k = c.m_fResonance;
    const float fRest = 1.0f - hw * w;
    const auto fFeedback = k * fRest;
    const V u = c.m_fDrive * vIn, vBack = hw / fRest * s.z, vInput = k * hw * s.z + u;

    // With the gains of the sample before
    V a = g * s.t0;
    const TLadderFlow<V> old(s, (a * (k * hw)) * s.z + a * u, fFeedback * a);
    V y4 = s.d4 * old.q3 + (s.d4 * s.s4 + (s.d4 * old.h3 * (a - 1.0f)) * vBack);
    const TSaturation<V> in(vInput - fFeedback * y4), first((s.s1 + (old.q0 - old.q1)) - (old.h0 - old.h1) * y4),
        second((s.s2 + (old.q1 - old.q2)) - (old.h1 - old.h2) * y4),
        third((s.s3 + (old.q2 - old.q3)) - (old.h2 - old.h3) * y4), fourth = bSharedGain ? third : TSaturation<V>(y4);

    const V v1 = g * first.m_vOver, v2 = g * second.m_vOver, v3 = g * third.m_vOver, v4 = g * fourth.m_vOver;
    const V vSum1 = first.m_vUnder + v1, vSum2 = second.m_vUnder + v2, vSum3 = third.m_vUnder + v3;
    s.t0 = in.m_vOver / in.m_vUnder;
    s.r1 = v1 / vSum1;
    s.r2 = v2 / vSum2;
    s.r3 = v3 / vSum3;
    const V p4 = v4 / fourth.m_vUnder;
    // 1 / (1 + p4 + feedback * a * r1 * r2 * r3), brought to one division
    const V vSums = (in.m_vUnder * vSum1) * (vSum2 * vSum3);
    const V vLoop = (fFeedback * g * in.m_vOver * v1) * (v2 * v3);
    s.d4 = vSums * fourth.m_vUnder / (vSums * (fourth.m_vUnder + v4) + vLoop * fourth.m_vUnder);

    // And with its own gains
    a = g * s.t0;
    const TLadderFlow<V> now(s, a * vInput, fFeedback * a);
    y4 = s.d4 * (now.q3 + (now.h3 * ((a - 1.0f) * vBack) + s.s4));
    s.z = 2.0f * w * fRest * y4 + (1.0f - 2.0f * w * hw) * s.z;
    const V n1 = (s.s1 + 2.0f * (now.q0 - now.q1)) - 2.0f * (now.h0 - now.h1) * y4;
    const V n2 = (s.s2 + 2.0f * (now.q1 - now.q2)) - 2.0f * (now.h1 - now.h2) * y4;
    const V n3 = (s.s3 + 2.0f * (now.q2 - now.q3)) - 2.0f * (now.h2 - now.h3) * y4;
    const V n4 = (s.s4 + 2.0f * now.q3) - 2.0f * (now.h3 + p4) * y4;
    const V vOut =
        tap(s.t0 * (vInput - fFeedback * y4), 0.5f * (s.s1 + n1), 0.5f * (s.s2 + n2), 0.5f * (s.s3 + n3), y4);
    s.s1 = BoundLadder(n1);
    s.s2 = BoundLadder(n2);
    s.s3 = BoundLadder(n3);
    s.s4 = BoundLadder(n4);
    return c.m_fLevel * vOut;
}
}
