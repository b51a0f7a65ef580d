// Direction Mixer, and the smaller form that hosts use as a stereo panner
#include "effects/mixing/DirectionMixer.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"

// Puts the direction engine behind two plug-ins that share most of their code.
// CDirectionMixerShell offers the full set of controls; CDirectionMixerPanShell derives from it
// and swaps the parameter table and the translation of controls into engine settings, while
// set-up, processing and reset are inherited. A moved control reaches the engine through
// ControllerChange, which asks the virtual GetImages for a complete set of settings. OnSetup
// creates the engine and has to run before any of this.
inline namespace vxdsp {

namespace {
// Numbers start at 1, so kNumParams is 8 for the seven rows in kParams; GetNumControllers counts
// index 0 as well.
enum EDirectionParam : int {
    kInput = 1, kDirection, kSpread, kSplit, kCrossover, kLowDirection, kLowSpread, kNumParams
};
enum EPanParam : int { kPanDirection = 1, kPanSpread, kNumPanParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index          kind                name             short        unit  min   max    positions preset format
    { kInput,        EParamKind::Menu,   "Input",         "Input",     "",   0,    0,     0,   0,   "%f", { .menu = { { "LR" }, { "MS" } } } },
    { kDirection,    EParamKind::Linear, "Direction",     "Dir",       "°",  -180, 180,   720, 0,   "%.1f", { .plus = true } },
    { kSpread,       EParamKind::Linear, "Spread",        "Spread",    "",   0,    2,     100, 1 },
    { kSplit,        EParamKind::OnOff,  "Split",         "Split",     "",   0,    0,     0,   0 },
    { kCrossover,    EParamKind::Log,    "Crossover",     "Xover",     "Hz", 20,   20000, 100, 200, "%f", { .digits = -2 } },
    { kLowDirection, EParamKind::Linear, "Direction Low", "DirLow",    "°",  -180, 180,   720, 0,   "%.1f", { .plus = true } },
    { kLowSpread,    EParamKind::Linear, "Spread Low",    "Sprd L",    "",   0,    2,     100, 1 },
};
static constexpr TParamRow kPanParams[] = {
    { kPanDirection, EParamKind::Linear, "Direction",     "Dir",       "°",  -180, 180,   720, 0,   "%.1f", { .plus = true } },
    { kPanSpread,    EParamKind::Linear, "Spread",        "Spread",    "",   0,    2,     100, 1 },
};

namespace {
class CDirectionMixerShell : public CPlugInShell
{
public:
    CDirectionMixerShell() : CDirectionMixerShell(182, kHasEditor)
    {
        m_pWhat = "turns and widens stereo, the lows separately";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptIntoStereo; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDirection, kSpread, kInput }; }
    bool SupportsEditorViewControllers() override { return true; }
    // Reports no delay while Split is off; with it on, the delay follows the sample rate.
    long GetProcessDelay() override
    {
        return CtrlValue(kSplit) != 0.0f ? CLinearPhaseCrossover::DelayAt(GetSampleRate(), false) : 0;
    }

    long OnSetup() override
    {
        // The engine comes before the controllers, because ControllerChange uses m_pFX unchecked.
        // GetParams is virtual and gives the derived table here, which it could not do from the
        // base constructor.
        m_pFX = std::make_unique<CDirectionMixer>(GetSampleRate(), NumInputChannels());
        AddControllers(GetParams());
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex != kSplit)
            return;
        const bool bSplit = CtrlValue(kSplit) != 0.0f;
        for (int i : { kCrossover, kLowDirection, kLowSpread })
            SetControllerHidden(i, !bSplit);
        CCTRLController& crossover = *GetController(kCrossover);
        bSplit ? crossover.ClrFlag(CCTRLController::kFlagFixed) : crossover.SetFlag(CCTRLController::kFlagFixed);
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        // GetProcessDelay now gives another value, so the change has to be announced.
        SetProcessDelayChanged();
    }
    void ControllerChange(CCTRLController*) override { m_pFX->Coefficients(GetImages()); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

protected:
    // Leaves m_pWhat alone, so each public constructor that comes through here sets its own text
    // besides its ID and flags.
    CDirectionMixerShell(long lID, long lInfoFlags) : CPlugInShell("Direction Mixer", "DirMix", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(lID), lInfoFlags, s_pImagingPath, nullptr);
    }

    // The knobs turn to the right, the engine to the left
    CDirectionMixer::TImage GetImage(int iDirection, int iSpread) const
    {
        // Direction at +30 reaches the engine as -30; the spread passes unchanged.
        return { -CtrlValue(iDirection), CtrlValue(iSpread) };
    }

private:
    virtual std::span<TParamRow const> GetParams() const { return kParams; }
    virtual CDirectionMixer::TSettings GetImages() const
    {
        // The product makes the crossover 0 while Split is off: 1 * 200 gives 200 Hz, 0 * 200
        // gives 0.
        return { CtrlValue(kInput) != 0.0f, GetImage(kDirection, kSpread), CtrlValue(kSplit) * CtrlValue(kCrossover),
                 GetImage(kLowDirection, kLowSpread) };
    }

    std::unique_ptr<CDirectionMixer> m_pFX;
};

// kPanDirection and kPanSpread are 1 and 2, the numbers of kInput and kDirection in the base, so a
// base method that reads a control by its number must be overridden here.
class CDirectionMixerPanShell final : public CDirectionMixerShell
{
public:
    CDirectionMixerPanShell() : CDirectionMixerShell(294, kFlag18) { m_pWhat = "turns and widens stereo"; }

    long GetNumControllers() const override { return kNumPanParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kPanSpread, kPanDirection }; }
    bool ReservedE() override { return false; }
    // The base version would read Split at index 4, which this form does not have.
    long GetProcessDelay() override { return 0; }
    long GetSpecialControl(TSpecialControl eControl) const override
    {
        return eControl == kControlAngle ? kPanDirection : eControl == kControlSpread ? kPanSpread : -1;
    }
    void ControlChange(long) override {}

private:
    std::span<TParamRow const> GetParams() const override { return kPanParams; }
    // Only the image is named; the other members keep the defaults of TSettings.
    CDirectionMixer::TSettings GetImages() const override { return { .m_Image = GetImage(kPanDirection, kPanSpread) }; }
};
} // namespace
}

CPlugInShell* NewInstanceCDirectionMixerShell() { return new CDirectionMixerShell; }
CPlugInShell* NewInstanceCDirectionMixerPanShell() { return new CDirectionMixerPanShell; }
