/*
 * Makes a ducker out of the noise gate: the rows of kParams become controllers, and UpdateGate
 * turns their values into one set of gate coefficients. The delay that is reported and the
 * look-ahead given to the gate are derived separately, but both from LooksAhead and the attack in
 * whole milliseconds. They have to stay equal, or the reported delay would no longer fit the
 * gate's setting.
 */
#include "effects/dynamics/GateBaseShell.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// Numbering starts at 1, so kNumParams is 8 for seven rows.
enum ETalkOverParam : int { kDucking = 1, kAmount, kThreshold, kAttack, kHold, kRelease, kLookahead, kNumParams };
} // namespace

static constexpr int kFlags = CCTRLController::kFlagTakenOver;
// Rows are tied to parameters by their index, not by their place: Lookahead has index 7 but stands
// second.
static constexpr TParamRow kParams[] = {
    // index      kind                name         short        unit  min  max    positions preset format
    { kDucking,   EParamKind::OnOff,  "Ducking",   "Ducking",   "",   0,   0,     0,   1, "%f", { .flags = kFlags, .softMute = true } },
    { kLookahead, EParamKind::OnOff,  "Lookahead", "Lookahead", "",   0,   0,     0,   0, "%f", { .flags = kFlags } },
    { kAmount,    EParamKind::Linear, "Amount",    "Amt",       "dB", 0,   20,    20,  20, "%f", { .plus = true, .flags = kFlags } },
    { kThreshold, EParamKind::Linear, "Threshold", "Thr",       "dB", -60, 0,     60,  -35, "%f", { .flags = kFlags } },
    { kAttack,    EParamKind::Linear, "Attack",    "Att",       "ms", 0,   500,   100, 100, "%f", { .flags = kFlags } },
    { kHold,      EParamKind::Linear, "Hold",      "Hold",      "ms", 0,   1000,  100, 750, "%f", { .flags = kFlags } },
    { kRelease,   EParamKind::Poly,   "Release",   "Rel",       "ms", 0,   10000, 200, 200, "#2.1f",
        { .digits = 2, .flags = kFlags, .exponent = 6, .linearShare = 0.02f } },
};

namespace {
// Lowers the main signal while the side chain is loud, and adds the side chain to the output. With look-ahead both are
// delayed by the attack.
class CTalkOverShell final : public CGateBaseShell
{
public:
    CTalkOverShell() : CGateBaseShell("Ducker", "Ducker", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(263), kLegacy, s_pDynamicPath, nullptr);
        m_pWhat = "lowers the music while somebody speaks";
    }

    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return false; }
    long GetProcessDelay() override
    {
        // An attack of 12.7 ms counts as 12 ms, just as in UpdateGate. With ducking or look-ahead
        // switched off the delay is 0.
        return LooksAhead() ? CNoisegateFX::LookaheadFrames(std::trunc(CtrlValue(kAttack)), GetSampleRate()) : 0;
    }
    long OnSetup() override
    {
        // The gate and the controllers have to exist before the reset gives the controllers their
        // values.
        MakeGate(true);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

private:
    bool LooksAhead() const { return CtrlValue(kDucking) != 0.0f && CtrlValue(kLookahead) != 0.0f; }

    void UpdateGate(CNoisegateFX& gate) override
    {
        // With ducking off, the reduction and the look-ahead are both 0. Without look-ahead the
        // attack is at least 5 ms, so 2 becomes 5; with it, 2 stays 2. An attack of 100.6 ms with
        // look-ahead extends a hold of 750 ms to 850 ms.
        const bool bDucks = CtrlValue(kDucking) != 0.0f;
        const float fAttack = CtrlValue(kAttack), fLookahead = LooksAhead() ? std::trunc(fAttack) : 0.0f;
        gate.Coefficients({ .m_fThreshold = CtrlValue(kThreshold),
                            .m_fHysteresis = -6.0f,
                            .m_fReduction = bDucks ? CtrlValue(kAmount) : 0.0f,
                            .m_fAttackMs = CtrlValue(kLookahead) != 0.0f ? fAttack : std::max(fAttack, 5.0f),
                            .m_fHoldMs = CtrlValue(kHold) + fLookahead, // counts from the delayed end of the key
                            .m_fReleaseMs = CtrlValue(kRelease),
                            .m_fLookAheadMs = fLookahead });
        gate.DoDirectMix(!bDucks);
    }
};
} // namespace
}

// The caller takes over the new object; nothing here keeps a pointer to it.
CPlugInShell* NewInstanceCTalkOverShell() { return new CTalkOverShell; }
