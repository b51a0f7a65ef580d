#include "platform/FFTKernels.h"

inline namespace vxdsp {

// The kernels for registers of 64 bytes. This file is compiled for processors that have them; FFT.cpp checks the
// processor first.
#if defined(__AVX512F__)
template <class T> static bool SetKernels(TFFTPlan<T>& plan)
{
    typedef TKernel<T, 64 / sizeof(T)> TWide;
    plan.complex = TWide::Complex;
    plan.join = TWide::Join;
    plan.part = TWide::Part;
    return true;
}
#else
template <class T> static bool SetKernels(TFFTPlan<T>&) { return false; }
#endif

bool SetWideFFTKernels(TFFTPlan<float>& plan) { return SetKernels(plan); }
bool SetWideFFTKernels(TFFTPlan<double>& plan) { return SetKernels(plan); }
}
