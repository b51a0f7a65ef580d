#pragma once
#include "dsp/synthfilters/circuits/Saturation.h"

inline namespace vxdsp {

template <class V> struct TOTAState
{
    V s1, s2, s3, s4; // stages
    V r1, r2, r3;     // gain / (1 + gain)
    V p1, p4, k, d4;  // gains of the outer stages and of the feedback, 1 / loop
    V z, dc;          // high-pass in the feedback, DC blocker
};

// The signals after three stages: each is y - h * y4, where y4 is the last stage's output
template <class V> struct TOTAStages
{
    TOTAStages(const TOTAState<V>& s, V vFirst, V vShare) : x1(vFirst), h0(vShare)
    {
        y1 = s.r1 * x1 + (s.s1 - s.r1 * s.s1);
        h1 = s.r1 * h0;
        y2 = s.r2 * y1 + (s.s2 - s.r2 * s.s2);
        h2 = s.r2 * h1;
        y3 = s.r3 * y2 + (s.s3 - s.r3 * s.s3);
        h3 = s.r3 * h2;
    }
    V x1, y1, y2, y3, h0, h1, h2, h3;
};

// Cascade of four amplifier stages that saturate on the difference of input and output. The input is clipped softly in
// front; the feedback saturates and brings a share of the input along, so that the pass band keeps its level. w is the
// coefficient of the high-pass in the feedback, hw = 1 / (1 + w).
//
// Every sample waits for the last one, so only a single step depends on y4: a sum less a share of y4. Of two products
// that are added, the one that is ready last stands first, because the compiler fuses it with the addition.
template <class V, class TC, class FTap> V OTASample(V vIn, TOTAState<V>& s, const TC& c, float w, float hw, FTap tap)
{
    constexpr float kInputRange = 0.69f, kFeedbackRange = 0.235f; // levels at which input and feedback saturate
    const auto g = c.m_fCutoff;
    const float fFeedback = 1.0f - hw * w;
    const V u = c.m_fDrive * vIn, x = u * SaturationFactor(1.0f / kInputRange * u);
    const V vBack = hw / fFeedback * s.z, vInput = hw * s.z + 1.22f * x;

    // With the gains of the sample before
    const TOTAStages<V> old(s, (s.k * hw) * s.z + (1.22f * s.k + 1.0f) * x, fFeedback * s.k);
    V y4 = (s.d4 * s.p4) * old.y3 + (s.d4 * s.s4 + (s.d4 * s.p4 * old.h3 * (s.p1 - 1.0f)) * vBack);
    const TSaturation<V> feedback(1.0f / kFeedbackRange * vInput - (1.0f / kFeedbackRange * fFeedback) * y4),
        first((old.x1 - old.y1) - (old.h0 - old.h1) * y4), second((old.y1 - old.y2) - (old.h1 - old.h2) * y4),
        third((old.y2 - old.y3) - (old.h2 - old.h3) * y4), fourth(old.y3 - (1.0f + old.h3) * y4);

    const V v1 = g * first.m_vOver, v2 = g * second.m_vOver, v3 = g * third.m_vOver, v4 = g * fourth.m_vOver;
    const V vSum1 = first.m_vUnder + v1, vSum2 = second.m_vUnder + v2, vSum3 = third.m_vUnder + v3;
    s.k = c.m_fResonance * feedback.m_vOver / feedback.m_vUnder;
    s.r1 = v1 / vSum1;
    s.r2 = v2 / vSum2;
    s.r3 = v3 / vSum3;
    s.p1 = v1 / first.m_vUnder;
    s.p4 = v4 / fourth.m_vUnder;
    // 1 / (1 + p4 * (1 + feedback * k * r1 * r2 * r3)), brought to one division
    const V vSums = (feedback.m_vUnder * vSum1) * (vSum2 * vSum3);
    const V vLoop = (fFeedback * c.m_fResonance * feedback.m_vOver * v1) * (v2 * v3);
    s.d4 = vSums * fourth.m_vUnder / (vSums * (fourth.m_vUnder + v4) + vLoop * v4);

    // And with its own gains
    const TOTAStages<V> now(s, s.k * vInput + x, fFeedback * s.k);
    y4 = s.d4 * (s.p4 * (now.h3 * ((s.p1 - 1.0f) * vBack) + now.y3) + s.s4);
    const V y1 = now.y1 - now.h1 * y4, y2 = now.y2 - now.h2 * y4, y3 = now.y3 - now.h3 * y4;
    s.z = 2.0f * w * fFeedback * y4 + (1.0f - 2.0f * w * hw) * s.z;
    s.s1 = 2.0f * y1 - s.s1;
    s.s2 = 2.0f * y2 - s.s2;
    s.s3 = 2.0f * y3 - s.s3;
    s.s4 += 2.0f * s.p4 * (y3 - y4);
    return c.m_fLevel * tap(now.x1 - now.h0 * y4, y1, y2, y3, y4);
}
}
