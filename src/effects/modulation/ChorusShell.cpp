/*
 * Wraps a CModulationDelay as a chorus plug-in. OnSetup builds the engine and the parameters,
 * ControllerChange gathers the current parameter values into one settings record for the engine,
 * and audio and resets are handed straight on. The slot of D-Mode is a real switch with two
 * outputs and a fixed placeholder otherwise, so the numbering stays the same for every output
 * count.
 */
#include "effects/modulation/ModulationBaseShell.h"
#include "effects/modulation/ModulationDelay.h"
#include "params/CTRLMenu.h"

inline namespace vxdsp {

namespace {
enum EChorusParam : int { kMix = 1, kIntensity, kRate, kDMode, kNumParams };
} // namespace

// The two-part scales give the low end finer steps. Intensity spends 40 of its 120 positions on 0
// to 20, half a percent each, and the other 80 on 20 to 100, one percent each.
static constexpr TParamRow kParams[] = {
    // index      kind                   name         short  unit  min max  positions preset format
    { kMix,       EParamKind::Linear,    "Mix",       "Mix",  "%",  0, 100, 100, 50 },
    { kIntensity, EParamKind::TwoLinear, "Intensity", "Int",  "%",  0, 100, 120, 10,   "%f",   { .breakValue = 20, .breakPosition = 40 } },
    { kRate,      EParamKind::TwoLinear, "Rate",      "Rate", "Hz", 0, 20,  120, 0.5f, "#4.3", { .breakValue = 2, .breakPosition = 60 } },
};
// Switched on, it has the value 100 instead of 1, because ControllerChange passes the value on as
// a cross mix.
static constexpr TParamRow kStereoParams[] = {
    { kDMode, EParamKind::OnOff, "D-Mode", "D-Mode", "", 0, 0, 0, 0, "%f",
      { .finish = [](CCTRLController& c) { static_cast<CCTRLMenu&>(c).SetSelectionValue(1, 100.0f); } } },
};
static constexpr TParamRow kOtherParams[] = { { kDMode, EParamKind::Fix, "Fix", "Fix", "", 0, 0, 0, 0 } };

namespace {
// A short delay that sweeps. D-Mode takes away some of the other side's, at a fixed mix.
class CChorusShell final : public CModulationBaseShell
{
public:
    CChorusShell() : CModulationBaseShell("Chorus", nullptr, EPlugInID(145), kMix)
    {
        m_pWhat = "makes one sound seem like several";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kIntensity }; }

    long OnSetup() override
    {
        const TAudioBusFormat eFormat = GetOutputBusFormat(0);
        // The engine comes before the parameters, since ControllerChange uses m_pFX without
        // testing it.
        m_pFX = std::make_unique<CModulationDelay>(GetSampleRate(), NumInputChannels(), NumOutputChannels(),
                                                   GetMaxFrames(), 100.0f, eFormat, true);
        AddControllers(kParams);
        AddControllers(NumOutputChannels() == 2 ? std::span(kStereoParams) : std::span(kOtherParams));
        ResetAllControllersToDefaultValue();
        if (m_bSimplifyPlugInsForSXMobix) {
            static constexpr long kFree[] = { kMix, kIntensity, kRate };
            static constexpr EFaderRestrictions::TPosition kFixed[] = { { kDMode, 0 } };
            ApplyFaderRestrictions({ std::size(kFree), kFree, std::size(kFixed), kFixed, nullptr });
        }
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        if (lIndex != kDMode || NumOutputChannels() != 2)
            return;
        // Mix has no effect while D-Mode is on, as ControllerChange then puts 50 in its place.
        SetControllerEnabled(kMix, CtrlValue(kDMode) == 0.0f);
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
    void ControllerChange(CCTRLController*) override
    {
        // With other than two outputs kDMode is the fixed parameter, whose range is 0 to 0.
        const float fRate = CtrlValue(kRate), fCross = CtrlValue(kDMode);
        m_pFX->Coefficients({ .m_fMix = fCross > 0.0f ? 50.0f : CtrlValue(kMix),
                              .m_fDelay = 10,
                              .m_fWidth = CtrlValue(kIntensity),
                              .m_Rates = { fRate, 1, fRate, 1 },
                              .m_fOutputCrossMix = fCross });
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CModulationDelay> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCChorusShell() { return new CChorusShell; }
