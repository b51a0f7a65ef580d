/*
 * Presents CNoisegateFX as a plug-in with a short table of controls. OnSetup makes the gate
 * through CGateBaseShell before it adds the controllers and sets their defaults, and UpdateGate
 * turns the control values into one complete set of gate settings.
 */
#include "effects/dynamics/GateBaseShell.h"

inline namespace vxdsp {

namespace {
// Indices start at 1, so kNumParams is 6 for five rows; GetNumControllers counts index 0 as well.
enum EAspengateParam : int { kThreshold = 1, kAttack, kHold, kRelease, kLookahead, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index      kind                name         short        unit  min   max   positions preset format
    { kThreshold, EParamKind::Linear, "Threshold", "Threshold", "dB", -100, 0,    100, -20 },
    { kAttack,    EParamKind::Linear, "Attack",    "Attack",    "ms", 0,    100,  100, 1 },
    { kHold,      EParamKind::Linear, "Hold",      "Hold",      "ms", 0,    1000, 100, 0 },
    { kRelease,   EParamKind::Linear, "Release",   "Release",   "ms", 0,    300,  100, 3 },
    { kLookahead, EParamKind::Linear, "Lookahead", "Lookahead", "ms", 0,    20,   100, 0, "%f", { .flags = CCTRLController::kFlagTakenOver } },
};

namespace {
// The noise gate with only five controls
class CAspengateShell final : public CGateBaseShell
{
public:
    CAspengateShell() : CGateBaseShell("Vovor Gate", "AspGate", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(180), kHasEditor | kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "simple noise gate";
    }

    long GetNumControllers() const override { return kNumParams; }
    // Uses the gate's own conversion from milliseconds to frames, so the delay reported can't
    // round differently from it.
    long GetProcessDelay() override { return CNoisegateFX::LookaheadFrames(CtrlValue(kLookahead), GetSampleRate()); }
    long OnSetup() override
    {
        MakeGate(false);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

private:
    void UpdateGate(CNoisegateFX& gate) override
    {
        // Hysteresis and reduction have no control here and stay at -3 and -100 dB. A new control
        // needs a row in kParams and its value in this list.
        gate.Coefficients({ .m_fThreshold = CtrlValue(kThreshold),
                            .m_fHysteresis = -3.0f,
                            .m_fReduction = -100.0f,
                            .m_fAttackMs = CtrlValue(kAttack),
                            .m_fHoldMs = CtrlValue(kHold),
                            .m_fReleaseMs = CtrlValue(kRelease),
                            .m_fLookAheadMs = CtrlValue(kLookahead) });
    }
};
} // namespace
}

CPlugInShell* NewInstanceCAspengateShell() { return new CAspengateShell; }
