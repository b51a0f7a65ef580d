/*
 * Runs one CDithering per output channel, so that each has its own noise position and error
 * history. OnExecute turns a channel's floats into 32-bit integers in a shared buffer, dithers
 * them in place and turns them back. ControlChange keeps the two menus on combinations that the
 * dither takes, and ControllerChange passes depth, mode and sample rate to every channel.
 */
#include "effects/mastering/Dithering.h"
#include "effects/metering/MeterShell.h"
#include "params/CTRLMenu.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EDitherParam : int { kMode = 1, kDepth, kNumParams };
} // namespace

// The menu values go unchanged to CDithering::Mode, so the mode values have to match its EType,
// and the depths are real bit counts.
static constexpr TParamRow kParams[] = {
    // index  kind              name         short        unit min max positions preset
    { kMode,  EParamKind::Menu, "Mode",      "Mode",      "",  0,  0,  0,        4, "%f",
        { .menu = { { "POWr #1", 1 }, { "POWr #2", 2 }, { "POWr #3", 3 }, { "Apogee UV22 HR", 4 } } } },
    { kDepth, EParamKind::Menu, "Bit Depth", "Bit Depth", "",  0,  0,  0,        16, "%f",
        { .menu = { { "8", 8 }, { "16", 16 }, { "24", 24 } } } },
};

namespace {
class CDitherShell final : public CPlugInShell
{
public:
    CDitherShell() : CPlugInShell("Dither", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(184), 0, s_pSpecialPath, nullptr);
        m_pWhat = "dither: fewer bits without harshness";
    }
    tIOConfig const* const* GetIOConfigList() const override
    {
        // The returned pointer carries no length, so the null entry has to stay last; static
        // storage keeps the list valid after the return.
        static constexpr tIOConfig const* kLayouts[] = { &kThroughMono, &kThroughStereo, &kThroughQuad, &kThroughLCRS,
                                                         &kThrough51,   &kThrough61,     &kThrough71,   &kThroughSDDS,
                                                         &kThrough512,  &kThrough514,    &kThrough712,  &kThrough714,
                                                         &kThrough716,  nullptr };
        return kLayouts;
    }
    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        // Cleared first, so that a second setup does not add to the old channels. The dithers are
        // made before the defaults are set, since ControllerChange only reaches those in the
        // vector.
        m_vDithers.clear();
        for (int c = 0; c < int(NumOutputChannels()); ++c)
            m_vDithers.emplace_back(c);
        m_Words.Allocate(size_t(GetMaxFrames()));
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // kHighNoise is only made for 16 bits
    void ControlChange(long) override
    {
        auto* const pMode = static_cast<CCTRLMenu*>(GetController(kMode));
        auto* const pDepth = static_cast<CCTRLMenu*>(GetController(kDepth));
        if (!pMode || !pDepth)
            return;
        const bool bHigh = CtrlValue(kMode) == float(CDithering::kHighNoise);
        // Selection numbers count menu rows from 0: row 3 is kHighNoise, and rows 0 and 2 are 8
        // and 24 bits.
        pMode->EnableSelection(3, CtrlValue(kDepth) == 16.0f, true);
        pDepth->EnableSelection(0, !bHigh, true);
        pDepth->EnableSelection(2, !bHigh, true);
        if (bHigh && CtrlValue(kDepth) != 16.0f)
            pDepth->SetValue(16.0f);
    }
    void ControllerChange(C*) override
    {
        for (CDithering& dither : m_vDithers)
            dither.Mode(int(CtrlValue(kDepth)), int(CtrlValue(kMode)), int(GetSampleRate()));
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        for (size_t c = 0; c < m_vDithers.size(); ++c) {
            const float* const pIn = pInfo->m_ppInputs[c];
            float* const pOut = pInfo->m_ppOutputs[c];
            // The upper limit is just below 1, because 1 would become 2147483648, one more than an
            // int holds; 0.99999988 becomes 2147483392. -1 fits exactly.
            for (long i = 0; i < pInfo->m_lFrames; ++i) // NaN becomes silence
                m_Words[i] = int(2147483648.0f * (pIn[i] > -1.0f    ? std::min(pIn[i], 0.99999988f)
                                                  : pIn[i] <= -1.0f ? -1.0f
                                                                    : 0.0f));
            m_vDithers[c].Process(m_Words.data(), m_Words.data(), int(pInfo->m_lFrames), 1);
            // This conversion is exact, as the dithered words have at most 24 significant bits and
            // a float holds 24.
            for (long i = 0; i < pInfo->m_lFrames; ++i)
                pOut[i] = float(m_Words[i]) * (1.0f / 2147483648.0f);
        }
    }
    void OnReset() override
    {
        for (CDithering& dither : m_vDithers)
            dither.Reset();
    }

private:
    std::vector<CDithering> m_vDithers;
    CAlignedBuffer<int> m_Words;
};
} // namespace
}

CPlugInShell* NewInstanceCDitherShell() { return new CDitherShell; }
