#include "dsp/synthfilters/ModelledFilter.h"

struct TLadderState
{
    TFloat4 s1, s2, s3, s4;     // stages
    TFloat4 d1, d2, d3, d4;     // 1 / (1 + gain), the last one for the loop
    TFloat4 t0, p1, p2, p3, p4; // saturation at the input, gains of the stages' outputs
    TFloat4 z;                  // feedback high-pass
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
        s.d1 = s.d2 = s.d3 = s.d4 = Splat4(1.0f);
        s.t0 = s.p1 = s.p2 = s.p3 = s.p4 = Splat4(c.m_fCutoff);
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
    // The last stage's output for an input u, with the gains as they stand
    static TFloat4 Solve(const TLadderState& s, TFloat4 u, TFloat4 a, float k, float hw)
    {
        return s.d4 *
               (s.s4 + s.p3 * s.d3 * (s.s3 + s.p2 * s.d2 * (s.s2 + s.p1 * s.d1 * (s.s1 + a * (u + k * a * hw * s.z)))));
    }

    // Only a loop that overshoots gets there: full drive and resonance close to half the sample rate
    static TFloat4 Bound(TFloat4 v) { return Min4(Max4(v, Splat4(-8.0f)), Splat4(8.0f)); }

    template <class FTap>
    static TFloat4 Sample(TFloat4 vIn, TLadderState& s, const TControls& c, float w, float hw, FTap tap)
    {
        const float g = c.m_fCutoff, k = c.m_fResonance, fDrive = c.m_fDrive;
        const TFloat4 u = fDrive * vIn;

        TFloat4 a = g * s.t0;
        TFloat4 y4 = Solve(s, u, a, k, hw);
        // The input less the high-passed feedback: what waits for y4 is one step, for every sample waits for the last
        // one
        const TFloat4 vInput = u + k * hw * s.z;
        const float fFeedback = k * (1.0f - hw * w);
        const TFloat4 e0 = vInput - fFeedback * y4;
        const TFloat4 e1 = Stage(s.d1, s.s1, a, e0), e2 = Stage(s.d2, s.s2, s.p1, e1), e3 = Stage(s.d3, s.s3, s.p2, e2);
        s.t0 = SaturationFactor(e0);
        StageGain(g, e1, s.p1, s.d1);
        StageGain(g, e2, s.p2, s.d2);
        a = g * s.t0;
        const TFloat4 vLoop = fFeedback * a * (s.p1 * s.d1) * (s.p2 * s.d2);
        // 1 / (1 + p4 + loop * p3 * d3), brought to one division
        const TSaturation third(e3), fourth(y4);
        const TFloat4 v3 = g * third.m_vOver, v4 = g * fourth.m_vOver, vSum = third.m_vUnder + v3;
        s.p3 = v3 / third.m_vUnder;
        s.d3 = third.m_vUnder / vSum;
        s.p4 = v4 / fourth.m_vUnder;
        const TFloat4 vBoth = vSum * fourth.m_vUnder;
        s.d4 = vBoth / (vBoth + v4 * vSum + vLoop * v3 * fourth.m_vUnder);

        y4 = Solve(s, u, a, k, hw);
        const TFloat4 x1 = vInput - fFeedback * y4;
        const TFloat4 y1 = Stage(s.d1, s.s1, a, x1), y2 = Stage(s.d2, s.s2, s.p1, y1), y3 = Stage(s.d3, s.s3, s.p2, y2);
        s.z += 2.0f * w * (y4 - hw * (s.z + w * y4));
        s.s1 = Bound(s.s1 + 2.0f * (a * x1 - s.p1 * y1));
        s.s2 = Bound(s.s2 + 2.0f * (s.p1 * y1 - s.p2 * y2));
        s.s3 = Bound(s.s3 + 2.0f * (s.p2 * y2 - s.p3 * y3));
        s.s4 = Bound(s.s4 + 2.0f * (s.p3 * y3 - s.p4 * y4));
        return c.m_fLevel * tap(s.t0 * x1, y1, y2, y3, y4);
    }

    float m_fHighPass = 0.0f;
};

CMMFilterType* NewFilterModelLadder(const TMMFilterArgs& args) { return new CMoogTFilter(args); }
