/*
 * Supplies the kMS20 model with its three parts: Controls turns the normalised settings into
 * coefficients, Clear prepares the state, and Run computes samples for a mode. Clear also sets
 * m_fHighPass, which Run reads, so it has to come first.
 */
#include "dsp/synthfilters/ModelledFilter.h"
#include "dsp/synthfilters/circuits/MS20Circuit.h"

inline namespace vxdsp {

namespace {
// See MS20Circuit.h; the high-pass behind it is at 5 Hz
class CMS20TFilter final : public CModelledFilter<CMS20TFilter, TMS20State<TFloat4>>
{
public:
    static constexpr bool kVoiceLanes = true;

    using CModelledFilter::CModelledFilter;

    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        // The gain runs from 0.41 at no drive to 6.56 at full drive, while the last value returned
        // falls from about 2.67 to 0.48.
        const float fGain = 0.41f * std::exp2(4.0f * fDrive);
        return { 1.0069879f * GetLUTFreq(fCutoff), 2.0f / 0.9f / 1.0034878f * fResonance, fGain,
                 (2.1f * fGain + 5.937483f) / (6.2095442f * fGain) };
    }

    void Clear(TMS20State<TFloat4>& s, const TControls& c)
    {
        m_fHighPass = 15.707964f * m_pProcData.m_fInvFs;
        ClearMS20(s, c.m_fCutoff, c.m_fResonance, m_fHighPass);
    }

    template <class F> void Run(long lMode, F&& frames) const
    {
        const float a = m_fHighPass;
        // The mode becomes weights of 0 or 1, so the sample loop needs no branch; a mode outside 0
        // to 2 makes all three 0.
        const float fLow = lMode == 0, fBand = lMode == 1, fHigh = lMode == 2;
        frames([=](TFloat4 x, TMS20State<TFloat4>& s, const auto& c) {
            return MS20Sample(x, s, c, a, fLow, fBand, fHigh);
        });
    }

private:
    float m_fHighPass = 0.0f;
};
} // namespace

CMMFilterType* NewFilterModelMS20(const TMMFilterArgs& args) { return new CMS20TFilter(args); }
}
