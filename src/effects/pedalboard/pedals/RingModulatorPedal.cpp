// Comet Ringer: a ring modulator
#include "effects/modulation/FrequencyShifter.h"
#include "effects/pedalboard/PedalStages.h"

// Runs a frequency shifter in its sine ring mode as the pedal's only stage. AddStages creates it
// and fixes what no knob reaches: range, mode, stereo width and the two cuts. PedalChange then
// translates each knob into one parameter of the shifter, apart from the two frequency knobs,
// which share one.
inline namespace vxdsp {

namespace {
enum ERingModulatorPedalParam : int { kType = 2, kCoarse, kFine, kFeedback, kMix };
} // namespace

static constexpr TParamRow kParams[] = {
    // index     kind                name           short       unit  min   max  positions preset format
    { kType,     EParamKind::Menu,   "Type",        "Type",     "",   0,    0,   0,        1,     "%f", { .menu = { { "Linear" }, { "Exp" } } } },
    { kCoarse,   EParamKind::Linear, "Freq Coarse", "Coarse",   "",   -100, 100, 200,      -86,   "%f", { .plus = true } },
    { kFine,     EParamKind::Linear, "Freq Fine",   "Fine",     "",   -1,   1,   200,      -0.2f, "%f", { .plus = true } },
    { kFeedback, EParamKind::Linear, "Feedback",    "Feedback", "%",  0,    100, 100,      0,     "%f", { .plus = true } },
    { kMix,      EParamKind::Linear, "Mix",         "Mix",      "%",  0,    100, 100,      100,   "%f", { .plus = true } },
};

namespace {
class CStompBoxRingModulator final : public CStagesPedal
{
public:
    explicit CStompBoxRingModulator(bool bStandAlone) : CStagesPedal(eSBBaseTypeRingModulator, bStandAlone, kParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kCoarse, kMix }; }
    bool SupportsMonoToStereo() const override { return true; }

    void AddStages(long lChannels) override
    {
        using FX = CFrequencyShifter;
        // The input count and lChannels are passed separately, because a mono input may feed a
        // stereo output.
        m_pFX = Add<FX>(GetSampleRate(), NumInputChannels(), 0L, lChannels, this, GetMaxFrames());
        m_pFX->Coefficients(FX::kRange, 5000.0f);
        m_pFX->Coefficients(FX::kMode, FX::kRingSine);
        m_pFX->Coefficients(FX::kStereoWidth, 0.8f);
        m_pFX->Coefficients(FX::kHighCut, 10000.0f);
        m_pFX->Coefficients(FX::kLowCut, 20.0f);
    }
    void PedalChange(long lIndex, float fValue) override
    {
        using FX = CFrequencyShifter;
        switch (lIndex) {
        case kType: m_pFX->Coefficients(FX::kScale, fValue); break;
        // Either knob sends the sum of both, so the one that did not move has to be read back. The
        // presets -86 and -0.2 give -0.862. With both knobs at an end the value reaches 1.01 or
        // -1.01, slightly beyond one. Its sign is kept.
        case kCoarse:
        case kFine: m_pFX->Coefficients(FX::kFrequency, 0.01f * (CtrlValue(kCoarse) + CtrlValue(kFine))); break;
        case kFeedback: m_pFX->Coefficients(FX::kFeedback, 0.01f * fValue); break;
        case kMix: m_pFX->Coefficients(FX::kMix, 0.01f * fValue); break;
        }
    }

private:
    CFrequencyShifter* m_pFX = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxRingModulator, 24)
