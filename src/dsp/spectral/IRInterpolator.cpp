/*
 * Keeps each impulse response as samples, as a spectrum and as magnitudes with unwrapped phases,
 * and blends the stored points by weight. A blend of samples is finished at once; the other modes
 * build a polar spectrum in m_Result, which PolarToTime turns back into samples. All transforms
 * share one FFT and one scratch buffer, so setting a point and blending must not overlap.
 */
#include "dsp/spectral/IRInterpolator.h"
#include "dsp/spectral/SplitComplex.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

CIRIntDataPoint::CIRIntDataPoint(long lIRLength, float const* pIR, long lLog2n, CLibFFT* pFFT, DSPSplitComplex scratch)
    : m_lLength(1L << lLog2n), m_Time(size_t(m_lLength)), m_Spectrum(size_t(m_lLength)), m_MagPhase(size_t(m_lLength))
{
    if (!pFFT)
        throw std::invalid_argument("pFFT required");
    const long lHalf = m_lLength / 2;
    std::copy_n(pIR, std::clamp(lIRLength, 0L, m_lLength), m_Time.data());
    CopySamplesToData(m_Time.data(), &scratch, m_lLength);
    pFFT->FwdFFT_R_IP(&scratch, unsigned(lLog2n));
    std::copy_n(scratch.re, lHalf, m_Spectrum.data());
    std::copy_n(scratch.im, lHalf, m_Spectrum.data() + lHalf);

    float* const pMags = m_MagPhase.data();
    float* const pPhases = pMags + lHalf;
    // The packed spectrum carries bin 0 in re[0] and bin N / 2 in im[0]. Both keep their sign here
    // instead of becoming magnitudes.
    pMags[0] = scratch.re[0];
    pPhases[0] = scratch.im[0];
    float fPrevious = 0.0f;
    int iTurns = 0;
    for (long k = 1; k < lHalf; ++k) {
        const float fRe = scratch.re[k], fIm = scratch.im[k], fPhase = std::atan2(fIm, fRe);
        // The first phase is placed between -pi/2 and 3 pi/2, so -2 becomes 4.28. From then on, a
        // jump of more than pi between raw phases changes the turn count: 3 followed by -3 gives
        // 3.28.
        if (k == 1)
            iTurns = fPhase < float(-M_PI / 2);
        else if (std::abs(fPhase - fPrevious) > float(M_PI))
            iTurns += fPrevious > fPhase ? 1 : -1;
        pMags[k] = std::sqrt(fRe * fRe + fIm * fIm);
        pPhases[k] = fPhase + float(2.0 * M_PI) * float(iTurns);
        fPrevious = fPhase;
    }
}

// Makes the result a unit impulse until the first blend.
static constexpr float kImpulse = 1.0f;

CIRInterpolator::CIRInterpolator(long lLog2n, long lMaxDataPoints)
    : m_lLog2n(std::clamp(lLog2n, 1L, long(kMaxFFTOrder))), m_FFT(unsigned(m_lLog2n)), m_Scratch(size_t(1) << m_lLog2n),
      m_Result(1, &kImpulse, m_lLog2n, &m_FFT, { m_Scratch.data(), m_Scratch.data() + m_Scratch.size() / 2 })
{
    SetMaxDataPoints(lMaxDataPoints);
}

// Points beyond a lowered limit stay stored and count again once the limit is raised.
void CIRInterpolator::SetMaxDataPoints(long lPoints) { m_lMaxPoints = std::clamp(lPoints, 0L, kMaxPoints); }

void CIRInterpolator::SetDataPointWithIR(long lIRLength, float* pIR, long lIndex)
{
    if (lIndex >= 0 && lIndex < m_lMaxPoints)
        m_apPoints[lIndex] = std::make_unique<CIRIntDataPoint>(
            lIRLength, pIR, m_lLog2n, &m_FFT,
            DSPSplitComplex{ m_Scratch.data(), m_Scratch.data() + m_Scratch.size() / 2 });
}

void CIRInterpolator::RemoveAllDataPoints()
{
    for (auto& pPoint : m_apPoints)
        pPoint.reset();
}

void CIRInterpolator::CalcInterpolatedIR(float* pWeights, long lMode)
{
    const size_t N = size_t(m_Result.m_lLength), uHalf = N / 2;
    float* const pSum = m_Result.m_MagPhase.data();
    float* const pSpectrum = m_Result.m_Spectrum.data();
    m_Result.m_Time.Clear();
    m_Result.m_Spectrum.Clear();
    m_Result.m_MagPhase.Clear();
    for (long i = 0; i < m_lMaxPoints; ++i) {
        const float w = pWeights[i];
        // Written this way, the test also skips a NaN weight. Weights are used as given: a sum
        // other than 1 changes the level and, with kPhase, scales the phases too.
        if (!m_apPoints[i] || !(w > 0.0f))
            continue;
        const CIRIntDataPoint& point = *m_apPoints[i];
        const float* const p = point.m_MagPhase.data();
        if (lMode == kPhase)
            Vec::ScaleAdd(p, w, pSum, pSum, N);
        else if (lMode == kMeanPhase || lMode == kSumPhase) {
            Vec::ScaleAdd(p, w, pSum, pSum, uHalf);
            // Bin N / 2 is a signed real value and is blended without a phase, which is why the
            // loops over phases start at k = 1.
            pSum[uHalf] += w * p[uHalf];
            if (lMode == kSumPhase)
                Vec::ScaleAdd(point.m_Spectrum.data(), w, pSpectrum, pSpectrum, N);
            else
                for (size_t k = 1; k < uHalf; ++k)
                    pSum[uHalf + k] += w * p[k] * p[uHalf + k];
        } else
            Vec::ScaleAdd(point.m_Time.data(), w, m_Result.m_Time.data(), m_Result.m_Time.data(), N);
    }
    if (lMode < kPhase || lMode > kSumPhase)
        return;
    // For kMeanPhase, magnitudes 1 and 3 with phases 0 and 1 at equal weights give 0.75. Where the
    // magnitudes sum to zero, the phase becomes 0 instead of a division by zero.
    for (size_t k = 1; k < uHalf; ++k)
        if (lMode == kMeanPhase)
            pSum[uHalf + k] = pSum[k] > 0.0f ? pSum[uHalf + k] / pSum[k] : 0.0f;
        else if (lMode == kSumPhase)
            pSum[uHalf + k] = std::atan2(pSpectrum[uHalf + k], pSpectrum[k]);
    PolarToTime();
}

void CIRInterpolator::PolarToTime()
{
    const size_t N = size_t(m_Result.m_lLength), uHalf = N / 2;
    const float* const pMags = m_Result.m_MagPhase.data();
    const DSPSplitComplex spectrum{ m_Scratch.data(), m_Scratch.data() + uHalf };
    spectrum.re[0] = pMags[0];
    spectrum.im[0] = pMags[uHalf];
    for (size_t k = 1; k < uHalf; ++k) {
        spectrum.re[k] = pMags[k] * std::cos(pMags[uHalf + k]);
        spectrum.im[k] = pMags[k] * std::sin(pMags[uHalf + k]);
    }
    m_FFT.InvFFT_R_IP(&spectrum);
    CopyDataToSamples(&spectrum, m_Result.m_Time.data(), long(N));
    // Takes out the gain of 2N that the forward and inverse transforms leave together.
    Vec::Scale(m_Result.m_Time.data(), 0.5f / float(N), m_Result.m_Time.data(), N);
}
}
