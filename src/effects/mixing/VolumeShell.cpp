// Gain
#include "effects/mixing/Volume.h"
#include "framework/PlugInShell.h"
#include "params/LinkRules.h"
#include "params/ScaleControllers.h"
#include "platform/Preferences.h"
#include "platform/PropertyLists.h"
#include <cmath>
#include <string>

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers. The old ones come from settings of the first version.
enum EGainParam : int {
    // A new parameter belongs right before kNumParams. Anywhere else it would shift the numbers
    // after it, and stored settings would reach the wrong controllers.
    kOldGain = 1, kOldPhase, kBalance, kOldOptions, kGain, kPhaseLeft, kPhaseRight, kSwap, kMono, kNumParams
};
} // namespace

static constexpr int kOldFlags =
    CCTRLController::kFlagPlaceholder | CCTRLController::kFlagHidden | CCTRLController::kFlagTakenOver;
static constexpr TParamEntry kPhases[] = { { "Norm" }, { "Inv" } };

static constexpr TParamRow kParams[] = {
    // index       kind                name             short            unit  min  max  positions preset format
    { kOldGain,    EParamKind::Linear, "(old Gain)",    "(old Gain)",    "dB", -96, 24,  120, 0, "%f", { .plus = true, .flags = kOldFlags } },
    { kOldPhase,   EParamKind::Menu,   "(old Phase)",   "(old Phase)",   "",   0,   0,   0,   0, "%f",
        { .flags = kOldFlags, .menu = { { "Norm" }, { "Inv" }, { "L-  R+" }, { "L+  R-" } } } },
    { kOldOptions, EParamKind::Menu,   "(old Options)", "(old Options)", "",   0,   0,   0,   0, "%f",
        { .flags = kOldFlags, .menu = { { "Normal" }, { "SwapLR" }, { "Mono" } } } },
};
static constexpr TParamRow kStereoParams[] = {
    { kPhaseLeft,  EParamKind::Menu,   "Phase Left",    "Phase L",       "",   0,   0,   0,   0, "%f", { .sharedMenu = kPhases } },
    { kPhaseRight, EParamKind::Menu,   "Phase Right",   "Phase R",       "",   0,   0,   0,   0, "%f", { .sharedMenu = kPhases } },
    { kSwap,       EParamKind::Menu,   "Swap L/R",      "Swap",          "",   0,   0,   0,   0, "%f", { .menu = { { "Norm" }, { "Swap" } } } },
    { kMono,       EParamKind::Menu,   "Make Mono",     "Mono",          "",   0,   0,   0,   0, "%f", { .menu = { { "Stereo" }, { "Mono" } } } },
};
// Mono input uses the number of the left phase for its single switch, so that setting is stored
// under the same number in both layouts.
static constexpr TParamRow kMonoParams[] = {
    { kPhaseLeft, EParamKind::Menu, "Phase Invert", "Phase", "", 0, 0, 0, 0, "%f", { .sharedMenu = kPhases } },
};

namespace {
// Links the former menu for both phases to the present ones
class CDEPPhaseReworked final : public CDEPDependency
{
public:
    CDEPPhaseReworked(CPlugInShell* pShell) : CDEPDependency(pShell)
    {
        // The order must match kOld, kLeft and kRight, by which UpdateRequest addresses the
        // controllers. All three lead and are led, because the link works in both directions.
        for (int i : { kOldPhase, kPhaseLeft, kPhaseRight })
            Watch(pShell->GetController(i), CCTRLController::kUpdateRules,
                  CCTRLController::kFlagLeads | CCTRLController::kFlagLed);
    }
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override
    {
        // Skips a controller that isn't there, such as kPhaseRight with mono input.
        const auto Set = [&](int iWatched, long lValue, long lHow) {
            if (CCTRLController* p = Watched(iWatched))
                p->SetValue(float(lValue), lHow, this, lIndex, eSource);
        };
        // The old menu sets both switches. Its position 2, "L-  R+", turns the left one on and the
        // right one off; position 1 turns both on.
        if (IsWatched(kOld, lIndex)) {
            Set(kLeft, lPosition == kInverted || lPosition == kLeftInverted, lMode);
            Set(kRight, lPosition == kInverted || lPosition == kRightInverted, lMode);
        } else if (!CCTRLController::IsLoading(lMode)) {
            // The way back, indexed by left and right: left inverted and right normal is
            // kBoth[1][0], position 2 of the old menu. This is left out while loading, so that the
            // old menu isn't derived from a pair of which one half may still be missing.
            static constexpr long kBoth[2][2] = { { kNormal, kRightInverted }, { kLeftInverted, kInverted } };
            // The controller that changed is judged by lPosition and the other one by its current
            // position. The result thus doesn't depend on whether the former already holds its new
            // value.
            const bool bLeft = IsWatched(kLeft, lIndex) ? lPosition > 0 : WatchedPosition(kLeft) > 0;
            const bool bRight = IsWatched(kRight, lIndex) ? lPosition > 0 : WatchedPosition(kRight) > 0;
            Set(kOld, kBoth[bLeft][bRight], CCTRLController::kSnap | CCTRLController::kFilter);
        }
    }

private:
    enum { kOld, kLeft, kRight };
    // These are positions in the menu of kOldPhase, so their order must follow that menu.
    enum : long { kNormal, kInverted, kLeftInverted, kRightInverted };
};

// Links the former menu for swapped sides and mono to the present ones
class CDEPOptionsReworked final : public CDEPDependency
{
public:
    // This link goes one way: the old menu leads, and changes of swap or mono aren't written back
    // to it. The order of the calls matters, because UpdateRequest finds swap at 1 and mono at 2.
    CDEPOptionsReworked(CPlugInShell* pShell) : CDEPDependency(pShell)
    {
        Watch(Need(kOldOptions), CCTRLController::kUpdateRules, CCTRLController::kFlagLeads);
        Watch(Need(kSwap), 0, CCTRLController::kFlagLed);
        Watch(Need(kMono), 0, CCTRLController::kFlagLed);
    }
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override
    {
        // i is both the place of the controller and its position in the old menu. Position 1 turns
        // swap on and mono off, 2 does the reverse, and 0 turns both off.
        for (int i : { 1, 2 })
            if (CCTRLController* p = Watched(i))
                p->SetValue(lPosition == i, lMode, this, lIndex, eSource);
    }
};
} // namespace

