#pragma once
#include "dsp/blocks/dynamics/GlidingBand.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// The processing half of a dynamic equaliser band: one filter, or the plain level, whose gain is set anew for every
// block
class CDynTarget : public CGen
{
public:
    enum : int { kLowShelf, kBell, kHighShelf, kLevel };

    // pSineTable: for drawing, kept by the caller; may be null
    CDynTarget(CProcData& procData, int iChannels, double* pSineTable);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_Band.m_Filter.SetInput(lChannel, pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override; // kLevel works in place in the output
    void Reset() override;
    void Calc(float fGaindB); // processes the block

    void SetType(int iType);
    void SetFreq(float fHz) { m_Band.SetFreq(fHz); }
    void SetQ(float fQ) { m_Band.SetQ(fQ); }
    // The response with this gain, or with 0 the present one; for kLevel that of the filter type set before
    void GetGraphData(float* pOut, int iCount, float fScale, float fGaindB);

private:
    int m_iChannels;
    float* m_apOut[2] = {};
    CGlidingBand m_Band; // its m_Drawn has the gain of the last curve that was asked for
    CAlignedBuffer<float> m_Gains;
    TShared<float> m_fLastGain{ 0.0f }; // dB
    float m_fDesignedGain = 0.0f;
    TShared<int> m_iType{ kBell };
};
}
