/*
 * Transforms complex values in place by the radix-2 method. Setup prepares the table of swaps and
 * has to come before Calc or ICalc, which differ only in the sign of the angle they pass to four.
 * Running one after the other multiplies the data by the number of points.
 */
#include "dsp/spectral/SmallFFT.h"
#include <cmath>
#include <utility>

inline namespace vxdsp {

// 2 pi in single precision, widened to double
namespace {
constexpr double kTwoPi = 6.2831854820251465;
}

// Counts j in bit-reversed order beside i. Only the lower place of a pair stores its partner, so
// no pair is swapped back: for 4 points the sole entry is 5 at place 3, which exchanges the second
// and third values.
void CFFT::Setup(long lPoints)
{
    m_lPoints = lPoints;
    m_vSwap.assign(size_t(2 * lPoints), 0);
    for (long i = 1, j = 1; i < 2 * lPoints; i += 2) {
        if (j > i)
            m_vSwap[i] = j;
        long m = lPoints;
        while (m >= 2 && j > m) {
            j -= m;
            m /= 2;
        }
        j += m;
    }
}

void CFFT::Calc(float* pData)
{
    m_pData = pData;
    four(kTwoPi);
}

void CFFT::ICalc(float* pData)
{
    m_pData = pData;
    four(-kTwoPi);
}

void CFFT::four(double dTheta2Pi)
{
    float* const p = m_pData;
    const long lEnd = 2 * m_lPoints;
    for (long i = 1; i < lEnd; i += 2)
        if (const long j = m_vSwap[i]; j > i) {
            std::swap(p[i], p[j]);
            std::swap(p[i + 1], p[j + 1]);
        }
    for (long lSpan = 2; lSpan < lEnd; lSpan *= 2) {
        // The step is the rotation minus 1. Its real part, cos - 1, is written as -2 sin² of half
        // the angle, because the subtraction would lose digits at small angles.
        const float fTheta = float(dTheta2Pi / double(lSpan)), fHalf = std::sin(0.5f * fTheta);
        const float fStepRe = -2.0f * fHalf * fHalf, fStepIm = std::sin(fTheta);
        float wr = 1.0f, wi = 0.0f;
        for (long m = 1; m < lSpan; m += 2) {
            for (long i = m; i <= lEnd; i += 2 * lSpan) {
                const long j = i + lSpan;
                const float tr = wr * p[j] - wi * p[j + 1], ti = wr * p[j + 1] + wi * p[j];
                p[j] = p[i] - tr;
                p[j + 1] = p[i + 1] - ti;
                p[i] += tr;
                p[i + 1] += ti;
            }
            // The imaginary part needs wr from before this step.
            const float fOld = wr;
            wr += wr * fStepRe - wi * fStepIm;
            wi += wi * fStepRe + fOld * fStepIm;
        }
    }
}

// Adds to what the caller passes in, so bOK has to start as true and lTwos as 0. The factors 2, 2,
// 3, 5 of 60 leave bOK alone and count two twos.
void CLibDCT::CheckDivisor(bool& bOK, long& lTwos, long lDivisor)
{
    if (lDivisor == 2)
        ++lTwos;
    else if (lDivisor != 3 && lDivisor != 5)
        bOK = false;
}
}
