/*
 * Runs a state-variable circuit inside the frame loop of CModelledFilter. Controls turns cutoff,
 * resonance and drive into the circuit's coefficients, Clear prepares the states from the same
 * coefficients, and Run chooses by mode which sample function and which output tap the frames use.
 */
#include "dsp/synthfilters/ModelledFilter.h"
#include "dsp/synthfilters/circuits/StateVarCircuit.h"

inline namespace vxdsp {

namespace {
// See StateVarCircuit.h: gritty in modes 0 to 2, smooth in modes 3 to 5
class CBeeFilter final : public CModelledFilter<CBeeFilter, TStateVarState<TFloat4>>
{
public:
    static constexpr bool kVoiceLanes = true;

    // At a resonance of 0.98 the term 2 * r * r in Controls is still 0.0008; at 1 it would be 0.
    explicit CBeeFilter(const TMMFilterArgs& args) : CModelledFilter(args) { m_fResonanceClamp = 0.98f; }

    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        const float r = 1.0f - fResonance,
                    fGain = std::exp2((m_lCompatMode != 0 && m_lMode >= 3 ? 4.0f : 3.0f) * fDrive);
        // Takes back part of the loudness that drive adds: at drive 1 the gain is 2^3 = 8 and the
        // level of the lower modes 10 / 24 = 0.42, at drive 0 both are 1.
        const float fLevel =
            m_lMode < 3 ? (fGain + 2.0f) / (3.0f * fGain)
                        : 0.70794576f * (14.0f * kSmoothSaturation + fGain) / (15.0f * kSmoothSaturation * fGain);
        return { CutoffCoefficient(fCutoff), 2.0f * r * r, fGain, fLevel };
    }

    void Clear(TStateVarState<TFloat4>& s, const TControls& c) const { ClearStateVar(s, c.m_fCutoff, c.m_fResonance); }

    template <class F> void Run(long lMode, F&& frames) const
    {
        const auto With = [&](auto tap) {
            if (lMode < 3)
                frames([=](TFloat4 x, TStateVarState<TFloat4>& s, const auto& c) {
                    return StateVarSample<true>(x, s, c, tap);
                });
            else
                frames([=](TFloat4 x, TStateVarState<TFloat4>& s, const auto& c) {
                    return StateVarSample<false>(x, s, c, tap);
                });
        };
        // The mode is resolved once, ahead of the frames: mode 4 takes the middle tap, as 4 % 3 =
        // 1, with StateVarSample<false>. Outside 0 to 5 no frame is run.
        if (lMode < 0 || lMode > 5)
            return;
        switch (lMode % 3) {
        case 0: With([](auto, auto, auto l) { return l(); }); break;
        case 1: With([](auto, auto b, auto) { return b(); }); break;
        case 2: With([](auto h, auto, auto) { return h(); }); break;
        }
    }
};
} // namespace

CMMFilterType* NewFilterModelBee(const TMMFilterArgs& args) { return new CBeeFilter(args); }
}
