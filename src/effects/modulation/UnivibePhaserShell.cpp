/*
 * Makes the phaser engine available as a plug-in with six controllers. A changed controller
 * arrives in EngineChange, which translates its index through kEngineParams and passes the value
 * on as it is. OnSetup creates the engine first, since EngineChange, OnExecute and OnReset use it
 * without a check.
 */
#include "effects/modulation/UnivibePhaserFX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using FX = CUnivibePhaserFX;

namespace {
enum EUnivibeParam : int { kModulation = 1, kRate, kIntensity, kStereoWidth, kRange, kOffset, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index        kind                name            short        unit  min    max   positions preset format
    { kModulation,  EParamKind::Plain,  "Modulation",   "",          "",   0,     0,    0,   0 },
    { kOffset,      EParamKind::Linear, "Offset",       "Offset",    "%",  -1,    1,    100, 0 },
    { kIntensity,   EParamKind::Linear, "Intensity",    "Intensity", "",   0,     1,    100, 0.25f },
    { kRate,        EParamKind::Log,    "Rate",         "Rate",      "Hz", 0.02f, 10,   400, 0.2f, "%f", { .digits = -2 } },
    { kRange,       EParamKind::Linear, "Range",        "Range",     "",   0,     1,    100, 1 },
    { kStereoWidth, EParamKind::Linear, "Stereo Width", "Stereo",    "",   -0.5f, 0.5f, 100, 0 },
};
// The entries follow the order of EUnivibeParam, not that of the rows above. The two enums number
// differently: kOffset is 6 here and 0 in the engine. Index 0 and kModulation have no engine
// parameter, and Coefficients ignores their -1. A new controller needs its entry at the same
// place.
static constexpr long kEngineParams[kNumParams] = { -1,         -1,         FX::kRate, FX::kIntensity, FX::kStereoWidth,
                                                    FX::kRange, FX::kOffset };

namespace {
class CUnivibePhaserShell final : public CPlugInShell
{
public:
    CUnivibePhaserShell() : CPlugInShell("Univibe Phaser", "Univibe", "Univibe Phaser", 0)
    {
        SetPluginInfo(EPlugInID(356), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "throbbing phaser of the sixties";
    }

    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        m_pFX = std::make_unique<FX>(GetSampleRate(), NumInputChannels(), GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // The index is not checked, so it must lie below kNumParams.
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(kEngineParams[lIndex], fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<FX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCUnivibePhaserShell() { return new CUnivibePhaserShell; }
