#include "dsp/synthfilters/ModelledFilter.h"

struct TSteepState
{
    TFloat4 s1[5], s2[5];
};

// Ten-pole low pass (mode 0) or high pass (mode 1): five state-variable sections in series. The last two carry the
// resonance, and their damping grows with the level, so that it stays bounded.
class CSteepFilter final : public CModelledFilter<CSteepFilter, TSteepState>
{
public:
    explicit CSteepFilter(const TMMFilterArgs& args) : CModelledFilter(args) { m_fResonanceClamp = 1.0f; }

    void SetResonanceClamp(float) override {}
    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        return { GetLUTFreq(fCutoff), 1.4142135f * (1.0f - fResonance), std::exp2(3.0f * fDrive) };
    }
    void Clear(TSteepState&, const TControls&) const {}

    template <class F> void Run(long lMode, F&& frames) const
    {
        switch (lMode) {
        case 0: frames([](TFloat4 x, TSteepState& s, const TControls& c) { return Sample<false>(x, s, c); }); break;
        case 1: frames([](TFloat4 x, TSteepState& s, const TControls& c) { return Sample<true>(x, s, c); }); break;
        default: frames([](TFloat4 x, TSteepState&, const TControls&) { return x; }); break;
        }
    }

private:
    // Each output is input times a factor plus what the state alone gives, so that the sections hardly wait for each
    // other
    template <bool bHighPass> static TFloat4 Sample(TFloat4 vIn, TSteepState& s, const TControls& c)
    {
        const float g = c.m_fCutoff;
        const float aDamping[5] = { 1.0f, 2.0f, 1.0f, c.m_fResonance, c.m_fResonance };
        TFloat4 x = c.m_fDrive * vIn;
        for (int i = 0; i < 5; ++i) {
            const TFloat4 s1 = s.s1[i], s2 = s.s2[i];
            const float k = g + aDamping[i];
            TFloat4 vNorm, vRest; // high = vNorm x - vRest
            if (i < 3) {
                vNorm = Splat4(1.0f / (1.0f + g * k));
                vRest = vNorm * (k * s1 + s2);
            } else { // the damping grows by level / under
                const TFloat4 vLevel = 8.0f * s1 * s1, vUnder = 9.0f * s1 * s1 + 27.0f;
                const TFloat4 vInv = 1.0f / (vUnder * (1.0f + g * k) + g * vLevel);
                vNorm = vUnder * vInv;
                vRest = vNorm * (k * s1 + s2) + vInv * vLevel * s1;
            }
            const TFloat4 vHigh = vNorm * x - vRest;
            const TFloat4 vBand = g * vHigh + s1;
            const TFloat4 vLow = (g * g * vNorm) * x + (s2 + g * (s1 - g * vRest));
            s.s1[i] = g * vHigh + vBand;
            s.s2[i] = g * vBand + vLow;
            x = bHighPass ? vHigh : vLow;
        }
        return x * (1.0f / c.m_fDrive);
    }
};

CMMFilterType* NewFilterModelSteep(const TMMFilterArgs& args) { return new CSteepFilter(args); }
