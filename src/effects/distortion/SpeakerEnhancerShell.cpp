// Speaker Enhancer: corrects a small built-in loudspeaker and makes it louder. There is nothing to set.
#include "dsp/filters/BiquadChainFX.h"
#include "effects/dynamics/AdLimit.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// One filter of the correction, and one row of the table below. OnSetup passes the values on
// unchanged. m_fGaindB is the filter's own boost or cut, while m_fGain is a plain factor.
struct TSpeakerCorrection
{
    bool m_bActive;
    EBiquadType m_eType;
    float m_fHz, m_fQ, m_fAi, m_fBi, m_fGaindB, m_fGain;
};
} // namespace
// The factor in the first row, 0.5623413, is -5 dB. The peaks cut 4.5 dB at 4 kHz and 8 dB at 6
// kHz, and lift 4 and 5 dB further up. The two inactive rows still take up a place in the chain.
static constexpr TSpeakerCorrection kCorrection[] = {
    { true,  eBQHighPass1,  100.2f,   1.0f, 1.845f, 0.999f, 0.0f,  0.5623413f },
    { true,  eBQHighPass,   156.0f,   1.0f, 0.701f, 1.0f,   0.0f,  1.0f },
    { false, eBQHighPass,   1000.0f,  1.0f, 1.287f, 0.414f, 0.0f,  1.0f },
    { false, eBQHighPass,   1000.0f,  1.0f, 1.287f, 0.414f, 0.0f,  1.0f },
    { true,  eBQLowShelf2,  71.0f,    1.1f, 0.908f, 0.998f, 0.0f,  1.0f },
    { true,  eBQPeak,       4000.0f,  2.1f, 0.476f, 0.998f, -4.5f, 1.0f },
    { true,  eBQPeak,       6000.0f,  3.1f, 0.322f, 0.998f, -8.0f, 1.0f },
    { true,  eBQPeak,       8400.0f,  1.1f, 0.908f, 0.998f, 4.0f,  1.0f },
    { true,  eBQPeak,       14600.0f, 0.8f, 1.203f, 0.998f, 5.0f,  1.0f },
    { true,  eBQHighShelf2, 20000.0f, 0.1f, 1.008f, 0.01f,  0.0f,  1.0f },
    { true,  eBQLowPass,    18000.0f, 1.0f, 1.953f, 0.999f, 0.0f,  1.0f }, // the last four together: eighth order
    { true,  eBQLowPass,    18000.0f, 1.0f, 1.658f, 0.997f, 0.0f,  1.0f },
    { true,  eBQLowPass,    18000.0f, 1.0f, 1.112f, 0.998f, 0.0f,  1.0f },
    { true,  eBQLowPass,    18000.0f, 1.0f, 0.391f, 1.0f,   0.0f,  1.0f },
};
// Counted from the table, inactive rows included, so a new row needs no change elsewhere.
static constexpr int kBands = int(std::size(kCorrection));
static constexpr float kLookahead = 50.0f; // ms

namespace {
// The sound passes the filters of kCorrection, then a limiter that raises the level again. OnSetup
// does all the tuning, since there are no parameters to react to.
class CSpeakerEnhancerShell final : public CPlugInShell
{
public:
    CSpeakerEnhancerShell() : CPlugInShell("Speaker Enhancer", "Speaker Enhancer", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(272), kNotOffered | kHasEditor, s_pSpecialPath, nullptr);
        m_pWhat = "better sound from small speakers";
    }

    long GetNumControllers() const override { return 2; } // both places are empty
    // The limiter's lookahead in frames, 2400 at 48 kHz. OnSetup gives the limiter the same
    // constant; if the two differed, the reported latency would be wrong.
    long GetProcessDelay() override { return long(0.001f * kLookahead * m_fSampleRate); }

    long OnSetup() override
    {
        m_pCorrection = std::make_unique<CBiquadChainFX>(GetSampleRate(), NumInputChannels(), 512, kBands, false);
        CBiquadChain& chain = *m_pCorrection->GetChain();
        for (int b = 0; b < kBands; ++b) {
            const auto& band = kCorrection[b];
            chain.SetActive(-1, b, band.m_bActive, false);
            chain.SetType(-1, b, band.m_eType, false);
            chain.SetFrequency(-1, b, band.m_fHz, false);
            chain.SetQ(-1, b, band.m_fQ, -3.0f, false);
            chain.SetAiBi(-1, b, band.m_fAi, band.m_fBi, false);
            chain.SetGaindB(-1, b, band.m_fGaindB, false);
            // The last of the band's calls and the only one to pass true, once its other values
            // are set. A further setter belongs above it.
            chain.SetGain(-1, b, band.m_fGain, true);
        }
        m_pLimiter = std::make_unique<CAdLimit>(GetSampleRate(), NumInputChannels(), GetMaxFrames(), false);
        m_pLimiter->Coefficients({ .m_fGain = 6.0f, .m_fCeiling = -0.1f, .m_fLookaheadMs = kLookahead },
                                 GetSampleRate());
        m_pLimiter->SetDCRemoval(true);
        m_pLimiter->SetMetersActive(false);
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pCorrection->Process(pInfo);
        // The correction has written to the outputs, so the limiter takes them as its inputs too.
        // It has to come second: the filters' boosts would otherwise lift the sound above the
        // ceiling again.
        TProcessInfo inPlace(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
        m_pLimiter->Process(&inPlace);
    }
    void OnReset() override
    {
        // Both carry sound over from earlier blocks, the filters in their states and the limiter
        // in its lookahead.
        m_pCorrection->Reset();
        m_pLimiter->Reset();
    }

private:
    std::unique_ptr<CBiquadChainFX> m_pCorrection;
    std::unique_ptr<CAdLimit> m_pLimiter;
};
} // namespace
}

CPlugInShell* NewInstanceCSpeakerEnhancerShell() { return new CSpeakerEnhancerShell; }
