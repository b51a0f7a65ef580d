/*
 * Fits a linear predictor to a block and extends the signal with it. Learn fills the coefficients
 * through BurgAlgorithm and keeps the block's last samples; Predict then feeds its own output back
 * as history, so further calls carry on where the last one ended. BurgAlgorithm alone changes
 * neither history nor active order.
 */
#include "dsp/spectral/LinearPrediction.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// a * b + c, rounded once where the processor can. Without its help std::fma takes some 40 times as long.
static inline float MulAdd(float a, float b, float c)
{
#ifdef FP_FAST_FMAF
    return std::fma(a, b, c);
#else
    return a * b + c;
#endif
}

CLinearPrediction::CLinearPrediction(unsigned long uLength, int iOrder)
    : m_iOrder(std::max(iOrder, 1)), m_iLength(int(uLength))
{
    Alloc();
}

void CLinearPrediction::Alloc()
{
    m_iActiveOrder = 0;
    m_vForward.assign(size_t(m_iLength), 0.0f);
    m_vBackward.assign(size_t(m_iLength), 0.0f);
    m_vCoeffs.assign(size_t(m_iOrder) + 1, 0.0f);
    m_vReflection.assign(size_t(m_iOrder), 0.0f);
    m_vHistory.assign(size_t(m_iOrder), 0.0f);
}

int CLinearPrediction::Order(unsigned long uLength, int iOrder) const
{
    // Each stage uses up one sample: ten samples allow order 9 at most, one or none gives 0.
    return std::clamp(iOrder, 0,
                      std::min(m_iOrder, std::max(int(std::min(uLength, (unsigned long)(m_iLength))) - 1, 0)));
}

void CLinearPrediction::BurgAlgorithm(float* pSamples, unsigned long uLength, int iOrder)
{
    const int p = Order(uLength, iOrder), N = int(std::min(uLength, (unsigned long)(m_iLength))) - 1;
    float* const a = m_vCoeffs.data();
    float* const f = m_vForward.data();
    float* const b = m_vBackward.data();
    std::fill(m_vCoeffs.begin(), m_vCoeffs.end(), 0.0f);
    a[0] = 1.0f;
    if (N < 0)
        return;
    std::copy_n(pSamples, N + 1, f);
    std::copy_n(pSamples, N + 1, b);
    // The energy of both errors without f[0] and b[N], which have no partner in the first stage.
    float D = 2.0f * Vec::SumSquares(f, Vec::TLen(N + 1)) - (f[0] * f[0] + b[N] * b[N]);
    for (int k = 0; k < p; ++k) {
        const int n = N - k; // errors in this stage
        float mu = Vec::Dot(f + k + 1, b, Vec::TLen(n));
        if (D != 0.0f)
            mu = float(-2.0 / D * mu);
        // Reflections below 1 in magnitude keep the model stable, so that a prediction dies away
        // instead of growing.
        mu = mu > 0.998f ? 0.998f : mu < -0.998f ? -0.998f : mu;
        // Works from both ends inwards, in place. For k = 1 the middle a[1] is its own partner and
        // gets the same value twice.
        for (int i = 0; i <= (k + 1) / 2; ++i) {
            const float t1 = MulAdd(mu, a[k + 1 - i], a[i]), t2 = MulAdd(mu, a[i], a[k + 1 - i]);
            a[i] = t1;
            a[k + 1 - i] = t2;
        }
        m_vReflection[k] = mu;
        for (int i = 0; i < n; ++i) {
            const float t1 = MulAdd(mu, b[i], f[i + k + 1]), t2 = MulAdd(mu, f[i + k + 1], b[i]);
            f[i + k + 1] = t1;
            b[i] = t2;
        }
        // Derives the next stage's energy from this one, less the two end values that lose their
        // partners.
        D = float((1.0 - double(mu * mu)) * D - double(f[k + 1] * f[k + 1]) - double(b[n - 1] * b[n - 1]));
    }
}

void CLinearPrediction::Learn(float* pSamples, unsigned long uLength, int iOrder)
{
    m_iActiveOrder = Order(uLength, iOrder ? iOrder : m_iOrder);
    BurgAlgorithm(pSamples, uLength, m_iActiveOrder);
    std::reverse_copy(pSamples + uLength - m_iActiveOrder, pSamples + uLength, m_vHistory.begin());
}

void CLinearPrediction::Predict(float* pOut, unsigned long uCount)
{
    const float* const a = m_vCoeffs.data();
    float* const h = m_vHistory.data();
    for (unsigned long i = 0; i < uCount; ++i) {
        float s = 0.0f;
        // From the oldest down, so that each value is used before its newer neighbour overwrites
        // it.
        for (int k = m_iActiveOrder; k >= 2; --k) {
            s = MulAdd(-a[k], h[k - 1], s);
            h[k - 1] = h[k - 2];
        }
        pOut[i] = h[0] = MulAdd(-a[1], h[0], s);
    }
}
}
