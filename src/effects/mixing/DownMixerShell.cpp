// Down Mixer
#include "effects/mixing/DownMixerFX.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include "platform/Host.h"
#include <cmath>
#include <string>

// Offers the fold-down engine as a plug-in with one level for the whole and one for each group of
// speakers. OnSetup asks the host for the angles of the input and output channels, builds the
// engine from them, adds the controllers and hides the levels of groups that the input lacks.
// After that a level goes through EngineChange straight to the engine in dB, and audio through
// OnExecute. The name text follows the chosen layout.
inline namespace vxdsp {

using FX = CDownMixerFX;

// The levels follow in the order of FX::EGroup
static constexpr int kFirstLevel = 2, kNumParams = kFirstLevel + FX::kNumGroups;

// The rows take the indices 2 to 9, and EngineChange subtracts kFirstLevel again to find the
// group. kNumParams is 10, as it counts the two indices below kFirstLevel too.
static constexpr TParamRow kParams[] = {
    // index                   kind                name              short        unit  min max positions preset format
    { kFirstLevel + FX::kMain,   EParamKind::Volume, "Main Level",     "MainLvl",   "dB", 0,  0,  0,        0,     "%f", { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
    { kFirstLevel + FX::kCenter, EParamKind::Volume, "Center Level",   "CenterLvl", "dB", 0,  0,  0,        0,     "%f", { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
    { kFirstLevel + FX::kLcRc,   EParamKind::Volume, "Lc—Rc Level",    "LcRcLvl",   "dB", 0,  0,  0,        0,     "%f", { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
    { kFirstLevel + FX::kLR,     EParamKind::Volume, "L-R Level",      "LRLvl",     "dB", 0,  0,  0,        0,     "%f", { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
    { kFirstLevel + FX::kLmRm,   EParamKind::Volume, "Lm-Rm Level",    "LmRmLvl",   "dB", 0,  0,  0,        0,     "%f", { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
    { kFirstLevel + FX::kLsRs,   EParamKind::Volume, "Ls-Rs Level",    "LsRsLvl",   "dB", 0,  0,  0,        0,     "%f", { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
    { kFirstLevel + FX::kSurround, EParamKind::Volume, "Surround Level", "SurrCLvl",  "dB", 0,  0,  0,        0,     "%f", { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
    { kFirstLevel + FX::kLFE,    EParamKind::Volume, "LFE Level",      "LFELvl",    "dB", 0,  0,  0,        0,     "%f", { .scale = { -84, -82, -40, -20, -10, 6, 6 } } },
};

static char const* FormatName(TAudioBusFormat eFormat)
{
    // Indexed by the value of TAudioBusFormat, so the order must follow that enum; the empty texts
    // hold the places of formats without a name here.
    static constexpr char const* kNames[] = { "",    "",    "Stereo",      "Quad",      "LCRS",
                                              "5.1", "6.1", "7.1(Legacy)", "7.1(SDDS)", "7.1" };
    // The cast turns a negative value into a huge one, so one comparison covers both ends.
    return size_t(eFormat) < std::size(kNames) ? kNames[eFormat] : "";
}

namespace {
class CDownMixerShell final : public CPlugInShell
{
public:
    CDownMixerShell() : CPlugInShell("Down Mixer", "Down Mix", "Down Mixer", 0)
    {
        SetPluginInfo(EPlugInID(268), kHasEditor, s_pUtilityPath, nullptr);
        m_pWhat = "turns surround into stereo or fewer channels";
    }

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override { return kNumParams; }
    // The pointer leads into m_sLayoutName and holds until the next choice of a layout assigns a
    // new text.
    char const* GetNameText() override { return m_sLayoutName.c_str(); }
    void OnSelectIOConfiguration() override
    {
        m_sLayoutName =
            std::string("Down Mixer ") + FormatName(GetInputBusFormat(0)) + " To " + FormatName(GetOutputBusFormat(0));
    }

    long OnSetup() override
    {
        const FX::TSpeakers from = GetSpeakers(GetInputBusFormat(0));
        // The engine has to exist before the controllers get values, since EngineChange uses m_pFX
        // unchecked.
        m_pFX = std::make_unique<FX>(GetSampleRate(), from, GetSpeakers(GetOutputBusFormat(0)));
        AddControllers(kParams);
        // Needs the controllers to be there, as it looks each one up by its index.
        ShowLevelsOf(from);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // Index 3 becomes group 1, kCenter; only indices 2 to 9 may come here.
    void EngineChange(long lIndex, float fValue) override { m_pFX->SetLevel(FX::EGroup(lIndex - kFirstLevel), fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    FX::TSpeakers GetSpeakers(TAudioBusFormat eFormat) const
    {
        FX::TSpeakers speakers{ eFormat };
        // If the host gives NaN, the angle stays 0 and the channel counts as a centre. Passed on,
        // NaN would fail every comparison in GroupAt and end up as kLsRs.
        for (long c = 0; c < NumChannelsForFormat(eFormat); ++c)
            if (const float f = GetHost()->GetChannelAngle(eFormat, c); !std::isnan(f))
                speakers.m_aAngles[c] = f;
        return speakers;
    }
    void ShowLevelsOf(FX::TSpeakers const& from);

    std::string m_sLayoutName = "Down Mixer";
    std::unique_ptr<FX> m_pFX;
};
} // namespace

tIOConfig const* const* CDownMixerShell::GetIOConfigList() const
{
    // Static storage is what lets kConfigs serve as a template argument.
    static constexpr tIOConfig kConfigs[] = {
        Layout(85, kBusQuad, kBusStereo),    Layout(86, kBusLCRS, kBusStereo),      Layout(88, kBus51, kBusQuad),
        Layout(87, kBus51, kBusLCRS),        Layout(89, kBus51, kBusStereo),        Layout(90, kBus61, kBus51),
        Layout(91, kBus61, kBusLCRS),        Layout(92, kBus61, kBusQuad),          Layout(93, kBus61, kBusStereo),
        Layout(104, kBus71Legacy, kBus61),   Layout(105, kBus71Legacy, kBus51),     Layout(106, kBus71Legacy, kBusLCRS),
        Layout(107, kBus71Legacy, kBusQuad), Layout(108, kBus71Legacy, kBusStereo), Layout(99, kBusSDDS, kBus61),
        Layout(100, kBusSDDS, kBus51),       Layout(101, kBusSDDS, kBusLCRS),       Layout(102, kBusSDDS, kBusQuad),
        Layout(103, kBusSDDS, kBusStereo),   Layout(104, kBus71, kBus61),           Layout(105, kBus71, kBus51),
        Layout(106, kBus71, kBusLCRS),       Layout(107, kBus71, kBusQuad),         Layout(108, kBus71, kBusStereo),
    };
    return kLayoutListOf<kConfigs>.data();
}

void CDownMixerShell::ShowLevelsOf(FX::TSpeakers const& from)
{
    bool abHas[FX::kNumGroups] = {};
    for (long c = 0; c < NumInputChannels(); ++c)
        abHas[FX::GroupAt(from.m_aAngles[c])] = true;
    // Starts behind kMain, whose level stays as it is. An input with speakers at 0, ±30, ±110 and
    // an LFE shows Center, L-R, Ls-Rs and LFE, and hides the other three.
    for (int i = FX::kCenter; i < FX::kNumGroups; ++i) {
        GetController(kFirstLevel + i)->SetFlag(CCTRLController::kFlagTakenOver);
        SetControllerHidden(kFirstLevel + i, !abHas[i]);
    }
}
}

CPlugInShell* NewInstanceCDownMixerShell() { return new CDownMixerShell; }
