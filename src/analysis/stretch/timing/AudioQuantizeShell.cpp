/*
 * Wraps CAudioQuantizeFX as a plug-in with two settings for the user, an intensity and a note
 * grid. OnSetup creates the effect before the controllers, since ControllerChange passes their
 * values on to it. Audio and resets go straight through.
 */
#include "analysis/stretch/timing/AudioQuantize.h"
#include "framework/PlugInShell.h"
#include "params/MenuOf.h"

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers
enum EQuantizeParam : int { kVersion = 1, kIntensity, kGrid, kNumParams };
} // namespace

// The order is that of the menu, and kGrid holds the position in it: the preset 2 is "1/ 8".
static constexpr struct
{
    char const* m_pName;
    int m_iDivision;
} kNotes[] = { { "1/16", 16 }, { "1/12", 12 }, { "1/ 8", 8 }, { "1/ 4", 4 } };

static constexpr TParamRow kParams[] = {
    // index      kind                name               short           unit min max  positions preset format
    { kVersion,   EParamKind::Plain,  "ET Version 1.84", nullptr,        "",  0,  0,   0,   0,   "",   { .flags = CCTRLController::kFlagsInternal } },
    { kIntensity, EParamKind::Linear, "Intensity",       "Intens",       "%", 0,  100, 100, 100, "%f", { .flags = CCTRLController::kFlagTakenOver } },
    { kGrid,      EParamKind::Menu,   "Note Grid",       "Q 16/12/8/4",  " ", 0,  0,   0,   2,   "%f", { .flags = CCTRLController::kFlagTakenOver, .sharedMenu = kMenuOf<kNotes> } },
};

namespace {
class CAudioQuantizeShell final : public CPlugInShell
{
public:
    CAudioQuantizeShell() : CPlugInShell("Zerevid Edorud", "Zerevid Edorud", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(247), kNotOffered, s_pSpecialPath, nullptr);
        m_pWhat = "quantizes a recording: tightens its timing";
    }
    long GetNumControllers() const override { return kNumParams; }
    // Taken from the sample rate and not from m_pFX, so that it can be told before OnSetup has
    // run. It must equal m_lDelay of the effect.
    long GetProcessDelay() override { return long(GetSampleRate()); }
    unsigned GetPeculiarities() const override { return kEarlyMonitor; } // while the song stands

    long OnSetup() override
    {
        m_pFX = std::make_unique<CAudioQuantizeFX>(GetSampleRate(), NumOutputChannels(), GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        // The effect has output buffers for two channels and no more.
        return NumOutputChannels() > 2 ? long(kErrLayout) : 0L;
    }
    void ControllerChange(CCTRLController*) override
    {
        // Both settings go together, whichever has changed, because strength and grid each depend
        // on both.
        m_pFX->SetGrid(CtrlValue(kIntensity), kNotes[std::clamp(int(CtrlValue(kGrid)), 0, 3)].m_iDivision);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CAudioQuantizeFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCAudioQuantizeShell() { return new CAudioQuantizeShell; }
