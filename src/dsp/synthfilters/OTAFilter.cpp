#include "dsp/synthfilters/ModelledFilter.h"

struct TOTAState
{
    TFloat4 s1, s2, s3, s4;    // stages
    TFloat4 d1, d2, d3, d4;    // 1 / (1 + gain), the last one for the loop
    TFloat4 p1, p2, p3, p4, k; // gains of the stages and of the feedback
    TFloat4 z, dc;             // high-pass in the feedback, DC blocker
};

// Cascade of four amplifier stages that saturate on the difference of input and output. The input is clipped softly in
// front; the feedback saturates and brings a share of the input along, so that the pass band keeps its level.
class COTATFilter final : public CModelledFilter<COTATFilter, TOTAState>
{
public:
    static constexpr bool kVoiceLanes = true;

    explicit COTATFilter(const TMMFilterArgs& args) : CModelledFilter(args) { m_fResonanceGainComp = 1.0f; }

    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        const float m = m_fResonanceGainComp; // more resonance, less output
        const float fLevel =
            m > 0.0f ? (1.0f - m) + m * (0.4370859f + 0.5618234f * std::exp(-5.552695f * fResonance)) : 1.0f;
        const float fGain = 0.38461536f * std::exp2(4.0f * fDrive);
        return { CutoffCoefficient(fCutoff), 4.4444447f * fResonance, fGain,
                 fLevel * (2.957856f + 6.3095737f * fGain) / (5.7692304f * fGain) };
    }

    void Clear(TOTAState& s, const TControls& c) const
    {
        s.d1 = s.d2 = s.d3 = s.d4 = Splat4(1.0f);
        s.p1 = s.p2 = s.p3 = s.p4 = s.k = Splat4(c.m_fCutoff);
    }

    template <class F> void Run(long lMode, F&& frames) const
    {
        WithCascadeTap(lMode, [&](auto tap) {
            const float w = 1.0f / (0.1232f * m_pProcData.m_fFs), hw = 1.0f / (1.0f + w);
            frames([=](TFloat4 x, TOTAState& s, const auto& c) { return Sample(x, s, c, w, hw, tap); });
        });
    }

private:
    static TFloat4 Solve(const TOTAState& s, TFloat4 x, float hw)
    {
        return s.d4 * (s.s4 + s.p4 * s.d3 *
                                  (s.s3 + s.p3 * s.d2 *
                                              (s.s2 + s.p2 * s.d1 *
                                                          (s.s1 + s.p1 * (x + s.k * (1.22f * x + s.p1 * hw * s.z))))));
    }

    template <class TC, class FTap>
    static TFloat4 Sample(TFloat4 vIn, TOTAState& s, const TC& c, float w, float hw, FTap tap)
    {
        const auto g = c.m_fCutoff, fDrive = c.m_fDrive;
        const TFloat4 u = fDrive * vIn;
        const TFloat4 x = u * SaturationFactor(1.4492754f * u);

        TFloat4 y4 = Solve(s, x, hw);
        // What waits for y4 is one step, for every sample waits for the last one
        const TFloat4 vInput = 1.22f * x + hw * s.z;
        const float fFeedback = 1.0f - hw * w;
        const TFloat4 e = vInput - fFeedback * y4;
        TFloat4 x1 = x + s.k * e;
        TFloat4 y1 = Stage(s.d1, s.s1, s.p1, x1), y2 = Stage(s.d2, s.s2, s.p2, y1), y3 = Stage(s.d3, s.s3, s.p3, y2);
        s.k = c.m_fResonance * SaturationFactor(4.255319f * e);
        StageGain(g, x1 - y1, s.p1, s.d1);
        StageGain(g, y1 - y2, s.p2, s.d2);
        const TFloat4 vLoop = fFeedback * s.k * s.p1 * (s.d1 * s.p2) * s.d2;
        // 1 / (1 + p4 * (1 + loop * p3 * d3)), brought to one division
        const TSaturation third(y2 - y3), fourth(y3 - y4);
        const TFloat4 v3 = g * third.m_vOver, v4 = g * fourth.m_vOver, vSum = third.m_vUnder + v3;
        s.p3 = v3 / third.m_vUnder;
        s.d3 = third.m_vUnder / vSum;
        s.p4 = v4 / fourth.m_vUnder;
        const TFloat4 vBoth = vSum * fourth.m_vUnder;
        s.d4 = vBoth / (vBoth + v4 * (vSum + vLoop * v3));

        y4 = Solve(s, x, hw);
        x1 = x + s.k * (vInput - fFeedback * y4);
        y1 = Stage(s.d1, s.s1, s.p1, x1);
        y2 = Stage(s.d2, s.s2, s.p2, y1);
        y3 = Stage(s.d3, s.s3, s.p3, y2);
        s.z += 2.0f * w * (y4 - hw * (s.z + w * y4));
        s.s1 += 2.0f * s.p1 * (x1 - y1);
        s.s2 += 2.0f * s.p2 * (y1 - y2);
        s.s3 += 2.0f * s.p3 * (y2 - y3);
        s.s4 += 2.0f * s.p4 * (y3 - y4);
        const TFloat4 vOut = c.m_fLevel * tap(x1, y1, y2, y3, y4);
        s.dc += 2.0f * w * (vOut - s.dc);
        return vOut - s.dc;
    }
};

CMMFilterType* NewFilterModelOTA(const TMMFilterArgs& args) { return new COTATFilter(args); }
