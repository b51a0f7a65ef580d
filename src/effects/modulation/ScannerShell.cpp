/*
 * Offers the organ's scanner vibrato as a plug-in for mono or stereo output. OnSetup builds the
 * engine and adds controls to suit the number of outputs. ControlChange then greys out what the
 * chosen type does not use, while ControllerChange sends the full settings to the engine, which
 * processes each block.
 */
#include "effects/modulation/ModulationBaseShell.h"
#include "effects/modulation/ScannerVibFX.h"

inline namespace vxdsp {

namespace {
enum EScannerParam : int { kType = 1, kDepth, kRate, kRightRate, kStereoPhase, kNumParams };
} // namespace

// The order carries meaning: odd values are vibratos and even ones choruses, with C0 as off.
// ControlChange tests for this, and the default 6 is C3.
static constexpr TParamRow kParams[] = {
    { kType,  EParamKind::Menu,   "Type",  "Type",  "", 0,  0, 0,   6, "%f", { .menu = { { "C0" }, { "V1" }, { "C1" }, { "V2" }, { "C2" }, { "V3" }, { "C3" } } } },
    { kDepth, EParamKind::Linear, "Depth", "Depth", "", -1, 1, 100, 0 },
};
static constexpr TParamRow kMonoParams[] = {
    { kRate, EParamKind::Linear, "Rate", "Rate", "", 1, 8, 140, 6.86f },
};
// The phase has 37 steps of 10 degrees from -10 to 360. The lowest is no angle but the "Free"
// setting, recognised later by its sign.
static constexpr TParamRow kStereoParams[] = {
    { kRate,        EParamKind::Linear, "Left Rate",    "L Rate", "", 1,   8,   140, 6.86f },
    { kRightRate,   EParamKind::Linear, "Right Rate",   "R Rate", "", 1,   8,   140, 6.86f },
    { kStereoPhase, EParamKind::Linear, "Stereo Phase", "StPhse", "", -10, 360, 37,  -10, "%f", { .special = "Free", .specialValue = -10 } },
};

namespace {
// The organ's vibrato for any track
class CScannerShell final : public CModulationBaseShell
{
public:
    CScannerShell() : CModulationBaseShell("Scanner Vibrato", "ScanVib", EPlugInID(229), 0)
    {
        m_pWhat = "vibrato and chorus of a tonewheel organ";
    }

    long GetNumControllers() const override { return kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kType, kDepth, kRate, kRightRate }; }

    long OnSetup() override
    {
        m_pFX =
            std::make_unique<CScannerVibFX>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), GetMaxFrames());
        AddControllers(kParams);
        AddControllers(NumOutputChannels() == 2 ? std::span<TParamRow const>(kStereoParams) : kMonoParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        if (lIndex != kType && lIndex != kStereoPhase)
            return;
        const long lType = long(CtrlValue(kType));
        const bool bOn = lType != eVibratoC0, bFree = CtrlValue(kStereoPhase) < 0.0f;
        // The remainder picks the choruses: C2 is 4 and keeps its depth, V2 is 3 and loses it.
        SetControllerEnabled(kDepth, bOn && lType % 2 == 0); // the vibratos have none
        SetControllerEnabled(kRate, bOn);
        // The phase and the right rate are added for two outputs only.
        if (NumOutputChannels() == 2) {
            SetControllerEnabled(kStereoPhase, bOn);
            // With a fixed phase the right side runs at the left rate, so its own knob would do
            // nothing.
            SetControllerEnabled(kRightRate, bOn && bFree);
        }
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
    void ControllerChange(CCTRLController*) override
    {
        // Degrees become a fraction of a turn, 90 giving 0.25; "Free" stays negative at about
        // -0.028.
        const float fPhase = CtrlValue(kStereoPhase) / 360.0f;
        m_pFX->SetMode(eVibratoMode(long(CtrlValue(kType))));
        m_pFX->SetChorusInt(CtrlValue(kDepth));
        // A fixed phase can hold only if both sides turn equally fast, so the right rate counts
        // just for "Free".
        m_pFX->SetRates(CtrlValue(kRate), CtrlValue(fPhase < 0.0f ? kRightRate : kRate));
        m_pFX->SetStereoPhase(fPhase);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CScannerVibFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCScannerShell() { return new CScannerShell; }
