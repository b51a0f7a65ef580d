/*
 * Element-wise arithmetic on split spectra, partly handed to the vector library, partly in loops
 * of its own where zeros, infinities or phase jumps need care. Functions that know packed spectra
 * share one pattern: they work out the two real results of element 0 first, run the complex
 * operation over the whole array, then put element 0 right with Store0. The order matters because
 * the output may be an input, whose first element is gone after the vector call. No state is kept
 * between calls.
 */
#include "dsp/spectral/SplitComplex.h"
#include "platform/ComplexVectors.h"
#include <cfloat>
#include <cmath>

inline namespace vxdsp {

namespace {
constexpr float kTwoPi = 6.2831855f;

// Only an exact zero is caught. The largest float instead of infinity matters to callers that
// multiply by a zero numerator: the product is 0, where infinity would give NaN.
float SafeReciprocal(float f) { return f == 0.0f ? FLT_MAX : 1.0f / f; }
float SafeQuotient(float a, float b) { return b == 0.0f ? FLT_MAX : a / b; }

void Store0(const DSPSplitComplex* pOut, float fRe, float fIm)
{
    pOut->re[0] = fRe;
    pOut->im[0] = fIm;
}
}

void CopySamplesToData(const float* pIn, const DSPSplitComplex* pOut, long lFloats)
{
    // Two floats make one element, so an odd last float is left out: 5 floats give 2 elements.
    if (lFloats > 0)
        Vec::Split(pIn, 2, *pOut, Vec::TLen(lFloats >> 1));
}
void CopyDataToSamples(const DSPSplitComplex* pIn, float* pOut, long lFloats)
{
    if (lFloats > 0)
        Vec::Interleave(*pIn, pOut, 2, Vec::TLen(lFloats >> 1));
}

void ComplexAdd(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount)
{
    Vec::CAdd(*pA, *pB, *pOut, uCount);
}

void Multiply(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount,
              bool bPacked)
{
    if (!uCount)
        return;
    // Bins 0 and N/2 multiply separately: (2, 3) times (4, 5) is (8, 15) when packed, while the
    // complex product that CMul writes there is (-7, 22).
    const float fRe = pA->re[0] * pB->re[0], fIm = pA->im[0] * pB->im[0];
    Vec::CMul(*pA, *pB, *pOut, uCount, false);
    if (bPacked)
        Store0(pOut, fRe, fIm);
}

void ComplexMul(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount)
{
    Multiply(pA, pB, pOut, uCount, true);
}

void ConjMul(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount)
{
    if (!uCount)
        return;
    // The conjugate makes no difference here, as both numbers of the packed element are real.
    const float fRe = pA->re[0] * pB->re[0], fIm = pA->im[0] * pB->im[0];
    Vec::CMul(*pA, *pB, *pOut, uCount, true);
    Store0(pOut, fRe, fIm);
}

void ConjMulAdd(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pC,
                const DSPSplitComplex* pOut, unsigned int uCount)
{
    if (!pA || !pB || !pC || !pOut || !uCount)
        return;
    const float fRe = pA->re[0] * pB->re[0] + pC->re[0], fIm = pA->im[0] * pB->im[0] + pC->im[0];
    Vec::CMulAdd(*pA, *pB, *pC, *pOut, uCount);
    Store0(pOut, fRe, fIm);
}

void ScalarMultiply(const DSPSplitComplex* pA, const DSPSplitComplex* pScalar, const DSPSplitComplex* pOut,
                    unsigned int uCount, bool bPacked)
{
    if (!uCount)
        return;
    // Both packed bins are scaled by the real part alone; the complex product would mix them
    // through the scalar's imaginary part.
    const float fScalar = pScalar->re[0], fRe = pA->re[0] * fScalar, fIm = pA->im[0] * fScalar;
    Vec::CScaleScalar(*pA, fScalar, pScalar->im[0], *pOut, uCount);
    if (bPacked)
        Store0(pOut, fRe, fIm);
}

void ComplexRealMul(const DSPSplitComplex* pA, const float* pReal, const DSPSplitComplex* pOut, unsigned int uCount)
{
    Vec::CScaleReal(*pA, pReal, *pOut, uCount);
}

void AbsoluteSquare(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, unsigned int uCount)
{
    if (!uCount)
        return;
    const float fRe = pA->re[0], fIm = pA->im[0];
    Vec::CMagnitudeSquared(*pA, pOut->re, uCount);
    // Must follow the magnitudes, since in place these are the imaginary parts they are computed
    // from. Store0 then puts the power of bin N/2 back into the first one.
    Vec::Clear(pOut->im, uCount);
    Store0(pOut, fRe * fRe, fIm * fIm);
}

void Divide(const DSPSplitComplex* pA, const DSPSplitComplex* pB, const DSPSplitComplex* pOut, unsigned int uCount)
{
    if (!uCount)
        return;
    // A zero divisor gives the positive largest float here, whatever the sign of the numerator.
    const float fRe = SafeQuotient(pA->re[0], pB->re[0]), fIm = SafeQuotient(pA->im[0], pB->im[0]);
    for (unsigned int k = 0; k < uCount; ++k) {
        // Local copies of the element let the output replace A or B, as the real part is written
        // before the imaginary part is computed.
        const float aRe = pA->re[k], aIm = pA->im[k], bRe = pB->re[k], bIm = pB->im[k];
        const float r = SafeReciprocal(bRe * bRe + bIm * bIm);
        pOut->re[k] = (aRe * bRe + aIm * bIm) * r;
        pOut->im[k] = (aIm * bRe - aRe * bIm) * r;
    }
    Store0(pOut, fRe, fIm);
}

void Inverse(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, unsigned int uCount)
{
    if (!uCount)
        return;
    const float fRe = SafeReciprocal(pA->re[0]), fIm = SafeReciprocal(pA->im[0]);
    for (unsigned int k = 0; k < uCount; ++k) {
        const float aRe = pA->re[k], aIm = pA->im[k], r = SafeReciprocal(aRe * aRe + aIm * aIm);
        pOut->re[k] = aRe * r;
        pOut->im[k] = -aIm * r;
    }
    Store0(pOut, fRe, fIm);
}

// Works in place and treats element 0 as an ordinary complex number, so it doesn't suit a packed
// spectrum.
void Exponential(const DSPSplitComplex* pData, unsigned int uCount)
{
    for (unsigned int k = 0; k < uCount; ++k) {
        const float fRe = pData->re[k];
        float fIm = pData->im[k];
        // Without this case an infinite exponential times sin(0) would turn the imaginary part
        // into NaN.
        if (fIm == 0.0f) {
            pData->re[k] = std::exp(fRe); // the zero keeps its sign
            continue;
        }
        // Sine and cosine of such an angle are NaN. For plus infinity the real part stays infinite
        // and only the imaginary part becomes NaN.
        if (std::isinf(fRe) && !std::isfinite(fIm)) {
            if (fRe > 0.0f) {
                pData->im[k] = NAN;
                continue;
            }
            // Any finite angle does: exp of minus infinity is 0, so both parts become 0 instead of
            // NaN.
            fIm = 1.0f;
        }
        const float fSize = std::exp(fRe);
        pData->re[k] = fSize * std::cos(fIm);
        pData->im[k] = fSize * std::sin(fIm);
    }
}

void Polar(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, float* pScratch, unsigned int uFloats, bool bPacked)
{
    if (uFloats < 2)
        return;
    Vec::Interleave(*pA, pScratch, 2, uFloats / 2);
    // Taken from the scratch before ToPolar overwrites it. Since the whole input is in the scratch
    // by now, the output may be the input.
    const float fRe = pScratch[0], fIm = pScratch[1];
    Vec::ToPolar(pScratch, pScratch, uFloats / 2);
    Vec::Split(pScratch, 2, *pOut, uFloats / 2);
    if (bPacked)
        Store0(pOut, fRe, fIm);
}

void Rectangular(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, float* pScratch, unsigned int uFloats)
{
    if (uFloats < 2)
        return;
    Vec::Interleave(*pA, pScratch, 2, uFloats / 2);
    const float fRe = pScratch[0], fIm = pScratch[1];
    Vec::ToRect(pScratch, pScratch, uFloats / 2);
    Vec::Split(pScratch, 2, *pOut, uFloats / 2);
    Store0(pOut, fRe, fIm);
}

void Magnitude(const DSPSplitComplex* pA, float* pOut, unsigned int uCount, bool bPacked)
{
    if (!uCount)
        return;
    // Read before the vector call, because pOut may be the real parts of A. The value of bin N/2
    // doesn't appear in a packed result.
    const float fFirst = std::abs(pA->re[0]);
    Vec::CMagnitude(*pA, pOut, uCount);
    if (bPacked)
        pOut[0] = fFirst;
}

void Phase(const DSPSplitComplex* pA, float* pOut, unsigned int uCount, bool bPacked)
{
    if (!uCount)
        return;
    Vec::CPhase(*pA, pOut, uCount);
    if (bPacked)
        pOut[0] = 0.0f;
}

// Adds whole turns so that neighbouring phases lie close together. Element 1 is the starting
// point; element 0 is copied and takes no part.
void UnwrapPhase(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, unsigned int uCount)
{
    Vec::Copy(pA->im, pOut->im, uCount);
    Vec::Copy(pA->re, pOut->re, uCount);
    if (uCount < 3)
        return;
    float* const pPhase = pOut->im;
    float fPrevious = pPhase[1], fOffset = 0.0f;
    for (unsigned int k = 2; k < uCount; ++k) {
        // The sign of the raw phase picks the only direction worth trying. After 3.0 a raw -3.0
        // tries +2 pi: 3.28 is 0.28 away instead of 6, so it is taken. The offset then shifts all
        // later elements too, and a raw -2.9 next becomes 3.38.
        const float v = pPhase[k] + fOffset, fStep = v >= fOffset ? -kTwoPi : kTwoPi;
        if (std::abs(v + fStep - fPrevious) < std::abs(v - fPrevious)) {
            pPhase[k] = v + fStep;
            fOffset += fStep;
        } else {
            pPhase[k] = v;
        }
        fPrevious = pPhase[k];
    }
}

void PrincipalArgument(const DSPSplitComplex* pA, const DSPSplitComplex* pOut, unsigned int uCount)
{
    for (unsigned int k = 1; k < uCount; ++k) {
        const float x = pA->im[k];
        // For x = 4 the floor is 0 and the result 4 - 2 pi = -2.28; for x = 1 it is -1, the two
        // turns cancel and 1 remains.
        pOut->im[k] = x - kTwoPi - kTwoPi * std::floor(std::fma(x, 0.15915494f, -0.5f));
    }
    Vec::Copy(pA->re, pOut->re, uCount);
}
}
