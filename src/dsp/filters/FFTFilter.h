#pragma once
#include "dsp/filters/ImpulseResponse.h"
#include "dsp/spectral/FFTConvolution.h"

inline namespace vxdsp {

// Long FIR filters by FFT convolution: one input, several outputs with a response each, late by half the FFT size.
// Responses may be set on another thread while it processes, one at a time.
class CFFTFilter : public CGen
{
public:
    // FFT order up to 13; responses have 2^lIROrder samples, and never fewer than half the FFT size
    CFFTFilter(CProcData& procData, long lOutputs, long lFFTOrder, long lIROrder);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override { m_Convolution.SetInput(lIndex, pBuffer); }
    void SetOutput(long lIndex, float* pBuffer) override { m_Convolution.SetOutput(lIndex, pBuffer); }
    void Reset() override { m_Convolution.Reset(); }
    void Process() override
    {
        if (m_lUsed)
            m_Convolution.Process();
    }
    long GetLatency() override { return m_Convolution.GetLatency(); }
    virtual void EnableOutput(long lOutput, bool bEnable) { m_Convolution.EnableOutput(lOutput, bEnable); }
    virtual long GetIRLength() { return m_IR.GetIRLength(false); }

    // The designs of CImpulseResponse, for one output each
    void SetIR(long lOutput, long lCount, float* pfIR, bool bMinPhase);
    void SetMagSpectrum(long lOutput, long lBins, float* pfMags, bool bMinPhase);
    void SetMagResponse(long lOutput, long lPoints, float* pfFreqs, float* pfMags, bool bMinPhase);
    void SincLowpass(long lOutput, float fDivisor, bool bMinPhase, bool bChebyshev, float fSideLobedB);
    void FeedConvolver(long lOutput); // loads what was designed

protected:
    CFFTConvolution m_Convolution;
    CImpulseResponse m_IR;
};
}
