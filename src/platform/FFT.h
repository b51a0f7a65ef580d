#pragma once
#include <cstddef>

inline namespace vxdsp {

// Complex vectors as two arrays, one of real and one of imaginary parts; they own no memory
struct DSPSplitComplex
{
    float* re;
    float* im;
};
struct DSPDoubleSplitComplex
{
    double* re;
    double* im;
};
struct DSPComplex
{
    float re, im;
};
struct DSPDoubleComplex
{
    double re, im;
};

// Fourier transforms of 2^log2n points, in split form and without any scaling. A set-up serves all sizes up to its own.
// Transforms don't allocate, unless two threads use one set-up at the same time.
//
//   complex   forward X[k] = sum x[n] e^(-2 pi i k n / N); forward and back gives the input times N
//   real      even samples in re, odd ones in im, N/2 each. Forward gives 2 X[k]: element 0 holds bin 0 in re and bin
//             N/2 in im, the others their own bin. Forward and back gives the input times 2 N.
struct OpaqueFFTSetup;
struct OpaqueFFTSetupD;
inline constexpr unsigned kMaxFFTOrder = 24;

OpaqueFFTSetup* FFTCreate(unsigned log2n); // null on failure
OpaqueFFTSetupD* FFTCreateD(unsigned log2n);
void FFTDestroy(OpaqueFFTSetup* pSetup);
void FFTDestroy(OpaqueFFTSetupD* pSetup);

// dir is 1 for forward and -1 for inverse; input and output may be the same arrays
void FFTReal(OpaqueFFTSetup* pSetup, const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned log2n, int dir);
void FFTReal(OpaqueFFTSetupD* pSetup, const DSPDoubleSplitComplex* pIn, const DSPDoubleSplitComplex* pOut,
             unsigned log2n, int dir);
void FFTComplex(OpaqueFFTSetup* pSetup, const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned log2n,
                int dir);
void FFTComplex(OpaqueFFTSetupD* pSetup, const DSPDoubleSplitComplex* pIn, const DSPDoubleSplitComplex* pOut,
                unsigned log2n, int dir);
inline void FFTReal(OpaqueFFTSetup* pSetup, const DSPSplitComplex* pIO, unsigned log2n, int dir)
{
    FFTReal(pSetup, pIO, pIO, log2n, dir);
}
inline void FFTReal(OpaqueFFTSetupD* pSetup, const DSPDoubleSplitComplex* pIO, unsigned log2n, int dir)
{
    FFTReal(pSetup, pIO, pIO, log2n, dir);
}
inline void FFTComplex(OpaqueFFTSetup* pSetup, const DSPSplitComplex* pIO, unsigned log2n, int dir)
{
    FFTComplex(pSetup, pIO, pIO, log2n, dir);
}
inline void FFTComplex(OpaqueFFTSetupD* pSetup, const DSPDoubleSplitComplex* pIO, unsigned log2n, int dir)
{
    FFTComplex(pSetup, pIO, pIO, log2n, dir);
}
}
