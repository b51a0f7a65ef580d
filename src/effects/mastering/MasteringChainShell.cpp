// The mastering chains on their own, to try them
#include "dsp/Units.h"
#include "effects/mastering/MasteringChainFX.h"
#include "framework/PlugInShell.h"
#include "platform/MainLoop.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EMasteringChainParam : int { kModel = 2, kLevel, kNumParams };
} // namespace

// The menu must keep the order of AMMCDeviceType, as OnCatchUp casts its position to that type:
// position 4 is kGMLOn.
static constexpr TParamRow kParams[] = {
    // index  kind                name                   short                      unit  min  max positions preset
    { kModel, EParamKind::Menu,   "Select Analog Model", "Mastering Chain Profile", "",   0,   0,  0,        0, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Thermionic Silk On" }, { "Thermionic Silk Off" }, { "API Silk On" }, { "API Silk Off" },
                                                { "GML Silk On" }, { "GML Silk Off" } } } },
    { kLevel, EParamKind::Linear, "Output Level",        "Level",                   "dB", -24, 12, 36,       0 },
};

namespace {
class CAnalogModelingMasteringChainShell final : public CPlugInShell
{
public:
    CAnalogModelingMasteringChainShell() : CPlugInShell("MasteringChain", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(369), 0, s_pDynamicPath, nullptr);
        m_pWhat = "mastering chain with analog warmth";
    }
    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        // The effect has to exist before the controllers get their defaults, because EngineChange
        // uses m_pFX without a test.
        m_pFX = std::make_unique<CAnalogModelingMasteringChainFX>(GetSampleRate(), NumOutputChannels(), 512, 100.0f);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Zero until OnSetup has made the effect.
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetDelay() : 0; }
    void ControlChange(long lIndex) override
    {
        // Marks the change for OnCatchUp, which replaces the model outside the audio thread; the
        // level goes through EngineChange instead.
        if (lIndex == kModel)
            m_bModelChanged = true;
    }
    void EngineChange(long lIndex, float fValue) override
    {
        // The level comes in dB: 12 dB are a gain of about 3.98, -24 dB about 0.063.
        if (lIndex == kLevel)
            m_pFX->SetOutputGain(GainFromDb(fValue));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void OnCatchUp() override // the audio thread must not make or free models
    {
        // Exchange clears the mark before the menu is read, so a later change sets it again.
        if (m_bModelChanged.Exchange(false))
            m_pFX->SetModel(AMMCDeviceType(int(CtrlValue(kModel))));
        m_pFX->Idle();
    }

private:
    std::unique_ptr<CAnalogModelingMasteringChainFX> m_pFX;
    // True at first, so the first OnCatchUp replaces the constructor's choice by that of the menu.
    TShared<bool> m_bModelChanged{ true };
};
} // namespace
}

CPlugInShell* NewInstanceCAnalogModelingMasteringChainShell() { return new CAnalogModelingMasteringChainShell; }
