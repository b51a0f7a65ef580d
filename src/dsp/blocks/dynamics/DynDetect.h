#pragma once
#include "dsp/blocks/dynamics/GlidingBand.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// The detector of a dynamic equaliser band: the level of a filtered copy of one or two channels
class CDynDetect : public CGen
{
public:
    enum : int { kLowPass, kBandPass, kHighPass, kUnfiltered };

    // pSineTable: for drawing, kept by the caller; may be null
    CDynDetect(CProcData& procData, int iChannels, double* pSineTable);

    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override { m_apIn[lChannel] = In(pBuffer); }
    void Reset() override;
    float Calc(); // the block's peak in dB; a band pass reads 12 dB higher

    void SetType(int iType);
    void SetFreq(float fHz) { m_Band.SetFreq(fHz); }
    void SetQ(float fQ) { m_Band.SetQ(fQ); }
    void SetRelease(float fMs);                    // release of the held level
    float GetHeldLevel() const { return m_fHeld; } // dB; falls slowly
    // The detector's filtered input; after a change of type it fades in
    void CopyMonitor(float** ppOut, long long llCount);
    void GetGraphData(float* pOut, int iCount, float fScale)
    {
        m_Band.m_Drawn.GetGraphData(pOut, iCount, 0, 0, long(fScale));
    }

private:
    int m_iChannels;
    float* m_apIn[2] = { m_pNullBuf, m_pNullBuf };
    CAlignedBuffer<float> m_aWork[2];
    CGlidingBand m_Band; // the detector's filter
    TShared<int> m_iType{ kBandPass };
    TShared<float> m_fOffset{ 0.0f }, m_fHeld{ 0.0f };
    TShared<float> m_fRelease; // weight of a block
    int m_iHeardType = kBandPass;
    // The monitor's last samples; the samples from which a new type fades in, and how far the fade is
    float m_aHeard[2] = {}, m_aRest[2] = {}, m_fShare = 1.0f;
};
}
