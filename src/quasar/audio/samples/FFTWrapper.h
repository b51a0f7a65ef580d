#pragma once
#include "platform/AlignedBuffer.h"
#include "platform/FFT.h"
#include <complex>
#include <type_traits>

namespace QuasarAudioLib2 {

// Fourier transforms of 2^log2Size points between plain arrays. Forward isn't scaled, reverse divides by the size. One
// thread at a time; transforms don't allocate.
template <class T> class FFTWrapperTemplate
{
public:
    explicit FFTWrapperTemplate(unsigned uLog2Size);
    FFTWrapperTemplate(FFTWrapperTemplate const& other) : FFTWrapperTemplate(other.m_uLog2Size) {}
    FFTWrapperTemplate& operator=(FFTWrapperTemplate const&) = delete;
    ~FFTWrapperTemplate();

    void forward(T const* pIn, std::complex<T>* pOut); // all bins
    void forward(std::complex<T> const* pIn, std::complex<T>* pOut);
    void forward(T const* pA, T const* pB, std::complex<T>* pOutA, std::complex<T>* pOutB); // two in one transform
    void reverse(std::complex<T> const* pIn, std::complex<T>* pOut);
    // Half a spectrum to real samples: size / 2 bins, the first with bin 0 as its real part and the middle bin as its
    // imaginary one
    void reverse(T const* pIn, T* pOut);
    void reverse(T const* pRe, T const* pIm, T* pOut); // the same, with its parts apart

    unsigned getLog2Size() const { return m_uLog2Size; }
    unsigned getSize() const { return m_uSize; }
    T getScale() const { return T(1) / T(m_uSize); }

private:
    using TSetup = std::conditional_t<sizeof(T) == 4, OpaqueFFTSetup, OpaqueFFTSetupD>;
    using TSplit = std::conditional_t<sizeof(T) == 4, DSPSplitComplex, DSPDoubleSplitComplex>;

    TSetup* m_pSetup;
    unsigned m_uLog2Size, m_uSize;
    CAlignedBuffer<T> m_Re, m_Im;
    TSplit m_Work;
};

extern template class FFTWrapperTemplate<float>;
extern template class FFTWrapperTemplate<double>;
using FFTWrapper = FFTWrapperTemplate<float>;
}
