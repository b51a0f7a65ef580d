#pragma once
#include "dsp/filters/BiquadChain.h"
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// Designs a band pass from a third-order Butterworth low pass, in the first three sections of the chain's channel
// iChannel; -1: of all channels
void DesignBandPass(CBiquadChain& chain, int iChannel, float fHz, float fRelativeBandwidth);
// The bandwidth that fWidth stands for, as a share of the centre frequency: 2 sqrt(fWidth); below 0, -n is a band of
// 1/n octave.
float BandwidthFromWidth(float fWidth);

// Splits a sound into bands and measures the peak of each in every block
class CFilterBank : public CGen
{
public:
    CFilterBank(CProcData& procData, long lBands);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long, float* pBuffer) override { m_Chain.SetInput(-1, pBuffer); } // all bands have the same input
    void Reset() override;
    void Process() override;

    void SetFilter(long lBand, float fHz, float fWidth);
    void SetFrequencyRange(float fLow, float fHigh); // evenly in octaves; neighbours meet at -3 dB
    float SetBandSpreadFactor(float fRatio);         // answers the relative bandwidth for neighbours at this ratio

    long NumBands() const { return long(m_vPeaks.size()); }
    const float* GetPeaks() const { return m_vPeaks.data(); }
    const float* GetFrequencies() const { return m_vFrequencies.data(); }
    const float* GetOutput(long lBand) const { return m_vOutputs[lBand].data(); }

private:
    void Design(long lBand, float fHz, float fRelativeBandwidth);

    CBiquadChain m_Chain;
    float m_fRatio = 1.01f; // of neighbouring frequencies
    std::vector<float> m_vFrequencies, m_vPeaks;
    std::vector<CAlignedBuffer<float>> m_vOutputs;
};

// The same for hosts: blocks of a fixed size, one after the other. The filters ring on from call to call.
class VXDSPFilterBank
{
public:
    VXDSPFilterBank(float fFs, unsigned uMaxBlocks, unsigned uBlockOrder, int iBands, float fLow, float fHigh);
    ~VXDSPFilterBank();

    void SetFrequencyRange(float fLow, float fHigh);
    void SetFilter(long lBand, float fHz, float fWidth);

    float* Process(float* pInput, unsigned uBlocks); // the peaks block by block, at most uMaxBlocks
    // A row of peaks for every band, uStride floats apart; answers the number of whole blocks
    unsigned Process(const float* pInput, unsigned uFrames, float* pOutput, unsigned uStride);

private:
    const float* ProcessBlock(const float* pInput);

    CProcData m_ProcData;
    CFilterBank m_Bank;
    std::vector<float> m_vResult;
};
}
