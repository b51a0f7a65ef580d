/*
 * Turns cutoff, resonance and drive into the four controls of OTASample and removes the slow
 * offset from its output, while CModelledFilter glides the controls and loops over blocks,
 * channels and voices.
 */
#include "dsp/synthfilters/ModelledFilter.h"
#include "dsp/synthfilters/circuits/OTACircuit.h"

inline namespace vxdsp {

namespace {
// See OTACircuit.h
class COTATFilter final : public CModelledFilter<COTATFilter, TOTAState<TFloat4>>
{
public:
    // Possible because the sample function in Run takes its controls as const auto&, so that plain
    // floats and four lanes both fit.
    static constexpr bool kVoiceLanes = true;

    explicit COTATFilter(const TMMFilterArgs& args) : CModelledFilter(args) { m_fResonanceGainComp = 1.0f; }

    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        const float m = m_fResonanceGainComp; // more resonance, less output
        const float fLevel =
            m > 0.0f ? (1.0f - m) + m * (0.4370859f + 0.5618234f * std::exp(-5.552695f * fResonance)) : 1.0f;
        const float fGain = 0.38461536f * std::exp2(4.0f * fDrive);
        // A resonance of 0.9 becomes 4. Dividing by fGain takes back much of the drive: from drive
        // 0 to 1 fGain grows 16 times, but fGain times the level only about 7.8 times.
        return { CutoffCoefficient(fCutoff), 4.0f / 0.9f * fResonance, fGain,
                 fLevel * (2.957856f + 6.3095737f * fGain) / (5.7692304f * fGain) };
    }

    void Clear(TOTAState<TFloat4>& s, const TControls& c) const
    {
        // The start follows from the first controls instead of zeros: a cutoff coefficient of 1
        // gives d4 = 0.5 and r1 to r3 = 0.5.
        s.d4 = Splat4(1.0f / (1.0f + c.m_fCutoff));
        s.r1 = s.r2 = s.r3 = c.m_fCutoff * s.d4;
        s.p1 = s.p4 = Splat4(c.m_fCutoff);
        s.k = Splat4(c.m_fResonance);
    }

    template <class F> void Run(long lMode, F&& frames) const
    {
        WithCascadeTap(lMode, [&](auto tap) {
            const float w = 1.0f / (0.1232f * m_pProcData.m_fFs), hw = 1.0f / (1.0f + w);
            frames([=](TFloat4 x, TOTAState<TFloat4>& s, const auto& c) {
                const TFloat4 vOut = OTASample(x, s, c, w, hw, tap);
                // dc follows the output with a time constant of about 0.06 s at any rate;
                // subtracting it leaves a high-pass that removes a standing offset.
                s.dc += 2.0f * w * (vOut - s.dc);
                return vOut - s.dc;
            });
        });
    }
};
} // namespace

CMMFilterType* NewFilterModelOTA(const TMMFilterArgs& args) { return new COTATFilter(args); }
}
