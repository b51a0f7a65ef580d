/*
 * Turns a position on a plane into a set of output values by adding up the values of nearby
 * points, weighted by distance. Setters that affect the result write shared fields and raise
 * m_bChanged. Process takes that flag in each control block and calls GetMorphResult only if it
 * was raised or the position moved; otherwise it repeats m_vResult. CreateMorphPoints sets the
 * sizes that indexes are checked against.
 */
#include "instruments/monolith/2DMorph.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void C2DMorph::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pX = In(pBuffer);
    else if (lIndex == 1)
        m_pY = In(pBuffer);
}

void C2DMorph::SetOutput(long lIndex, float* pBuffer)
{
    // The cast turns a negative index into a huge one, so one comparison refuses both ends.
    if (size_t(lIndex) < m_vOutputs.size())
        m_vOutputs[lIndex] = Out(pBuffer);
}

void C2DMorph::CreateMorphPoints(long lValues, long lPoints)
{
    const auto uValues = size_t(std::max(lValues, 0L));
    m_vPoints.resize(size_t(std::max(lPoints, 0L)));
    for (TPoint& point : m_vPoints)
        point.m_vValues.assign(uValues, 0.0f);
    // Outputs already connected stay connected. New ones get the dummy buffer, so Process can
    // write to them without a check.
    m_vOutputs.resize(uValues, m_pDummyBuf);
    m_vResult.assign(uValues, 0.0f);
    m_bAdd = m_bRelative = m_bChanged = true;
    m_bLimit = false;
    m_fMinX = m_fMaxX = m_fMinY = m_fMaxY = 0.0f;
}

void C2DMorph::SetMorphPoint(long lPoint, float x, float y, float fSize, bool bDiamond)
{
    if (!Has(lPoint))
        return;
    TPoint& point = m_vPoints[lPoint];
    point.x = x;
    point.y = y;
    point.m_fReach = fSize * (bDiamond ? 1.4142135f : 1.0f);
    Change(point.m_bDiamond, bDiamond);
    if (m_bLimit)
        RefreshLimitMinMax();
}

void C2DMorph::GetMorphPoint(long lPoint, float& x, float& y)
{
    x = Has(lPoint) ? m_vPoints[lPoint].x.Get() : 0.0f;
    y = Has(lPoint) ? m_vPoints[lPoint].y.Get() : 0.0f;
}

void C2DMorph::SetValue(long lPoint, long lValue, float f)
{
    if (!Has(lPoint) || size_t(lValue) >= m_vResult.size())
        return;
    m_vPoints[lPoint].m_vValues[lValue] = f;
    m_bChanged.Exchange(true);
}

float C2DMorph::GetValue(long lPoint, long lValue)
{
    if (!Has(lPoint) || size_t(lValue) >= m_vResult.size())
        return 0.0f;
    return m_vPoints[lPoint].m_vValues[lValue];
}

void C2DMorph::SetLimitMode(bool bOn)
{
    // The bounds come before the flag, because SetMorphPoint doesn't keep them up to date while
    // the mode is off.
    if (bOn)
        RefreshLimitMinMax();
    Change(m_bLimit, bOn);
}

void C2DMorph::RefreshLimitMinMax()
{
    float fMinX = 0.0f, fMaxX = 0.0f, fMinY = 0.0f, fMaxY = 0.0f;
    for (TPoint const& point : m_vPoints) {
        fMinX = std::min<float>(fMinX, point.x);
        fMaxX = std::max<float>(fMaxX, point.x);
        fMinY = std::min<float>(fMinY, point.y);
        fMaxY = std::max<float>(fMaxY, point.y);
    }
    m_fMinX = fMinX;
    m_fMaxX = fMaxX;
    m_fMinY = fMinY;
    m_fMaxY = fMaxY;
    m_bChanged.Exchange(true);
}

void C2DMorph::GetMorphResult(float x, float y, float* pResult)
{
    const bool bRelative = m_bRelative;
    std::fill_n(pResult, m_vResult.size(), 0.0f);
    // In relative mode this starts at 1, since point 0 minus itself would add nothing.
    for (size_t p = bRelative; p < m_vPoints.size(); ++p) {
        TPoint const& point = m_vPoints[p];
        const float dx = std::abs(x - point.x), dy = std::abs(y - point.y);
        const float fDistance = point.m_bDiamond ? dx + dy : std::max(dx, dy), fReach = point.m_fReach;
        // Negated so that a NaN distance is skipped too. A reach of 0 never gets past this, so the
        // division below can't be by zero.
        if (!(fDistance < fReach))
            continue;
        // Weights are not normalized, so overlapping points add up. At distance 0.25 with reach 1
        // the weight is 0.75; a value of 0.8 against 0.2 in point 0 then adds 0.45.
        const float fWeight = 1.0f - fDistance / fReach;
        for (size_t i = 0; i < m_vResult.size(); ++i)
            pResult[i] += fWeight * (point.m_vValues[i] - (bRelative ? m_vPoints[0].m_vValues[i].Get() : 0.0f));
    }
}

void C2DMorph::Process()
{
    if (!m_lUsed)
        return;
    const bool bAdd = m_bAdd, bLimit = m_bLimit;
    for (long j = 0; j < m_pProcData.m_lNumSubBlocks; ++j) {
        float x = m_pX[j], y = m_pY[j];
        if (bLimit) {
            // The bounds are stored one by one and may be read halfway through a refresh.
            // std::clamp needs low <= high, which the inner max ensures.
            x = std::clamp<float>(x, m_fMinX, std::max<float>(m_fMinX, m_fMaxX));
            y = std::clamp<float>(y, m_fMinY, std::max<float>(m_fMinY, m_fMaxY));
        }
        // The flag is taken before the calculation, so a setting changed during it leads to
        // another one in the next block.
        if (m_bChanged.Take() || x != m_fX || y != m_fY) {
            m_fX = x;
            m_fY = y;
            GetMorphResult(x, y, m_vResult.data());
        }
        for (size_t i = 0; i < m_vResult.size(); ++i)
            m_vOutputs[i][j] = m_vResult[i] + (bAdd ? m_vOutputs[i][j] : 0.0f);
    }
}
}
