#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "dsp/blocks/mixing/WetMix.h"
#include "effects/delay/CrossfeedDelay.h"

inline namespace vxdsp {

// A stereo delay whose mix, feedback, times and tone are modulated by signals, as a module that fades in and out
class CCrossfeedDelayMod : public CGenXFade
{
public:
    enum DelayMode : long { kLowPass, kBandPass, kHighPass, kLowPassAbove300 };
    enum TimeMode : long { kMilliseconds, kTempoA, kTempoB }; // as in CCrossfeedDelay
    enum EModulation : long { kMix, kFeedback, kTimeL, kTimeR, kTone, kNumModulations };

    // One or two channels; lLongest: samples. The rest as CGenXFade.
    CCrossfeedDelayMod(CProcData& procData, long lChannels, long lLongest, float** ppWork, float fFadeInMs,
                       float fFadeOutMs);

    using CGen::SetModulation;
    void SetModulation(long lIndex, float* pBuffer) override; // by EModulation, a value per control block
    void OnSetInput(long lIndex, float* pBuffer) override;
    void OnSetOutput(long lIndex, float* pBuffer) override;
    void OnReset() override;
    void OnProcess() override;
    void OnProcess(long, long, ICGen**) override { OnProcess(); }

    void SetTempoData(float fMsA, float fMsB) { m_Delay.SetTempoData(fMsA, fMsB); }
    void SetDelayRate(long lChannel, float fTime); // added to the modulated time
    void SetFilterMode(DelayMode eMode) { m_eFilter = eMode; }
    void SetTimeMode(TimeMode eMode) { m_eUnit = eMode; }

private:
    void SetFilters(float fTone);

    long m_lChannels;
    CCrossfeedDelay m_Delay; // only the wet sound
    CAlignedBuffer<float> m_Wet;
    float *m_apInputs[2], *m_apOutputs[2], *m_apModulations[kNumModulations];
    float m_aOffsets[2] = {};
    DelayMode m_eFilter = kLowPass;
    TimeMode m_eUnit = kMilliseconds;
    CWetMix m_Mix;
};
}
