/*
 * Computes a spectrum at evenly spaced frequencies by means of a fast convolution, and holds a
 * table of primes. Setup does the costly part once: it prepares the two chirps and the transformed
 * filter that Execute multiplies by. Execute uses m_Work as scratch space, so one object can't
 * serve two threads at a time.
 */
#include "dsp/spectral/CZT.h"
#include "platform/ComplexVectors.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

int CCZT::Setup(unsigned int uLength, unsigned int uBins, float fFs, float f1, float f2)
{
    // Execute tests this pointer, so a Setup that fails leaves the object inactive even after an
    // earlier success.
    m_pFFT.reset();
    // The length of the full convolution: 1024 samples and 512 bins give 1535, for which a
    // transform of 2048 is taken. The sum has 64 bits so that large arguments can't wrap round to
    // below the limit.
    const uint64_t uNeeded = uint64_t(uLength) + uBins - 1;
    if (!std::has_single_bit(uLength) || !std::has_single_bit(uBins) || uNeeded > (1u << 20) || !(fFs > 0.0f) ||
        f1 == f2 || !(f1 >= 0.0f && f2 >= 0.0f && f1 <= 0.5f * fFs && f2 <= 0.5f * fFs))
        return 0;
    m_uLength = uLength;
    m_uBins = uBins;
    m_uSize = unsigned(std::bit_ceil(uNeeded));
    m_fMin = std::min(f1, f2);
    m_fMax = std::max(f1, f2);
    m_fStep = (m_fMax - m_fMin) / float(uBins);
    m_Memory.Allocate(8 * size_t(m_uSize));
    float* p = m_Memory.data();
    // The real and imaginary parts of a vector lie side by side, which the calls on re with twice
    // the length rely on.
    for (DSPSplitComplex* pVector : { &m_Work, &m_Before, &m_After, &m_Filter }) {
        *pVector = { p, p + m_uSize };
        p += 2 * size_t(m_uSize);
    }

    // n k = (n^2 + k^2 - (k - n)^2) / 2 turns the sum into a convolution with a chirp
    const double dStep = 2.0 * M_PI * (double(m_fMax) - m_fMin) / (double(uBins) * fFs),
                 dStart = 2.0 * M_PI * m_fMin / fFs;
    const auto set = [](const DSPSplitComplex& v, size_t i, double dAngle) {
        v.re[i] = float(std::cos(dAngle));
        v.im[i] = float(std::sin(dAngle));
    };
    for (size_t n = 0; n < uLength; ++n)
        set(m_Before, n, -(dStart * double(n) + 0.5 * dStep * double(n) * double(n)));
    for (size_t k = 0; k < uBins; ++k)
        set(m_After, k, -0.5 * dStep * double(k) * double(k));
    // The chirp starts at t = 1 - uLength, which puts bin k at index uLength - 1 + k of the
    // convolution, where Execute picks it up.
    for (size_t i = 0; i < uNeeded; ++i) {
        const double t = double(i) - double(uLength - 1);
        set(m_Filter, i, 0.5 * dStep * t * t);
    }
    m_pFFT = std::make_unique<CLibFFT>(unsigned(std::countr_zero(m_uSize)));
    m_pFFT->FwdFFT_C_IP(&m_Filter);
    Vec::Scale(m_Filter.re, 1.0f / float(m_uSize), m_Filter.re, 2 * Vec::TLen(m_uSize));
    return 1;
}

void CCZT::Execute(float* pIn, DSPSplitComplex* pOut)
{
    if (!m_pFFT)
        return;
    Vec::Clear(m_Work.re, 2 * Vec::TLen(m_uSize));
    Vec::Mul(m_Before.re, pIn, m_Work.re, m_uLength);
    Vec::Mul(m_Before.im, pIn, m_Work.im, m_uLength);
    m_pFFT->FwdFFT_C_IP(&m_Work);
    Vec::CMul(m_Work, m_Filter, m_Work, m_uSize, false);
    m_pFFT->InvFFT_C_IP(&m_Work);
    const DSPSplitComplex result{ m_Work.re + m_uLength - 1, m_Work.im + m_uLength - 1 };
    Vec::CMul(m_After, result, *pOut, m_uBins, false);
    pOut->im[0] = 0.0f;
}

void CCZT::GetInfo(float& fMin, float& fMax, float& fStep) const
{
    fMin = m_fMin;
    fMax = m_fMax;
    fStep = m_fStep;
}

CPrimes::CPrimes() : m_vFlags(size_t(kSize), true)
{
    m_vFlags[0] = m_vFlags[1] = false;
    for (long p = 2; p * p < kSize; ++p)
        for (long i = p * p; m_vFlags[p] && i < kSize; i += p)
            m_vFlags[i] = false;
    std::fill(m_vFlags.begin() + kLast + 1, m_vFlags.end(), false);
}

long CPrimes::get_NextPrime(long n) const
{
    if (n >= kLast)
        return n;
    // Ends at kLast at the latest, since that is a prime. 90 gives 97, and anything below 2 gives
    // 2.
    while (!IsPrime(n))
        ++n;
    return n;
}
}
