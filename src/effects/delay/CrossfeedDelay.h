#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include <vector>

inline namespace vxdsp {

// Two to eight delays that feed themselves and each other. The inputs are panned onto the delays. The delays and the
// dry inputs are panned onto the outputs, which may be the inputs' buffers. Everything belongs to the audio thread; a
// new delay cross-fades.
class CCrossfeedDelay : public CGen
{
public:
    enum ETimeUnit : long { kMilliseconds, kTempoA, kTempoB }; // tempo: factors of SetTempoData's durations

    // lLongest: samples. Angles: the speakers' azimuths in degrees, above 360 for an LFE; null where there is only left
    // and right.
    CCrossfeedDelay(CProcData& procData, long lLongest, long lDelays, const float* pfDelayAngles, long lInputs,
                    const float* pfInputAngles, long lOutputs, const float* pfOutputAngles);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lInput, float* pBuffer) override;
    void SetOutput(long lOutput, float* pBuffer) override;
    void Reset() override { m_bReset = true; } // the next block starts with silence, at the delays that are set
    using CGen::Process;
    void Process() override;
    // Process in parts, between which feedback and filters may change
    void Begin();
    void ProcessTo(long lFrame); // a frame of the current block
    void End() { m_OutMixer.Process(); }

    void SetDry(float fLevel);
    void AddToOutputs() // only the delays; what the outputs hold stays
    {
        SetDry(0.0f);
        m_OutMixer.SetImposeLevel(1.0f);
    }
    void SetWet(float fLevel) { m_fWet = fLevel; }
    void SetInputBalance(float fBalance); // -1 all into the left delay, 1 all into the right one
    void SetStereoBase(float fWidth);     // 1: the delays sound from where they stand, 0: from the middle
    void SetTempoData(float fMsA, float fMsB);
    void SetDelayTimeBase(float fTime, long lUnit); // all delays
    void SetDelayChannelTimeBase(long lDelay, float fTime, long lUnit);
    void SetDelayTimeScale(long lDelay, float fScale);
    void SetFeedback(long lFrom, long lTo, float fGain);
    void SetFeedbackLPFreq(float fHz) { SetFilter(kLowPass, fHz); } // 0: off
    void SetFeedbackHPFreq(float fHz) { SetFilter(kHighPass, fHz); }
    void UseLegacySurroundLevelMode(bool bLegacy);

private:
    enum EFilter { kLowPass, kHighPass };

    struct TDelay
    {
        TDelay(long lLongest, long lFadeFrames) : m_Line(lLongest, lFadeFrames) {}
        CFadingDelay m_Line;
        float m_fTime = 0.25f, m_fScale = 1.0f;
        long m_lUnit = kTempoA;
    };
    struct TFeedback
    {
        float m_fGain = 0.0f;
        CGlide m_Glide;
    };

    void SetFilter(EFilter eFilter, float fHz);
    void CalcDelays();
    void StartAfresh();
    void ProcessPiece(long lFrom, long lFrames);
    float* Delayed(size_t d) { return m_vRows.data() + d * size_t(m_pProcData.m_lMaxFrames); }
    float* Mixed(size_t d) { return Delayed(m_vDelays.size() + d); }

    long m_lInputs;
    std::vector<TDelay> m_vDelays;
    std::vector<TFeedback> m_vFeedback; // by the delay it comes from, then by the one it goes to
    std::vector<float> m_vDelayAngles, m_vInputAngles;
    float m_fTempoA = 2000.0f, m_fTempoB = 2000.0f; // ms
    float m_fWet = 0.5f;
    CGlide m_Wet;
    bool m_bReset = true, m_bTimesChanged = true;
    long m_lDone = 0;              // frames of the current block
    CAlignedBuffer<float> m_vRows; // the delays' outputs, then their inputs
    CMixer m_InMixer, m_OutMixer;
    CProcData m_FilterData; // the filters run in shorter blocks than the mixers
    CBiquadChain m_Filters;
    float m_aFilterHz[2] = { -1.0f, -1.0f };
    // Frames until the filters have arrived: a piece ends there, because each piece takes a glide at least to its end
    long m_lFiltersMove = 0;
};
}
