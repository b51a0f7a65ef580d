/*
 * Connects the limiter's four parameters to its engine. Changes pass through EngineChange with
 * their index as it is, and the look-ahead also makes the shell announce a new delay, because the
 * output is late by just that time.
 */
#include "effects/distortion/Energizer.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using P = CEnergizerFX; // a parameter's index is its number in the engine

// Limits the parameter and also sizes the engine's buffers, so the engine's own clamp doesn't
// shorten a look-ahead that can be chosen here.
static constexpr float kMaxLookahead = 50.0f;

static constexpr TParamRow kParams[] = {
    // index         kind                name          short        unit  min  max          positions preset
    { P::kInputGain, EParamKind::Linear, "Input Gain", "Gain",      "dB", -24, 24,            480, 0 },
    { P::kLookahead, EParamKind::Linear, "Lookahead",  "Lookahead", "ms", 0,   kMaxLookahead, 100, 0 },
    { P::kAttack,    EParamKind::Linear, "Attack",     "Attack",    "ms", 0,   100,           100, 0 },
    { P::kRelease,   EParamKind::Linear, "Release",    "Release",   "ms", 0,   1000,          100, 0 },
};

namespace {
class CEnergizerShell final : public CPlugInShell
{
public:
    CEnergizerShell() : CPlugInShell("Energizer", "Energizer", "Energizer", 0)
    {
        SetPluginInfo(EPlugInID(363), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "makes a sound louder without clipping";
    }

    long GetNumControllers() const override { return P::kRelease + 1; }
    // Uses the engine's own conversion, so that both round alike: 50 ms at 44100 Hz are 2205
    // frames. It reads the controller and needs no engine.
    long GetProcessDelay() override { return P::LookaheadFrames(CtrlValue(P::kLookahead), m_fSampleRate); }
    long OnSetup() override
    {
        // The engine comes before the controllers, because EngineChange uses it without a check.
        m_pFX = std::make_unique<CEnergizerFX>(GetSampleRate(), NumOutputChannels(), GetMaxFrames(), kMaxLookahead);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        if (lIndex == P::kLookahead)
            SetProcessDelayChanged();
    }
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(lIndex, fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CEnergizerFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCEnergizerShell() { return new CEnergizerShell; }
