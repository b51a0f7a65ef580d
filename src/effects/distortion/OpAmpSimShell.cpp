/*
 * Wraps the engine COpAmpSim as a plug-in. A table describes the parameters, and the shell creates
 * the engine in OnSetup, then hands it parameter changes, audio blocks and resets. OnSetup has to
 * succeed first, because those calls go straight through m_pFX.
 */
#include "effects/distortion/OpAmpSim.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using P = COpAmpSim; // a parameter's index is one more than its number in the engine

// The engine's numbers have a gap, so the indexes do too: 0, 4 and 5 have no row, and the slew
// rate, number 5 in the engine, has index 6.
static constexpr TParamRow kParams[] = {
    // index                    kind                name                  short unit    min    max   positions preset format
    { 1 + P::kInputGain,        EParamKind::Linear, "Input Gain",         "", "dB",   -20,   40,   600,  0,     "%f", { .plus = true } },
    { 1 + P::kDiffVoltage,      EParamKind::Linear, "Max. DiffVoltage",   "", "V",    0.01f, 1,    99,   0.25f },
    { 1 + P::kInputCutoff,      EParamKind::Log,    "Input Cutoff",       "", "kHz",  10,    1000, 100,  1000,  "%f", { .digits = -2 } },
    { 1 + P::kSlewRate,         EParamKind::Log,    "Slew Rate",          "", "V/µs", 0.01f, 10,   1000, 0.36f, "%f", { .digits = -2 } },
    { 1 + P::kCommonModeCutoff, EParamKind::Log,    "CM Cutoff",          "", "kHz",  10,    1000, 100,  790,   "%f", { .digits = -2 } },
    { 1 + P::kSlewAsymmetry,    EParamKind::Linear, "SlewAsymmetry",      "", "",     0,     1,    100,  0 },
    { 1 + P::kGain,             EParamKind::Linear, "Gain",               "", "dB",   0,     80,   800,  40 },
    { 1 + P::kSupply,           EParamKind::Log,    "Operrating Voltage", "", "V",    1,     20,   100,  3.9f,  "%f", { .digits = -2 } },
    { 1 + P::kOutputGain,       EParamKind::Linear, "Output Gain",        "", "dB",   -100,  40,   1400, -16.59f, "%f", { .plus = true } },
};

namespace {
class COpAmpSimShell final : public CPlugInShell
{
public:
    COpAmpSimShell() : CPlugInShell("OpAmp-Sim", "OPS", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(256), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "distortion of an overloaded circuit";
    }

    // One more than the highest index: the output gain is number 10 in the engine and index 11
    // here, which makes 12.
    long GetNumControllers() const override { return P::kOutputGain + 2; }
    // Asks a static function, so the answer doesn't depend on the engine having been created.
    long GetProcessDelay() override { return P::LatencyFrames(); }
    long OnSetup() override
    {
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        // Created before the controllers get their defaults, so that a change passed to
        // EngineChange finds an engine.
        m_pFX = std::make_unique<COpAmpSim>(GetSampleRate(), NumInputChannels(), GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(int(lIndex) - 1, fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<COpAmpSim> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCOpAmpSimShell() { return new COpAmpSimShell; }
