#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/spectral/LevelMeter.h"
#include "effects/dynamics/Limiter.h"
#include "effects/dynamics/LimiterMeters.h"
#include "framework/BasicFX.h"

// Limits by bending whole half-waves: each between two zero crossings that exceeds full scale passes x / (1 + k |x|),
// which puts its peak at full scale and leaves the waveform alone near zero. A look-ahead of 20 to 200 ms knows the
// peak in time.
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
        // In dB, the highest since the last call
        float m_aInput[2] = { kNoLevel, kNoLevel }, m_aOutput[2] = { kNoLevel, kNoLevel };
        float m_aPeak[2] = { kNoLevel, kNoLevel };
        // Since the last block; the look-ahead in seconds that knows all half-waves
        float m_fSecondsAgo, m_fOptimalOffset;
        unsigned long m_uValid;
    };

    // Throws std::logic_error above 2 channels
    CAdLimit(float fFs, long lChannels, long lMaxFrames, bool bTruePeakCapable);

    long GetProcessDelay() override { return m_lDelay; } // with true peaks, 10 ms more come from their limiter
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

    // On the audio thread. kOutOfRange when a value was out of range and was clamped
    long Coefficients(const TSettings& settings, float fFs);
    void SetDCRemoval(bool bOn) { m_bRemoveDC = bOn; }
    void SetMetersActive(bool bActive) { m_bMetersActive = bActive; }
    long RegionGate() { return GetProcessDelay(); }
    float GetOptimalOffset() const { return float(m_lLongestHalfWave) / m_fFs + 0.001f; }
    float GetShownPeak() const;      // dB above full scale of the last half-waves
    TLevels const* GetLevelsForUI(); // main thread, for one editor

    CSyncValues const* m_pSyncValues = nullptr;

private:
    static constexpr long kMaxChannels = 2;

    struct TChannel
    {
        CHistoryBuffer m_Signal, m_Bend; // the factor k of every sample
        CSoftGlide m_InputGlide, m_GainGlide, m_CeilingGlide;
        CDelayFade m_Delay;
        float m_fPeak = 0.0f, m_fLast = 0.0f; // of the half-wave at hand; the last sample
        long m_lAge = 0;                      // frames since it began
        float m_fBlockPeak = 0.0f;
        // In dB; none since the editor took them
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
    // Switching the true-peak stage: out, 10 ms until its delay is filled, and in again
    bool m_bPlaysTruePeak = false;
    float m_fDCRemoval = 0.0f; // share of the high pass, while it is switched
    long m_lFaded = 0, m_lFilling = 0;
    TLevels m_Levels{};
};
