// Two bands of a channel strip, to try it; its other knobs do nothing
#include "dsp/filters/BiquadChainFX.h"
#include "effects/dynamics/SideChainLayouts.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
enum EChannelStripParam : int { kLevel = 1, kHigh, kLow, kPeakReduction, kGain, kNumParams };
} // namespace

// High and Low are in dB, since EngineChange passes their values to SetGaindB as they are.
static constexpr TParamRow kParams[] = {
    // index          kind                name              short      unit min max positions preset format
    { kLevel,         EParamKind::Linear, "Level",          "Level",   "",  0,  10, 100,      0,     "%.1f" },
    { kHigh,          EParamKind::Linear, "High",           "High",    "",  -9, 9,  12,       0,     "%.1f" },
    { kLow,           EParamKind::Linear, "Low",            "Low",     "",  -9, 9,  12,       0,     "%.1f" },
    { kPeakReduction, EParamKind::Linear, "Peak Reduction", "PeakRed", "",  0,  10, 100,      0,     "%.1f" },
    { kGain,          EParamKind::Linear, "Gain",           "Gain",    "",  0,  10, 100,      0,     "%.1f" },
};

namespace {
// Type and frequency of both bands are fixed in OnSetup; only their gains follow the controls.
class CChannelStripUADShell final : public CPlugInShell
{
public:
    CChannelStripUADShell() : CPlugInShell("ChannelStrip UAD LA610", "UAD610", "UAD610", 0)
    {
        SetPluginInfo(EPlugInID(371), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "equalizer with bass and treble";
    }
    tIOConfig const* const* GetIOConfigList() const override { return kSideChainLayouts; }
    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        // Made before the controls, since EngineChange uses m_pFX without a test.
        m_pFX = std::make_unique<CBiquadChainFX>(GetSampleRate(), NumOutputChannels(), 512, 2, false);
        CBiquadChain& chain = *m_pFX->GetChain();
        // Band 0 is the low one at 200 Hz, band 1 the high one at 2000 Hz, and EngineChange relies
        // on this order. Both are peak filters, so their effect fades again towards the ends of
        // the spectrum, unlike that of shelves.
        for (int b : { 0, 1 }) {
            chain.SetType(-1, b, eBQPeak, false);
            chain.SetFrequency(-1, b, b ? 2000.0f : 200.0f, true);
            // A new gain is reached over 20 ms, not in one jump that could click.
            chain.SetGlideTime(-1, b, 20.0f);
        }
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override
    {
        // The comparison also gives the band number: 1 for kHigh, 0 for kLow. Without the test,
        // the other controls would change band 0.
        if (lIndex == kHigh || lIndex == kLow)
            m_pFX->GetChain()->SetGaindB(-1, lIndex == kHigh, fValue, true);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CBiquadChainFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCChannelStripUADShell() { return new CChannelStripUADShell; }
