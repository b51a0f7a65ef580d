#pragma once
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

class CBiquadChain;

// The curves of a chain for an editor: levels on a logarithmic grid, and lines with few points in coordinates from 0
// to 1. One thread at a time. The levels are those for the sample rate that the chain had at construction.
class CBiquadChainResponse
{
public:
    CBiquadChainResponse(CBiquadChain* pChain, long lPoints, float fFreqMin, float fFreqMax);
    virtual ~CBiquadChainResponse() = default;

    // Band -1 is the whole chain. 1 is success; the arrays live until the next call.
    long GetXYPath(long lBand, long& lCount, float** ppX, float** ppY);
    long GetEQValues(long& lCount, float** ppdB);    // the whole chain at every grid point
    float GetEQValueAtFreq(long lBand, float fFreq); // dB
    // The product of some bands; answers how many failed
    long EQSingleBandResponse(long* plBands, int iCount, float* pOut, double* pdLUT, long lPoints);
    float dB2RelY(float fdB) const { return (fdB - (m_fdBTop - m_fdBRange)) / m_fdBRange; }
    float Freq2RelX(float fFreq) const;
    float* GetFrequencies() { return m_vFreqs.data(); }

    float m_fdBTop = 24.0f, m_fdBRange = 48.0f;

private:
    CBiquadChain* m_pChain;
    long m_lNumPoints;
    float m_fFreqMin, m_fDecades;
    CAlignedBuffer<float> m_vFreqs, m_vRelX, m_vMags, m_vPathX, m_vPathY, m_vMarks;
    CAlignedBuffer<double> m_vLUT;
};
}
