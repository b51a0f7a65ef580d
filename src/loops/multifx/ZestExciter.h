#pragma once
#include "dsp/synthfilters/BQFilter.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// An exciter for one or two channels: adds the highs again and clips the sum; the louder they are, the more it adds
class CZestExciter final : public CGen
{
public:
    CZestExciter(CProcData& procData, long lChannels);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override { m_apOut[lChannel & 1] = Out(pBuffer); }
    void SetModulation(long lIndex, float* pBuffer) override // lIndex 0: added to the mix, one value per control block
    {
        m_pMixMod = lIndex == 0 ? pBuffer : m_pMixMod;
    }
    void SetMix(float f) { m_fMix = f; } // 0 to 1
    void Reset() override;
    void Process() override; // the whole block

private:
    const long m_lChannels;
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2] = { m_pDummyBuf, m_pDummyBuf };
    float* m_pMixMod = nullptr;
    float m_fMix = 0.0f;
    CBQFilter m_HighPass;
    CAlignedBuffer<float> m_avHighs[2], m_vDrive;
    float m_fEnvelope = 0.0f, m_fReached = 0.0f; // m_fReached: of the mix
    bool m_bStarts = true;
};
}
