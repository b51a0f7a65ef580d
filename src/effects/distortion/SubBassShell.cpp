/*
 * Presents the two-band bass generator as a plug-in, from its parameter table to the calls that
 * reach the generator. OnSetup makes the effect for the sample rate and channel counts and then
 * adds the controllers. ControllerChange reads the nine parameters and passes them on together,
 * while OnExecute and OnReset go straight through to the effect. These three use m_pFX without a
 * check, so OnSetup has to succeed first.
 */
#include "effects/distortion/SubBass.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Numbers start at 1, so kNumParams is 10 for nine parameters, and GetNumControllers answers that
// 10.
enum ESubBassParam : int {
    kDry = 1, kFreqMix, kRatioHigh, kRatioLow, kCenterHigh, kBandwidthHigh, kCenterLow, kBandwidthLow, kWet, kNumParams
};
} // namespace

// Wet stops at 500 %, half of what CSubBass::Coefficients takes.
static constexpr TParamRow kParams[] = {
    // index          kind                name              short     unit   min   max   positions preset format
    { kDry,           EParamKind::Linear, "Dry",            "Dry",    "%",   0,    100,  100, 100 },
    { kFreqMix,       EParamKind::Linear, "Freq Mix",       "FrqMix", "",    0,    100,  100, 50 },
    { kRatioHigh,     EParamKind::Linear, "Ratio High",     "Rat Hi", "",    1,    8,    7,   2 },
    { kRatioLow,      EParamKind::Linear, "Ratio Low",      "Rat Lo", "",    1,    8,    7,   2 },
    { kCenterHigh,    EParamKind::Log,    "Center High",    "CntrHi", "Hz",  40,   2000, 119, 83,    "%f", { .digits = -2 } },
    { kBandwidthHigh, EParamKind::Log,    "Bandwidth High", "BW Hi",  "Oct", 0.2f, 2,    9,   0.22f, "%f", { .digits = -2 } },
    { kCenterLow,     EParamKind::Log,    "Center Low",     "CntrLo", "Hz",  40,   2000, 119, 59,    "%f", { .digits = -2 } },
    { kBandwidthLow,  EParamKind::Log,    "Bandwidth Low",  "BW Lo",  "Oct", 0.2f, 2,    9,   0.4f,  "%f", { .digits = -2 } },
    { kWet,           EParamKind::Poly,   "Wet",            "Wet",    "%",   0,    500,  100, 100,   "%.1f", { .digits = 3, .exponent = 2 } },
};

namespace {
class CSubBassShell final : public CPlugInShell
{
public:
    CSubBassShell() : CPlugInShell("SubBass", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(187), kHasEditor, s_pSpecialPath, nullptr);
        m_pWhat = "adds deep bass below a sound";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kWet, kRatioLow, kCenterLow }; }
    bool SupportsEditorViewControllers() override { return true; }
    // It makes one wave of several of the input's, counted from any of them
    unsigned GetPeculiarities() const override { return kRemembersLoudness; }

    long OnSetup() override
    {
        // Comes first because the region gate below and ControllerChange reach through m_pFX. The
        // constructor throws for layouts other than mono or stereo.
        m_pFX = std::make_unique<CSubBass>(GetSampleRate(), NumInputChannels(), NumOutputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        // Half a second in frames, 22050 at 44.1 kHz.
        SetRegionGate(m_pFX->RegionGate());
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        // The arguments follow the order of ESubBassParam, with the high band's values ahead of
        // the low band's.
        m_pFX->Coefficients(CtrlValue(kDry), CtrlValue(kFreqMix), CtrlValue(kRatioHigh), CtrlValue(kRatioLow),
                            CtrlValue(kCenterHigh), CtrlValue(kBandwidthHigh), CtrlValue(kCenterLow),
                            CtrlValue(kBandwidthLow), CtrlValue(kWet));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CSubBass> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCSubBassShell() { return new CSubBassShell; }
