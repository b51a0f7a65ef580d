// Surround Panner, which is a balancer between equal layouts
#include "effects/panning/SpatialPanFX.h"
#include "effects/panning/SurroundPanFX.h"
#include "dsp/Units.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include "params/LinkRules.h"
#include "platform/Forever.h"
#include "platform/Host.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers
enum ESurroundPanParam : int {
    // The numbers have gaps at 0, 8 and 12 to 14 that must stay. kNumParams is therefore 18, one
    // more than the highest index, and not the number of parameters.
    kRadius = 1,
    kAngle,
    kSpread,
    kDiversity,
    kSeparationFront,
    kSeparationRear,
    kSeparationDepth,
    kChannels = 9,
    kLFELevel,
    kCenterLevel,
    kSeparation = 15,
    kElevation,
    kPlaneMode,
    kNumParams
};
} // namespace

static constexpr int kAngleFlags = CCTRLController::kFlagAngle | CCTRLController::kFlagCentred;
// 719 steps over 359.5 degrees make half a degree each; 180 is left out because it is the same
// direction as -180. The channel switches are one number with a bit for each of 16 outputs, so the
// preset 65535 turns all of them on.
static constexpr TParamRow kParams[] = {
    // index             kind                name            short         unit min   max    positions preset format
    { kAngle,           EParamKind::Linear, "Angle",        "Angle",      "°", -180, 179.5f, 719, 0, "%.1f", { .plus = true, .flags = kAngleFlags } },
    { kChannels,        EParamKind::Linear, "ChannelOnOff", "ChnOnOff",   "",  0,    65535,  65535, 65535 },
};
// Shares its index with the panner's radius but starts at 0, the middle, where the balance is not
// moved.
static constexpr TParamRow kBalancerParams[] = {
    { kRadius, EParamKind::Linear, "Amount", "Amount", "", 0, 1, 100, 0, "%.2f" },
};
static constexpr TParamRow kPannerParams[] = {
    { kRadius,          EParamKind::Linear, "Radius",       "Radius",     "",  0,    1,      100, 0.3f, "%.2f" },
    { kDiversity,       EParamKind::Linear, "Diversity",    "Div",        "",  0,    1,      100, 0.7f, "%.2f" },
    { kSeparationFront, EParamKind::Linear, "SeparationXF", "SepXF",      "",  0,    1,      100, 1, "%.2f" },
    { kSeparationRear,  EParamKind::Linear, "SeparationXR", "SepXR",      "",  0,    1,      100, 1, "%.2f" },
    { kSeparationDepth, EParamKind::Linear, "Separation Y", "Sep Y",      "",  0,    1,      100, 1, "%.2f" },
    { kSeparation,      EParamKind::OnOff,  "Separation",   "Separation", "",  0,    0,      0,   0 },
};
static constexpr TParamRow kHeightParams[] = {
    { kElevation,       EParamKind::Linear, "Elevation",    "Elevation",  "°", 0,    90,     180, 0, "%.1f" },
    { kPlaneMode,       EParamKind::Menu,   "Plane Mode",   "Plane",      "",  0,    0,      0,   0, "%f", { .flags = CCTRLController::kFlagSwitch, .menu = { { "Planar" }, { "Spherical" } } } },
};
// One degree a step. A negative spread swaps the sides: at -90 the first input lies 45 degrees to
// the right of the angle and the second 45 to the left.
static constexpr TParamRow kStereoParams[] = {
    { kSpread, EParamKind::Linear, "Spread", "Spread", "°", -180, 179, 359, 90, "%.0f", { .plus = true } },
};
// The preset is the lowest position, which Level turns into silence: a panned source reaches the
// LFE only when the fader is raised. OnSetup changes this for the balancer, whose LFE channel has
// a signal of its own.
static constexpr TParamRow kLFEParams[] = {
    { kLFELevel,
      EParamKind::Volume,
      "Lfe Level",
      "LfeLvl",
      "dB",
      0,
      0,
      0,
      -84,
      "%f",
      { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
};
static constexpr TParamRow kCenterParams[] = {
    { kCenterLevel,
      EParamKind::Volume,
      "CenterLevel",
      "CenterLvl",
      "dB",
      0,
      0,
      0,
      0,
      "%f",
      { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
};

namespace {
// OnSetup chooses the effect for the selected layout and adds the controllers that fit it. After
// that, a controller change collects the complete position and hands it to m_pFX, which the audio
// callbacks use without a null check, so OnSetup has to come before them.
class CSurroundPanShell final : public CPlugInShell
{
public:
    CSurroundPanShell() : CPlugInShell(" Surround Panner ", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(262), kHasEditor | kFlag18, s_pImagingPath, nullptr);
        m_pWhat = "places a sound among surround speakers";
    }

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    char const* GetNameText() override { return m_bBalancer ? "Surround Balancer" : CPlugInShell::GetNameText(); }
    // MakePanner and OnSetup build on this flag, so the layout must be selected before the setup.
    void OnSelectIOConfiguration() override { m_bBalancer = GetInputBusFormat(0) == GetOutputBusFormat(0); }
    long GetSpecialControl(TSpecialControl eControl) const override;

    long OnSetup() override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    CStoredSetting MakeSetting() override { return PlainSetting(CStoredSetting::kMissing); }
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    float Level(int iIndex, float fWithout) const // of a fader whose lowest position is silence
    {
        // Layouts without the controller get fWithout: the centre then plays at 1, the LFE at 0.
        // At -84 dB the result is exactly 0 and not the 0.00006 that the conversion would give.
        const float fDB = CtrlValue(iIndex);
        return !GetController(iIndex) ? fWithout : fDB <= -84.0f ? 0.0f : GainFromDb(fDB);
    }
    std::unique_ptr<CSurroundPanner> MakePanner() const;

    bool m_bBalancer = false;
    std::unique_ptr<CSurroundPanner> m_pFX;
};
} // namespace

tIOConfig const* const* CSurroundPanShell::GetIOConfigList() const
{
    static const TForever s_vList = [] {
        // Static, because the list keeps pointers into this array.
        static tIOConfig s_aConfigs[3][std::size(kSurroundFormats)];
        std::vector<tIOConfig const*> v;
        for (TAudioBusFormat eInput : { kBusMono, kBusStereo, kBusNone }) { // none: the same on both sides
            // The IDs go up by 6 a format: 14, 20, 26 for mono, 16, 22, 28 for stereo, 17, 23, 29
            // for equal sides. The three rows can't meet, since their remainders by 6 differ, and
            // the special 24 below falls between them.
            const long lFirstID = eInput == kBusMono ? 14 : eInput == kBusStereo ? 16 : 17;
            for (size_t i = 0; i < std::size(kSurroundFormats); ++i) {
                const TAudioBusFormat eOutput = kSurroundFormats[i];
                // The input format is the row index itself, so mono, stereo and none must keep
                // values from 0 to 2.
                tIOConfig& config = s_aConfigs[eInput][i];
                config = Layout(lFirstID + 6 * long(i), eInput ? eInput : eOutput, eOutput);
                if (!eInput && eOutput == kBusLCRS) // songs store this number, which stands for a second input, too
                    config = { 24, 2, { kBusLCRS, kBusLCRS }, 1, { kBusLCRS } };
                v.push_back(&config);
            }
        }
        v.push_back(nullptr);
        return v;
    }();
    return s_vList->data();
}

long CSurroundPanShell::GetSpecialControl(TSpecialControl eControl) const
{
    // Angle and radius exist in every layout. The others depend on what OnSetup added, and -1
    // reports them as absent.
    const auto ifThere = [this](int iIndex) { return GetController(iIndex) ? iIndex : -1; };
    switch (eControl) {
    case kControlAngle: return kAngle;
    case kControlElevation: return ifThere(kElevation);
    case kControlDistance: return kRadius;
    case kControlSpread: return ifThere(kSpread);
    case kControlLFELevel: return ifThere(kLFELevel);
    case kControlCentreLevel: return ifThere(kCenterLevel);
    default: return -1;
    }
}

std::unique_ptr<CSurroundPanner> CSurroundPanShell::MakePanner() const
{
    const TAudioBusFormat eOutput = GetOutputBusFormat(0);
    // Asked before the balancer, so equal layouts from kBus512 up get the spatial effect too. The
    // comparison relies on the order of the format values.
    if (eOutput >= kBus512)
        return std::make_unique<CSpatialPanFX>(GetInputBusFormat(0), eOutput, m_fSampleRate);
    // A channel for which the host has no angle, reported as NaN, keeps 0. The array ends with
    // this call, so an effect has to take what it needs from it while it is constructed.
    float aAzimuths[16] = {};
    for (long c = 0; c < NumOutputChannels(); ++c)
        if (const float f = GetHost()->GetChannelAngle(eOutput, c); !std::isnan(f))
            aAzimuths[c] = f;
    if (m_bBalancer)
        return std::make_unique<CSurroundBalanceFX>(m_fSampleRate, NumOutputChannels(), aAzimuths);
    return std::make_unique<CSurroundPanFX>(m_fSampleRate, NumInputChannels(), NumOutputChannels(), aAzimuths);
}

long CSurroundPanShell::OnSetup()
{
    const TAudioBusFormat eOutput = GetOutputBusFormat(0);
    // Comes before the controllers, because ControllerChange uses m_pFX unchecked.
    m_pFX = MakePanner();
    AddControllers(kParams);
    if (m_bBalancer)
        AddControllers(kBalancerParams);
    else
        AddControllers(kPannerParams);
    if (eOutput >= kBus512)
        AddControllers(kHeightParams);
    if (eOutput >= kBus51)
        AddControllers(kLFEParams);
    if (eOutput >= kBusLCRS)
        AddControllers(kCenterParams);
    // Only after kLFEParams has been added, under the same condition on the format, does this
    // controller exist.
    if (m_bBalancer && eOutput >= kBus51)
        GetController(kLFELevel)->SetPresetValue(0.0f);
    // Stereo turns the mono presets round: radius 0.7 with diversity 0.3 in place of 0.3 with 0.7.
    // Either pair adds up to 1, and whoever changes one value should change its partner.
    if (GetInputBusFormat(0) == kBusStereo) {
        AddControllers(kStereoParams);
        GetController(kRadius)->SetPresetValue(0.7f);
        GetController(kDiversity)->SetPresetValue(0.3f);
    }
    if (!m_bBalancer)
        NewDependency(std::make_unique<CDEPSurroundPanRadius>(this, kRadius, kDiversity));
    // Stands last so that the presets changed above count.
    ResetAllControllersToDefaultValue();
    return 0;
}

void CSurroundPanShell::ControllerChange(CCTRLController*)
{
    // Starts from a fresh position and fills in every field, so nothing is left over from an
    // earlier change.
    TSurroundPan pan;
    pan.m_fAzimuth = CtrlValue(kAngle);
    pan.m_fElevation = CtrlValue(kElevation);
    pan.m_fSpread = CtrlValue(kSpread);
    pan.m_fRadius = CtrlValue(kRadius);
    pan.m_fLFELevel = Level(kLFELevel, 0.0f);
    pan.m_fCenterLevel = Level(kCenterLevel, 1.0f);
    pan.m_lActive = long(CtrlValue(kChannels));
    pan.m_bSeparation = CtrlValue(kSeparation) != 0.0f;
    pan.m_fSeparationFront = CtrlValue(kSeparationFront);
    pan.m_fSeparationRear = CtrlValue(kSeparationRear);
    pan.m_fSeparationDepth = CtrlValue(kSeparationDepth);
    m_pFX->SetPan(pan);
}

// Settings may come from another layout. Older ones have no switch for the separation: it is on if one of its values is
// below 1.
bool CSurroundPanShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    CStoredSetting setting(pBlob, lSize);
    // Read before anything is changed: the stored length tells further down whether the setting
    // already knew the separation switch.
    const long lStored = setting.Count();
    // A balancer has neither diversity nor separations: its older settings hold 0 there
    bool bLacksThem = true;
    for (int i = kDiversity; i <= kSeparationDepth; ++i)
        bLacksThem &= setting.Get(i, 0.0f) == 0.0f;
    // Four zeros prove nothing in a panner, where a user can set them, so they count only if this
    // shell is a balancer itself. The missing mark is proof in either.
    const bool bOfBalancer = setting.Get(kDiversity, 0.0f) == CStoredSetting::kMissing || (m_bBalancer && bLacksThem);
    // A panner's radius of 1 puts the source at the speakers, but as a balancer's amount it would
    // be the full shift. Both values are therefore marked missing before the base class loads the
    // changed copy.
    if (bOfBalancer != m_bBalancer)
        for (int i : { kRadius, kLFELevel }) // these mean something else there
            setting.Set(i, CStoredSetting::kMissing);
    if (!CPlugInShell::OnSetSettings(setting.Data(), setting.Size(), lFlags))
        return false;
    if (lStored > kSeparation || !GetController(kSeparation))
        return true;
    // Stored separations of 1, 1 and 0.8 turn the switch on; three times 1 leaves it off, with
    // 0.999 allowing for rounding. A setting too short to hold all three leaves it off as well.
    bool bOn = false;
    for (int i : { kSeparationFront, kSeparationRear, kSeparationDepth })
        bOn |= lStored > kSeparationDepth && setting.Get(i) < 0.999f;
    GetController(kSeparation)->SetValue(bOn, CCTRLController::kModeLoad);
    return true;
}
}

CPlugInShell* NewInstanceCSurroundPanShell() { return new CSurroundPanShell; }
