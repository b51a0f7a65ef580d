/*
 * Presents CPhaseDistortion as a plug-in. The shell keeps its own parameter numbers, translates
 * them for the engine in EngineChange, and reports a latency that follows the delay setting.
 * OnSetup creates the engine that parameter changes, blocks and resets then use.
 */
#include "effects/distortion/PhaseDistortion.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Not the engine's numbers: these start at 1, and intensity comes before delay. The mapping in
// EngineChange depends on this order.
enum EPhaseDistortionParam : int {
    kMix = 1, kIntensity, kDelay, kCutoff, kResonance, kMonitor, kPhaseReverse, kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index         kind                name             short     unit  min  max    positions preset format
    { kMix,          EParamKind::Linear, "Mix",           "Mix",    "%",  0,   100,   100, 100 },
    { kIntensity,    EParamKind::Linear, "Intensity",     "Int.",   "%",  0,   100,   100, 50 },
    { kDelay,        EParamKind::Poly,   "Delay",         "Delay",  "%",  0,   100,   100, 10,   "#3.2f", { .exponent = 2 } },
    { kCutoff,       EParamKind::Log,    "Cutoff",        "Cutoff", "Hz", 20,  20000, 119, 4000, "%f", { .digits = -2 } },
    { kResonance,    EParamKind::Linear, "Resonance",     "Reso",   "%",  0,   100,   100, 0 },
    { kMonitor,      EParamKind::OnOff,  "Monitor",       "Monitr", "",   0,   0,     0,   0 },
    { kPhaseReverse, EParamKind::OnOff,  "Phase Reverse", "Ph Rev", "",   0,   0,     0,   0 },
};

namespace {
class CPhaseDistortionShell final : public CPlugInShell
{
public:
    CPhaseDistortionShell() : CPlugInShell("Phase Distortion", "PhaseDist", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(196), kHasEditor | kFlag17, s_pDistortionPath, nullptr);
        m_pWhat = "distorts a sound by bending its phase";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kIntensity, kCutoff, kResonance }; }
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override // the wet sound's mean; the dry one may be a frame earlier
    {
        // The added frame is the one by which the engine's tap is late. At 10 % and 48 kHz the
        // mean is 409.6 frames, so this gives 410 + 1 = 411. The static MeanDelay needs no engine.
        return std::lround(CPhaseDistortion::MeanDelay(CtrlValue(kDelay), m_fSampleRate)) + 1;
    }

    long OnSetup() override
    {
        // The engine is built with a single channel count, which serves for both inputs and
        // outputs.
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        m_pFX = std::make_unique<CPhaseDistortion>(GetSampleRate(), NumOutputChannels(), GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        SetRegionGate(m_pFX->RegionGate());
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // Of the parameters only this one enters GetProcessDelay, so the others needn't announce a
        // new latency.
        if (lIndex == kDelay)
            SetProcessDelayChanged();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        using P = CPhaseDistortion;
        // Looked up by position, so a parameter added to the enum needs its entry at the same
        // place. Index 2, for example, finds kIntensity, which is also 2 in the engine, while
        // index 3 finds kDelay, which is 1 there.
        static constexpr P::eParameter kOrder[] = { P::kMix,       P::kIntensity, P::kDelay,       P::kCutoff,
                                                    P::kResonance, P::kMonitor,   P::kPhaseReverse };
        m_pFX->Coefficients(fValue, kOrder[lIndex - 1]);
    }
    long SetControlsForBusUsage() override
    {
        // On a bus the mix goes to 100 %, which leaves the engine's dry tap out of the sum.
        GetController(kMix)->SetValue(100.0f);
        return 1;
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CPhaseDistortion> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCPhaseDistortionShell() { return new CPhaseDistortionShell; }
