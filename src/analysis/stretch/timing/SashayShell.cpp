/*
 * Connects the host with a CSashay: the controllers become a groove, a material and a grain size,
 * and the audio goes straight to the engine. OnSetup creates the engine; after that,
 * ControllerChange computes the settings anew from all controllers, also when the bypass is
 * switched. The latency depends on the material, so the host is told when that changes.
 */
#include "analysis/stretch/timing/Sashay.h"
#include "dsp/Units.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers
enum ESashayParam : int { kSwing = 1, kGrid, kAccent, kGrainSize, kMaterial, kNumParams };
enum EGrid : int { kSixteenths = 11, kEighths = 14 };
} // namespace

static constexpr TParamEntry kGrids[] = { { "1/8", kEighths }, { "1/16", kSixteenths } };
static constexpr TParamEntry kMaterials[] = { { "tonal" }, { "beat" } };

static constexpr TParamRow kParams[] = {
    // index      kind                name          short    unit  min  max positions preset format
    { kSwing,     EParamKind::Linear, "Swing",      nullptr, "%",  50,  75, 75,       50,    "%3.1f" },
    { kGrid,      EParamKind::Menu,   "Grid",       nullptr, "",   0,   0,  0,        kEighths, "%f", { .sharedMenu = kGrids } },
    { kAccent,    EParamKind::Linear, "Accent",     nullptr, "dB", -12, 12, 24,       0,     "%f" },
    { kGrainSize, EParamKind::Linear, "Grain Size", "GS",    "ms", 0,   20, 20,       0,     "%f", { .special = "Auto" } },
    { kMaterial,  EParamKind::Menu,   "Material",   "Mat",   "",   0,   0,  0,        0,     "%f", { .sharedMenu = kMaterials } },
};

namespace {
class CSashayShell final : public CPlugInShell
{
public:
    CSashayShell() : CPlugInShell("Sashay", "Ravuze", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(251), kHasEditor | kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "gives straight playing a swing";
    }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    // Before OnSetup there is no engine, so the answer is 0. Afterwards it is the latency of the
    // chosen material, even while the engine of the previous one is still fading out.
    long GetProcessDelay() override { return m_pFX ? m_pFX->Latency(CtrlValue(kMaterial) > 0.0f) : 0; }

    long OnSetup() override
    {
        // ControllerChange uses m_pFX without a test, so the engine has to exist before the
        // controllers are reset.
        m_pFX =
            std::make_unique<CSashay>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), this, GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        SetRegionGate(long(GetSampleRate())); // notes that swing come late: by up to a second in slow songs
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        if (lIndex != kMaterial)
            return;
        SetProcessDelayChanged();
        AutomationCallback(-1, kHintProcessDelay, -1, kSourceLibrary);
    }

    // While bypassed, it plays straight, with the same latency
    long OnSetBypass() override { return PlayStraight(); }
    long OnClrBypass() override { return PlayStraight(); }

    void ControllerChange(CCTRLController*) override
    {
        const float fAccent = CtrlValue(kAccent);
        TGroove groove;
        groove.m_dQuarters = CtrlValue(kGrid) == float(kSixteenths) ? 0.5 : 1.0;
        if (!GetBypass()) {
            // The percentage is the place of the second note in the pair: 50 gives a swing of 0,
            // straight; 75 gives 0.5, which puts the note at 0.5 + 0.25 = 0.75.
            groove.m_fSwing = 0.02f * CtrlValue(kSwing) - 1.0f;
            // The sign only chooses the note, which becomes louder either way: 6 dB adds about 1
            // to the gain of the first note, -6 dB the same to that of the second.
            groove.m_fAccent = GainFromDb(std::abs(fAccent)) - 1.0f;
            groove.m_bAccentSecond = fAccent < 0.0f;
        }
        m_pFX->SetBeat(CtrlValue(kMaterial) > 0.0f);
        m_pFX->SetGroove(groove);
        m_pFX->SetGrainSize(CtrlValue(kGrainSize));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    long PlayStraight()
    {
        ControllerChanged();
        return -1;
    }
    std::unique_ptr<CSashay> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCSashayShell() { return new CSashayShell; }
