#pragma once
#include "dsp/spectral/LibFFT.h"
#include "platform/AlignedBuffer.h"
#include <memory>

// How alike a frame of N = 2^order samples is to itself, lag by lag: r[m] = 8 N sum x[n] x[n + m], where nothing comes
// round from the frame's start. Takes three quarters of what transforms of the frame with as much silence do.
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
    long m_lHalf = 0;         // of the frame
    TTurns m_First, m_Second; // a quarter and five quarters of the frame's lowest frequency
    struct TBins
    {
        CAlignedBuffer<float> m_Re, m_Im;
    };
    TBins m_Even, m_Odd;
};
