#pragma once
#include "dsp/synthfilters/MMFilter.h"

inline namespace vxdsp {

// A band pass with one or two synthesizer filters for each edge. It also outputs the sound that it takes away, for
// CBandRejectMix.
class CZestFXBPFilter final : public CGenXFade
{
public:
    // For the fades see CGenXFade
    CZestFXBPFilter(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs);

    void SetMode(long lMode); // 0 to 5, while the module is faded out
    // lIndex 0, 1: low, high cutoff; 2, 3: low, high resonance
    void SetModulation(long lIndex, float* pBuffer) override;
    void SetBandRejectBuffer(long lChannel, float* pBuffer) { m_apReject[lChannel] = pBuffer; }

    using CGenXFade::Process;
    using CGenXFade::SetInput;
    using CGenXFade::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;             // pBuffer: may be the input's
    void Process(long lStride, long lOffset, ICGen** ppNodes) override; // the whole block

    void OnSetInput(long lChannel, float* pBuffer) override;
    void OnSetOutput(long lChannel, float* pBuffer) override;
    void OnReset() override;
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long lStride, long lOffset, ICGen** ppNodes) override; // the whole block

private:
    struct TStage
    {
        explicit TStage(CProcData& procData, long lChannels);
        CMMFilter m_HighPass, m_LowPass;
    };

    const long m_lChannels;
    TStage m_aStages[2];
    int m_iStages = 2;
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2] = { m_pDummyBuf, m_pDummyBuf }; // of the whole module
    float* m_apReject[2] = { m_pDummyBuf, m_pDummyBuf };
    float *m_pLow = nullptr, *m_pHigh = nullptr;
    CAlignedBuffer<float> m_vLowEdge, m_vHighEdge, m_avDry[2];
};

// Adds the sound that the band pass took away, anywhere after it in the chain
class CBandRejectMix final : public CGen
{
public:
    CBandRejectMix(CProcData& procData, CZestFXBPFilter const& bandPass) : CGen(procData), m_BandPass(bandPass) {}

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_apReject[lChannel] = pBuffer; }
    void SetOutput(long lChannel, float* pBuffer) override // pBuffer holds the sound to add to
    {
        m_apOut[lChannel] = pBuffer;
    }
    void SetModulation(long lIndex, float* pBuffer) override { m_pLevel = lIndex == 0 ? pBuffer : m_pLevel; }
    void Reset() override { m_fLevel = -1.0f; }
    void Process() override;

private:
    CZestFXBPFilter const& m_BandPass;
    float *m_apReject[2] = {}, *m_apOut[2] = {};
    float* m_pLevel = nullptr;
    float m_fLevel = -1.0f; // reached; negative: none yet
};
}
