#pragma once
#include "dsp/blocks/dynamics/FilterGlide.h"
#include "dsp/filters/BiquadChain.h"
#include "platform/AlignedBuffer.h"

// The working half of a dynamic equaliser band: one filter, or the plain level, whose gain is set anew for every block
class CDynTarget : public CGen
{
public:
    enum : int { kLowShelf, kBell, kHighShelf, kLevel };

    CDynTarget(CProcData& procData, int iChannels, double* pSineTable);     // for drawing, kept by the caller; may be null

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_Filter.SetInput(lChannel, pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override;                 // kLevel works on what it holds
    void Reset() override;
    void Calc(float fGaindB);                           // processes the block

    void SetType(int iType);
    void SetFreq(float fHz);
    void SetQ(float fQ);
    // The response with this gain, or with 0 the present one
    void GetGraphData(float* pOut, int iCount, float fScale, float fGaindB);

private:
    template <class F> void ForBoth(F&& set) { set(m_Filter); set(m_Drawn); }

    int m_iChannels;
    float* m_apOut[2] = {};
    CBiquadChain m_Filter;
    CBiquadChain m_Drawn;                               // the same design with the gain of a curve
    CAlignedBuffer<float> m_Gains;
    TShared<float> m_fLastGain{0.0f};                   // dB
    CFilterGlide m_Glide;
    const float m_fGlide;
    float m_fDesignedGain = 0.0f;
    TShared<int> m_iType{kBell};
};
