// A compressor that makes notes last longer
#include "effects/pedalboard/PedalStages.h"

inline namespace vxdsp {

namespace {
enum ECompressorPedalParam : int { kSustain = 2, kLevel, kAttack };
} // namespace

// Sustain is the compressor's threshold and runs downwards, from -10 to -40 dB: turned up, it also
// compresses the quiet end of a note. Its 60 positions over 30 dB make steps of 0.5 dB.
static constexpr TParamRow kParams[] = {
    // index    kind                name       short      unit  min  max  positions preset format
    { kSustain, EParamKind::Linear, "Sustain", "Sustain", "dB", -10, -40, 60,       -34,   "%.1f" },
    { kLevel,   EParamKind::Linear, "Level",   "Level",   "dB", -20, 10,  60,       4,     "%.1f" },
    { kAttack,  EParamKind::Menu,   "Attack",  "Attack",  "",   0,   0,   0,        1,     "%f", { .menu = { { "Fast" }, { "Slow" } } } },
};

namespace {
class CStompBoxCompressor final : public CStagesPedal
{
public:
    explicit CStompBoxCompressor(bool bStandAlone) : CStagesPedal(eSBBaseTypeCompressor, bStandAlone, kParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kSustain, kLevel }; }

    void AddStages(long lChannels) override
    {
        using C = CCompressorBase;
        // These settings have no knob. Threshold, make-up gain and attack are absent from the list
        // because PedalChange sets them.
        m_pCompressor = Add(NewPedalCompressor(*this, lChannels, CCompressor::eOpto,
                                               { { C::kRatio, 8.0f },
                                                 { C::kRatioPosition, 0.611764f },
                                                 { C::kReleaseMs, 1200.0f },
                                                 { C::kReleaseFactor, 1.0f },
                                                 { C::kKnee, 1.0f },
                                                 { C::kDetector, 1.0f },
                                                 { C::kAutoGainPointDb, 1.0f }, // no automatic gain: songs rely on it
                                                 { C::kClipMode, 2.0f } }));
    }
    void PedalChange(long lIndex, float fValue) override
    {
        // Sustain and Level go to the compressor unchanged, in dB. Level is thus its make-up gain
        // and leaves the shell's wet scale untouched. The Attack menu gives 4 ms for the value 0
        // and 20 ms otherwise.
        if (lIndex == kSustain)
            m_pCompressor->Coefficients(-1, CCompressorBase::kThresholdDb, fValue);
        else if (lIndex == kLevel)
            m_pCompressor->Coefficients(-1, CCompressorBase::kMakeUpDb, fValue);
        else if (lIndex == kAttack)
            m_pCompressor->Coefficients(-1, CCompressorBase::kAttackMs, fValue == 0.0f ? 4.0f : 20.0f);
    }

private:
    // Filled in by AddStages, and used without a test in PedalChange.
    CCompressor* m_pCompressor = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxCompressor, 9)
