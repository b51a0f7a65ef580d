/*
 * Owns one FFT set-up, which Setup replaces and the destructor frees; both Run methods check it
 * before they transform.
 */
#include "dsp/spectral/LibFFT.h"
#include "dsp/spectral/SplitComplex.h"

inline namespace vxdsp {

CLibFFT::~CLibFFT() { FFTDestroy(m_pSetup); }

void CLibFFT::Setup(unsigned int uLog2n)
{
    FFTDestroy(m_pSetup);
    m_pSetup = FFTCreate(uLog2n);
    m_uLog2n = uLog2n;
}

void CLibFFT::RunReal(const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned int uLog2n, int iDir)
{
    // With a set-up for 10, a size of 8 runs 256 points, 0 runs 1024 and 11 does nothing.
    if (m_pSetup && uLog2n <= m_uLog2n)
        FFTReal(m_pSetup, pIn, pOut, uLog2n ? uLog2n : m_uLog2n, iDir);
}

void CLibFFT::RunComplex(const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned int uLog2n, int iDir)
{
    if (m_pSetup && uLog2n <= m_uLog2n)
        FFTComplex(m_pSetup, pIn, pOut, uLog2n ? uLog2n : m_uLog2n, iDir);
}

void CLibFFT::ConjMulAdd(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pC,
                         const DSPSplitComplex* pD, unsigned int uCount)
{
    ::ConjMulAdd(pA, pB, pC, pD, uCount);
}
}
