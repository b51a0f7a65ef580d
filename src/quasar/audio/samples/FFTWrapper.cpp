/*
 * Computes spectra of real or complex arrays and turns them back, using a platform FFT that keeps
 * real and imaginary parts in separate arrays. Input is split into m_Re and m_Im, transformed
 * there through m_Work, which points at both, and joined again for the caller. Only the reverse
 * with separate parts hands the caller's arrays straight to the FFT. All transforms share these
 * buffers, so two can't run at once on one object.
 */
#include "quasar/audio/samples/FFTWrapper.h"
#include <stdexcept>

namespace QuasarAudioLib2 {

// The second argument only picks the precision by its type, so that the constructor can pass T().
static OpaqueFFTSetup* MakeSetup(unsigned u, float) { return FFTCreate(u); }

static OpaqueFFTSetupD* MakeSetup(unsigned u, double) { return FFTCreateD(u); }

template <class T>
FFTWrapperTemplate<T>::FFTWrapperTemplate(unsigned uLog2Size)
    : m_pSetup(nullptr), m_uLog2Size(uLog2Size), m_uSize(uLog2Size <= kMaxFFTOrder ? 1u << uLog2Size : 0),
      m_Re(m_uSize), m_Im(m_uSize), m_Work{ m_Re.data(), m_Im.data() }
{
    // An order above kMaxFFTOrder has left the size at 0; the setup then stays null and the
    // constructor throws.
    if (m_uSize > 0)
        m_pSetup = MakeSetup(uLog2Size, T());
    if (!m_pSetup)
        throw std::runtime_error("FFT setup error");
}

template <class T> FFTWrapperTemplate<T>::~FFTWrapperTemplate() { FFTDestroy(m_pSetup); }

template <class T> void FFTWrapperTemplate<T>::forward(T const* pIn, std::complex<T>* pOut)
{
    const unsigned n = m_uSize;
    // Sizes 1, 2 and 4 take the complex transform. It can work in place, since it copies its input
    // before it writes.
    if (m_uLog2Size < 3) {
        for (unsigned i = 0; i < n; ++i)
            pOut[i] = pIn[i];
        return forward(pOut, pOut);
    }
    // The real transform takes even samples as real parts and odd ones as imaginary parts: of 8
    // samples, 0, 2, 4, 6 and 1, 3, 5, 7.
    for (unsigned i = 0; i < n / 2; ++i) {
        m_Re[i] = pIn[2 * i];
        m_Im[i] = pIn[2 * i + 1];
    }
    FFTReal(m_pSetup, &m_Work, m_uLog2Size, 1); // its bins are twice the sum
    // Bin 0 and the middle bin of a real signal have no imaginary part, so they come packed
    // together as one number.
    pOut[0] = T(0.5) * m_Re[0];
    pOut[n / 2] = T(0.5) * m_Im[0];
    // The upper half mirrors the lower one: with 8 points, bins 1 to 3 also give 7 to 5.
    for (unsigned i = 1; i < n / 2; ++i) {
        pOut[i] = { T(0.5) * m_Re[i], T(0.5) * m_Im[i] };
        pOut[n - i] = std::conj(pOut[i]);
    }
}

template <class T> void FFTWrapperTemplate<T>::forward(std::complex<T> const* pIn, std::complex<T>* pOut)
{
    for (unsigned i = 0; i < m_uSize; ++i) {
        m_Re[i] = pIn[i].real();
        m_Im[i] = pIn[i].imag();
    }
    FFTComplex(m_pSetup, &m_Work, m_uLog2Size, 1);
    for (unsigned i = 0; i < m_uSize; ++i)
        pOut[i] = { m_Re[i], m_Im[i] };
}

template <class T>
void FFTWrapperTemplate<T>::forward(T const* pA, T const* pB, std::complex<T>* pOutA, std::complex<T>* pOutB)
{
    for (unsigned i = 0; i < m_uSize; ++i) {
        m_Re[i] = pA[i];
        m_Im[i] = pB[i];
    }
    FFTComplex(m_pSetup, &m_Work, m_uLog2Size, 1);
    for (unsigned i = 0; i < m_uSize; ++i) {
        // The mirrored bin. The mask sends bin 0 to itself: with 8 points, 3 gives 5 and 0 gives 8
        // & 7 = 0.
        const unsigned j = (m_uSize - i) & (m_uSize - 1);
        // A real signal's spectrum is conjugate-symmetric, an imaginary one's is antisymmetric.
        // Half the sum and half the difference of mirrored bins therefore separate A from B.
        pOutA[i] = { T(0.5) * (m_Re[i] + m_Re[j]), T(0.5) * (m_Im[i] - m_Im[j]) };
        pOutB[i] = { T(0.5) * (m_Im[i] + m_Im[j]), T(0.5) * (m_Re[j] - m_Re[i]) };
    }
}

template <class T> void FFTWrapperTemplate<T>::reverse(std::complex<T> const* pIn, std::complex<T>* pOut)
{
    for (unsigned i = 0; i < m_uSize; ++i) {
        m_Re[i] = pIn[i].real();
        m_Im[i] = pIn[i].imag();
    }
    FFTComplex(m_pSetup, &m_Work, m_uLog2Size, -1);
    const T scale = getScale();
    for (unsigned i = 0; i < m_uSize; ++i)
        pOut[i] = { scale * m_Re[i], scale * m_Im[i] };
}

template <class T> void FFTWrapperTemplate<T>::reverse(T const* pIn, T* pOut)
{
    for (unsigned i = 0; i < m_uSize / 2; ++i) {
        m_Re[i] = pIn[2 * i];
        m_Im[i] = pIn[2 * i + 1];
    }
    reverse(&m_Re[0], &m_Im[0], pOut);
}

template <class T> void FFTWrapperTemplate<T>::reverse(T const* pRe, T const* pIm, T* pOut)
{
    // When the interleaved overload calls this, these are m_Re and m_Im themselves, and the
    // transform works in place.
    const TSplit in = { const_cast<T*>(pRe), const_cast<T*>(pIm) };
    FFTReal(m_pSetup, &in, &m_Work, m_uLog2Size, -1);
    const T scale = getScale();
    T const *pEven = m_Work.re, *pOdd = m_Work.im;
    for (unsigned i = 0; i < m_uSize / 2; ++i) {
        pOut[2 * i] = scale * pEven[i];
        pOut[2 * i + 1] = scale * pOdd[i];
    }
}

template class FFTWrapperTemplate<float>;
template class FFTWrapperTemplate<double>;
}
