/*
 * Builds impulse responses by inverse transforms or directly as a windowed sinc, and leaves them
 * in m_vIR. The transform is twice as long as the response, so the second half of m_vIR serves as
 * work space. Spectra pass through m_Work in packed form: bin 0 has no imaginary part, and im[0]
 * holds the real value at Nyquist instead. Most designs can end in MakeMinimalPhase, which
 * overwrites m_vIR, m_vMag and m_Work, so nothing kept in these survives it.
 */
#include "dsp/filters/ImpulseResponse.h"
#include "dsp/Units.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

inline namespace vxdsp {

// The initialisers build on each other, so the order of the members in the class matters: the
// length needs the order, and m_Work points into m_vWork, real parts in the first half, imaginary
// parts in the second.
CImpulseResponse::CImpulseResponse(float fFs, long lOrder)
    : m_fFs(fFs), m_lFFTOrder(lOrder + 1), m_lFFTLength(1L << m_lFFTOrder), m_FFT(unsigned(m_lFFTOrder)),
      m_vIR(size_t(m_lFFTLength)), m_vMag(size_t(m_lFFTLength / 2 + 1)),
      m_vWork(size_t(m_lFFTLength)), m_Work{ m_vWork.data(), m_vWork.data() + m_lFFTLength / 2 }
{}

void CImpulseResponse::TickleMemory()
{
    for (const CAlignedBuffer<float>* p : { &m_vIR, &m_vMag, &m_vWork })
        TickleMemoryRange(p->data(), p->size() * sizeof(float));
}

unsigned CImpulseResponse::OrderForBins(long lBins) const
{
    // Subtracting 2 lets the extra Nyquist bin fit without doubling the length: 1024 and 1025 bins
    // both give order 11, that is 2048 samples, while 1026 would need order 12 if the set-up
    // allows it.
    return unsigned(std::min(std::max(2L, long(std::bit_width(size_t(std::max(lBins, 2L) - 2))) + 1), m_lFFTOrder));
}

// Transforms the spectrum in the work area to samples: fScale 1 is the inverse discrete Fourier transform
void CImpulseResponse::ToTime(unsigned uOrder, float fScale, float* pfOut)
{
    const long lLength = 1L << uOrder;
    fScale /= float(lLength);
    m_FFT.InvFFT_R_IP(&m_Work, uOrder);
    // The real transform leaves the even samples in the real parts and the odd ones in the
    // imaginary parts.
    for (long i = 0; i < lLength / 2; ++i) {
        pfOut[2 * i] = fScale * m_Work.re[i];
        pfOut[2 * i + 1] = fScale * m_Work.im[i];
    }
}

// Transforms all samples to their discrete Fourier transform in the work area
void CImpulseResponse::FromTime(const float* pfIn)
{
    for (long i = 0; i < m_lFFTLength / 2; ++i) {
        // The forward transform yields twice the discrete Fourier transform, which the halves make
        // up for.
        m_Work.re[i] = 0.5f * pfIn[2 * i];
        m_Work.im[i] = 0.5f * pfIn[2 * i + 1];
    }
    m_FFT.FwdFFT_R_IP(&m_Work);
}

void CImpulseResponse::SetIR(long lCount, float const* pfIR, bool bMinPhase)
{
    const long lLength = m_lFFTLength / 2;
    lCount = std::clamp(lCount, 0L, lLength);
    Vec::Copy(pfIR, m_vIR.data(), size_t(lCount));
    Vec::Clear(m_vIR.data() + lCount, size_t(lLength - lCount));
    if (bMinPhase)
        MakeMinimalPhase(lLength, m_vIR.data());
}

// Moves a response around sample 0, which wraps at both ends of the transform, to the middle of half its length
void CImpulseResponse::CenterAndWindow(long lLength)
{
    float* p = m_vIR.data();
    // With lLength 16, samples 0 to 3 go to 4 to 7 first, then 12 to 15 go to 0 to 3; the other
    // way round, the first would be lost. The window is 0 at sample 0 and 1 at sample 4, where the
    // old sample 0 now lies.
    std::copy_backward(p, p + lLength / 4, p + lLength / 2);
    std::copy(p + 3 * lLength / 4, p + lLength, p);
    for (long i = 0; i < lLength / 2; ++i)
        p[i] *= float(0.5 - 0.5 * std::cos(4.0 * M_PI * double(i) / double(lLength)));
}

void CImpulseResponse::SetMagSpectrum(long lBins, float const* pfMags, bool bMinPhase)
{
    const unsigned uOrder = OrderForBins(lBins);
    const long lHalf = 1L << uOrder >> 1, lLength = m_lFFTLength / 2;
    std::copy_n(pfMags, std::min(lBins, lHalf), m_Work.re);
    // Without phase the response is even around sample 0, which is what CenterAndWindow expects.
    std::fill_n(m_Work.im, lHalf, 0.0f);
    m_Work.im[0] = lBins > lHalf ? pfMags[lHalf] : 0.0f;
    ToTime(uOrder, 1.0f, m_vIR.data());
    CenterAndWindow(2 * lHalf);
    if (lHalf < lLength)
        Vec::Clear(m_vIR.data() + lHalf, size_t(lLength - lHalf));
    if (bMinPhase)
        MakeMinimalPhase(lLength, m_vIR.data());
}

long CImpulseResponse::CalcMagSpectrum(long lPoints, float const* pfFreqs, float const* pfMags, long lBins,
                                       float* pfOut)
{
    const long lLength = m_lFFTLength / 2;
    if (lBins < lLength || lPoints < 1)
        return 0;
    // Bins per Hz: at 48 kHz and 2048 samples, 1000 Hz lies at bin 42.67.
    const float fPerHz = float(m_lFFTLength) / m_fFs;
    long i = 0; // the first point at or above the bin
    for (long k = 0; k < lLength; ++k) {
        // Bins and points both rise, so i never has to go back and one pass over the curve is
        // enough.
        while (i < lPoints && pfFreqs[i] * fPerHz < float(k))
            ++i;
        // Outside the curve its first or last magnitude holds.
        if (i == 0 || i == lPoints) {
            pfOut[k] = pfMags[i ? lPoints - 1 : 0];
            continue;
        }
        // The search leaves x0 below k and x1 at or above it, so the divisor is positive even if
        // two points share a frequency.
        const float x0 = pfFreqs[i - 1] * fPerHz, x1 = pfFreqs[i] * fPerHz;
        pfOut[k] = pfMags[i - 1] + (float(k) - x0) / (x1 - x0) * (pfMags[i] - pfMags[i - 1]);
    }
    return lLength;
}

void CImpulseResponse::SetMagResponse(long lPoints, float const* pfFreqs, float const* pfMags, bool bMinPhase)
{
    // m_vMag can serve as input here because SetMagSpectrum copies it to the work area before
    // MakeMinimalPhase writes to it. The bins come without Nyquist, which therefore becomes 0.
    if (const long lBins = CalcMagSpectrum(lPoints, pfFreqs, pfMags, long(m_vMag.size()), m_vMag.data()))
        SetMagSpectrum(lBins, m_vMag.data(), bMinPhase);
}

void CImpulseResponse::SetComplexSpectrum(const std::vector<std::complex<float>>& spectrum, eComplexSpectrumMode eMode,
                                          unsigned uDelay)
{
    const long lBins = long(spectrum.size());
    const unsigned uOrder = OrderForBins(lBins);
    const long lLength = 1L << uOrder, lHalf = lLength / 2;
    for (long k = 0; k < lHalf; ++k) {
        m_Work.re[k] = k < lBins ? spectrum[k].real() : 0.0f;
        m_Work.im[k] = k < lBins ? spectrum[k].imag() : 0.0f;
    }
    m_Work.im[0] = lBins > lHalf ? spectrum[lHalf].real() : 0.0f;
    float* p = m_vIR.data();
    ToTime(uOrder, 1.0f, p);
    if (eMode == eCentered)
        CenterAndWindow(lLength);
    if (eMode != eDelayed)
        return;
    const long lDelay = std::min(long(uDelay), lLength), lFadeOut = lLength / 8, lFadeIn = lDelay / 2;
    // Sample 0 moves to lDelay, and what had wrapped to the end, the part before time 0, comes
    // ahead of it. A delay of 64 in 2048 samples fades in over 32 and out over 256.
    std::rotate(p, p + lLength - lDelay, p + lLength);
    for (long i = 0; i < lFadeOut; ++i)
        p[lLength - 1 - i] *= float(0.5 - 0.5 * std::cos(M_PI * double(i) / double(lFadeOut)));
    for (long i = 0; i < lFadeIn; ++i)
        p[i] *= float(0.5 - 0.5 * std::cos(M_PI * double(i) / double(lFadeIn)));
}

// The phase that belongs to a magnitude follows from its logarithm through the cepstrum
void CImpulseResponse::MakeMinimalPhase(long lCount, float* pfIR)
{
    // Works in m_vIR whatever pfIR points to, so this object's response is replaced as well. At
    // most half a transform of input is used; the zeros behind it reduce the wrapping of the
    // cepstrum.
    const long lHalf = m_lFFTLength / 2;
    float* p = m_vIR.data();
    const long lUsed = std::clamp(lCount, 0L, lHalf);
    Vec::Copy(pfIR, p, size_t(lUsed));
    Vec::Clear(p + lUsed, size_t(m_lFFTLength - lUsed));
    FromTime(p);
    for (long k = 0; k < lHalf; ++k) {
        // im[0] belongs to Nyquist and must not enter the magnitude of bin 0.
        m_vMag[k] = k ? std::hypot(m_Work.re[k], m_Work.im[k]) : std::abs(m_Work.re[0]);
        // The floor keeps the logarithm of an empty bin finite.
        m_Work.re[k] = std::log(std::max(m_vMag[k], std::numeric_limits<float>::min()));
        m_Work.im[k] = 0.0f;
    }
    ToTime(unsigned(m_lFFTOrder), 1.0f, p);
    // The cepstrum of a log magnitude is even. Negating its second half makes it odd, and the
    // transform of that is purely imaginary: the phase. The two samples that are their own mirror
    // images must be 0 for this.
    p[0] = p[lHalf] = 0.0f;
    for (long i = lHalf + 1; i < m_lFFTLength; ++i)
        p[i] = -p[i];
    FromTime(p);
    for (long k = 0; k < lHalf; ++k) {
        // Phase 0 at bin 0 also makes im[0], and with it Nyquist, 0.
        const float fPhase = k ? m_Work.im[k] : 0.0f;
        m_Work.re[k] = m_vMag[k] * std::cos(fPhase);
        m_Work.im[k] = m_vMag[k] * std::sin(fPhase);
    }
    ToTime(unsigned(m_lFFTOrder), 1.0f, p);
    Vec::Clear(p + lHalf, size_t(lHalf));
    Vec::Copy(p, pfIR, size_t(std::clamp(lCount, 0L, m_lFFTLength)));
}

// The textbook form: folds the cepstrum's second half onto the first
void CImpulseResponse::MakeMinimalPhaseMatLab(long lCount, const float* pfIR)
{
    // Any other length leaves the present response untouched.
    if (lCount < 1 || !std::has_single_bit(size_t(lCount)) || lCount > m_lFFTLength)
        return;
    const unsigned uOrder = unsigned(std::countr_zero(size_t(lCount)));
    // Taken as a copy, so pfIR may be this object's own response, which is cleared further down.
    std::vector<float> vRe(pfIR, pfIR + lCount), vIm(size_t(lCount), 0.0f);
    const DSPSplitComplex data = { vRe.data(), vIm.data() };
    const auto Transform = [&](bool bForward) {
        if (uOrder == 0) // an order of 0 would mean the set-up's own
            return;
        if (bForward)
            return m_FFT.FwdFFT_C_IP(&data, uOrder);
        m_FFT.InvFFT_C_IP(&data, uOrder);
        Vec::Scale(vRe.data(), 1.0f / float(lCount), vRe.data(), size_t(lCount));
        Vec::Scale(vIm.data(), 1.0f / float(lCount), vIm.data(), size_t(lCount));
    };
    Transform(true);
    for (size_t k = 0; k < vRe.size(); ++k) {
        vRe[k] = std::log(std::max(std::hypot(vRe[k], vIm[k]), std::numeric_limits<float>::min()));
        vIm[k] = 0.0f;
    }
    Transform(false);
    for (long i = 0; i < lCount; ++i) {
        // For 8 samples the weights are 1, 2, 2, 2, 1, 0, 0, 0.
        vRe[i] *= i == 0 || 2 * i == lCount ? 1.0f : 2 * i < lCount ? 2.0f : 0.0f;
        vIm[i] = 0.0f;
    }
    Transform(true);
    for (size_t k = 0; k < vRe.size(); ++k) {
        const std::complex<float> c = std::polar(std::exp(vRe[k]), vIm[k]);
        vRe[k] = c.real();
        vIm[k] = c.imag();
    }
    Transform(false);
    m_vIR.Clear();
    std::copy(vRe.begin(), vRe.end(), m_vIR.data());
}

// The Chebyshev polynomial of the given order. Beyond -1 the sign of odd orders is dropped;
// SincLowpass passes only positive x.
static double Chebyshev(long lOrder, double x)
{
    return std::abs(x) <= 1.0 ? std::cos(double(lOrder) * std::acos(x))
                              : std::cosh(double(lOrder) * std::acosh(std::abs(x)));
}

void CImpulseResponse::SincLowpass(float fDivisor, bool bMinPhase, bool bChebyshev, float fSideLobedB)
{
    // The taps are symmetric around lCenter, so their number is odd: of 1024 samples, 1023 are
    // used around sample 511, and the last stays 0.
    const long lLength = m_lFFTLength / 2, lHalf = lLength / 2, lCenter = std::max(lHalf - 1, 0L),
               lWindow = std::max(lLength - 1, 1L);
    const double dRipple = std::pow(10.0, -std::abs(double(fSideLobedB)) / 20.0);
    // Chosen so that the polynomial reaches 1 / dRipple at x0, which puts the side lobes at
    // dRipple relative to the main lobe.
    const double x0 = lWindow > 1 ? std::cosh(std::acosh(1.0 / dRipple) / double(lWindow - 1)) : 1.0;
    m_vIR.Clear();
    double dSum = 0.0;
    for (long m = 0; m < std::max(lHalf, 1L); ++m) {
        double dWindow = 0.5 + 0.5 * std::cos(2.0 * M_PI * double(m) / double(lLength));
        if (bChebyshev) { // equal side lobes
            dWindow = 1.0;
            for (long k = 1; k < lHalf; ++k)
                dWindow += 2.0 * dRipple * Chebyshev(lWindow - 1, x0 * std::cos(M_PI * double(k) / double(lWindow))) *
                           std::cos(2.0 * M_PI * double(k * m) / double(lWindow));
        }
        const double x = M_PI * double(m) / double(fDivisor);
        const double dTap = dWindow * (m ? std::sin(x) / x : 1.0);
        m_vIR[lCenter + m] = m_vIR[lCenter - m] = float(dTap);
        // Each tap but the middle one occurs twice. Dividing by the sum gives a gain of 1 at 0 Hz.
        dSum += m ? 2.0 * dTap : dTap;
    }
    Vec::Scale(m_vIR.data(), float(1.0 / dSum), m_vIR.data(), size_t(lLength));
    if (bMinPhase)
        MakeMinimalPhase(lLength, m_vIR.data());
}

long CImpulseResponse::GetIRLengthAboveThreshold(float fdB) const
{
    const long lLength = m_lFFTLength / 2;
    const float fThreshold = GainFromDb(fdB) * Vec::MaxMagnitude(m_vIR.data(), size_t(lLength));
    // A silent response has nothing above its threshold of 0 and so counts with its full length.
    for (long i = lLength - 1; i > 0; --i)
        if (std::abs(m_vIR[i]) > fThreshold)
            return i + 1;
    return lLength;
}
}
