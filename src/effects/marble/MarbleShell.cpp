/*
 * Offers a plug-in with three controls around a processor that lets the sound through. The factory
 * function creates the shell, OnSetup builds the processor before the controls are added, and
 * OnExecute hands over the blocks. No control value goes from the shell to the processor.
 */
#include "framework/BasicFX.h"
#include "framework/PlugInShell.h"
#include "params/ParamTable.h"

inline namespace vxdsp {

namespace {
// Only the controls are there: the sound passes unchanged
class MarbleFX final : public CBasicFX
{
public:
    MarbleFX(float fFs, long lChannels, long lMaxFrames) : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames) {}
    void Reset() override {}
    long OnProcess(TProcessInfo* pInfo) override
    {
        Bypass(pInfo, -1);
        return pInfo->m_lFrames;
    }
};

// Indices start at 1, so kNumParams is 4 for three rows: one past the highest index, not the
// number of rows. GetNumControllers answers this 4.
enum EMarbleParam : int { kGlobal = 1, kWhatever1, kWhatever2, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index      kind                name          short         unit  min   max      positions preset
    { kGlobal,    EParamKind::Plain,  "Global",     "Global",     "",   0.0f, 0.0f,    0,        0.0f },
    { kWhatever1, EParamKind::Linear, "Whatever 1", "Whatever 1", "",   0.0f, 1.0f,    100,      0.0f },
    { kWhatever2, EParamKind::Log,    "Whatever 2", "Whatever 2", "",   1.0f, 1000.0f, 300,      0.0f, "%f", { .digits = -2 } },
};

namespace {
class MarbleShell final : public CPlugInShell
{
public:
    MarbleShell() : CPlugInShell("Marble", "Marble", "Marble", 0)
    {
        SetPluginInfo(EPlugInID(322), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "controls only: the sound passes unchanged";
    }

    long OnSetup() override
    {
        m_pFX = std::make_unique<MarbleFX>(GetSampleRate(), NumOutputChannels(), 512);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    long GetNumControllers() const override { return kNumParams; }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    // There is nothing to clear, since MarbleFX adds no state and its own Reset is empty as well.
    void OnReset() override {}

private:
    std::unique_ptr<MarbleFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceMarbleShell() { return new MarbleShell; }
