#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "dsp/blocks/mixing/DryMixer.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/OnePole.h"
#include "effects/mixing/DirectionMixer.h"
#include "effects/reverb/convolution/ResponseLoader.h"

inline namespace vxdsp {

// Convolves the inputs with a response and puts the result through an equaliser, a stereo spread and a pre-delay. A new
// response is made on another thread while the old one plays on; then they cross-fade.
class CConvReverb final : public CBasicFX
{
public:
    struct TSettings // gains are linear
    {
        float m_fDry = 1.0f, m_fWet = 1.0f, m_fCenter = 1.0f;
        // Balances, except of C and LFE: 0 only rear or bottom, 1 only front or top
        float m_fFront = 0.5f, m_fTop = 0.5f;
        float m_fPreDelay = 0.0f;            // ms
        float m_fCrossfeed = 1.0f;           // 1: stereo as it is, 0.5: mono, 0: sides swapped
        float m_fLFE = 0.0f;                 // gain of the LFE input into the other inputs
        bool m_bLoudness = false;            // all responses equally loud
        bool m_bCompensate = false;          // the dry sound is delayed like the reverb
        long m_lDivisor = 1;                 // of the response's sample rate
        CDirectionMixer::TSettings m_Spread; // for stereo
    };
    enum EBand : int { kLowCut, kLowShelf, kLowMid, kHighMid, kHighShelf, kHighCut, kNumBands };

    CConvReverb(TReverbSpeakers const& speakers, TAudioBusFormat eFormat, float fFs, CResponseLoader& loader);
    ~CConvReverb() override;

    void Set(TSettings const& settings);
    void SetPreDelay(float fMs);
    static long DelayAt(float fFs, TSettings const& settings, bool bStereo);
    CBiquadChain& GetEQ() { return m_EQ; } // its setters may be called on any thread
    void SetOffline(bool bOffline);        // any thread

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void TickleMemory() override;

private:
    static constexpr long kFrames = CConvolverBank::kMaxFrames;
    static constexpr float kLongestPreDelay = 4.0f; // s: a half note at 30 bpm
    using TBank = CResponseLoader::TBank;
    struct TInput
    {
        TInput(float fFs, long lLongestDelay);
        COnePole m_HighPass;
        CFadingDelay m_DryDelay;
        alignas(64) float m_aIn[kFrames], m_aNew[kFrames], m_aDry[kFrames];
    };
    struct TOutput
    {
        explicit TOutput(float fFs);
        CGlide m_Level;
        CFadingDelay m_PreDelay;
        alignas(64) float m_aWet[kFrames], m_aOld[kFrames];
    };

    float LevelOf(int iSpeaker, TSettings const& s) const;
    void TakeResponse();
    void Condition(TProcessInfo const* pInfo, long lFrames);
    void Convolve(long lFrames);

    const TReverbSpeakers m_Speakers;
    CResponseLoader& m_Loader;
    CProcData m_ProcData;
    std::vector<std::unique_ptr<TInput>> m_vInputs;
    std::vector<std::unique_ptr<TOutput>> m_vOutputs;
    std::vector<float*> m_vpIn, m_vpNew, m_vpWet, m_vpOld;
    long m_lLFE; // the input; -1: none
    TRamp m_HighPassWeight;
    CGlide m_Crossfeed, m_LFE, m_Loudness;
    CGlide m_NewShare, m_NewInput; // a new response's share against the old one, and gain of its input
    CBiquadChain m_EQ;
    std::unique_ptr<CDirectionMixer> m_pSpread; // for stereo
    CDryMixer m_DryMixer;
    const bool m_bKeepsLows;
    bool m_bFresh = true; // nothing was heard yet
    TShared<bool> m_bRestart{ false };
};
}
