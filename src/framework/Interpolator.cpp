/*
 * Looks up values on a curve of straight segments. Each point stores the reciprocal of the
 * distance to the next, so that a lookup multiplies instead of dividing. GetValue first sorts out
 * positions beyond the ends, then finds the segment, by calculation if the points are evenly
 * spaced and otherwise by a search from the start. Nothing here locks, so callers must keep
 * changes and lookups apart.
 */
#include "framework/Interpolator.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

void CInterpolator::Init(long lPoints, char const* pError)
{
    if (lPoints < 2)
        throw std::invalid_argument(pError);
    m_lNumPoints = lPoints;
    m_vX.resize(size_t(lPoints));
    m_vY.assign(size_t(lPoints), 1.0f);
    m_vInvDist.resize(size_t(lPoints));
}

CInterpolator::CInterpolator(float fStart, float fStep, long lPoints) : m_bEquidistant(true)
{
    Init(lPoints, "configuration issue");
    for (float& x : m_vX) {
        x = fStart;
        fStart += fStep;
    }
    std::fill(m_vInvDist.begin(), m_vInvDist.end(), 1.0f / fStep);
}

CInterpolator::CInterpolator(float const* pX, long lPoints)
{
    Init(lPoints, "configuration issue");
    if (pX)
        SetBreakpoints(pX, lPoints);
}

// A null pX passes 0 points on, so that Init throws before pY is read.
CInterpolator::CInterpolator(float const* pX, float const* pY, long lPoints) : CInterpolator(pX, pX ? lPoints : 0)
{
    std::copy_n(pY, lPoints, m_vY.begin());
}

CInterpolator::CInterpolator(std::span<float const> values) : m_bEquidistant(true)
{
    Init(long(values.size()), "span must contain at least 2 values");
    // Five values give a step of 0.25 and reciprocals of 4.
    const float fStep = 1.0f / float(m_lNumPoints - 1);
    for (size_t i = 0; i < values.size(); ++i)
        m_vX[i] = float(i) * fStep;
    std::copy(values.begin(), values.end(), m_vY.begin());
    std::fill(m_vInvDist.begin(), m_vInvDist.end(), 1.0f / fStep);
}

void CInterpolator::UpdateDistances()
{
    const size_t uLast = size_t(m_lNumPoints - 1);
    for (size_t i = 0; i < uLast; ++i)
        m_vInvDist[i] = 1.0f / (m_vX[i + 1] - m_vX[i]);
    // No segment follows the last point, so it repeats the distance before it.
    m_vInvDist[uLast] = m_vInvDist[uLast - 1];
}

void CInterpolator::SetBreakpoints(float const* pX, long lPoints)
{
    // Fewer points than at construction shorten the curve, but the vectors keep their size, so a
    // later call can lengthen it again. m_bEquidistant stays as it was: an evenly spaced curve
    // needs evenly spaced points here too.
    m_lNumPoints = std::clamp(lPoints, 2L, long(m_vX.size()));
    std::copy_n(pX, std::min(lPoints, m_lNumPoints), m_vX.begin());
    UpdateDistances();
}

void CInterpolator::SetValues(float const* pY, long lPoints)
{
    // A count outside the valid range means all points, so pY must then hold m_lNumPoints values.
    // A smaller count leaves the remaining values unchanged.
    std::copy_n(pY, lPoints < 1 || lPoints > m_lNumPoints ? m_lNumPoints : lPoints, m_vY.begin());
}

void CInterpolator::SetValue(long lIndex, float fValue)
{
    if (lIndex >= 0 && lIndex < m_lNumPoints)
        m_vY[lIndex] = fValue;
}

void CInterpolator::SetKeepSlope(bool bKeep, float fMin, float fMax)
{
    m_bKeepSlope = bKeep;
    m_fMin = fMin;
    m_fMax = fMax;
}

float CInterpolator::GetInvBPDist(int iIndex) const
{
    return m_vInvDist[std::clamp(long(iIndex), 0L, m_lNumPoints - 1)];
}

// The end's value, or with SetKeepSlope the value on the extended end segment
float CInterpolator::Beyond(long lEnd, long lSegment, float fX) const
{
    const size_t e = size_t(lEnd), s = size_t(lSegment);
    if (!m_bKeepSlope)
        return m_vY[e];
    // Serves both ends, as fX - m_vX[e] is negative before the start. With points (0, 0) and (1,
    // 2), 1.5 gives 2 + 0.5 * 1 * 2 = 3, which is then limited.
    const float y = m_vY[e] + (fX - m_vX[e]) * m_vInvDist[s] * (m_vY[s + 1] - m_vY[s]);
    return y < m_fMin ? m_fMin : y > m_fMax ? m_fMax : y;
}

float CInterpolator::GetValue(float fX) const
{
    const long lLast = m_lNumPoints - 1;
    if (!(fX >= m_vX[0])) { // also for NaN
        // An evenly spaced curve extends its first segment by less than a step
        if (m_bEquidistant && (fX - m_vX[0]) * m_vInvDist[0] > -1.0f)
            return Interpolate(0, fX);
        return fX < m_vX[0] ? Beyond(0, 0, fX) : m_vY[0];
    }
    if (m_bEquidistant) {
        const float p = (fX - m_vX[0]) * m_vInvDist[0];
        // Compared as float before the conversion, because a huge p wouldn't fit into a long. A p
        // of 2.25 selects segment 2.
        return p < float(lLast) ? Interpolate(long(p), fX) : Beyond(lLast, lLast - 1, fX);
    }
    if (fX >= m_vX[lLast])
        return Beyond(lLast, lLast - 1, fX);
    long i = 0;
    // Stops at the last segment, since Interpolate also reads point i + 1.
    while (i < lLast - 1 && fX >= m_vX[size_t(i) + 1])
        ++i;
    return Interpolate(i, fX);
}

// Does the same on the caller's arrays without stored distances, and holds the end values. NaN
// gets the first value.
float CInterpolator::GetInterpolatedValue(float const* pX, float const* pY, int iPoints, float fX)
{
    if (!(fX >= pX[0]))
        return pY[0];
    if (fX >= pX[iPoints - 1])
        return pY[iPoints - 1];
    int i = 0;
    while (i < iPoints - 2 && fX >= pX[i + 1])
        ++i;
    const float t = (fX - pX[i]) / (pX[i + 1] - pX[i]);
    return (1.0f - t) * pY[i] + t * pY[i + 1];
}
}
