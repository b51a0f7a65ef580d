/*
 * Gives the transient shaper its controllers and runs it. A change of any controller sends the
 * whole set of values to the core, which then tells the region gate; a new look-ahead also makes
 * the shell announce a new delay. OnSetup has to make the core before the defaults are set,
 * because ControllerChange uses it without a test.
 */
#include "effects/dynamics/Enveloper.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
enum EEnveloperParam : int {
    kAttackTime = 1, kAttackGain, kReleaseTime, kReleaseGain, kThreshold, kLookahead, kOutLevel, kNumParams
};
} // namespace

// Attack Time has two scales: 40 positions up to 20 ms, 0.5 ms each, and 60 for the rest, 3 ms
// each. With both gains at their preset of 0, FindGains aims at a gain of 1.
static constexpr TParamRow kParams[] = {
    // index        kind                   name            short       unit  min   max   positions preset format
    { kAttackTime,  EParamKind::TwoLinear, "Attack Time",  "Atk Time", "ms", 0,    200,  100, 20, "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kAttackGain,  EParamKind::Linear,    "Attack Gain",  "Atk Gain", "%",  -100, 100,  100, 0 },
    { kReleaseTime, EParamKind::Log,       "Release Time", "Rel Time", "ms", 2,    2000, 119, 200, "%f", { .digits = -2 } },
    { kReleaseGain, EParamKind::Linear,    "Release Gain", "Rel Gain", "%",  -100, 100,  100, 0 },
    { kThreshold,   EParamKind::Linear,    "Threshold",    "Thrsh",    "dB", -100, 0,    100, -100 },
    { kLookahead,   EParamKind::Linear,    "Lookahead",    "Lhead",    "ms", 0,    100,  100, 1, "%f", { .flags = CCTRLController::kFlagTakenOver } },
    { kOutLevel,    EParamKind::Linear,    "Out Level",    "Out Lv",   "dB", -20,  20,   40,  0, "%f", { .plus = true } },
};

namespace {
class CEnveloperShell final : public CPlugInShell
{
public:
    CEnveloperShell() : CPlugInShell("Enveloper", "Envelop", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(157), kHasEditor, s_pDynamicPath, nullptr);
        m_pWhat = "transient shaper: more or less attack";
    }

    // The indices start at 1, so this number, 8, includes index 0, which has no row in kParams.
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kThreshold, kAttackGain, kReleaseGain }; }
    bool SupportsEditorViewControllers() override { return true; }
    // Uses the core's own rounding, so that both agree: 1 ms at 44100 Hz is 44 frames.
    long GetProcessDelay() override { return CEnveloper::LookaheadFrames(CtrlValue(kLookahead), GetSampleRate()); }

    long OnSetup() override
    {
        m_pFX = std::make_unique<CEnveloper>(GetSampleRate(), NumInputChannels(), NumOutputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        // Coefficients takes both times first and then both gains, unlike the order of the
        // indices.
        m_pFX->Coefficients(CtrlValue(kAttackTime), CtrlValue(kReleaseTime), CtrlValue(kAttackGain),
                            CtrlValue(kReleaseGain), CtrlValue(kThreshold), CtrlValue(kLookahead), CtrlValue(kOutLevel),
                            GetSampleRate());
        // Only after Coefficients, which sets the look-ahead that RegionGate doubles.
        SetRegionGate(m_pFX->RegionGate());
    }
    void ControlChange(long lIndex) override
    {
        if (lIndex == kLookahead)
            SetProcessDelayChanged();
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CEnveloper> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCEnveloperShell() { return new CEnveloperShell; }
