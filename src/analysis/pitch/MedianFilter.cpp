/*
 * Keeps the latest values in a ring and computes statistics over them on request. Push() writes,
 * and the getters read the first Valid() slots in whatever order they lie; only GetLastSlope()
 * follows the ring. The constructor sizes both buffers, which also limits SetLength().
 */
#include "analysis/pitch/MedianFilter.h"
#include <algorithm>
#include <cmath>
#include <numeric>

inline namespace vxdsp {

CMedianFilter::CMedianFilter(long lCapacity)
    : m_vValues(size_t(std::max(lCapacity, 0L))), m_vSorted(m_vValues.size()), m_lLength(long(m_vValues.size()))
{}

void CMedianFilter::Reset()
{
    std::fill(m_vValues.begin(), m_vValues.end(), 0.0f);
    m_fFill = 0.0f;
    m_lNext = m_lCount = 0;
}

void CMedianFilter::SetLength(long lLength)
{
    lLength = std::clamp(lLength, 0L, long(m_vValues.size()));
    // New slots get the mean so far, so that growing doesn't shift the average. This must come
    // before m_lLength changes, as the old length marks where they begin.
    if (lLength > m_lLength && Valid() > 0)
        std::fill(m_vValues.begin() + m_lLength, m_vValues.begin() + lLength, GetAverage());
    m_lLength = lLength;
    m_lNext = lLength > 0 ? m_lNext % lLength : 0;
}

float CMedianFilter::Push(float f)
{
    if (m_lLength < 1)
        return m_fFill;
    m_vValues[m_lNext] = f;
    m_lNext = (m_lNext + 1) % m_lLength;
    // The count is read before it rises: at length 4, five pushes give 0, 0.25, 0.5, 0.75 and 1.
    // The outer maximum keeps a greater length from lowering the result.
    m_fFill = std::max(m_fFill, std::min(float(m_lCount++) / float(m_lLength), 1.0f));
    return m_fFill;
}

float CMedianFilter::GetAverage() const
{
    const long n = Valid();
    return n > 0 ? std::accumulate(m_vValues.begin(), m_vValues.begin() + n, 0.0f) / float(n) : 0.0f;
}
float CMedianFilter::GetMedian()
{
    const long n = Valid();
    if (n < 1)
        return 0.0f;
    // Sorts a copy, because Push() and GetLastSlope() rely on the ring's order. Of four values the
    // middle two are averaged.
    std::copy_n(m_vValues.begin(), n, m_vSorted.begin());
    std::sort(m_vSorted.begin(), m_vSorted.begin() + n);
    return 0.5f * (m_vSorted[n / 2] + m_vSorted[(n - 1) / 2]);
}
float CMedianFilter::GetVariance() const
{
    const long n = Valid();
    const float fMean = GetAverage();
    float f = 0.0f;
    for (long i = 0; i < n; ++i)
        f += (m_vValues[i] - fMean) * (m_vValues[i] - fMean);
    return n > 0 ? f / float(n) : 0.0f;
}
float CMedianFilter::GetDeviation() const { return std::sqrt(GetVariance()); }
float CMedianFilter::GetMaxMinusMin() const
{
    if (Valid() < 1)
        return 0.0f;
    const auto [pMin, pMax] = std::minmax_element(m_vValues.begin(), m_vValues.begin() + Valid());
    return *pMax - *pMin;
}
float CMedianFilter::GetLastSlope() const
{
    if (m_lCount < 2 || m_lLength < 2)
        return 0.0f;
    // With m_lNext at 0 and a length of 4, the newest value is at (0 + 8 - 1) % 4 = 3; the added
    // lengths keep the index from going negative.
    const auto at = [this](long lBack) { return m_vValues[(m_lNext + 2 * m_lLength - lBack) % m_lLength]; };
    return std::abs(at(1) - at(2));
}
}
