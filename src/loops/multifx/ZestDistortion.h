#pragma once
#include "dsp/synthfilters/MMFilter.h"
#include "effects/distortion/WaveShaper.h"
#include "loops/multifx/ZestExciter.h"

inline namespace vxdsp {

// A distortion module of the multi-effects for one or two channels: nine curves, a downsampler and an exciter, all with
// one amount
class CZestDistortion final : public CGenXFade
{
public:
    enum EMode : long {
        kBitCrusher, kDiode, kVariDrive, kGrit, kScream, kSquared, kDirt, kTube, kSoftSaturation, kDownsampler,
        kExciter, kNumModes
    };

    // For the fades see CGenXFade
    CZestDistortion(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs);

    void SetMode(long lMode); // on the audio thread, while the module is faded out
    long GetMode() const { return m_lMode; }
    void SetModulation(long lIndex, float* pBuffer) override // lIndex 0: amount, 0 to 1, one value per control block
    {
        m_pAmount = lIndex == 0 ? pBuffer : m_pAmount;
    }

    void OnSetInput(long lChannel, float* pBuffer) override;
    void OnSetOutput(long lChannel, float* pBuffer) override;
    void OnReset() override { SetMode(m_lMode); }
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long lStride, long lOffset, ICGen** ppNodes) override; // the whole block

private:
    void Shape();

    const long m_lChannels;
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };
    float* m_pAmount = nullptr;
    CAlignedBuffer<float> m_vAmount, m_vRest; // m_vRest: 1 - amount
    CAlignedBuffer<float> m_avDry[2];
    CZestExciter m_Exciter;
    CWaveShaper m_Shaper;
    CMMFilter m_Downsampler;
    long m_lMode = kBitCrusher;
    bool m_bAlwaysWet = true, m_bStarts = true;
    float m_fWet = 1.0f; // share of the distorted sound that has been reached
};
}
