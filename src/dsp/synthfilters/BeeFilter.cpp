#include "dsp/synthfilters/ModelledFilter.h"

struct TBeeState
{
    TFloat4 m, g1, g2; // damping, gains of the integrators
    TFloat4 s1, s2;    // band, low
    TFloat4 d, fb, fl; // 1 / loop, saturation of the band and low outputs
};

// Nonlinear state-variable filter in two voicings: gritty (modes 0 to 2), with strong and biased saturation, and smooth
// (3 to 5). Its damping grows with the level of the band output, which tames the resonance.
class CBeeFilter final : public CModelledFilter<CBeeFilter, TBeeState>
{
public:
    static constexpr bool kVoiceLanes = true;

    explicit CBeeFilter(const TMMFilterArgs& args) : CModelledFilter(args) { m_fResonanceClamp = 0.98f; }

    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        const float r = 1.0f - fResonance,
                    fGain = std::exp2((m_lCompatMode != 0 && m_lMode >= 3 ? 4.0f : 3.0f) * fDrive);
        const float fLevel = m_lMode < 3 ? (fGain + 2.0f) / (3.0f * fGain)
                                         : 0.70794576f * (14.0f * kSmooth + fGain) / (15.0f * kSmooth * fGain);
        return { CutoffCoefficient(fCutoff), 2.0f * r * r, fGain, fLevel };
    }

    void Clear(TBeeState& s, const TControls& c) const
    {
        s.m = Splat4(c.m_fResonance);
        s.g1 = s.g2 = Splat4(c.m_fCutoff);
        s.d = s.fb = s.fl = Splat4(1.0f);
    }

    template <class F> void Run(long lMode, F&& frames) const
    {
        const auto With = [&](auto tap) {
            if (lMode < 3)
                frames([=](TFloat4 x, TBeeState& s, const auto& c) { return Sample<true>(x, s, c, tap); });
            else
                frames([=](TFloat4 x, TBeeState& s, const auto& c) { return Sample<false>(x, s, c, tap); });
        };
        if (lMode < 0 || lMode > 5)
            return;
        switch (lMode % 3) {
        case 0: With([](TFloat4, TFloat4, TFloat4 l) { return l; }); break;
        case 1: With([](TFloat4, TFloat4 b, TFloat4) { return b; }); break;
        case 2: With([](TFloat4 h, TFloat4, TFloat4) { return h; }); break;
        }
    }

private:
    static constexpr float kSmooth = 0.19040366f; // how soon the smooth voicing saturates

    // Like SaturationFactor, with a peak of 1.215
    static TFloat4 HardSaturationFactor(TFloat4 v)
    {
        const TFloat4 vAbs = Abs4(v), v2 = v * v, v4 = v2 * v2;
        const auto bNear = vAbs <= 3.473262f;
        return (bNear ? 231.0f * v4 + (1190.0f * v2 + 1155.0f) : Splat4(1.2149272f)) /
               (bNear ? v4 * (25.0f * v2 + 525.0f) + (1575.0f * v2 + 1155.0f) : vAbs);
    }

    template <bool bGritty, class TC, class FTap>
    static TFloat4 Sample(TFloat4 vIn, TBeeState& s, const TC& c, FTap tap)
    {
        constexpr float kScale = bGritty ? 0.7541478f : kSmooth, kLimit = bGritty ? 4.5f : 14.0f;
        const auto g = c.m_fCutoff, fDrive = c.m_fDrive;
        const TFloat4 u = fDrive * vIn, vOne = Splat4(1.0f);

        TFloat4 h = s.d * (u - (s.m + s.fl * s.g2) * s.fb * s.s1 - s.fl * s.s2);
        TFloat4 b = s.s1 + s.g1 * h;
        TFloat4 l = s.s2 + s.g2 * s.fb * b;
        const TFloat4 b2 = (bGritty ? 0.25f : 1.0f) * b * b, n = b2 * b2;
        // Far out the quotient is 1, also where the fourth power overflows
        s.m = c.m_fResonance + (n < 1e30f ? n / (1.0f + n) : vOne);
        s.g1 = g * SaturationFactor(kScale * h);
        s.g2 = g * SaturationFactor(kScale * b);
        s.fb = bGritty ? HardSaturationFactor(2.0f * (b - 0.25f)) : SaturationFactor(0.06666667f * b);
        s.fl = bGritty ? HardSaturationFactor(2.0f * (l - 0.25f)) : SaturationFactor(0.06666667f * l);
        s.d = 1.0f / (1.0f + s.g1 * s.fb * (s.m + s.fl * s.g2));

        h = s.d * (u - (s.m + s.fl * s.g2) * s.fb * s.s1 - s.fl * s.s2);
        const TFloat4 p = s.s1 + s.g1 * h;
        b = s.fb * p;
        l = s.s2 + s.g2 * b;
        s.s1 = s.g1 * h + Min4(Max4(p, Splat4(-kLimit)), Splat4(kLimit));
        s.s2 = s.g2 * b + Min4(Max4(l, Splat4(-kLimit)), Splat4(kLimit));
        return c.m_fLevel * tap(h, b, s.fl * l);
    }
};

CMMFilterType* NewFilterModelBee(const TMMFilterArgs& args) { return new CBeeFilter(args); }
