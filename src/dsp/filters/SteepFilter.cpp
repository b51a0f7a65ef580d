/*
 * Fits the steep circuit's sample functions into the common base for modelled filters. Controls
 * turns cutoff, resonance and drive into the values that the circuit reads, and Run hands the
 * function for the mode to the caller's frame loop.
 */
#include "dsp/synthfilters/ModelledFilter.h"
#include "dsp/synthfilters/circuits/SteepCircuit.h"

inline namespace vxdsp {

namespace {
// Ten-pole low pass (mode 0) or high pass (mode 1), see SteepCircuit.h
class CSteepFilter final : public CModelledFilter<CSteepFilter, TSteepState<TFloat4>>
{
public:
    explicit CSteepFilter(const TMMFilterArgs& args) : CModelledFilter(args) { m_fResonanceClamp = 1.0f; }

    void SetResonanceClamp(float) override {}
    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        // Resonance 0 to 1 lowers the second value from 1.414 to 0; drive 0 to 1 raises the third
        // from 1 to 2^3 = 8.
        return { GetLUTFreq(fCutoff), 1.4142135f * (1.0f - fResonance), std::exp2(3.0f * fDrive) };
    }
    void Clear(TSteepState<TFloat4>&, const TControls&) const {}

    template <class F> void Run(long lMode, F&& frames) const
    {
        // The mode is chosen once per run, not per sample; unknown modes pass the input.
        switch (lMode) {
        case 0:
            frames([](TFloat4 x, TSteepState<TFloat4>& s, const TControls& c) { return SteepSample<false>(x, s, c); });
            break;
        case 1:
            frames([](TFloat4 x, TSteepState<TFloat4>& s, const TControls& c) { return SteepSample<true>(x, s, c); });
            break;
        default: frames([](TFloat4 x, TSteepState<TFloat4>&, const TControls&) { return x; }); break;
        }
    }
};
} // namespace

CMMFilterType* NewFilterModelSteep(const TMMFilterArgs& args) { return new CSteepFilter(args); }
}
