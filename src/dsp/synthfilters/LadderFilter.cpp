/*
 * Supplies the coefficients, starting state and per-sample step of a ladder filter to
 * CModelledFilter, working on four lanes at once.
 */
#include "dsp/synthfilters/ModelledFilter.h"
#include "dsp/synthfilters/circuits/LadderCircuit.h"

inline namespace vxdsp {

namespace {
// See LadderCircuit.h; the feedback high-pass is at 15 Hz
class CMoogTFilter final : public CModelledFilter<CMoogTFilter, TLadderState<TFloat4>>
{
public:
    using CModelledFilter::CModelledFilter;

    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        // Drive 0 gives gain 1 and a last bracket of 15 / 15 = 1; drive 1 gives gain 16 and about
        // 0.376, so the level falls as drive rises.
        const float k = 4.0f / 0.9f * fResonance, fGain = std::exp2(4.0f * fDrive);
        return { CutoffCoefficient(fCutoff), k, fGain,
                 (1.0f + 0.25f * k) * (5.0118723f * fGain + 9.988128f) / (15.0f * fGain) };
    }

    void Clear(TLadderState<TFloat4>& s, const TControls& c)
    {
        s.d4 = Splat4(1.0f / (1.0f + c.m_fCutoff));
        s.r1 = s.r2 = s.r3 = c.m_fCutoff * s.d4;
        s.t0 = Splat4(1.0f);
        // Run reads this coefficient, so Clear has to come first; at 48 kHz it is about 0.001.
        m_fHighPass = 1.0f / (0.020680001f * m_pProcData.m_fFs);
    }

    template <class F> void Run(long lMode, F&& frames) const
    {
        // The tap is settled once per call, outside the sample loop.
        WithCascadeTap(lMode, [&](auto tap) {
            const float w = m_fHighPass, hw = 1.0f / (1.0f + w);
            frames([=](TFloat4 x, TLadderState<TFloat4>& s, const TControls& c) {
                return LadderSample<false>(x, s, c, w, hw, tap);
            });
        });
    }

private:
    float m_fHighPass = 0.0f;
};
} // namespace

CMMFilterType* NewFilterModelLadder(const TMMFilterArgs& args) { return new CMoogTFilter(args); }
}
