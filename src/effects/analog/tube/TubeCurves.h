#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

inline namespace vxdsp {

// Curves in the form that is read fastest: one load gives a whole segment. A position counts the table's entries;
// beyond the ends it is held there.

class CLineCurve
{
public:
    // fFactor is applied to all values
    CLineCurve(const float* pTable, int iSize, float fFactor) : m_vSegments(size_t(iSize)), m_fLast(float(iSize - 1))
    {
        for (size_t i = 0; i < m_vSegments.size(); ++i) {
            const double dValue = double(pTable[i]) * fFactor;
            const double dSlope = i + 1 < m_vSegments.size() ? double(pTable[i + 1]) * fFactor - dValue : 0.0;
            m_vSegments[i] = { float(dValue - double(i) * dSlope), float(dSlope) };
        }
    }

    // Adds fAdd to the result. That costs no time if fAdd is known earlier than fPosition.
    float At(float fPosition, float fAdd = 0.0f) const
    {
        const float p = HoldInside(fPosition, m_fLast);
        const TSegment& segment = m_vSegments[int(p)];
        return (fAdd + segment.m_fAt0) + p * segment.m_fSlope;
    }
    static float HoldInside(float p, float fLast)
    {
        p = p > 0.0f ? p : 0.0f; // also NaN
        return p < fLast ? p : fLast;
    }

private:
    struct TSegment
    {
        float m_fAt0, m_fSlope; // a straight line
    };
    std::vector<TSegment> m_vSegments;
    float m_fLast;
};

// A smooth curve through the entries of a Hermite table
class CCubicCurve
{
public:
    // pCells begins with the guard entry before the table
    CCubicCurve(const float* pCells, int iSize) : m_vSegments(size_t(iSize)), m_fLast(float(iSize - 1))
    {
        for (int i = 0; i < iSize; ++i) {
            const float *const p = pCells + i, c1 = 0.5f * (p[2] - p[0]),
                               c3 = 1.5f * (p[1] - p[2]) + 0.5f * (p[3] - p[0]);
            m_vSegments[i] = { p[1], c1, p[0] - p[1] + c1 - c3, c3 };
        }
    }

    float At(float fPosition) const
    {
        const float p = CLineCurve::HoldInside(fPosition, m_fLast);
        const TSegment& s = m_vSegments[int(p)];
        const float f = p - std::floor(p);
        return ((s.c3 * f + s.c2) * f + s.c1) * f + s.c0;
    }
    float Last() const { return m_fLast; }

private:
    struct alignas(16) TSegment
    {
        float c0, c1, c2, c3;
    };
    std::vector<TSegment> m_vSegments;
    float m_fLast;
};
}
