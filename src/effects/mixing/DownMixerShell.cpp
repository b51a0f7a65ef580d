// Down Mixer
#include "effects/mixing/DownMixerFX.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include "platform/Host.h"
#include <string>

using FX = CDownMixerFX;

// The levels follow in the order of FX::EGroup
static constexpr int kFirstLevel = 2, kNumParams = kFirstLevel + FX::kNumGroups;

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
    static constexpr char const* kNames[] = { "",    "",    "Stereo",      "Quad",      "LCRS",
                                              "5.1", "6.1", "7.1(Legacy)", "7.1(SDDS)", "7.1" };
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
    char const* GetNameText() override { return m_sLayoutName.c_str(); }
    void OnSelectIOConfiguration() override
    {
        m_sLayoutName =
            std::string("Down Mixer ") + FormatName(GetInputBusFormat(0)) + " To " + FormatName(GetOutputBusFormat(0));
    }

    long OnSetup() override
    {
        const FX::TSpeakers from = GetSpeakers(GetInputBusFormat(0));
        m_pFX = std::make_unique<FX>(GetSampleRate(), from, GetSpeakers(GetOutputBusFormat(0)));
        AddControllers(kParams);
        ShowLevelsOf(from);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void EngineChange(long lIndex, float fValue) override { m_pFX->SetLevel(FX::EGroup(lIndex - kFirstLevel), fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    FX::TSpeakers GetSpeakers(TAudioBusFormat eFormat) const
    {
        FX::TSpeakers speakers{ eFormat };
        for (long c = 0; c < NumChannelsForFormat(eFormat); ++c)
            speakers.m_aAngles[c] = GetHost()->GetChannelAngle(eFormat, c);
        return speakers;
    }
    void ShowLevelsOf(FX::TSpeakers const& from);

    std::string m_sLayoutName = "Down Mixer";
    std::unique_ptr<FX> m_pFX;
};
} // namespace

tIOConfig const* const* CDownMixerShell::GetIOConfigList() const
{
    static constexpr tIOConfig kConfigs[] = {
        { 85, 1, { 3 }, 1, { 2 } },
        { 86, 1, { 4 }, 1, { 2 } },
        { 88, 1, { 5 }, 1, { 3 } },  { 87, 1, { 5 }, 1, { 4 } },  { 89, 1, { 5 }, 1, { 2 } },
        { 90, 1, { 6 }, 1, { 5 } },  { 91, 1, { 6 }, 1, { 4 } },  { 92, 1, { 6 }, 1, { 3 } },  { 93, 1, { 6 }, 1, { 2 } },
        { 104, 1, { 7 }, 1, { 6 } }, { 105, 1, { 7 }, 1, { 5 } }, { 106, 1, { 7 }, 1, { 4 } }, { 107, 1, { 7 }, 1, { 3 } }, { 108, 1, { 7 }, 1, { 2 } },
        { 99, 1, { 8 }, 1, { 6 } },  { 100, 1, { 8 }, 1, { 5 } }, { 101, 1, { 8 }, 1, { 4 } }, { 102, 1, { 8 }, 1, { 3 } }, { 103, 1, { 8 }, 1, { 2 } },
        { 104, 1, { 9 }, 1, { 6 } }, { 105, 1, { 9 }, 1, { 5 } }, { 106, 1, { 9 }, 1, { 4 } }, { 107, 1, { 9 }, 1, { 3 } }, { 108, 1, { 9 }, 1, { 2 } },
    };
    return kLayoutListOf<kConfigs>.data();
}

void CDownMixerShell::ShowLevelsOf(FX::TSpeakers const& from)
{
    bool abHas[FX::kNumGroups] = {};
    for (long c = 0; c < NumInputChannels(); ++c)
        abHas[FX::GroupAt(from.m_aAngles[c])] = true;
    for (int i = FX::kCenter; i < FX::kNumGroups; ++i) {
        GetController(kFirstLevel + i)->SetFlag(CCTRLController::kFlagTakenOver);
        SetControllerHidden(kFirstLevel + i, !abHas[i]);
    }
}

CPlugInShell* NewInstanceCDownMixerShell() { return new CDownMixerShell; }
