#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// Interpolates a set of values between points on a plane: the nearer a point is to the input position, the more its
// values count. One position and one result per control block. Points and values may change on any thread.
class C2DMorph : public CGen
{
public:
    C2DMorph(CProcData& procData, long lValues, long lPoints) : CGen(procData) { CreateMorphPoints(lValues, lPoints); }

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;  // 0 x, 1 y
    void SetOutput(long lIndex, float* pBuffer) override; // one for each value
    void Process() override;

    // All values become 0, add and relative mode are turned on, and limit mode off. Not while it runs.
    virtual void CreateMorphPoints(long lValues, long lPoints);
    virtual void CleanMorphPoints() { CreateMorphPoints(0, 0); }

    // A point's weight falls from 1 at the point to 0 at the edge of a square or diamond around it. At the edge of a
    // square, the larger of the distances in x and y is fSize; at that of a diamond, their sum is 1.414 * fSize.
    virtual void SetMorphPoint(long lPoint, float x, float y, float fSize, bool bDiamond);
    virtual void GetMorphPoint(long lPoint, float& x, float& y); // 0, 0 for unknown ones
    virtual void SetValue(long lPoint, long lValue, float f);
    virtual float GetValue(long lPoint, long lValue);
    virtual void GetMorphResult(float x, float y, float* pResult);

    virtual void SetAddToOutput(bool bOn) { m_bAdd = bOn; }
    // Outputs differences from the values of point 0
    virtual void SetRelativeMode(bool bOn) { Change(m_bRelative, bOn); }
    virtual void SetLimitMode(bool bOn); // clamps positions to the rectangle around all points and 0, 0
    void RefreshLimitMinMax();

private:
    struct TPoint
    {
        TShared<float> x, y, m_fReach{ 1.0f };
        TShared<bool> m_bDiamond{ false };
        std::vector<TShared<float>> m_vValues;
    };
    bool Has(long lPoint) const { return size_t(lPoint) < m_vPoints.size(); }
    void Change(TShared<bool>& setting, bool b)
    {
        setting = b;
        m_bChanged.Exchange(true);
    }

    std::vector<TPoint> m_vPoints;
    std::vector<float*> m_vOutputs;
    float *m_pX = m_pNullBuf, *m_pY = m_pNullBuf;
    TShared<bool> m_bAdd{ true }, m_bRelative{ true }, m_bLimit{ false }, m_bChanged{ true };
    TShared<float> m_fMinX, m_fMaxX, m_fMinY, m_fMaxY;

    std::vector<float> m_vResult; // for m_fX, m_fY
    float m_fX = 0.0f, m_fY = 0.0f;
};
}
