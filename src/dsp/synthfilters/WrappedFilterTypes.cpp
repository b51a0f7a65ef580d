/*
 * Adapts two filter engines to one common interface, with one engine per channel so that channels
 * don't share filter state. Settings go to all engines alike, and mode numbers are translated into
 * those of the engine. The functions at the end create the adapters.
 */
#include "dsp/synthfilters/FourPoleTV.h"
#include "dsp/synthfilters/MMFilterTypeWrapperBase.h"
#include "dsp/synthfilters/StateVarTV.h"

inline namespace vxdsp {

namespace {
// The common part of both filters: cutoff and resonance go to every engine, also as modulation 0 and 1
template <class TEngine> class CWrappedFilter : public CMMFilterTypeWrapperBase
{
public:
    template <class... TArgs>
    explicit CWrappedFilter(const TMMFilterArgs& args, TArgs... engineArgs)
        : CMMFilterTypeWrapperBase(args.m_ProcData, args.m_lChannels, args.m_fFreqMin, args.m_fFreqMax,
                                   args.m_bLinearCutoff)
    {
        for (long c = 0; c < args.m_lChannels; ++c) {
            auto pEngine = std::make_unique<TEngine>(args.m_ProcData, engineArgs...);
            // Taken before the move, after which pEngine is null. These pointers own nothing and
            // are valid only while the engines exist.
            m_vTyped.push_back(pEngine.get());
            AddEngine(std::move(pEngine));
        }
    }
    // CStateVarTV takes cutoff at 0 and resonance at 1 as well, so both pass unchanged. Its 2 is
    // the level, so 2 gives -1 here.
    long GetSpecificModulationMode(long lIndex) override { return lIndex == 0 || lIndex == 1 ? lIndex : -1; }

protected:
    std::vector<TEngine*> m_vTyped;
};

class C4poleTVFilter final : public CWrappedFilter<C4poleTV>
{
public:
    using CWrappedFilter::CWrappedFilter;
    void SetCutoff(float f) override
    {
        for (C4poleTV* p : m_vTyped)
            p->SetCutoff(f);
    }
    void SetResonance(float f) override
    {
        for (C4poleTV* p : m_vTyped)
            p->SetResonance(f);
    }
    // 0 to 3: 6 to 24 dB per octave; 4 to 7 the same, fat: the feedback leaves the input out
    void SetMode(long lMode) override
    {
        for (C4poleTV* p : m_vTyped) {
            // Mode 6, for example, has 6 & 3 = 2 for the slope and bit 4 set, hence fatness 1.
            p->SetMode(lMode & 3);
            p->SetFatness(lMode & 4 ? 1.0f : 0.0f);
        }
    }
};

class CStateVarTVFilter final : public CWrappedFilter<CStateVarTV>
{
public:
    using CWrappedFilter::CWrappedFilter;
    void SetCutoff(float f) override
    {
        for (CStateVarTV* p : m_vTyped)
            p->SetCutoff(f);
    }
    void SetResonance(float f) override
    {
        for (CStateVarTV* p : m_vTyped)
            p->SetQ(f);
    }
    void SetMode(long lMode) override
    {
        // Indexed by the incoming mode, so 2 selects kLowPass. Numbers outside 0 to 4 leave the
        // engines in their current mode.
        static constexpr long kModes[] = { CStateVarTV::kBandPass, CStateVarTV::kHighPass, CStateVarTV::kLowPass,
                                           CStateVarTV::kPeak, CStateVarTV::kNotch };
        for (CStateVarTV* p : m_vTyped)
            if (lMode >= 0 && lMode < 5)
                p->SetMode(kModes[lMode]);
    }
};
} // namespace

CMMFilterType* NewFilterModelFourPole(const TMMFilterArgs& args) { return new C4poleTVFilter(args); }
// The 1 reaches each engine as lIterations, one filter update per sample.
CMMFilterType* NewFilterModelStateVariable(const TMMFilterArgs& args) { return new CStateVarTVFilter(args, 1L); }
}
