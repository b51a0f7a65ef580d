#include "dsp/spectral/Autocorrelation.h"
#include "platform/ComplexVectors.h"
#include "platform/Memory.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// To hold all lags, the spectrum of N samples needs 2 N bins. Here they lie half a bin beside the usual frequencies:
// each is then the mirror image of another one, so that N of them are enough. The even ones of these N are a transform
// of N / 2 complex points, and so are the odd ones. Their powers are just the two halves that the real transform back
// to lags takes.

void CAutocorrelation::TTurns::Make(double dStep, long lCount)
{
    m_Cos.Allocate(size_t(lCount));
    m_Sin.Allocate(size_t(lCount));
    for (long i = 0; i < lCount; ++i) {
        m_Cos[i] = float(std::cos(dStep * double(i)));
        m_Sin[i] = float(std::sin(dStep * double(i)));
    }
}

void CAutocorrelation::SetOrder(int iOrder)
{
    m_pFFT = std::make_unique<CLibFFT>(unsigned(iOrder));
    m_uHalfOrder = unsigned(iOrder) - 1;
    m_lHalf = 1L << m_uHalfOrder;
    const double dLowest = M_PI / double(m_lHalf);
    m_First.Make(0.25 * dLowest, m_lHalf);
    m_Second.Make(1.25 * dLowest, m_lHalf);
    for (CAlignedBuffer<float>* p : { &m_Even.m_Re, &m_Even.m_Im, &m_Odd.m_Re, &m_Odd.m_Im })
        p->Allocate(size_t(m_lHalf));
}

void CAutocorrelation::TickleMemory() const
{
    for (CAlignedBuffer<float> const* p : { &m_Even.m_Re, &m_Even.m_Im, &m_Odd.m_Re, &m_Odd.m_Im })
        TickleMemoryRange(p->data(), p->size() * sizeof(float));
}

// The frame's second half is turned by an eighth of a turn against the first one, for the odd bins by half a turn more
template <class F> void CAutocorrelation::Run(F&& fnSample, float* pCorrelation)
{
    const long n = m_lHalf;
    const DSPSplitComplex even{ m_Even.m_Re.data(), m_Even.m_Im.data() }, odd{ m_Odd.m_Re.data(), m_Odd.m_Im.data() },
        powers{ even.re, odd.re };
    float const *const pCos1 = m_First.m_Cos.data(), *const pSin1 = m_First.m_Sin.data();
    float const *const pCos2 = m_Second.m_Cos.data(), *const pSin2 = m_Second.m_Sin.data();
#pragma GCC ivdep // no two of the arrays overlap
    for (long i = 0; i < n; ++i) {
        const float fEarly = fnSample(i), fLate = 0.70710678f * fnSample(n + i);
        const float fSum = fEarly + fLate, fRest = fEarly - fLate;
        even.re[i] = fSum * pCos1[i] - fLate * pSin1[i];
        even.im[i] = -fSum * pSin1[i] - fLate * pCos1[i];
        odd.re[i] = fRest * pCos2[i] + fLate * pSin2[i];
        odd.im[i] = fLate * pCos2[i] - fRest * pSin2[i];
    }
    for (DSPSplitComplex const& bins : { even, odd }) {
        m_pFFT->FwdFFT_C_IP(&bins, m_uHalfOrder);
        Vec::CMagnitudeSquared(bins, bins.re, Vec::TLen(n));
    }
    m_pFFT->FwdFFT_R_IP(&powers);
    Unfold(pCorrelation);
}

void CAutocorrelation::Process(float const* pFrame, float* pCorrelation)
{
    Run([=](long i) { return pFrame[i]; }, pCorrelation);
}
void CAutocorrelation::Process(float const* pFrame, float fMean, float const* pWindow, float* pCorrelation)
{
    Run([=](long i) { return (pFrame[i] - fMean) * pWindow[i]; }, pCorrelation);
}

// Undoes the spectrum's shift by half a bin, which has turned each lag by an angle: the real part is one lag, the
// imaginary part its mirror image
void CAutocorrelation::Unfold(float* pCorrelation) const
{
    float const *const pCos = m_First.m_Cos.data(), *const pSin = m_First.m_Sin.data();
    float const *const pRe = m_Even.m_Re.data(), *const pIm = m_Odd.m_Re.data();
    float* const pEnd = pCorrelation + 2 * m_lHalf;
    pCorrelation[0] = 4.0f * pRe[0];
    pCorrelation[m_lHalf] = 4.0f * 0.70710678f * pIm[0];
    const auto unfold = [=](long lFrom, long lTo) {
        for (long i = lFrom; i < lTo; ++i) {
            pCorrelation[i] = 4.0f * (pRe[i] * pCos[i] + pIm[i] * pSin[i]);
            pEnd[-i] = 4.0f * (pRe[i] * pSin[i] - pIm[i] * pCos[i]);
        }
    };
    const long lAligned = std::min(m_lHalf, 16L); // from there on whole cache lines
    unfold(1, lAligned);
    unfold(lAligned, m_lHalf);
}
}
