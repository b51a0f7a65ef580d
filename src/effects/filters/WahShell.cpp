// Fuzz-Wah: a wah, a compressor and a fuzz in any order
#include "effects/distortion/Distortion.h"
#include "effects/dynamics/Compressor.h"
#include "effects/dynamics/SideChainLayouts.h"
#include "effects/filters/WahFX.h"
#include "framework/PlugInShell.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

using P = CCompressorBase;

namespace {
// The numbers are also the places in stored settings, which OnSetSettings reads by index, so
// existing parameters must keep theirs. Place 1 has no parameter; older settings hold the wah's
// mode there.
enum EWahParam : int {
    kWahLevel = 2,
    kPedal,
    kRangeStart,
    kRangeEnd,
    kRelativeQ,
    kAutoWahDepth,
    kAutoWahAttack,
    kAutoWahRelease,
    kAutoGain,
    kRatio,
    kFuzzGain,
    kFuzzTone,
    kOrder,
    kWahMode,
    kWahOn,
    kCompOn,
    kFuzzOn,
    kNumParams
};
} // namespace

static constexpr int kModulated = CCTRLController::kFlagPlayed,
                     kModulatedSymmetric = CCTRLController::kFlagPlayed | CCTRLController::kFlagSymmetric,
                     kChoice = CCTRLController::kFlagPlayedChoice;
static constexpr char kComp[] = "Comp";

// The wah modes carry their enum values, since the menu is sorted differently from eWahType. The
// entries of "FX Order" have no explicit values and must stay in the order of the rows of kOrders,
// because EngineChange uses the chosen value as a row number.
static constexpr TParamRow kSwitches[] = {
    // index         kind                name                 short        unit  min  max    positions preset format
    { kWahOn,        EParamKind::OnOff,  "Wah",               "Wah",       "",   0,   0,     0,   1, "%f", { .softMute = true } },
    { kCompOn,       EParamKind::OnOff,  "Comp",              "Comp",      "",   0,   0,     0,   0, "%f", { .softMute = true } },
    { kFuzzOn,       EParamKind::OnOff,  "Fuzz",              "Fuzz",      "",   0,   0,     0,   0, "%f", { .softMute = true } },
    { kWahMode,      EParamKind::Menu,   "Wah Mode",          "WahMde",    "",   0,   0,     0,   CWah::eZavuzuzIvo, "%f",
        { .flags = kChoice, .softMute = true, .menu = { { "Zavuzuz Ivo", CWah::eZavuzuzIvo }, { "Retro Wah", CWah::eRetroWah },
            { "Ridoro Roz", CWah::eRidoroRoz }, { "Opto Wah 1", CWah::eOptoWah1 }, { "Opto Wah 2", CWah::eOptoWah2 },
            { "Resonant LP", CWah::eResonantLP }, { "Resonant HP", CWah::eResonantHP }, { "Peak", CWah::ePeak } } } },
    { kOrder,        EParamKind::Menu,   "FX Order",          "FxOrdr",    "",   0,   0,     0,   0, "%f",
        { .flags = kChoice | CCTRLController::kFlagTakenOver, .softMute = true, .menu = { { "Wah-Comp-Fuzz" }, { "Comp-Fuzz-Wah" },
            { "Fuzz-Wah-Comp" }, { "Comp-Wah-Fuzz" }, { "Wah-Fuzz-Comp" }, { "Fuzz-Comp-Wah" } } } },
    { kWahLevel,     EParamKind::Linear, "Wah Level",         "Level",     "dB", -50, 10,    120, -2, "%f", { .flags = kModulated } },
};
// Kept apart from the other rows, like kDepthRow, because OnSetup may change the names in a copy
// before adding it.
static constexpr TParamRow kPedalRow = {
    kPedal, EParamKind::Linear, "Pedal Position", "Pedal Pos", "", 0, 1, 200, 0, "%f", { .flags = kModulated }
};
static constexpr TParamRow kRange[] = {
    { kRangeStart,   EParamKind::Linear, "Pedal Range Start", "Pedal Start", "", -0.5f, 1.5f, 100, 0, "%f", { .flags = kModulatedSymmetric } },
    { kRangeEnd,     EParamKind::Linear, "Pedal Range End",   "Pedal End", "",   -0.5f, 1.5f, 100, 1 },
    { kRelativeQ,    EParamKind::Linear, "Relative Q",        "Rel Q",     "",   -1,  1,     100, 0, "%f", { .flags = kModulatedSymmetric } },
};
static constexpr TParamRow kDepthRow = {
    kAutoWahDepth,
    EParamKind::Poly,
    "Auto Wah Depth",
    "Auto Wah",
    "",
    0,
    100,
    127,
    0,
    "#3.2f",
    { .digits = 2, .flags = kModulated, .special = "Off", .exponent = 4, .linearShare = 0.000125f }
};
// The ratio's scale has two straight parts: 45 positions from 1 to 10 in steps of 0.2, then 40
// positions up to 30 in steps of 0.5. "On" for the auto gain means a depth of 0.4, so a full
// correction by 4 becomes 4^0.4 = 1.74.
static constexpr TParamRow kOthers[] = {
    { kAutoWahAttack,  EParamKind::Poly, "Auto Wah Attack",  "AW Atk", "ms", 10, 10000, 127, 50,  "#3.2f", { .digits = 2, .flags = kModulated, .exponent = 4, .linearShare = 0.1f } },
    { kAutoWahRelease, EParamKind::Poly, "Auto Wah Release", "AW Rel", "ms", 10, 10000, 127, 150, "#3.2f", { .digits = 2, .flags = kModulated, .exponent = 4, .linearShare = 0.1f } },
    { kAutoGain,     EParamKind::Menu,   "Auto Gain",         "AutoGn",    "",   0,   0,     0,   0.4f, "%f", { .flags = CCTRLController::kFlagSwitch, .menu = { { "Off", 0 }, { "On", 0.4f } } } },
    { kRatio,        EParamKind::TwoLinear, "Ratio",          "Ratio",     ":1", 1,   30,    85,  1, "%f", { .flags = kModulated, .path = kComp, .breakValue = 10, .breakPosition = 45 } },
    { kFuzzGain,     EParamKind::Linear, "Fuzz Gain",         "FuzzGn",    "dB", 0,   20,    100, 0, "%f", { .flags = kModulated } },
    { kFuzzTone,     EParamKind::Log,    "Fuzz Tone",         "FuzzTn",    "Hz", 200, 20000, 100, 6000, "%f", { .digits = -2, .flags = kModulated } },
};

