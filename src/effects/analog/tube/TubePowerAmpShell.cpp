// The tube power amplifier with the settings of its stages, to try it in a host
#include "dsp/glide/Glide.h"
#include "effects/analog/tube/TubePowerAmpFX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
enum ETubePowerAmpParam : long {
    // The numbering starts at 1 and index 0 is counted too, so kNumParams is 10 for nine
    // parameters.
    kDrive = 1, kInterstage, kBias, kPhaseSplitter, kPowerStage, kBiasInjection, kBiasOffset, kBiasScale, kPostDrive,
    kNumParams
};
} // namespace

// The order must be that of eMode, since the menu's value is cast to it unchanged.
static constexpr TParamEntry kModes[] = { { "off" }, { "eV1" }, { "eV2" }, { "eV3" } };

// A bias above 1 means automatic: for an eV1 power stage the top value of 1.01 becomes a bias of 1
// that follows the level.
static constexpr TParamRow kParams[] = {
    // index         kind                 name              short        unit  min    max    steps default format
    { kDrive,         EParamKind::Linear,  "Drive",          "Drive",     "dB",  -90,  12,    510,  0,      "%f" },
    { kInterstage,    EParamKind::Linear,  "Interstage",     "InSr",      "",    0,    10,    100,  2,      "%f" },
    { kBias,          EParamKind::Linear,  "Bias",           "Bias\t",    "",    0,    1.01f, 101,  1.01f,  "%f", { .special = "Auto", .specialValue = 1.01f } },
    { kPhaseSplitter, EParamKind::Menu,    "Phase Splitter", "PhaSp",     "",    0,    0,     0,    1,      "%f", { .softMute = true, .sharedMenu = kModes } },
    { kPowerStage,    EParamKind::Menu,    "Power Stage",    "PowSt",     "",    0,    0,     0,    1,      "%f", { .softMute = true, .sharedMenu = kModes } },
    { kBiasInjection, EParamKind::Linear,  "Bias Injection", "BiInj",     "",    0,    5,     500,  0.5f,   "%f" },
    { kBiasOffset,    EParamKind::Linear,  "Bias Offset",    "Bias",      "",    -1,   1,     1000, 0.75f,  "%f" },
    { kBiasScale,     EParamKind::Linear,  "Bias Scale",     "Bias",      "",    0,    1,     1000, 0.25f,  "%f" },
    { kPostDrive,     EParamKind::Linear,  "Post Drive",     "PostDrive", "dB",  -20,  12,    320,  0,      "%f" },
};

namespace {
class CTubePowerAmpShell final : public CPlugInShell
{
public:
    CTubePowerAmpShell() : CPlugInShell("Tube Power Amp", "Tube Power Amp", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(332), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "distortion of a tube power amp";
    }

    long OnSetup() override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->Process(pInfo);
        // One ramp serves all channels of the block, so that they fade alike.
        const TRamp level = m_Level.Next(pInfo->m_lFrames);
        for (long c = 0; c < NumOutputChannels(); ++c)
            level.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    }
    void OnReset() override
    {
        m_pFX->Reset();
        m_Level.Jump();
    }
    // Before OnSetup has made the amplifier the delay is 0.
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }
    long GetNumControllers() const override { return kNumParams; }

private:
    void SetStages();

    std::unique_ptr<CTubePowerAmpFX> m_pFX;
    CGlide m_Level;
    int m_iSplitter = 1, m_iPower = 1;
};
} // namespace

long CTubePowerAmpShell::OnSetup()
{
    // The amplifier has a single channel count for both sides, so unequal counts are refused
    // before anything is built.
    if (NumInputChannels() != NumOutputChannels())
        return kErrChannelCounts;
    m_pFX = std::make_unique<CTubePowerAmpFX>(GetSampleRate(), NumInputChannels(), GetMaxFrames(), 4, 7);
    // Assigned before SetStages runs, or this would overwrite the gain of 0 that it sets.
    m_Level = CGlide(CGlide::Frames(10.0f, GetSampleRate()), 1.0f);
    // The operating points of all combinations, so that none begins with a thump
    for (m_iSplitter = 0; m_iSplitter < 4; ++m_iSplitter)
        for (m_iPower = 0; m_iPower < 4; ++m_iPower)
            SetStages();
    // Controllers get their values only now, because EngineChange uses m_pFX without a check.
    AddControllers(kParams);
    ResetAllControllersToDefaultValue();
    return 0;
}

// Changes the modes, the output at rest and the stages' states together. The modes come first; the
// recall then changes the output at rest, and the reset behind it loads the states. Without the
// reset the old capacitor voltages would run on into the new modes.
void CTubePowerAmpShell::SetStages()
{
    CTubePowerAmp& amp = m_pFX->Amp();
    amp.SetPhaseSplitter(CTubePowerAmp::eMode(m_iSplitter));
    amp.SetPowerStage(CTubePowerAmp::eMode(m_iPower));
    // For modes 0 to 3 each pair has its own key from 1 to 16: splitter 2 with power 1 gives 1 + 8
    // + 1 = 10.
    amp.RecallResetValues(1 + 4 * m_iSplitter + m_iPower);
    amp.Reset();          // the output is muted now
    m_Level.JumpTo(0.0f); // and fades in after this
}

void CTubePowerAmpShell::EngineChange(long lIndex, float fValue)
{
    CTubePowerAmp& amp = m_pFX->Amp();
    switch (lIndex) {
    case kDrive: amp.SetDrive(fValue); break;
    case kInterstage: amp.SetInterstageDrive(fValue); break;
    case kBias: amp.SetBias(fValue); break;
    case kPhaseSplitter:
        m_iSplitter = int(fValue);
        SetStages();
        break;
    case kPowerStage:
        m_iPower = int(fValue);
        SetStages();
        break;
    case kBiasInjection: amp.SetBiasInjection(fValue); break;
    // The control's default of 0.75 stands for an offset of 0, so its range from -1 to 1 reaches
    // the amplifier as -1.75 to 0.25.
    case kBiasOffset: amp.SetBiasOffset(fValue - 0.75f); break;
    case kBiasScale: amp.SetBiasScale(fValue); break;
    case kPostDrive: amp.SetPostDrive(fValue); break;
    }
}
}

// The caller owns the new shell.
CPlugInShell* NewInstanceCTubePowerAmpShell() { return new CTubePowerAmpShell; }