// More decimals of the gain, if a preference says so
static int ExtraDecimals()
{
    // Read once, on the first call. 2 means two decimals beyond the usual one, and values outside
    // 0 to 4 are clamped.
    static const int s_iDecimals = [] {
        bool bExists = false;
        const long l = PrefsGetInt("HiResGain", bExists);
        return bExists ? int(std::clamp(l, 0L, 4L)) : 0;
    }();
    return s_iDecimals;
}

namespace {
class CVolumeShell final : public CPlugInShell
{
public:
    CVolumeShell() : CPlugInShell("Gain", "Gain", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(183), kHasEditor | kHasSimpleEditor, s_pUtilityPath, nullptr);
        m_pWhat = "volume, balance, phase invert, mono";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kGain, kMono, kSwap }; }
    bool SupportsEditorViewControllers() override { return true; }
    // The fades in and out of bypass last as long as the glide of the effect's mixer, 20 ms.
    long OnSetBypass() override { return FadeFrames(); }
    long OnClrBypass() override { return FadeFrames(); }
    void const* GetValueForKey(void const* pKey) override
    {
        __KolxString const* const pText = KolxCast<__KolxString>(pKey);
        // Answers a single key, and just after OnSetup has created the effect. Other keys, or keys
        // that aren't text, get null.
        return m_pFX && pText && pText->Text() == "SmoothingFrames" ? KolxNumberWithLong(FadeFrames()) : nullptr;
    }

    long OnSetup() override;
    void ControllerChange(CCTRLController*) override
    {
        // With mono input there is no controller for the right phase, so the left one stands in
        // for both.
        const float fLeft = CtrlValue(kPhaseLeft);
        m_pFX->Coefficients(CtrlValue(kGain), CtrlValue(kBalance), fLeft,
                            NumInputChannels() > 1 ? CtrlValue(kPhaseRight) : fLeft, CtrlValue(kSwap),
                            CtrlValue(kMono));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    // 960 frames at 48 kHz.
    long FadeFrames() const { return long(0.02f * m_fSampleRate); }

    std::unique_ptr<CVolume> m_pFX;
    std::string m_sGainFormat;
};
} // namespace

long CVolumeShell::OnSetup()
{
    // Must exist before the controllers get their values, because ControllerChange uses m_pFX
    // unchecked.
    m_pFX = std::make_unique<CVolume>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), GetMaxFrames());
    const bool bStereoIn = NumInputChannels() > 1;
    AddControllers(kParams);
    if (bStereoIn)
        AddControllers(kStereoParams);
    else
        AddControllers(kMonoParams);
    // One output has no sides to weigh against each other. ControllerChange still passes the value
    // of kBalance then. With 400 positions from -100 to 100 a step is 0.5, hence the one decimal.
    if (NumOutputChannels() > 1)
        AddController(kBalance, 0.0f,
                      std::make_unique<CCTRLLinear>(bStereoIn ? "Balance" : "Pan", bStereoIn ? "Bal" : "Pan", "%",
                                                    -100.0f, 100.0f, 400, this, true, "%0.1f", 0));
    // Two extra decimals give "%0.3f". The text is a member, so that the pointer from c_str()
    // outlives this method.
    m_sGainFormat = "%0." + std::to_string(ExtraDecimals() + 1) + "f";
    // The positions grow with the decimals: 1200 over 120 dB make steps of 0.1 dB, and with two
    // extra decimals 120000 make steps of 0.001 dB. Rounding catches a power that comes out
    // slightly below a whole number.
    auto pGain = std::make_unique<CCTRLLinear>("Gain", "Gain", "dB", -96.0f, 24.0f,
                                               std::lround(1200.0 * std::pow(10.0, ExtraDecimals())), this, true,
                                               m_sGainFormat.c_str(), 0);
    pGain->SetNeutralValue(0.0f);
    AddController(kGain, 0.0f, std::move(pGain));

    // The links follow the controllers, which they look up when they are constructed. The gains
    // are linked by value, not position: the old one has 120 positions and the new one at least
    // 1200 for the same range.
    NewDependency(std::make_unique<CDEPLinkByValue>(this, kOldGain, kGain, false, false));
    NewDependency(std::make_unique<CDEPPhaseReworked>(this));
    // Swap and mono were added for stereo input alone, and this link needs both of them.
    if (bStereoIn)
        NewDependency(std::make_unique<CDEPOptionsReworked>(this));
    ResetAllControllersToDefaultValue();
    return 0;
}
}

CPlugInShell* NewInstanceCVolumeShell() { return new CVolumeShell; }
