// An effect that passes the input through, to try a host with
#include "framework/BasicFX.h"
#include "framework/PlugInShell.h"
#include "framework/ProcData.h"

// Pairs an engine that passes its input through with the shell that a host loads. The factory
// function creates the shell, and OnSetup then builds the engine for the current sample rate and
// channel count and adds the controllers. OnExecute, OnReset and OnTickleMemory hand over to that
// engine, so OnSetup must have run before them. Parameter changes don't reach the sound, because
// Coefficients is empty.
inline namespace vxdsp {

namespace {
class CEffectTemplateFX final : public CBasicFX
{
public:
    // The base and m_ProcData get the same rate and frame limit, but take them in opposite order.
    CEffectTemplateFX(float fFs, long lChannels, long lMaxFrames)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 1L)
    {}
    void Reset() override {}
    long OnProcess(TProcessInfo* pInfo) override
    {
        m_ProcData.BeginBlock(pInfo->m_lFrames, 0);
        Bypass(pInfo, -1);
        return pInfo->m_lFrames;
    }
    void Coefficients(long lParameter, float fValue) {}

private:
    CProcData m_ProcData;
};

// Counting starts at 1, so kNumParams is 4: one past the highest index, not the number of rows in
// kParams, which is 3.
enum EEffectTemplateParam : int { kGlobal = 1, kWhatever1, kWhatever2, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index     kind                 name          short         unit  min   max      positions preset
    { kGlobal,    EParamKind::Plain,  "Global",     "Global",     "",   0.0f, 0.0f,      0, 0.0f },
    { kWhatever1, EParamKind::Linear, "Whatever 1", "Whatever 1", "",   0.0f, 1.0f,    100, 0.0f },
    { kWhatever2, EParamKind::Log,    "Whatever 2", "Whatever 2", "",   1.0f, 1000.0f, 300, 0.0f, "%f", { .digits = -2 } },
};

namespace {
class CEffectTemplateShell final : public CPlugInShell
{
public:
    CEffectTemplateShell() : CPlugInShell("Dummy Effect", "Dummy", "Dummy Effect", 0)
    {
        SetPluginInfo(EPlugInID(350), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "for trying hosts: the sound passes unchanged";
    }

    long OnSetup() override
    {
        constexpr long kMaxFrames = 512;
        m_pFX = std::make_unique<CEffectTemplateFX>(GetSampleRate(), NumOutputChannels(), kMaxFrames);
        AddControllers(kParams);
        // Has to follow AddControllers, because it works on the controllers added so far.
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void OnTickleMemory() override { m_pFX->TickleMemory(); }
    long GetNumControllers() const override { return kNumParams; }

private:
    std::unique_ptr<CEffectTemplateFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCEffectTemplateShell() { return new CEffectTemplateShell; }
