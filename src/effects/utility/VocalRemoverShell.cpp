// Vocal Remover
#include "effects/utility/VocalRemoverFX.h"
#include "framework/PlugInShell.h"
#include "params/LinkRules.h"

// Connects the controls to the stereo separation effect. The choice of algorithm takes two paths:
// ControlChange updates what the user and the host see, while EngineChange switches the effect
// itself. The band and the output choice go to the effect together, whichever controller has
// moved.
inline namespace vxdsp {

namespace {
enum EVocalParam : int { kAlgorithm = 1, kOutput, kMinFreq, kMaxFreq, kNumParams };
} // namespace
// Has to equal the value of "Center Cut" in the menu below, since the code compares with it
// exactly.
static constexpr float kCenterCut = 2.0f;

static constexpr TParamRow kParams[] = {
    // index      kind              name         short      unit  min max    positions preset format
    { kAlgorithm, EParamKind::Menu, "Algorithm", "Algo",    "",   0,  0,     0,  1, "%f",
        { .softMute = true, .menu = { { "Phase Cancellation", 1 }, { "Center Cut", 2 } } } },
    { kOutput,    EParamKind::Menu, "Output",    "Out",     "",   0,  0,     0,  0, "%f",
        { .flags = CCTRLController::kFlagSwitch, .menu = { { "Side Channel" }, { "Center Channel" } } } },
    { kMinFreq,   EParamKind::Log,  "Min Freq",  "MinFreq", "Hz", 50, 10000, 20, 150, "%f", { .digits = -2 } },
    { kMaxFreq,   EParamKind::Log,  "Max Freq",  "MaxFreq", "Hz", 50, 10000, 20, 2500, "%f", { .digits = -2 } },
};

namespace {
class CVocalRemoverShell final : public CPlugInShell
{
public:
    CVocalRemoverShell() : CPlugInShell("Vocal Remover", "VocalRemove", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(348), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "takes the vocals out of a song, for karaoke";
    }

    // Only stereo, because a single channel has no centre
    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereo; }
    long GetNumControllers() const override { return kNumParams; }
    long OnSetBypass() override { return long(0.1f * m_fSampleRate); }
    long OnClrBypass() override { return long(0.1f * m_fSampleRate); }
    // Asks the controller and not the effect, which learns of the switch separately in
    // EngineChange. So the delay is already the new one when ControlChange announces it: 4096
    // frames for the centre cut at 44.1 kHz.
    long GetProcessDelay() override { return CtrlValue(kAlgorithm) == kCenterCut ? m_pFX->CenterCutDelay() : 0; }

    unsigned GetPeculiarities() const override { return kMeasuresInFrames; } // the centre is found in frames

    long OnSetup() override
    {
        // Created first, because setting the controllers to their defaults can call back into
        // methods that use it.
        m_pFX = std::make_unique<CVocalRemoverFX>(GetSampleRate());
        AddControllers(kParams);
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kMinFreq, kMaxFreq, true, 0));
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex != kAlgorithm)
            return;
        // Phase cancellation works on the full range, so the band limits matter for the centre cut
        // alone. They are hidden or shown before the host is told to read the descriptions again.
        for (int i : { kMinFreq, kMaxFreq })
            SetControllerHidden(i, CtrlValue(kAlgorithm) != kCenterCut);
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        SetProcessDelayChanged();
    }
    void ControllerChange(CCTRLController*) override
    {
        // Both limits go together, as SetBand clamps the upper one against the lower.
        m_pFX->SetBand(CtrlValue(kMinFreq), CtrlValue(kMaxFreq));
        m_pFX->SetOutput(CtrlValue(kOutput) != 0.0f);
    }
    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex == kAlgorithm)
            m_pFX->SetCenterCut(fValue == kCenterCut);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CVocalRemoverFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCVocalRemoverShell() { return new CVocalRemoverShell; }
