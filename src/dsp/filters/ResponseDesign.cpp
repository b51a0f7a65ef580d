#include "dsp/filters/ResponseDesign.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr unsigned kFiner = 2; // powers of two between response and transform

CResponseDesign::CResponseDesign(unsigned uOrder)
    : m_lLength(1L << uOrder), m_FFT(uOrder + kFiner), m_vData(size_t(m_lLength) << kFiner),
      m_vResponse(size_t(m_lLength)), m_Data{ m_vData.data(), m_vData.data() + m_vData.size() / 2 }
{}

// 1 up to a share of the way, then down to 0 in half a cosine
static float Taper(double dWay, double dFlat)
{
    return float(0.5 + 0.5 * std::cos(M_PI * std::clamp((dWay - dFlat) / (1.0 - dFlat), 0.0, 1.0)));
}

float* CResponseDesign::LinearPhase(float const* pMagnitudes)
{
    const long lBins = NumBins() - 1, lMiddle = m_lLength / 2;
    std::copy_n(pMagnitudes, lBins, m_Data.re);
    std::fill_n(m_Data.im, lBins, 0.0f);
    m_Data.im[0] = pMagnitudes[lBins];
    m_FFT.InvFFT_R_IP(&m_Data);
    const float fScale = 1.0f / float(2 * lBins);
    for (long i = 0; i < m_lLength; ++i) { // the response is even, around sample 0
        const long l = std::abs(i - lMiddle);
        m_vResponse[i] = fScale * At(l) * Taper(double(l) / double(lMiddle), 0.75);
    }
    return m_vResponse.data();
}

// The phase that belongs to a magnitude follows from its logarithm: the odd part of a cepstrum that is causal
float* CResponseDesign::MinimumPhase(float const* pMagnitudes)
{
    constexpr float kSilence = 1e-6f;
    const long lBins = NumBins() - 1;
    const auto LogMagnitude = [&](long k) { return std::log(std::max(pMagnitudes[k], kSilence)); };
    for (long k = 0; k < lBins; ++k) {
        m_Data.re[k] = LogMagnitude(k);
        m_Data.im[k] = 0.0f;
    }
    m_Data.im[0] = LogMagnitude(lBins);
    m_FFT.InvFFT_R_IP(&m_Data);
    const float fScale = 1.0f / float(2 * lBins);
    for (long i = 0; i < lBins; ++i) { // a forward transform doubles
        const float f = i < lBins / 2 ? 0.5f * fScale : -0.5f * fScale;
        m_Data.re[i] *= f;
        m_Data.im[i] *= f;
    }
    m_Data.re[0] = m_Data.re[lBins / 2] = 0.0f;
    m_FFT.FwdFFT_R_IP(&m_Data);
    for (long k = 1; k < lBins; ++k) {
        const float fPhase = m_Data.im[k];
        m_Data.re[k] = pMagnitudes[k] * std::cos(fPhase);
        m_Data.im[k] = pMagnitudes[k] * std::sin(fPhase);
    }
    m_Data.re[0] = pMagnitudes[0];
    m_Data.im[0] = pMagnitudes[lBins];
    m_FFT.InvFFT_R_IP(&m_Data);
    for (long i = 0; i < m_lLength; ++i)
        m_vResponse[i] = fScale * At(i) * Taper(double(i) / double(m_lLength), 0.75);
    return m_vResponse.data();
}
}
