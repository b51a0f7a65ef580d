#include "dsp/filters/LowEndFit.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kInaudible = 6; // points below 18 Hz at 48 kHz, which matter little

CLowEndFit::CLowEndFit(long lLength)
    : m_lHalf(lLength / 2), m_vBins(size_t(kBins * (m_lHalf + 1))), m_vBinsAt(size_t(kPoints))
{
    const double dFade = double(m_lHalf) / 100.0; // the bins fade at the end, so that there is no step
    for (long k = 0; k < kBins; ++k) {
        double* const p = &m_vBins[k * (m_lHalf + 1)];
        for (long l = 0; l <= m_lHalf; ++l) {
            const double dLeft = std::min(double(m_lHalf - l) / dFade, 1.0);
            p[l] = (0.5 - 0.5 * std::cos(M_PI * dLeft)) * std::cos(M_PI * double(k * l) / double(m_lHalf)) /
                   double(m_lHalf);
        }
        for (long i = 0; i < kPoints; ++i)
            m_vBinsAt[i][k] = Response(p, i);
    }
}

// The response of samples that are even around pHalf[0]
double CLowEndFit::Response(double const* pHalf, long lPoint) const
{
    const double dTwice = 2.0 * std::cos(M_PI * double(lPoint) / double(4 * m_lHalf));
    double dNow = 1.0, dBefore = 0.5 * dTwice, dSum = 0.5 * pHalf[0]; // cosines of multiples of one angle
    for (long l = 1; l <= m_lHalf; ++l) {
        const double dNext = dTwice * dNow - dBefore;
        dBefore = dNow;
        dNow = dNext;
        dSum += pHalf[l] * dNow;
    }
    return 2.0 * dSum;
}

void CLowEndFit::Fit(float* pResponse, float const* pMagnitudes) const
{
    std::vector<double> vHalf(pResponse + m_lHalf, pResponse + 2 * m_lHalf);
    vHalf.push_back(double(pResponse[0])); // the sample at the other end
    vHalf.back() *= 0.5;

    // Least squares of the errors in relation to the curve
    double aaMatrix[kBins][kBins + 1] = {};
    for (long i = 0; i < kPoints; ++i) {
        const double dWeight = (i < kInaudible ? 0.1 : 1.0) / std::max(double(pMagnitudes[i]), 1e-3),
                     dMissing = double(pMagnitudes[i]) - Response(vHalf.data(), i);
        const auto& at = m_vBinsAt[i];
        for (size_t a = 0; a < size_t(kBins); ++a) {
            for (size_t b = 0; b < size_t(kBins); ++b)
                aaMatrix[a][b] += dWeight * dWeight * at[a] * at[b];
            aaMatrix[a][kBins] += dWeight * dWeight * at[a] * dMissing;
        }
    }
    for (long k = 0; k < kBins; ++k) // positive definite: no pivots to look for
        for (long r = 0; r < kBins; ++r) {
            const double dFactor = r == k ? 0.0 : aaMatrix[r][k] / aaMatrix[k][k];
            for (long j = k; j <= kBins; ++j)
                aaMatrix[r][j] -= dFactor * aaMatrix[k][j];
        }
    for (long k = 0; k < kBins; ++k) {
        const double dShare = aaMatrix[k][kBins] / aaMatrix[k][k];
        double const* const p = &m_vBins[k * (m_lHalf + 1)];
        for (long l = 0; l < m_lHalf; ++l) {
            pResponse[m_lHalf + l] += float(dShare * p[l]);
            if (l > 0)
                pResponse[m_lHalf - l] += float(dShare * p[l]);
        }
    }
}
}
