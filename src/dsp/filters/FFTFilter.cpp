#include "dsp/filters/FFTFilter.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr long kMaxOrder = 13;

CFFTFilter::CFFTFilter(CProcData& procData, long lOutputs, long lFFTOrder, long lIROrder)
    : CGen(procData), m_Convolution(procData),
      m_IR(procData.m_fFs, std::max(std::min(lFFTOrder, kMaxOrder) - 1, lIROrder))
{
    m_Convolution.BasicSetup(std::min(lFFTOrder, kMaxOrder), lOutputs);
    m_Convolution.PrepareIR_Memory(m_IR.GetIRLength(false));
}

void CFFTFilter::FeedConvolver(long lOutput)
{
    const long lHop = m_Convolution.GetLatency();
    float* const p = m_IR.GetIRData();
    long lLength = m_IR.GetIRLength(false);
    while (lLength > lHop && p[lLength - 1] == 0.0f) // a response that ends early takes less time
        --lLength;
    m_Convolution.ClearImpulseResponse(lOutput);
    for (long i = 0; i < lLength; i += lHop)
        m_Convolution.XformImpulseResponse(p + i, lOutput, false, lHop);
}

void CFFTFilter::SetIR(long lOutput, long lCount, float* pfIR, bool bMinPhase)
{
    m_IR.SetIR(lCount, pfIR, bMinPhase);
    FeedConvolver(lOutput);
}

void CFFTFilter::SetMagSpectrum(long lOutput, long lBins, float* pfMags, bool bMinPhase)
{
    m_IR.SetMagSpectrum(lBins, pfMags, bMinPhase);
    FeedConvolver(lOutput);
}

void CFFTFilter::SetMagResponse(long lOutput, long lPoints, float* pfFreqs, float* pfMags, bool bMinPhase)
{
    m_IR.SetMagResponse(lPoints, pfFreqs, pfMags, bMinPhase);
    FeedConvolver(lOutput);
}

void CFFTFilter::SincLowpass(long lOutput, float fDivisor, bool bMinPhase, bool bChebyshev, float fSideLobedB)
{
    m_IR.SincLowpass(fDivisor, bMinPhase, bChebyshev, fSideLobedB);
    FeedConvolver(lOutput);
}
}
