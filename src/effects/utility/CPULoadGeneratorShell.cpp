// CPULoadGenerator: keeps the audio thread busy for a share of each block's time, to see how a host takes it. Only the
// method "Absolute" does.
#include "framework/PlugInShell.h"
#include "platform/Clocks.h"
#include "platform/Preferences.h"
#include <algorithm>

// Passes the sound through unchanged, then spins on a monotonic clock until a chosen share of the
// block's duration is over. ControllerChange turns the controls into that share, and OnExecute
// reads nothing but m_dShare, which is 0 and costs no waiting until then. The constructor marks
// the plug-in kNotOffered unless its preference both exists and is true.
inline namespace vxdsp {

namespace {
enum ELoadParam : int { kMethod = 1, kProcessing, kCoarse, kFine, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index        kind                name          short   unit min max positions preset format
    { kMethod,     EParamKind::Menu,   "Method",     "Mthd", "",  0,  0,  0,   0, "%f", { .menu = { { "Relative" }, { "Absolute" } } } },
    { kProcessing, EParamKind::Menu,   "Processing", "Prcs", "",  0,  0,  0,   0, "%f", { .menu = { { "Alway" }, { "Only on input" } } } },
    { kCoarse,     EParamKind::Linear, "Coarse",     "Crse", "",  0,  1,  100, 0, "%.2f" },
    { kFine,       EParamKind::Linear, "Fine",       "Fin",  "",  0,  1,  100, 0, "%.2f" },
};

namespace {
class CCPULoadGeneratorShell final : public CPlugInShell
{
public:
    CCPULoadGeneratorShell() : CPlugInShell("CPULoadGenerator", "CPULoad", nullptr, 0)
    {
        bool bExists = false;
        const bool bOffered = PrefsGetBool("CPULoadGenerator", bExists) && bExists;
        SetPluginInfo(EPlugInID(316), bOffered ? 0L : long(kNotOffered), s_pUtilityPath, nullptr);
        m_pWhat = "for testing: keeps the processor busy";
    }

    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kProcessing)
            SetNeedPermanentProcess(CtrlValue(kProcessing) == 0.0f);
    }
    void ControllerChange(CCTRLController*) override
    {
        // Coarse 0.5 and Fine 0.25 make 0.5 + 0.0025 = 0.5025 of a block. Both at 1 make 1.01,
        // slightly more than the time there is.
        m_dShare = CtrlValue(kMethod) == 0.0f ? 0.0 : double(CtrlValue(kCoarse)) + 0.01 * double(CtrlValue(kFine));
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // The end is fixed before the copying, so the copy counts towards the share. With a share
        // of 0.5, a block of 480 frames at 48000 Hz lasts 10 ms and the wait ends 5 ms after this
        // line.
        const double dEnd = RealMonotonicSeconds() + m_dShare * double(pInfo->m_lFrames) / double(m_fSampleRate);
        // Input and output may be the same buffer, and then there is nothing to copy.
        for (long c = 0; c < NumOutputChannels(); ++c)
            if (pInfo->m_ppInputs[c] != pInfo->m_ppOutputs[c])
                std::copy_n(pInfo->m_ppInputs[c], pInfo->m_lFrames, pInfo->m_ppOutputs[c]);
        while (m_dShare > 0.0 && RealMonotonicSeconds() < dEnd) {
        }
    }
    void OnReset() override {}

private:
    double m_dShare = 0.0; // of a block's duration
};
} // namespace
}

CPlugInShell* NewInstanceCCPULoadGeneratorShell() { return new CCPULoadGeneratorShell; }
