#pragma once
#include "dsp/spectral/LibFFT.h"
#include "platform/AlignedBuffer.h"
#include <memory>

inline namespace vxdsp {

// The autocorrelation of a frame of N = 2^order samples, not circular: r[m] = 8 N sum x[n] x[n + m]. Costs three
// quarters of what transforms of the frame with N zeros behind it would.
class CAutocorrelation
{
public:
    void SetOrder(int iOrder); // from 2 on; allocates
    void Process(float const* pFrame, float* pCorrelation);
    // (frame - mean) * window
    void Process(float const* pFrame, float fMean, float const* pWindow, float* pCorrelation);
    void TickleMemory() const;

private:
    struct TTurns // cosines and sines of an angle that grows from sample to sample
    {
        void Make(double dStep, long lCount);
        CAlignedBuffer<float> m_Cos, m_Sin;
    };
    template <class F> void Run(F&& fnSample, float* pCorrelation);
    void Unfold(float* pCorrelation) const;

    std::unique_ptr<CLibFFT> m_pFFT;
    unsigned m_uHalfOrder = 0;
    long m_lHalf = 0;         // half the frame
    TTurns m_First, m_Second; // angles of a quarter and five quarters of the frame's lowest frequency
    struct TBins
    {
        CAlignedBuffer<float> m_Re, m_Im;
    };
    TBins m_Even, m_Odd;
};
}
