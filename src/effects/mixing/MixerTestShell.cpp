// The channel mixer behind a plug-in, to try it in a host: a level and a place for every input, in surround also a
// spread
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/Units.h"
#include "framework/BasicFX.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "params/ScaleControllers.h"
#include "platform/Host.h"
#include <cmath>
#include <string>

// Drives CMixer from a plug-in's controllers. OnSetup takes the angles of the outputs from the
// host, builds the engine and adds a master, in surround a pan angle, and controls for each input
// in a block of six indices, some of which stay empty where the layout has no use for them.
// EngineChange splits an index into input and control and calls the matching setter on the mixer
// directly, past CMixerTestFX, which itself handles processing and restarts.
inline namespace vxdsp {

namespace {
class CMixerTestFX final : public CBasicFX
{
public:
    // pfAngles leads into a vector that OnSetup drops on return, so it is good for the constructor
    // only.
    CMixerTestFX(float fFs, long lInputs, long lOutputs, long lMaxFrames, float* pfAngles)
        : CBasicFX(fFs, lInputs, lOutputs, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
          m_Mixer(m_ProcData, lInputs, lOutputs, pfAngles)
    {
        m_Mixer.Start();
    }
    void Reset() override { m_Mixer.Start(); }
    void TickleMemory() override { m_Mixer.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        Node_Processing(pInfo, m_ProcData, m_Mixer);
        return pInfo->m_lFrames;
    }

private:
    // Declared ahead of m_Mixer, which is built from it; the two may not change places.
    CProcData m_ProcData;

public:
    CMixer m_Mixer;
};

class CMixerTestShell final : public CPlugInShell
{
public:
    CMixerTestShell() : CPlugInShell("Mixer Test", "Mixer Test", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(325), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "for testing: level and place of each channel";
    }

    long OnSetup() override;
    tIOConfig const* const* GetIOConfigList() const override;
    // Index 0, the master and the pan angle make 3, then six follow per input: 15 for stereo.
    long GetNumControllers() const override { return 3 + kPerInput * NumChannelsForFormat(GetInputBusFormat(0)); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void OnTickleMemory() override { m_pFX->TickleMemory(); }
    void EngineChange(long lIndex, float fValue) override;

private:
    enum : long { kMaster = 1, kPanAngle, kFirstInput };
    // Offsets in the block of one input. The pan of the second input is at 3 + 6 * 1 + 3 = 12.
    enum : long { kName, kActivity, kGain, kPan, kDiversity, kLfeOnly, kPerInput };

    char const* Named(char const* pText, long lInput);

    std::unique_ptr<CMixerTestFX> m_pFX;
    // Each text has its own allocation, so the pointers given to the controllers stay good while
    // the vector grows.
    std::vector<std::unique_ptr<std::string>> m_vNames;
};
} // namespace

tIOConfig const* const* CMixerTestShell::GetIOConfigList() const
{
    static constexpr tIOConfig kConfigs[] = {
        Layout(3, kBusMono, kBusMono),        Layout(10, kBusStereo, kBusStereo),
        Layout(22, kBusStereo, kBusLCRS),     Layout(16, kBusStereo, kBusQuad),
        Layout(28, kBusStereo, kBus51),       Layout(34, kBusStereo, kBus61),
        Layout(40, kBusStereo, kBus71),       Layout(46, kBusStereo, kBusSDDS),
        Layout(52, kBusStereo, kBus71Legacy), Layout(23, kBusLCRS, kBusLCRS),
        Layout(17, kBusQuad, kBusQuad),       Layout(29, kBus51, kBus51),
        Layout(35, kBus61, kBus61),           Layout(41, kBus71, kBus71),
        Layout(47, kBusSDDS, kBusSDDS),       Layout(53, kBus71Legacy, kBus71Legacy),
        Layout(85, kBusQuad, kBusStereo),     Layout(86, kBus51, kBusStereo),
    };
    return kLayoutListOf<kConfigs>.data();
}

char const* CMixerTestShell::Named(char const* pText, long lInput)
{
    char const* pLabel = GetHost()->GetChannelName(GetInputBusFormat(0), lInput);
    m_vNames.push_back(
        std::make_unique<std::string>(std::string(pText) + " " + (pLabel ? pLabel : std::to_string(lInput + 1))));
    return m_vNames.back()->c_str();
}

long CMixerTestShell::OnSetup()
{
    const long lInputs = NumInputChannels(), lOutputs = NumOutputChannels();
    // Leaves before anything is cleared or built.
    if (lInputs < 1 || lOutputs < 1)
        return kErrLayout;
    m_vNames.clear();
    std::vector<float> vAngles;
    for (long c = 0; c < lOutputs; ++c)
        vAngles.push_back(GetHost()->GetChannelAngle(GetOutputBusFormat(0), c));
    m_pFX = std::make_unique<CMixerTestFX>(GetSampleRate(), lInputs, lOutputs, 512, vAngles.data());

    // Every control starts at 0: gains at 0 dB, pans in the middle, activity at its first entry,
    // Active.
    const auto Add = [&](long lIndex, auto pController) { AddController(int(lIndex), 0.0f, std::move(pController)); };
    const auto Scale = [&](char const* pName, char const* pUnit, float fMin, float fMax, long lPositions, bool bPlus,
                           char const* pFormat) {
        return std::make_unique<CCTRLLinear>(pName, nullptr, pUnit, fMin, fMax, lPositions, this, bPlus, pFormat, 0);
    };
    // The second test relies on the order of the enum: the formats from kBus51 on have to be those
    // with an LFE.
    const bool bSurround = lOutputs > 2, bLfe = GetOutputBusFormat(0) >= kBus51;
    Add(kMaster,
        std::make_unique<CCTRLLinear>("Master Gain", "Master", "dB", -96.0f, 24.0f, 1200, this, true, "%.1f", 0));
    if (bSurround)
        Add(kPanAngle, std::make_unique<CCTRLLinear>("Pan Angle", "Pan Angle", s_cStrDeg, 0.0f, 180.0f, 180, this,
                                                     false, "%.0f", 0));
    for (long n = 0; n < lInputs; ++n) {
        // The block keeps its six indices even if some are not added, so the arithmetic in
        // EngineChange is the same for every layout.
        const long lFirst = kFirstInput + kPerInput * n;
        Add(lFirst + kName, std::make_unique<CCTRLController>(Named("Input", n), this));
        Add(lFirst + kActivity,
            std::make_unique<CCTRLMenuToggle>(Named("Activity", n), nullptr, this, "Active", "Muted"));
        Add(lFirst + kGain, Scale(Named("Gain", n), "dB", -96.0f, 24.0f, 1200, true, "%.1f"));
        Add(lFirst + kPan, Scale(Named("Pan", n), "", -1.0f, 1.0f, 200, true, "%.2f"));
        if (bSurround)
            Add(lFirst + kDiversity, Scale(Named("Diversity", n), "", 0.0f, 1.0f, 100, false, "%.2f"));
        if (bSurround && bLfe)
            Add(lFirst + kLfeOnly, std::make_unique<CCTRLMenuOnOff>(Named("To LFE Only", n), nullptr, this));
    }
    ResetAllControllersToDefaultValue();
    return 0;
}

void CMixerTestShell::EngineChange(long lIndex, float fValue)
{
    CMixer& mixer = m_pFX->m_Mixer;
    // Index 12 gives (12 - 3) / 6 = input 1, and 9 % 6 = 3 is kPan. For indices 1 and 2 the
    // division rounds towards zero and gives input 0, so the branch for the inputs has to test
    // lIndex too.
    const long lInput = (lIndex - kFirstInput) / kPerInput;
    // The master takes a factor, so dB are converted here; SetLeveldB gets them as they are.
    if (lIndex == kMaster)
        mixer.SetMasterLevel(GainFromDb(fValue));
    else if (lIndex == kPanAngle)
        mixer.SetPanAngle(fValue);
    else if (lIndex >= kFirstInput && lInput < NumInputChannels())
        switch ((lIndex - kFirstInput) % kPerInput) {
        // The first entry of the menu is Active, so 0 means on.
        case kActivity: mixer.SetInputActivity(lInput, fValue == 0.0f); break;
        case kGain: mixer.SetLeveldB(lInput, fValue, false); break;
        case kPan: mixer.SetPan(lInput, fValue); break;
        case kDiversity: mixer.SetDiversity(lInput, fValue); break;
        case kLfeOnly: mixer.SetRouteToLfeOnly(lInput, fValue != 0.0f); break;
        // kName lands here: it only carries a text and has nothing to set.
        default: break;
        }
}
}

CPlugInShell* NewInstanceCMixerTestShell() { return new CMixerTestShell; }
