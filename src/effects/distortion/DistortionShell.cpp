// Distortion and Overdrive
#include "effects/distortion/Distortion.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers
enum EDistortionParam : int { kDrive = 1, kTone, kOutput, kCompensation, kCompensationMode, kNumParams };
} // namespace

// The place in this list is the mode's value: 0 is Classic, 1 is Enhanced.
static constexpr TParamEntry kModes[] = { { "Classic" }, { "Enhanced" } };
// The choice starts hidden, and OnSetSettings reveals it when settings turn out to use Classic.
static constexpr TParamMore kMode = { .flags = CCTRLController::kFlagTakenOver | CCTRLController::kFlagHidden,
                                      .sharedMenu = kModes };

// The rows that both plug-ins share. Drive and the compensation mode are missing because their
// ranges or presets differ; OnSetup adds them from the model, so a new parameter belongs in one of
// the two places, not in both.
static constexpr TParamRow kParams[] = {
    // index         kind                name                  short         unit  min  max    positions preset format
    { kTone,         EParamKind::Log,    "Tone",               "Tone",       "Hz", 20,  20000, 119, 1000, "%f", { .digits = -2 } },
    { kOutput,       EParamKind::Linear, "Output",             "Output",     "dB", -40, 20,    120, 0,    "%f", { .plus = true } },
    { kCompensation, EParamKind::OnOff,  "Level Compensation", "Level Comp", "",   0,   0,     0,   0 },
};

namespace {
// The data in which both plug-ins differ
struct TDistortionModel
{
    char const *m_pName, *m_pShortName, *m_pWhat;
    long m_lID;
    CDistortion::ECurve m_eCurve;
    TParamRow m_aParams[2];
};
} // namespace
// Drives up to 50 dB into the hard curve, and a new instance starts in Classic mode.
static constexpr TDistortionModel kDistortion = { "Distortion", "Dist", "harsh distortion", 164, CDistortion::kHard, {
    { kDrive,            EParamKind::Linear, "Drive",                   "Drive",   "dB", 0, 50, 100, 6, "%f", { .plus = true } },
    { kCompensationMode, EParamKind::Menu,   "Level Compensation Mode", "LC Mode", "",   0, 0,  0,   0, "%f", kMode },
} };
// Has half the drive range, up to 24 dB, and starts in Enhanced mode. Its preset of 1 is why
// OnSetSettings can't rely on the preset for settings that lack a mode.
static constexpr TDistortionModel kOverdrive = { "Overdrive", "Overdrv", "warm distortion", 165, CDistortion::kSoft, {
    { kDrive,            EParamKind::Linear, "Drive",                   "Drive",   "dB", 0, 24, 96,  6, "%f", { .plus = true } },
    { kCompensationMode, EParamKind::Menu,   "Level Compensation Mode", "LC Mode", "",   0, 0,  0,   1, "%f", kMode },
} };

namespace {
class CDistortionShell final : public CPlugInShell
{
public:
    // Only a reference to the model is kept, so the model has to outlive the shell. The two
    // constants above do; a temporary would not.
    explicit CDistortionShell(TDistortionModel const& model)
        : CPlugInShell(model.m_pName, model.m_pShortName, nullptr, 0), m_Model(model)
    {
        SetPluginInfo(EPlugInID(model.m_lID), kHasEditor, s_pDistortionPath, nullptr);
        m_pWhat = model.m_pWhat;
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kTone }; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        m_pFX = std::make_unique<CDistortion>(GetSampleRate(), NumOutputChannels(), m_Model.m_eCurve);
        AddControllers(kParams);
        AddControllers(m_Model.m_aParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // On the audio thread, before the first block after a change
    void ControllerChange(CCTRLController*) override
    {
        // Folds the switch and the menu into one number for the engine: 0 is off, 1 is Classic and
        // 2 is Enhanced. The menu's value has no effect while the switch is off.
        const float fMode = CtrlValue(kCompensation) == 0.0f ? 0.0f : 1.0f + CtrlValue(kCompensationMode);
        m_pFX->Coefficients(CtrlValue(kDrive), CtrlValue(kTone), CtrlValue(kOutput), fMode);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    // Settings from before there was a choice of modes, or with the classic mode, make this choice visible
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // Stays 0, thus Classic, if the settings hold no such value.
        float fMode = 0.0f;
        GetValueFromSetting(pBlob, lSize, kCompensationMode, fMode);
        const bool bApplied = CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
        if (bApplied && fMode == 0.0f) {
            // The controller exists only after OnSetup has added the model's rows.
            CCTRLController& mode = *GetController(kCompensationMode);
            // Written even if the settings had no mode, because otherwise Overdrive could play
            // them with its preset, Enhanced, and they would sound different.
            mode.SetValue(0.0f);
            mode.ClrFlag(CCTRLController::kFlagHidden);
            mode.SetFlag(CCTRLController::kFlagUnrestricted);
            // The flags of a parameter have changed, so whoever shows its description must read it
            // again. Nothing in this class hides the mode afterwards.
            AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        }
        return bApplied;
    }

private:
    TDistortionModel const& m_Model;
    std::unique_ptr<CDistortion> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCDistortionShell() { return new CDistortionShell(kDistortion); }
CPlugInShell* NewInstanceCOverdriveShell() { return new CDistortionShell(kOverdrive); }
