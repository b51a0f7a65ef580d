// Adapts the autocorrelation analyser to the interface of the pitch shifter
#include "analysis/pitch/AKFAnalyzer.h"
#include "dsp/spectral/PitchShifter.h"

inline namespace vxdsp {

namespace {
// Owns the analyser and forwards the calls to it unchanged, so that users need to know only
// IPitchAnalyser. The reference that Node returns points into this object and is valid only as
// long as it lives.
class CPitchAnalyserForShifter final : public IPitchAnalyser
{
public:
    explicit CPitchAnalyserForShifter(CProcData& procData) : m_Analyser(procData, 1) {}
    ICGen& Node() override { return m_Analyser; }
    long Latency() override { return m_Analyser.Latency(); }
    void TickleMemory() override { m_Analyser.TickleMemory(); }
    void SetGlide(float fMilliseconds) override { m_Analyser.SetGlide(fMilliseconds); }
    void SetQuantizeStrength(float fShare) override { m_Analyser.SetQuantizeStrength(fShare); }
    void CreateQuantizeTable(float fReferenceHz, float* pCents) override
    {
        m_Analyser.CreateQuantizeTable(fReferenceHz, pCents);
    }
    void SetQuantizeNote(long lPitchClass, bool bOn) override { m_Analyser.SetQuantizeNote(lPitchClass, bOn); }
    void SetMaxFrequency(float fHz) override { m_Analyser.SetMaxFrequency(fHz); }
    void SetOverlap(int iOverlap) override { m_Analyser.SetOverlap(iOverlap); }

private:
    CAKF_Analyzer m_Analyser;
};
} // namespace

// Callers can't name the class above, which is local to this file, so they receive it through its
// interface, and own it.
std::unique_ptr<IPitchAnalyser> NewPitchAnalyser(CProcData& procData)
{
    return std::make_unique<CPitchAnalyserForShifter>(procData);
}
}
