#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/spectral/LevelMeter.h"
#include "effects/dynamics/Limiter.h"
#include "effects/dynamics/LimiterMeters.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Limits by bending whole half-waves, the stretches between two zero crossings. Those that exceed full scale pass
// x / (1 + k |x|), which puts their peak at full scale and leaves the waveform alone near zero. Thanks to a look-ahead
// of 20 to 200 ms the peak is known before the half-wave plays.
class CAdLimit : public CBasicFX
{
public:
    struct TSettings
    {
        float m_fInputScale = 0.0f, m_fGain = 0.0f, m_fCeiling = 0.0f; // dB
        float m_fLookaheadMs;
        bool m_bTruePeak = false;
    };
    struct TLevels
    {
        // In dB: inputs (with m_fGain) and outputs are the highest since the last call, m_aPeak is GetShownPeak for
        // each channel
        float m_aInput[2] = { kNoLevel, kNoLevel }, m_aOutput[2] = { kNoLevel, kNoLevel };
        float m_aPeak[2] = { kNoLevel, kNoLevel };
        // Seconds since the last block; the look-ahead in seconds for the longest bent half-wave since the reset
        float m_fSecondsAgo, m_fOptimalOffset;
        unsigned long m_uValid;
    };

    // Throws std::logic_error above 2 channels
    CAdLimit(float fFs, long lChannels, long lMaxFrames, bool bTruePeakCapable);

    long GetProcessDelay() override { return m_lDelay; } // without the 10 ms that the true-peak limiter adds
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

    // On the audio thread. Answers kOutOfRange when a value was out of range and was clamped.
    long Coefficients(const TSettings& settings, float fFs);
    void SetDCRemoval(bool bOn) { m_bRemoveDC = bOn; }
    void SetMetersActive(bool bActive) { m_bMetersActive = bActive; }
    float GetOptimalOffset() const { return float(m_lLongestHalfWave) / m_fFs + 0.001f; }
    float GetShownPeak() const;      // dB by which the last half-waves exceeded full scale
    TLevels const* GetLevelsForUI(); // main thread, for one editor

    CSyncValues const* m_pSyncValues = nullptr;

private:
    static constexpr long kMaxChannels = 2;

    struct TChannel
    {
        CHistoryBuffer m_Signal, m_Bend; // m_Bend: the factor k of every sample
        CSoftGlide m_InputGlide, m_GainGlide, m_CeilingGlide;
        CDelayFade m_Delay;
        float m_fPeak = 0.0f, m_fLast = 0.0f; // peak of the present half-wave; the last sample
        long m_lAge = 0;                      // frames since the half-wave began
        float m_fBlockPeak = 0.0f;
        // m_fShownPeak is a gain, the levels are in dB; kNoLevel: no block since the editor took them
        TShared<float> m_fShownPeak{ 0.0f }, m_fInputLevel{ kNoLevel }, m_fOutputLevel{ kNoLevel };
        std::unique_ptr<CLimiter> m_pTruePeak;
        std::unique_ptr<CLevelMeter> m_pInputMeter, m_pOutputMeter;
    };
    void FindHalfWaves(TChannel& channel, const float* pSignal, float* pBend, long lFrames);
    void SwitchTruePeak();
    void FadeSwitch(TProcessInfo* pInfo);
    bool RemoveDC(float* const* ppIn, float* const* ppOut, long lFrames);
    void Post(long lEnd);

    CProcData m_ProcData;
    CBiquadChain m_HighPass;
    std::vector<TChannel> m_vChannels;
    CAlignedBuffer<float> m_Ramp, m_Old, m_aDry[kMaxChannels];
    const bool m_bTruePeakCapable;
    const float m_fGlide;
    const long m_lTruePeakDelay, m_lSwitchFade;

    float m_fInputScale = 1.0f, m_fGain = 1.0f, m_fCeiling = 1.0f;
    TShared<float> m_fGaindB{ 0.0f };
    TShared<bool> m_bTruePeak{ false }, m_bRemoveDC{ false }, m_bMetersActive{ true };
    TShared<long> m_lDelay{ 0 }, m_lLongestHalfWave{ 0 };
    // When the true-peak stage is switched, the output fades out and in again. Before it fades in, a new stage gets
    // 10 ms to fill its delay.
    bool m_bPlaysTruePeak = false;
    float m_fDCRemoval = 0.0f; // share of the high-passed signal, between 0 and 1 while it is switched
    long m_lFaded = 0, m_lFilling = 0;
    TLevels m_Levels{};
};
}
