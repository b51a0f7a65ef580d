#pragma once
#include <span>
#include <vector>

inline namespace vxdsp {

// A piecewise-linear curve through points with rising x. Beyond its ends it keeps the value of the first or last point,
// or with SetKeepSlope continues the first or last segment, between two limits. An evenly spaced curve always continues
// the first segment, up to a step before its start.
class CInterpolator
{
public:
    // Throw std::invalid_argument for fewer than two points
    CInterpolator(float fStart, float fStep, long lPoints); // evenly spaced, so lookups need no search
    CInterpolator(float const* pX, long lPoints);           // every y is 1; pX null: SetBreakpoints follows
    CInterpolator(float const* pX, float const* pY, long lPoints);
    explicit CInterpolator(std::span<float const> values); // evenly spaced from 0 to 1
    virtual ~CInterpolator() = default;

    void SetBreakpoints(float const* pX, long lPoints); // at least 2, at most as many as at construction
    void SetValues(float const* pY, long lPoints);
    void SetValue(long lIndex, float fValue);
    void SetKeepSlope(bool bKeep, float fMin, float fMax);
    float GetInvBPDist(int iIndex) const;
    float GetValue(float fX) const;
    static float GetInterpolatedValue(float const* pX, float const* pY, int iPoints, float fX);

    long GetNumPoints() const { return m_lNumPoints; }
    float const* GetBreakpoints() const { return m_vX.data(); }
    float const* GetValues() const { return m_vY.data(); }

private:
    void Init(long lPoints, char const* pError);
    void UpdateDistances();
    float Interpolate(long i, float fX) const
    {
        const float t = (fX - m_vX[i]) * m_vInvDist[i];
        return (1.0f - t) * m_vY[i] + t * m_vY[size_t(i) + 1];
    }
    float Beyond(long lEnd, long lSegment, float fX) const;

    std::vector<float> m_vX, m_vY, m_vInvDist;
    long m_lNumPoints = 0;
    float m_fMin = 0.0f, m_fMax = 1.0f;
    bool m_bEquidistant = false, m_bKeepSlope = false;
};
}
