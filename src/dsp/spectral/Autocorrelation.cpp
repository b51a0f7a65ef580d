#include "dsp/spectral/Autocorrelation.h"
#include "platform/ComplexVectors.h"
#include "platform/Memory.h"
#include <cmath>

// To hold all lags, the spectrum of N samples needs 2 N bins. Here they lie half a bin beside the usual places: each is
// then the mirror image of another, so N of them tell everything. Every second one of these is a transform of N / 2
// complex points, and the even and the odd ones are just the halves that a real transform back takes.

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
    for (CAlignedBuffer<float>* p : { &m_Re, &m_Im, &m_Even, &m_Odd })
        p->Allocate(size_t(m_lHalf));
}

void CAutocorrelation::TickleMemory() const
{
    for (CAlignedBuffer<float> const* p : { &m_Re, &m_Im, &m_Even, &m_Odd })
        TickleMemoryRange(p->data(), p->size() * sizeof(float));
}

void CAutocorrelation::Process(float const* pFrame, float* pCorrelation)
{
    FindPowers(pFrame, 1.0f, m_First, m_Even.data());
    FindPowers(pFrame, -1.0f, m_Second, m_Odd.data());
    const DSPSplitComplex powers{ m_Even.data(), m_Odd.data() };
    m_pFFT->FwdFFT_R_IP(&powers);
    Unfold(pCorrelation);
}

// The frame's second half lies an eighth of a turn behind the first one, or that and half a turn
void CAutocorrelation::FindPowers(float const* pFrame, float fSign, TTurns const& turns, float* pPowers)
{
    float const *const pCos = turns.m_Cos.data(), *const pSin = turns.m_Sin.data();
    float const* const pLate = pFrame + m_lHalf;
    float *const pRe = m_Re.data(), *const pIm = m_Im.data();
    const float fEighth = fSign * 0.70710678f;
    for (long i = 0; i < m_lHalf; ++i) {
        const float fLate = fEighth * pLate[i], fSum = pFrame[i] + fLate;
        pRe[i] = fSum * pCos[i] - fLate * pSin[i];
        pIm[i] = -fSum * pSin[i] - fLate * pCos[i];
    }
    const DSPSplitComplex bins{ pRe, pIm };
    m_pFFT->FwdFFT_C_IP(&bins, m_uHalfOrder);
    Vec::CMagnitudeSquared(bins, pPowers, Vec::TLen(m_lHalf));
}

// Turns the bins back by the quarter that they were off: the real part is one lag, the imaginary one its mirror image
void CAutocorrelation::Unfold(float* pCorrelation) const
{
    float const *const pCos = m_First.m_Cos.data(), *const pSin = m_First.m_Sin.data();
    float const *const pRe = m_Even.data(), *const pIm = m_Odd.data();
    float* const pEnd = pCorrelation + 2 * m_lHalf;
    pCorrelation[0] = 4.0f * pRe[0];
    pCorrelation[m_lHalf] = 4.0f * 0.70710678f * pIm[0];
    for (long i = 1; i < m_lHalf; ++i) {
        pCorrelation[i] = 4.0f * (pRe[i] * pCos[i] + pIm[i] * pSin[i]);
        pEnd[-i] = 4.0f * (pRe[i] * pSin[i] - pIm[i] * pCos[i]);
    }
}
