#include "dsp/synthfilters/ModelledFilter.h"

struct TLadderState
{
    TFloat4 s1, s2, s3, s4; // stages
    TFloat4 r1, r2, r3;     // gain / (1 + gain)
    TFloat4 t0, d4;         // saturation at the input, 1 / loop
    TFloat4 z;              // feedback high-pass
};

// Transistor ladder: four one-pole stages whose gains saturate, the last one fed back through a 15 Hz high-pass. Each
// sample is solved without delay in the loop, with the gains of the sample before, and once more with its own.
class CMoogTFilter final : public CModelledFilter<CMoogTFilter, TLadderState>
{
public:
    using CModelledFilter::CModelledFilter;

    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        const float k = 4.4444447f * fResonance, fGain = std::exp2(4.0f * fDrive);
        return { CutoffCoefficient(fCutoff), k, fGain,
                 (1.0f + 0.25f * k) * (5.0118723f * fGain + 9.988128f) / (15.0f * fGain) };
    }

    void Clear(TLadderState& s, const TControls& c)
    {
        s.d4 = Splat4(1.0f / (1.0f + c.m_fCutoff));
        s.r1 = s.r2 = s.r3 = c.m_fCutoff * s.d4;
        s.t0 = Splat4(1.0f);
        m_fHighPass = 1.0f / (0.020680001f * m_pProcData.m_fFs);
    }

    template <class F> void Run(long lMode, F&& frames) const
    {
        WithCascadeTap(lMode, [&](auto tap) {
            const float w = m_fHighPass, hw = 1.0f / (1.0f + w);
            frames([=](TFloat4 x, TLadderState& s, const TControls& c) { return Sample(x, s, c, w, hw, tap); });
        });
    }

private:
    // What the input and each stage send to the next one: without feedback, and the last one's shares in that
    struct TFlow
    {
        TFlow(const TLadderState& s, TFloat4 vFirst, TFloat4 vShare) : q0(vFirst), h0(vShare)
        {
            q1 = s.r1 * q0 + s.r1 * s.s1;
            h1 = s.r1 * h0;
            q2 = s.r2 * q1 + s.r2 * s.s2;
            h2 = s.r2 * h1;
            q3 = s.r3 * q2 + s.r3 * s.s3;
            h3 = s.r3 * h2;
        }
        TFloat4 q0, q1, q2, q3, h0, h1, h2, h3;
    };

    // Only a loop that overshoots gets there: full drive and resonance close to half the sample rate
    static TFloat4 Bound(TFloat4 v) { return Min4(Max4(v, Splat4(-8.0f)), Splat4(8.0f)); }

    // Every sample waits for the last one, so what waits for y4 is a single step: a sum less a share of y4. Of two
    // products that are added, the one that is ready last stands first: it is joined with the addition.
    template <class FTap>
    static TFloat4 Sample(TFloat4 vIn, TLadderState& s, const TControls& c, float w, float hw, FTap tap)
    {
        const float g = c.m_fCutoff, k = c.m_fResonance, fRest = 1.0f - hw * w, fFeedback = k * fRest;
        const TFloat4 u = c.m_fDrive * vIn, vBack = hw / fRest * s.z, vInput = k * hw * s.z + u;

        // With the gains of the sample before
        TFloat4 a = g * s.t0;
        const TFlow old(s, (a * (k * hw)) * s.z + a * u, fFeedback * a);
        TFloat4 y4 = s.d4 * old.q3 + (s.d4 * s.s4 + (s.d4 * old.h3 * (a - 1.0f)) * vBack);
        const TSaturation in(vInput - fFeedback * y4), first((s.s1 + (old.q0 - old.q1)) - (old.h0 - old.h1) * y4),
            second((s.s2 + (old.q1 - old.q2)) - (old.h1 - old.h2) * y4),
            third((s.s3 + (old.q2 - old.q3)) - (old.h2 - old.h3) * y4), fourth(y4);

        const TFloat4 v1 = g * first.m_vOver, v2 = g * second.m_vOver, v3 = g * third.m_vOver, v4 = g * fourth.m_vOver;
        const TFloat4 vSum1 = first.m_vUnder + v1, vSum2 = second.m_vUnder + v2, vSum3 = third.m_vUnder + v3;
        s.t0 = in.m_vOver / in.m_vUnder;
        s.r1 = v1 / vSum1;
        s.r2 = v2 / vSum2;
        s.r3 = v3 / vSum3;
        const TFloat4 p4 = v4 / fourth.m_vUnder;
        // 1 / (1 + p4 + feedback * a * r1 * r2 * r3), brought to one division
        const TFloat4 vSums = (in.m_vUnder * vSum1) * (vSum2 * vSum3);
        const TFloat4 vLoop = (fFeedback * g * in.m_vOver * v1) * (v2 * v3);
        s.d4 = vSums * fourth.m_vUnder / (vSums * (fourth.m_vUnder + v4) + vLoop * fourth.m_vUnder);

        // And with its own
        a = g * s.t0;
        const TFlow now(s, a * vInput, fFeedback * a);
        y4 = s.d4 * (now.q3 + (now.h3 * ((a - 1.0f) * vBack) + s.s4));
        s.z = 2.0f * w * fRest * y4 + (1.0f - 2.0f * w * hw) * s.z;
        const TFloat4 n1 = (s.s1 + 2.0f * (now.q0 - now.q1)) - 2.0f * (now.h0 - now.h1) * y4;
        const TFloat4 n2 = (s.s2 + 2.0f * (now.q1 - now.q2)) - 2.0f * (now.h1 - now.h2) * y4;
        const TFloat4 n3 = (s.s3 + 2.0f * (now.q2 - now.q3)) - 2.0f * (now.h2 - now.h3) * y4;
        const TFloat4 n4 = (s.s4 + 2.0f * now.q3) - 2.0f * (now.h3 + p4) * y4;
        const TFloat4 vOut =
            tap(s.t0 * (vInput - fFeedback * y4), 0.5f * (s.s1 + n1), 0.5f * (s.s2 + n2), 0.5f * (s.s3 + n3), y4);
        s.s1 = Bound(n1);
        s.s2 = Bound(n2);
        s.s3 = Bound(n3);
        s.s4 = Bound(n4);
        return c.m_fLevel * vOut;
    }

    float m_fHighPass = 0.0f;
};

CMMFilterType* NewFilterModelLadder(const TMMFilterArgs& args) { return new CMoogTFilter(args); }
