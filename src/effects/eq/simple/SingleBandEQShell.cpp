/*
 * Runs a filter with a single band as a plug-in, as a cut, shelf or peak. A change of a parameter
 * is handled in two places: EngineChange hands the value to the filter chain, and ControlChange
 * shows or hides controls to suit the mode. OnSetup creates the chain before it adds and resets
 * the controllers, because EngineChange uses it without a test.
 */
#include "dsp/filters/SingleBandBiquadChain.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Counting starts at 1, so kNumParams is 7 for six parameters. GetNumControllers returns it with
// the unused index 0 included.
enum ESingleBandParam : int { kMode = 1, kFrequency, kSlope, kGain, kQ, kShelfQ, kNumParams };
} // namespace

// The slopes carry the filter order as their value, 6 dB per octave for each order: "24" stands
// for 4, which goes to SetOrder. The two Q-Factor rows can share a name because ControlChange
// leaves just one of them visible.
static constexpr TParamRow kParams[] = {
    // index      kind                name         short      unit      min   max    positions preset format
    { kMode,      EParamKind::Menu,   "EQ Mode",   "EQ Mode", "",       0,    0,     0,   0,      "%f",
        { .menu = { { "Low Cut" }, { "Low Shelf" }, { "Peak" }, { "High Shelf" }, { "High Cut" } } } },
    { kFrequency, EParamKind::Log,    "Frequency", "Freq",    "Hz",     20,   20000, 479, 1000,   "r#3.2f", { .digits = 2 } },
    { kSlope,     EParamKind::Menu,   "Slope",     "Slope",   "dB/Oct", 0,    0,     0,   4,      "%f",
        { .menu = { { "6", 1 }, { "12", 2 }, { "18", 3 }, { "24", 4 }, { "36", 6 }, { "48", 8 } } } },
    { kGain,      EParamKind::Linear, "Gain",      "Gain",    "dB",     -24,  24,    96,  0,      "%.1f", { .plus = true } },
    { kQ,         EParamKind::Log,    "Q-Factor",  "Q",       "",       0.1f, 100,   127, 0.707f, "#3.2f", { .digits = 2 } },
    { kShelfQ,    EParamKind::Log,    "Q-Factor",  "Q",       "",       0.1f, 2,     52,  0.707f, "#3.2f", { .digits = 2 } },
};

namespace {
class CSingleBandEQShell final : public CPlugInShell
{
public:
    CSingleBandEQShell() : CPlugInShell("Single Band EQ", "Single EQ", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(311), kHasEditor, s_pEQPath, nullptr);
        m_pWhat = "equalizer with one band: cut, shelf or peak";
    }

    bool SupportsEditorViewControllers() override { return true; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override
    {
        return { kMode, kFrequency, kGain, kSlope, kQ, kShelfQ };
    }
    long OnSetup() override
    {
        m_pFX = std::make_unique<CSingleBandBiquadChainFX>(GetSampleRate(), NumOutputChannels(), 512, false);
        SetRegionGate(0);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // Example for Peak: bCut is false and bPeak true, so the slope and the shelf Q are hidden
    // while gain and Q are shown. For a shelf the shelf Q takes the place of the Q.
    void ControlChange(long lIndex) override
    {
        if (lIndex != kMode)
            return;
        const int iMode = int(CtrlValue(kMode));
        const bool bCut = iMode == SingleBandBiquadChain::eLowCut || iMode == SingleBandBiquadChain::eHighCut,
                   bPeak = iMode == SingleBandBiquadChain::ePeak;
        SetControllerHidden(kSlope, !bCut);
        SetControllerHidden(kGain, bCut);
        SetControllerHidden(kQ, !bCut && !bPeak);
        SetControllerHidden(kShelfQ, bCut || bPeak);
        // Sent once, after all four controls have their new state.
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
    // Values are passed on whatever the mode, even if their control is hidden. An index without a
    // case has no effect.
    void EngineChange(long lIndex, float fValue) override
    {
        CSingleBandBiquadChain& chain = *m_pFX->GetChain();
        switch (lIndex) {
        case kMode: return chain.SetFilterMode(SingleBandBiquadChain::Mode(fValue));
        case kFrequency: return chain.SetFrequency(fValue);
        case kSlope: return chain.SetOrder(int(fValue));
        case kGain: return chain.SetGain(fValue);
        case kQ: return chain.SetQ(fValue);
        case kShelfQ: return chain.SetShelfQ(fValue);
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CSingleBandBiquadChainFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCSingleBandEQShell() { return new CSingleBandEQShell; }
