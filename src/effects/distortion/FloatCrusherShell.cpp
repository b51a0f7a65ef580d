/*
 * Wraps the float crusher engine as a plug-in with a table of six controllers. OnSetup makes the
 * engine and then the controllers; later each changed value goes to the engine under the
 * controller's own index, and each block goes straight through. Setup has to come first, because
 * the other calls use the engine without asking whether it exists.
 */
#include "effects/distortion/FloatCrusher.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// The engine knows the first two by the same numbers. The others have always been there and done nothing.
enum EFloatCrusherParam : int { kCrush = 1, kDry, kError, kCutoff, kResonance, kFilterMode, kNumParams };
} // namespace

// Crush offers 13 to 23 bits, although the engine counts from 0. Dry has index 2, which the engine
// knows as kAmount, so it sets the share of the result.
static constexpr TParamRow kParams[] = {
    // index       kind                name           short     unit   min max   positions preset format
    { kCrush,      EParamKind::Linear, "Crush",       "Crush",  "bit", 13, 23,   10,  13,  "%f", { .plus = true } },
    { kDry,        EParamKind::Linear, "Dry",         "Dry",    "%",   0,  100,  100, 100, "%f", { .plus = true } },
    { kError,      EParamKind::Linear, "Error",       "Error",  "%",   0,  1000, 200, 100, "%f", { .plus = true } },
    { kCutoff,     EParamKind::Linear, "Cutoff",      "Cutoff", "%",   0,  1,    100, 1,   "%f", { .plus = true } },
    { kResonance,  EParamKind::Linear, "Resonance",   "Reso",   "%",   0,  1,    100, 0,   "%f", { .plus = true } },
    { kFilterMode, EParamKind::Menu,   "Filter Mode", "Mode",   "",    0,  0,    0,   0,   "%f", { .menu = { { "Off" }, { "LP" }, { "BP" }, { "HP" } } } },
};

namespace {
class CFloatCrusherShell final : public CPlugInShell
{
public:
    CFloatCrusherShell() : CPlugInShell("Float Crusher", "FloatCrush", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(186), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "lo-fi noise that follows the sound";
    }

    // Index 0 has no row, so this is 7 for six controllers: one more than the highest index.
    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        m_pFX = std::make_unique<CFloatCrusher>(GetSampleRate(), NumOutputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(lIndex, fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CFloatCrusher> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCFloatCrusherShell() { return new CFloatCrusherShell; }
