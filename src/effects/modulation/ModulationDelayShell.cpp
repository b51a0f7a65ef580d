/*
 * Presents the modulated delay as a plug-in: tables describe its controllers, and OnSetup creates
 * the effect and picks the tables that suit the number of output channels. ControlChange handles
 * the two switches that affect other controllers, D-Mode and the stereo link. ControllerChange
 * gathers all values into one settings structure and hands it to the effect, so no controller
 * needs a path of its own. Audio and resets go straight to the effect, which exists only after a
 * successful OnSetup.
 */
#include "effects/modulation/ModulationBaseShell.h"
#include "effects/modulation/ModulationDelay.h"
#include "params/CTRLMenu.h"
#include "params/GroupRules.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// Each table row names its index, so the order of rows is free, but two controllers must not share
// a number. The numbering leaves out 0 and 20; kNumParams is 25 and serves as the controller
// count.
enum EModulationDelayParam : int {
    kMix = 1, kDelay, kWidth, kRate1L, kRate2L, kLfoMix, kFeedback, kVolumeMod, kDeWarble, kConstantMod, kPhase,
    kAllpass, kAllpassL, kAllpassR, kRate1R, kRate2R, kStereo, kPhaseMode, kRandomSeed,
    kFilter = 21, kLowCut, kHighCut, kDMode, kNumParams
};
} // namespace

// The three all-pass controllers are hidden, yet ControllerChange still passes their values to the
// effect.
static constexpr int kAllpassFlags = C::kFlagAccessible | C::kFlagHidden | C::kFlagTakenOver;
// Gives slow rates the finer half of the travel: of 120 positions, the first 60 cover 0 to 2 Hz in
// steps of about 0.03 Hz, the other 60 cover 2 to 20 Hz in steps of 0.3 Hz.
static constexpr TParamMore kRateScale{ .breakValue = 2, .breakPosition = 60 };
static constexpr TParamMore kRightRateScale{ .flags = C::kFlagHidden, .breakValue = 2, .breakPosition = 60 };
static constexpr TParamMore kCutScale{ .plus = true, .digits = -2 };
static constexpr TParamMore kAllpassScale{ .plus = true, .digits = -2, .flags = C::kFlagUnrestricted | kAllpassFlags };

