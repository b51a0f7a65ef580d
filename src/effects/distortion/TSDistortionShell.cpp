// Clip Distortion: an overdrive pedal's stage with all of its settings
#include "effects/distortion/TS9Distortion.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Numbers start at 1, so kNumParams is 11 for ten parameters.
enum ETSDistortionParam : int {
    kClipDrive = 1, kClipTone, kClipSymmetry, kMix, kClipFilter, kLowPass, kShelfGain, kShelfFreq, kInputGain,
    kOutputGain, kNumParams
};
} // namespace

// The limits for mix, symmetry, the four frequencies and the shelf gain match those that
// CTS9Distortion::Coefficients clamps to, while Drive stops at 50 dB of the 100 it takes. Input
// and output gain are not clamped there: their range of 30 dB either way is set by this table.
static constexpr TParamRow kParams[] = {
    // index         kind                name                  short            unit  min   max    positions preset format
    { kClipDrive,    EParamKind::Linear, "Clip Drive",         "Drive",         "dB", 0,    50,    100, 6,    "%f", { .plus = true } },
    { kClipTone,     EParamKind::Log,    "Clip Tone",          "Tone",          "Hz", 20,   20000, 119, 720,  "%f", { .digits = -2 } },
    { kClipSymmetry, EParamKind::Linear, "Clip Symmetry",      "Sym",           "%",  -100, 100,   100, 0,    "%f", { .plus = true } },
    { kMix,          EParamKind::Linear, "Mix",                "Mix",           "%",  0,    100,   100, 50,   "%f", { .plus = true } },
    { kClipFilter,   EParamKind::Log,    "Clip Filter",        "ClFilt",        "Hz", 20,   20000, 119, 2000, "%f", { .digits = -2 } },
    { kLowPass,      EParamKind::Log,    "LP Filter",          "LpFilt",        "Hz", 20,   20000, 119, 720,  "%f", { .digits = -2 } },
    { kShelfGain,    EParamKind::Linear, "High Shelf Gain",    "Hi Shelf Gain", "dB", -30,  30,    120, 0,    "%f", { .plus = true } },
    { kShelfFreq,    EParamKind::Log,    "High Shelf Freqency", "Hi Shelf Freq", "Hz", 20,  20000, 119, 3200, "%f", { .digits = -2 } },
    { kInputGain,    EParamKind::Linear, "Input Gain",         "InGain",        "dB", -30,  30,    120, 0,    "%f", { .plus = true } },
    { kOutputGain,   EParamKind::Linear, "Output Gain",        "OtGain",        "dB", -30,  30,    120, 0,    "%f", { .plus = true } },
};

namespace {
// Ties the controllers to a CTS9Distortion that exists from OnSetup on. ControllerChange,
// OnExecute and OnReset reach through m_pFX without a check, so they rely on OnSetup having
// succeeded.
class CTSDistortionShell final : public CPlugInShell
{
public:
    CTSDistortionShell() : CPlugInShell("Clip Distortion", "ClipDist", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(191), kHasEditor, s_pDistortionPath, nullptr);
        m_pWhat = "overdrive with filters to shape its tone";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kClipDrive, kLowPass, kMix }; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        // The effect takes one channel count for inputs and outputs alike, so other layouts are
        // turned down before anything is made.
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        // IsRenderQualityOne picks twofold oversampling in place of eightfold. The effect keeps
        // this for life, so a change takes a new OnSetup.
        m_pFX = std::make_unique<CTS9Distortion>(GetSampleRate(), NumOutputChannels(), GetMaxFrames(),
                                                 IsRenderQualityOne());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        SetRegionGate(long(0.5f * GetSampleRate())); // its filters ring on
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        // Sends the ten settings together, whichever one moved. Designated initializers must
        // follow the order of the members in TSettings. The channels glide to the new values,
        // except in the first block after a reset, which jumps to them.
        m_pFX->Coefficients({ .m_fDriveDb = CtrlValue(kClipDrive),
                              .m_fToneHz = CtrlValue(kClipTone),
                              .m_fSymmetry = CtrlValue(kClipSymmetry),
                              .m_fMix = CtrlValue(kMix),
                              .m_fClipFilterHz = CtrlValue(kClipFilter),
                              .m_fLowPassHz = CtrlValue(kLowPass),
                              .m_fShelfDb = CtrlValue(kShelfGain),
                              .m_fShelfHz = CtrlValue(kShelfFreq),
                              .m_fInputDb = CtrlValue(kInputGain),
                              .m_fOutputDb = CtrlValue(kOutputGain) },
                            GetSampleRate());
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    // Marks the channels; their states are cleared when the next block runs.
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CTS9Distortion> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCTSDistortionShell() { return new CTSDistortionShell; }