namespace {
// These index apStages in OnExecute, so both need the same order.
enum EStage : int { kWah, kCompressor, kFuzz, kStages };
} // namespace
// One row for each entry of the "FX Order" menu, with the stages running from left to right. Value
// 2, for example, is Fuzz-Wah-Comp.
static constexpr EStage kOrders[][kStages] = {
    { kWah, kCompressor, kFuzz }, { kCompressor, kFuzz, kWah }, { kFuzz, kWah, kCompressor },
    { kCompressor, kWah, kFuzz }, { kWah, kFuzz, kCompressor }, { kFuzz, kCompressor, kWah },
};

namespace {
// Owns the three stages and passes the parameters on to them. Values that stand alone go through
// EngineChange; the pedal range and the fuzz settings, which combine two controllers each, are
// computed in ControllerChange. OnExecute then chains the stages in the chosen order.
class CWahShell final : public CPlugInShell
{
public:
    CWahShell() : CPlugInShell("Fuzz-Wah", "FuzzWah", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(155), kHasEditor, s_pFilterPath, nullptr);
        m_pWhat = "wah-wah with compressor and fuzz";
    }

    tIOConfig const* const* GetIOConfigList() const override { return kSideChainLayouts; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kWahOn, kAutoWahDepth, kFuzzOn, kFuzzGain }; }
    bool SupportsEditorViewControllers() override { return true; }
    unsigned GetPeculiarities() const override { return kOwnTimeGrid | kRemembersLoudness; } // it follows levels

    // Refuses unsuitable channel layouts before it builds anything, then creates the stages and
    // after them the controllers. The stages must come first, because the handlers for changed
    // values use them without a check for null.
    long OnSetup() override
    {
        const long lChannels = NumOutputChannels();
        // OnExecute relies on this limit: its array has room for two channels and two side chains.
        if (lChannels > 2)
            return kErrLayout;
        if (NumInputChannels() != lChannels)
            return kErrChannelCounts;
        m_pWah = std::make_unique<CWahFX>(GetSampleRate(), GetNumChannelsOnInputBus(1), lChannels, 512);
        m_pCompressor = std::make_unique<CCompressor>(GetSampleRate(), 0, lChannels, this, GetMaxFrames(), false);
        m_pFuzz = std::make_unique<CDistortion>(GetSampleRate(), lChannels);
        if (lChannels == 2)
            m_pCompressor->SetLink(0, 1, true);
        // Of these settings, only the ratio is changed later, by EngineChange. It starts at 1,
        // which means no compression.
        for (const auto& [lParameter, fValue] : { std::pair{ P::kThresholdDb, -8.0f },
                                                  { P::kRatio, 1.0f },
                                                  { P::kAttackMs, 10.0f },
                                                  { P::kReleaseMs, 330.0f },
                                                  { P::kMakeUpDb, 0.0f },
                                                  { P::kKnee, 1.0f },
                                                  { P::kDetector, 0.0f },
                                                  { P::kAutoGainPointDb, 0.0f },
                                                  { P::kClipMode, 0.0f } })
            m_pCompressor->Coefficients(-1, lParameter, fValue);

        TParamRow pedal = kPedalRow, depth = kDepthRow;
        if (m_bSimplifyPlugInsForSXMobix) {
            pedal.m_pName = pedal.m_pShortName = "Sound";
            depth.m_pName = "Reaction";
            depth.m_pShortName = "React";
        }
        AddControllers(kSwitches);
        AddControllers({ &pedal, 1 });
        AddControllers(kRange);
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kRangeStart, kRangeEnd, true, 0));
        AddControllers({ &depth, 1 });
        AddControllers(kOthers);
        ResetAllControllersToDefaultValue();
        // Half a second, which is 22050 frames at 44.1 kHz.
        SetRegionGate(long(0.5f * GetSampleRate())); // its filters ring on
        if (m_bSimplifyPlugInsForSXMobix) {
            static constexpr long kFree[] = { kPedal, kAutoWahDepth };
            // These are positions, not units. The wah level has 120 positions for 60 dB, so 96
            // means -50 + 96 * 0.5 = -2 dB, its default. The pedal range from 0 to 100 means -0.5
            // to 1.5, wider than the default of 0 to 1. The three switches and the wah mode are in
            // neither list.
            static constexpr EFaderRestrictions::TPosition kFixed[] = {
                { kWahLevel, 96 }, { kRangeStart, 0 }, { kRangeEnd, 100 }, { kRelativeQ, 50 },
                { kAutoWahAttack, 5 }, { kAutoWahRelease, 17 }, { kAutoGain, 1 }, { kRatio, 0 },
                { kFuzzGain, 0 }, { kFuzzTone, 74 }, { kOrder, 0 }
            };
            ApplyFaderRestrictions({ std::size(kFree), kFree, std::size(kFixed), kFixed, nullptr });
        }
        return 0;
    }

    void EngineChange(long lIndex, float fValue) override
    {
        CWah& wah = m_pWah->Wah();
        switch (lIndex) {
        case kWahLevel: return wah.SetFxLeveldB(fValue);
        case kPedal: return wah.SetPedalPosition(fValue);
        case kWahOn:
        case kWahMode: // while the output is muted
            // Both cases read both controllers instead of fValue, so the result does not depend on
            // which change arrives first, and a new mode does not turn on a wah that is switched
            // off.
            return wah.SetWahTypeInUse(CtrlValue(kWahOn) != 0.0f ? CWah::eWahType(CtrlValue(kWahMode)) : CWah::eOff);
        // Turns -1 to 1 into a factor from 0.25 to 4, with 1 in the middle.
        case kRelativeQ: return wah.SetQScale(std::exp2(2.0f * fValue));
        case kAutoWahDepth: return wah.SetAutoWahDepth(fValue);
        case kAutoWahAttack: return wah.SetAutoWahAttack(fValue);
        case kAutoWahRelease: return wah.SetAutoWahRelease(fValue);
        case kAutoGain: return wah.SetAutoGainDepth(fValue);
        case kRatio: m_pCompressor->Coefficients(-1, P::kRatio, fValue); return;
        case kOrder: // what the stages have stored was another sound
            m_iOrder = int(fValue);
            return OnReset();
        case kCompOn: return m_pCompressor->SetBypass(fValue == 0.0f);
        case kFuzzOn: return m_pFuzz->SetWet(fValue != 0.0f);
        }
    }
    // Does not look at which controller has changed, so it sets the range and the fuzz each time.
    // Start 0.25 and end 0.75 give an offset of 0.25 and a range of 0.5, so the pedal at 1 reads
    // the curves at 0.75.
    void ControllerChange(CCTRLController*) override
    {
        const float fStart = CtrlValue(kRangeStart);
        m_pWah->Wah().SetPosOffset(fStart);
        m_pWah->Wah().SetRangeScale(CtrlValue(kRangeEnd) - fStart);
        m_pFuzz->Coefficients(CtrlValue(kFuzzGain), CtrlValue(kFuzzTone), -6.0f, 0.0f);
    }
    void OnReset() override
    {
        m_pWah->Reset();
        m_pCompressor->Reset();
        m_pFuzz->Reset();
    }

    void OnExecute(TProcessInfo* pInfo) override
    {
        CBasicFX* const apStages[kStages] = { m_pWah.get(), m_pCompressor.get(), m_pFuzz.get() };
        const long lChannels = NumOutputChannels(), lKeys = GetNumChannelsOnInputBus(1);
        float* apInputs[4] = {};
        // The channels come first and the side chains right behind them, which is where CWahFX
        // looks for them.
        std::copy_n(pInfo->m_ppInputs, lChannels + lKeys, apInputs);
        TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, apInputs, pInfo->m_ppOutputs, nullptr);
        for (EStage eStage : kOrders[m_iOrder]) {
            apStages[eStage]->Process(&info);
            // From the second stage on, input and output are the same buffers. Only the channel
            // pointers are replaced; those of the side chains stay, so the wah finds them at any
            // place in the order.
            std::copy_n(pInfo->m_ppOutputs, lChannels, apInputs); // the next ones work in place
        }
    }

    // Older settings have one choice for mode and switch of the wah, and no other switches
    using CPlugInShell::OnSetSettings;
    // Settings with fewer than 14 values are refused before the base class sees them. The base
    // class loads the others, and the older ones among them then get their switches derived from
    // the stored values.
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        constexpr long kOldest = 14;
        const CStoredSetting setting(pBlob, lSize);
        if (setting.Count() < kOldest || !CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        // More than 17 values include the one for kCompOn, so nothing has to be derived.
        if (setting.Count() > kCompOn)
            return true;
        const auto set = [this](long lIndex, float fValue) {
            GetController(int(lIndex))->SetValue(fValue, CCTRLController::kModeLoad);
        };
        // Place 1 holds mode and switch in one: 3 turns the wah on with mode 3, while -1 turns it
        // off and gives the mode its default. Fuzz and compressor below count as on if their
        // stored gain is above 0 dB or their ratio above 1, that is, if they were set to do
        // something.
        const float fMode = setting.Get(1); // below 0: off
        set(kWahOn, fMode >= 0.0f);
        if (fMode >= 0.0f)
            set(kWahMode, fMode);
        else
            ResetControllerToDefaultValue(kWahMode);
        set(kFuzzOn, setting.Get(kFuzzGain) > 0.0f);
        set(kCompOn, setting.Get(kRatio) > 1.0f);
        return true;
    }

private:
    std::unique_ptr<CWahFX> m_pWah;
    std::unique_ptr<CCompressor> m_pCompressor;
    std::unique_ptr<CDistortion> m_pFuzz;
    // A row of kOrders, so it must stay within 0 to 5; OnExecute uses it as an index without a
    // check.
    int m_iOrder = 0;
};
} // namespace
}

CPlugInShell* NewInstanceCWahShell() { return new CWahShell; }
