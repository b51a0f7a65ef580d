#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/spectral/LibFFT.h"
#include "framework/BasicFX.h"
#include "platform/HandOver.h"
#include <array>

inline namespace vxdsp {

// Adds test signals to a channel: a wave, random impulses, a constant, and a loop of partials of equal strength
class CFunctionGenerator : public CBasicFX
{
public:
    enum ELevel : int { // linear gains; all glide
        kSaw, kSine, kPulse, kSteps, // the wave's parts; steps are a random value for every period
        kInput, kRing, kOscillator,  // the input alone, the input times the wave, and the wave alone
        kPureSine,                   // 1: a pure sine takes the wave's place
        kOffset, kDirt, kNumLevels
    };
    struct TSettings
    {
        float m_fHz = 1000.0f;
        float m_fPulseWidth = 0.5f;
        std::array<float, kNumLevels> m_aLevels{};
        float m_fDirtMin = 0.0f, m_fDirtMax = 0.0f; // frames between two impulses
        float m_fDirtDecay = 1.0f;                  // share of its level that an impulse loses in each frame
    };
    struct TPartials
    {
        float m_fStartHz = 0.0f, m_fStopHz = 20000.0f;
        float m_fLevel = 0.0f;
        long m_lOrder = 12;                     // two to this power frames
        float m_fCrest = 1.0f, m_fPhase = 0.0f; // 0: all in phase, 1: spread over the loop; degrees
    };

    CFunctionGenerator(float fFs, long lChannels);

    void SetSettings(TSettings const& settings); // the audio thread
    void SetPartials(TPartials const& partials); // any thread, one at a time: computes the loop
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up

    static constexpr unsigned kMaxOrder = 16;
    struct TLoop
    {
        size_t m_uFrames = 1; // a power of two
        std::array<float, 1 << kMaxOrder> m_aSound{};
    };
    struct TWave // its parts in one frame
    {
        float m_fSaw, m_fSine, m_fPulse, m_fSteps;
    };
    TWave NextWave();
    float NextPulse(float fWrapBefore, float fWrapAfter);
    float NextSine();
    float NextDirt();
    void AddWave(float const* pIn, float* pOut, long lFrames);
    void AddPartials(float* pOut, long lFrames);

    TSettings m_Settings;
    std::array<CGlide, kNumLevels> m_aLevels;
    float m_fStep = 0.0f, m_fRotSin = 0.0f, m_fRotCos = 1.0f;
    // The wave runs from -1 to 1; saw and pulse come a frame late, so that their edges can be rounded
    float m_fPhase = 0.0f, m_fSaw = 0.0f, m_fPulse = 0.0f, m_fHeld = 0.0f;
    float m_fSin = 0.0f, m_fCos = 1.0f;
    float m_fDirt = 0.0f;
    long m_lDirtWait = 0;
    uint32_t m_uSteps = 0, m_uDirt = 0, m_uDirtTimes = 0;

    THandOver<TLoop> m_Loop;
    TLoop const* m_pLoop = nullptr; // the one that sounds; the next one waits until it has faded out
    CGlide m_LoopFade;
    size_t m_uLoopPos = 0;

    // Only for SetPartials
    CLibFFT m_FFT{ kMaxOrder };
    TLoop m_NewLoop;
    std::array<float, 1 << (kMaxOrder - 1)> m_aReal, m_aImag;
};
}
