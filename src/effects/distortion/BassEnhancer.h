#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "dsp/glide/Glide.h"
#include "dsp/synthfilters/BQFilter.h"
#include "effects/distortion/WaveShaper.h"

inline namespace vxdsp {

// Strengthens the low end of one or two channels: with a resonance that is limited or clipped, or with overtones that a
// curve makes of the bass
class CBassEnhancer final : public CGenXFade
{
public:
    enum EMode : long { kLimited, kClipped, kHarmonics };

    // For the fades see CGenXFade
    CBassEnhancer(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs);

    void SetAmount(float f) { m_fAmount = f; } // 0 to 1: share of the enhanced sound
    void SetTune(float f);                     // 0 to 1: 30 to 150 Hz
    void SetMode(long lMode) { m_lMode = lMode; }
    void SetModulation(long lIndex, float* pBuffer) override; // 0 amount, 1 tune: added, a value per control block

    void OnSetInput(long lChannel, float* pBuffer) override;
    void OnSetOutput(long lChannel, float* pBuffer) override;
    void OnReset() override;
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long lStride, long lOffset, ICGen** ppNodes) override;

private:
    void Limit(long lFrames);

    const long m_lChannels;
    float m_fAmount = 0.0f;
    long m_lMode = kLimited;
    float* m_pAmountMod = nullptr;
    float* m_apIn[2] = { m_pNullBuf, m_pNullBuf };
    float* m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };

    CBQFilter m_Subsonic, m_Boost, m_Bass, m_ShapedHighPass;
    CWaveShaper m_Shaper;
    CAlignedBuffer<float> m_aLow[2], m_aBass[2]; // m_aLow: above 40 Hz; m_aBass: boosted or shaped
    CAlignedBuffer<float> m_ScaleMod, m_ShapeMod;
    CGlide m_Amount;

    // The limiter follows peaks quickly up and slowly down; its gain takes seconds to come back
    const float m_fAttack, m_fRelease, m_fReturn; // steps per frame
    float m_fPeak = 0.0f, m_fGain = 1.0f, m_fGainStep = 0.0f;
};
}
