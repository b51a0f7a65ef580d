#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "dsp/blocks/mixing/WetMix.h"
#include "effects/reverb/network/SchroederReverb.h"

inline namespace vxdsp {

// A reverb whose mix is moved by a signal, as a module that fades in and out. For one or two channels.
class CBriskFXModReverb final : public CGenXFade
{
public:
    // For the fades see CGenXFade
    CBriskFXModReverb(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs);

    void SetSize(float f) { m_Reverb.SetSize(f); } // 0 to 1: 0.2 to 20 s
    void SetMode(SchroederReverbMode eMode) { m_Reverb.SetMode(eMode); }
    void SetModulation(long lIndex, float* pBuffer) override // lIndex 1: mix, 0 to 1, one value per control block
    {
        if (lIndex == 1)
            m_pMix = In(pBuffer);
    }

    void OnSetInput(long lChannel, float* pBuffer) override;
    void OnSetOutput(long lChannel, float* pBuffer) override { m_apOut[lChannel & 1] = Out(pBuffer); }
    void OnReset() override;
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long lStride, long lOffset, ICGen** ppNodes) override; // the whole block

private:
    const long m_lChannels;
    CSchroederReverb m_Reverb; // only the wet sound
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };
    float const* m_pMix = m_pNullBuf;
    CAlignedBuffer<float> m_avWet[2];
    CWetMix m_Mix;
};
}
