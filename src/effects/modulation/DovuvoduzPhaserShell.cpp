/*
 * Presents CDovuvoduzPhaserFX as a plug-in. OnSetup creates the engine and the parameters,
 * EngineChange translates a parameter's number into the engine's and passes the value on, and
 * audio and resets go directly to the engine. Only the high quality switch affects the delay that
 * is reported.
 */
#include "effects/modulation/DovuvoduzPhaserFX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using FX = CDovuvoduzPhaserFX;

namespace {
// These numbers index kEngineParams, so a change of order here needs the same change there. The
// rows of kParams name their index and may stand in another order.
enum EDovuvoduzParam : int {
    kModulation = 1, kRate, kResonance, kIntensity, kStereoWidth, kRange, kOffset, kManual, kHighQuality, kNumParams
};
} // namespace

// The ranges match those that the engine's EParam expects, since EngineChange doesn't scale the
// value it gets.
static constexpr TParamRow kParams[] = {
    // index        kind                name            short        unit  min    max   positions preset format
    { kModulation,  EParamKind::Plain,  "Modulation",   "",          "",   0,     0,    0,   0 },
    { kOffset,      EParamKind::Linear, "Offset",       "Offset",    "%",  -1,    1,    100, 0 },
    { kIntensity,   EParamKind::Linear, "Intensity",    "Intensity", "",   0,     1,    100, 0.25f },
    { kRate,        EParamKind::Log,    "Rate",         "Rate",      "Hz", 0.02f, 10,   400, 0.2f, "%f", { .digits = -2 } },
    { kResonance,   EParamKind::Linear, "Resonance",    "Reso",      "",   0,     1,    100, 0.9f },
    { kRange,       EParamKind::Linear, "Range",        "Range",     "",   0,     1,    100, 1 },
    { kStereoWidth, EParamKind::Linear, "Stereo Width", "Stereo",    "",   -0.5f, 0.5f, 100, 0 },
    { kManual,      EParamKind::OnOff,  "Manual",       "Manual",    "",   0,     0,    0,   0 },
    { kHighQuality, EParamKind::OnOff,  "High Quality", "HQ",        "",   0,     0,    0,   0,    "%f", { .softMute = true } },
};
// Ordered by EDovuvoduzParam: entry 2 belongs to kRate, entry 9 to kHighQuality. Index 0 and the
// kModulation row have no counterpart and hold -1, which Coefficients ignores in its default case.
static constexpr long kEngineParams[kNumParams] = {
    -1,         -1,          FX::kRate,   FX::kResonance,  FX::kIntensity, FX::kStereoWidth,
    FX::kRange, FX::kOffset, FX::kManual, FX::kHighQuality
};

namespace {
class CDovuvoduzPhaserShell final : public CPlugInShell
{
public:
    CDovuvoduzPhaserShell() : CPlugInShell("Dovuvoduz Phaser", "Dovuvoduz", "Dovuvoduz Phaser", 0)
    {
        SetPluginInfo(EPlugInID(366), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "deep phaser with resonance";
    }

    long GetNumControllers() const override { return kNumParams; }
    // Computed from the parameter and not by asking the engine, so it needs no m_pFX and doesn't
    // depend on whether EngineChange has already run.
    long GetProcessDelay() override { return FX::LatencyOf(CtrlValue(kHighQuality) > 0.0f); }
    long OnSetup() override
    {
        // The engine uses this one channel count for its inputs and its outputs.
        m_pFX = std::make_unique<FX>(GetSampleRate(), NumInputChannels(), GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        // The latency is 0 without oversampling, so this switch is the one parameter that can
        // change it.
        if (lIndex == kHighQuality)
            SetProcessDelayChanged();
    }
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(kEngineParams[lIndex], fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<FX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCDovuvoduzPhaserShell() { return new CDovuvoduzPhaserShell; }
