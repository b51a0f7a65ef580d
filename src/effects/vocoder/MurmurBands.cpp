/*
 * Derives from a band count and a frequency range the spacing, Q and stagger that all bands share;
 * the clamp to at least 2 keeps the spacing's exponent finite.
 */
#include "effects/vocoder/MurmurBands.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

TMurmurBands::TMurmurBands(long lCount, float fLow, float fHigh)
    : m_lCount(std::clamp(lCount, 2L, kMax)), m_fLow(fLow), m_fRatio(std::pow(fHigh / fLow, 1.0f / float(m_lCount - 1)))
{
    const double k = std::sqrt(double(m_fRatio)) / (double(m_fRatio) - 1.0);
    const double dQ = 0.7575 * k + 0.25 + 0.00757 * std::sqrt(std::max(10000.0 * k * k - 6600.0 * k - 1089.0, 0.0));
    m_fQ = float(dQ);
    m_fStagger = float(1.0 - 0.5 / dQ);
}

float TMurmurBands::Frequency(long b) const { return m_fLow * std::pow(m_fRatio, float(b)); }
}
