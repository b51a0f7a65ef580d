/*
 * Wraps the spectral gate as a plug-in with faders in dB, Hz and percent. OnSetup makes the effect
 * and then the controllers; from then on, a changed controller sends the whole set of values to
 * the effect, with centre and bandwidth turned from Hz into percent of the sample rate. OnExecute
 * passes the blocks on, and a reset goes straight to the effect.
 */
#include "effects/dynamics/SpectralGate.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// Counts from 1, so index 0 has no parameter and kNumParams is 13 for 12 rows.
enum ESpectralGateParam : int {
    kThreshold = 1, kBlank, kSubEnergy, kSuperEnergy, kSpeed, kCenterFrequency, kBandwidth, kCFModulation,
    kBWModulation, kLowLevel, kHighLevel, kGain, kNumParams
};
} // namespace

// The step size changes at the break. Levels spend 40 positions on -100 to -20 dB, 2 dB a step,
// and 80 on -20 to 20 dB, 0.5 dB a step. Modulation has steps of 0.2 % up to 10 % and of 2 %
// above.
static constexpr TParamMore kLevelScale = { .plus = true, .breakValue = -20, .breakPosition = 40 },
                            kModulationScale = { .breakValue = 10, .breakPosition = 50 };
static constexpr TParamRow kParams[] = {
    // index           kind                   name                short     unit  min   max    positions preset format
    { kThreshold,       EParamKind::Linear,    "Threshold",        "Thrshd", "dB", -100, 0,     100, -30, "%f", { .plus = true } },
    { kBlank,           EParamKind::Plain,     "Blank",            nullptr,  "",   0,    0,     0,   0, "%f", { .finish = [](C& c) { c.ClrFlag(C::kFlagPlaceholder); } } },
    { kSubEnergy,       EParamKind::TwoLinear, "Sub Energy",       "SubEgy", "dB", -100, 20,    120, -20, "%f", kLevelScale },
    { kSuperEnergy,     EParamKind::TwoLinear, "Super Energy",     "SupEgy", "dB", -100, 20,    120, 0, "%f", kLevelScale },
    { kSpeed,           EParamKind::Linear,    "Speed",            "Speed",  "Hz", 0.1f, 2,     119, 0.5f },
    { kCenterFrequency, EParamKind::Log,       "Center Frequency", "Center", "Hz", 20,   20000, 119, 1000, "%f", { .digits = -2 } },
    { kBandwidth,       EParamKind::Log,       "Bandwidth",        "BW",     "Hz", 20,   20000, 119, 20000, "%f", { .digits = -2 } },
    { kCFModulation,    EParamKind::TwoLinear, "CF Modulation",    "CF Mod", "%",  0,    100,   95,  0, "%f", kModulationScale },
    { kBWModulation,    EParamKind::TwoLinear, "BW Modulation",    "BW Mod", "%",  0,    100,   95,  0, "%f", kModulationScale },
    { kLowLevel,        EParamKind::TwoLinear, "Low Level",        "LF Lvl", "dB", -100, 20,    120, -100, "%f", kLevelScale },
    { kHighLevel,       EParamKind::TwoLinear, "High Level",       "HF Lvl", "dB", -100, 20,    120, -100, "%f", kLevelScale },
    { kGain,            EParamKind::Linear,    "Gain",             "Gain",   "dB", -20,  20,    40,  0, "%f", { .plus = true } },
};

namespace {
class CSpectralGateShell final : public CPlugInShell
{
public:
    CSpectralGateShell() : CPlugInShell("Spectral Gate", "SpecGate", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(168), kHasEditor | kFlag17, s_pFilterPath, nullptr);
        m_pWhat = "mutes soft frequencies, for strange textures";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kThreshold }; }
    bool SupportsEditorViewControllers() override { return true; }
    // A constant of the class, so the answer doesn't need m_pFX.
    long GetProcessDelay() override { return CSpectralGate::kDelay; }

    long OnSetup() override
    {
        // ControllerChange uses m_pFX without a check, so the effect has to exist before the
        // controllers do.
        m_pFX = std::make_unique<CSpectralGate>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), this,
                                                GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControllerChange(C*) override
    {
        const float fFs = GetSampleRate();
        // At 48 kHz, a centre of 1000 Hz becomes about 2.08 % and a bandwidth of 20000 Hz about
        // 41.7 %. The effect clamps what is out of range, and the status that it returns isn't
        // used here.
        m_pFX->Coefficients(CtrlValue(kThreshold), CtrlValue(kSubEnergy), CtrlValue(kSuperEnergy), CtrlValue(kSpeed),
                            100.0f * CtrlValue(kCenterFrequency) / fFs, CtrlValue(kCFModulation),
                            100.0f * CtrlValue(kBandwidth) / fFs, CtrlValue(kBWModulation), CtrlValue(kLowLevel),
                            CtrlValue(kHighLevel), CtrlValue(kGain), fFs);
        // Comes last because Coefficients sets this value; before its first run it is 0.
        SetRegionGate(m_pFX->RegionGate());
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    // The transform has a fixed length, and the threshold applies to single bins
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CSpectralGate> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCSpectralGateShell() { return new CSpectralGateShell; }
