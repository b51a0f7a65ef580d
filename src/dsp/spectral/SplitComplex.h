#pragma once
#include "platform/FFT.h"

inline namespace vxdsp {

// Arithmetic on spectra in split form. In a packed real spectrum element 0 is not a complex number but two real ones,
// the bins 0 and N/2: functions with a flag bPacked, and those marked *, then treat the two apart. Results may replace
// an input.

// Interleaved samples, lFloats of them, to split form and back, but not in place
void CopySamplesToData(const float* pIn, const DSPSplitComplex* pOut, long lFloats);
void CopyDataToSamples(const DSPSplitComplex* pIn, float* pOut, long lFloats);

void ComplexAdd(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount);
void Multiply(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount,
              bool bPacked);
// * A B
void ComplexMul(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount);
// * conj(A) B
void ConjMul(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount);
void ConjMulAdd(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pC,
                const DSPSplitComplex* pOut, unsigned int uCount); // * conj(A) B + C; nothing when one is null
void ScalarMultiply(const DSPSplitComplex* pA, const DSPSplitComplex* pScalar, const DSPSplitComplex* pOut,
                    unsigned int uCount, bool bPacked); // packed element 0 takes the scalar's real part only
void ComplexRealMul(const DSPSplitComplex* pA, const float* pReal, const DSPSplitComplex* pOut, unsigned int uCount);
// * into the real parts
void AbsoluteSquare(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, unsigned int uCount);
// * A / B. Division by 0 gives 0, in element 0 the largest float.
void Divide(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount);
void Inverse(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, unsigned int uCount); // * 1 / A
void Exponential(const DSPSplitComplex* pData, unsigned int uCount);

// Magnitudes (real parts) and phases (imaginary parts). The two conversions count floats, 2 an element, and need as
// many floats of scratch; a packed element 0 passes unchanged.
void Polar(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, float* pScratch, unsigned int uFloats, bool bPacked);
void Rectangular(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, float* pScratch, unsigned int uFloats); // *
void Magnitude(const DSPSplitComplex* pA, float* pOut, unsigned int uCount, bool bPacked); // packed: the first is bin 0
void Phase(const DSPSplitComplex* pA, float* pOut, unsigned int uCount, bool bPacked);     // packed: the first is 0
void UnwrapPhase(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, unsigned int uCount);
// Phases from -pi to below pi; that of element 0 isn't written
void PrincipalArgument(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, unsigned int uCount);
}