static constexpr TParamRow kParams[] = {
    // index        kind                   name                 short         unit   min    max    positions preset format
    { kMix,         EParamKind::Linear,    "Output Mix",        "OutMix",     "%",   0,     100,   100, 50 },
    { kDelay,       EParamKind::Linear,    "Flanger/Chorus",    "Offset",     "%",   0,     100,   100, 0 },
    { kWidth,       EParamKind::TwoLinear, "Mod. Intensity",    "ModInt",     "%",   0,     100,   120, 10,   "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kLfoMix,      EParamKind::Linear,    "LFO Mix",           "1 / 2",      "%",   0,     100,   100, 50,   "%f", { .flags = C::kFlagSymmetric } },
    { kFeedback,    EParamKind::Linear,    "Feedback",          "FB",         "%",   -99,   99,    99,  0,    "%f", { .plus = true } },
    { kVolumeMod,   EParamKind::Linear,    "Volume Modulation", "Volume Mod", "%",   0,     100,   100, 0 },
    { kDeWarble,    EParamKind::OnOff,     "De-Warble",         "DeWarb",     "",    0,     0,     0,   0 },
    { kConstantMod, EParamKind::OnOff,     "Constant Mod",      "CntMod",     "",    0,     0,     0,   0 },
    { kPhase,       EParamKind::Linear,    "LFO Phase",         "Phase",      "°",  -180, 180,   36,  0, "%f", { .plus = true, .flags = C::kFlagSymmetric } },
    { kAllpass,     EParamKind::OnOff,     "All Pass",          "True",       "",    0,     0,     0,   0,    "%f", { .flags = C::kFlagUnrestricted | kAllpassFlags } },
    { kAllpassL,    EParamKind::Log,       "All Pass Left",     "Ana L",      "Hz",  20,    20000, 100, 1000, "%f", kAllpassScale },
    { kAllpassR,    EParamKind::Log,       "All Pass Right",    "Ana R",      "Hz",  20,    20000, 100, 1000, "%f", kAllpassScale },
    { kFilter,      EParamKind::OnOff,     "Filter",            "Filter",     "",    0,     0,     0,   1 },
    { kLowCut,      EParamKind::Log,       "Low Cut",           "LowCut",     "Hz",  20,    500,   150, 20,   "%f", kCutScale },
    { kHighCut,     EParamKind::Log,       "High Cut",          "HiCut",      "kHz", 1,     20,    150, 20,   "%f", kCutScale },
};
// The right-hand rates exist in mono too, only hidden, because ControllerChange reads all four
// rates whatever the layout.
static constexpr TParamRow kMonoParams[] = {
    { kRate1L, EParamKind::TwoLinear, "Rate LFO 1",   "LFO1",   "Hz", 0, 20, 120, 0.5f, "%f", kRateScale },
    { kRate2L, EParamKind::TwoLinear, "Rate LFO 2",   "LFO2",   "Hz", 0, 20, 120, 5.5f, "%f", kRateScale },
    { kRate1R, EParamKind::TwoLinear, "Rate LFO 1 R", "LFO1 R", "Hz", 0, 20, 120, 0.5f, "%f", kRightRateScale },
    { kRate2R, EParamKind::TwoLinear, "Rate LFO 2 R", "LFO2 R", "Hz", 0, 20, 120, 5.5f, "%f", kRightRateScale },
};
static constexpr TParamRow kOtherParams[] = {
    { kRate1L, EParamKind::TwoLinear, "Rate LFO 1 L", "LFO1 L", "Hz", 0, 20, 120, 0.5f, "%f", kRateScale },
    { kRate2L, EParamKind::TwoLinear, "Rate LFO 2 L", "LFO2 L", "Hz", 0, 20, 120, 5.5f, "%f", kRateScale },
    { kRate1R, EParamKind::TwoLinear, "Rate LFO 1 R", "LFO1 R", "Hz", 0, 20, 120, 0.5f, "%f", kRateScale },
    { kRate2R, EParamKind::TwoLinear, "Rate LFO 2 R", "LFO2 R", "Hz", 0, 20, 120, 5.5f, "%f", kRateScale },
};
// Being on stands for the value 100 instead of 1, so that ControllerChange can use the
// controller's value directly as the cross mix in percent. The cast requires that an OnOff row
// creates a CCTRLMenu.
static constexpr TParamRow kStereoParams[] = {
    { kDMode, EParamKind::OnOff, "D-Mode", "D-Mode", "", 0, 0, 0, 0, "%f",
      { .finish = [](CCTRLController& c) { static_cast<CCTRLMenu&>(c).SetSelectionValue(1, 100.0f); } } },
};

namespace {
// The modulated delay with most of its settings, from a flanger to a chorus
class CModulationDelayShell final : public CModulationBaseShell
{
public:
    CModulationDelayShell() : CModulationBaseShell("Modulation Delay", "ModDel", EPlugInID(181), kMix)
    {
        m_pWhat = "from flanger to chorus, with two LFOs";
    }

    long GetNumControllers() const override { return kNumParams; }
    unsigned GetPeculiarities() const override { return kIsDelay; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kFeedback, kRate1L, kRate2L, kMix }; }

    // Returns 0 on success. If a slider group fails, it returns 1 before the effect is created,
    // and m_pFX stays null.
    long OnSetup() override
    {
        const long lChannels = NumOutputChannels();
        // A single channel has no pair of rates to link, so m_apRates stays null there, and
        // ControlChange tests for that.
        if (lChannels > 1)
            for (CDEPSliderGroup*& pGroup : m_apRates) {
                int iStatus;
                NewDependency(pGroup = new CDEPSliderGroup(this, int(lChannels), &iStatus, false));
                if (iStatus != 0)
                    return 1;
            }
        // Created ahead of the controllers, since ControllerChange uses m_pFX without a check.
        // Delay and width at their maxima make 200 tens of samples at 44.1 kHz, about 45 ms, well
        // below the 200 ms reserved here.
        m_pFX = std::make_unique<CModulationDelay>(GetSampleRate(), NumInputChannels(), lChannels, GetMaxFrames(),
                                                   200.0f, GetOutputBusFormat(0), true);
        AddControllers(kParams);
        AddControllers(lChannels > 1 ? std::span(kOtherParams) : std::span(kMonoParams));
        AddController(kStereo, 0.0f, new CCTRLMenuToggle("Stereo", "Stereo", this, "Free", "Link"));
        auto* const pStereo = static_cast<CCTRLMenu*>(GetController(kStereo));
        // Free stands for 1 and Link for 0, which lets ControllerChange read any value but 0 as
        // unlinked.
        pStereo->SetSelectionValue(0, 1.0f);
        pStereo->SetSelectionValue(1, 0.0f);
        if (lChannels < 2)
            pStereo->SetFlag(C::kFlagHidden);
        AddPhaseParameters(kPhaseMode, kRandomSeed);
        if (lChannels == 2)
            AddControllers(kStereoParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        // D-Mode locks the mix, which ControllerChange then holds at 50 %, and De-Warble, whose
        // value is still passed on.
        if (lIndex == kDMode) {
            for (const int i : { kMix, kDeWarble })
                SetControllerEnabled(i, CtrlValue(kDMode) == 0.0f);
        } else if (lIndex == kStereo && m_apRates[0]) {
            LinkRates(CtrlValue(kStereo) != 1.0f);
        } else {
            // Other controllers change nothing about their neighbours, so the notification below
            // is left out for them.
            return;
        }
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
    void ControllerChange(CCTRLController*) override
    {
        // Either 0 or 100, the two values of the D-Mode switch; 0 for layouts without that
        // controller depends on CtrlValue.
        const float fCross = CtrlValue(kDMode);
        const bool bFilter = CtrlValue(kFilter) == 1.0f;
        // The names have to follow the order of the fields in TSettings, or this does not compile.
        // The rates have no names: they must stay in the order left 1, left 2, right 1, right 2,
        // and a swap would go unnoticed. With the filter off, the cuts get the values at which the
        // effect leaves them out. The high cut is shown in kHz, so 12 becomes 12000 Hz.
        m_pFX->Coefficients(
            { .m_fMix = fCross > 0.0f ? 50.0f : CtrlValue(kMix),
              .m_fDelay = CtrlValue(kDelay),
              .m_fWidth = CtrlValue(kWidth),
              .m_Rates = { CtrlValue(kRate1L), CtrlValue(kRate2L), CtrlValue(kRate1R), CtrlValue(kRate2R) },
              .m_fLfoMix = CtrlValue(kLfoMix),
              .m_fFeedback = CtrlValue(kFeedback),
              .m_fVolumeMod = CtrlValue(kVolumeMod),
              .m_bDeWarble = CtrlValue(kDeWarble) != 0.0f,
              .m_bConstantMod = CtrlValue(kConstantMod) != 0.0f,
              .m_bAllpass = CtrlValue(kAllpass) != 0.0f,
              .m_bUnlinked = CtrlValue(kStereo) != 0.0f,
              .m_fPhaseSpread = CtrlValue(kPhase),
              .m_fAllpassFreqL = CtrlValue(kAllpassL),
              .m_fAllpassFreqR = CtrlValue(kAllpassR),
              .m_lPhaseMode = PhaseMode(kPhaseMode),
              .m_lRandomSeed = long(CtrlValue(kRandomSeed)),
              .m_fLowCut = bFilter ? CtrlValue(kLowCut) : 20.0f,
              .m_fHighCut = bFilter ? 1000.0f * CtrlValue(kHighCut) : 20000.0f,
              .m_fOutputCrossMix = fCross });
        // Delay and width go in as their sum, in the controllers' units: 30 and 14.1 make 44.1,
        // which RegionGate turns into 10 ms.
        SetRegionGate(m_pFX->RegionGate(CtrlValue(kDelay) + CtrlValue(kWidth), CtrlValue(kFeedback), GetSampleRate()));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    // Linked oscillators turn together, and only they have a phase between them
    void LinkRates(bool bLink)
    {
        static constexpr int kRates[2][2] = { { kRate1L, kRate1R }, { kRate2L, kRate2R } };
        for (int k = 0; k < 2; ++k) {
            // The right rate takes the left one's value before the two join a group, so that they
            // start out equal: 0.5 and 3 Hz both become 0.5 Hz. Unlinking leaves the values as
            // they are.
            if (bLink)
                GetController(kRates[k][1])->SetValue(CtrlValue(kRates[k][0]));
            for (const int i : kRates[k])
                if (bLink)
                    m_apRates[k]->AddControllerWithID(i);
                else
                    m_apRates[k]->RemoveControllerWithID(i);
        }
        // Unlinked channels run at rates of their own and get no phase offsets, so the phase
        // controller would have no effect.
        SetControllerEnabled(kPhase, bLink);
    }

    std::unique_ptr<CModulationDelay> m_pFX;
    CDEPSliderGroup* m_apRates[2] = {}; // left and right rate of each oscillator
};
} // namespace
}

// Hands a new shell to the caller. OnSetup has to succeed before it can process or reset, as both
// use the effect.
CPlugInShell* NewInstanceCModulationDelayShell() { return new CModulationDelayShell; }
