#pragma once
#include <shared_mutex>
#include <vector>

inline namespace vxdsp {

class CArchiver;
class CUnArchiver;

// Interpolates whole vectors of values between breakpoints on one axis. Beyond the ends it answers the first or last
// vector. Any thread may look up or save while another changes or restores the breakpoints.
class CDynInterpolator
{
public:
    class CFloatVector
    {
    public:
        CFloatVector() = default;
        // Throws std::length_error for a negative count
        CFloatVector(float fBreakpoint, int iCount, float const* pValues);
        CFloatVector(CUnArchiver& archiver, unsigned long uCount); // a count other than 0 cuts or fills the vector
        bool Data(CArchiver& archiver) const;
        bool IsValid() const { return !m_Values.empty(); }
        bool operator<(const CFloatVector& other) const { return m_fBreakpoint < other.m_fBreakpoint; }
        bool operator==(const CFloatVector& other) const
        {
            return m_fBreakpoint == other.m_fBreakpoint && m_Values == other.m_Values;
        }

        std::vector<float> m_Values;
        float m_fBreakpoint = 0.0f;
    };

    CDynInterpolator() = default;
    // A lookup gets up to uNumValues values, and fDefaultValue for the rest
    CDynInterpolator(unsigned long uNumValues, float fDefaultValue)
        : m_lNumValues(uNumValues), m_fDefaultValue(fDefaultValue)
    {}
    CDynInterpolator(const CDynInterpolator& other);
    CDynInterpolator& operator=(const CDynInterpolator& other);
    virtual ~CDynInterpolator() = default;

    // Replaces a breakpoint at the same position
    void SetValuesForBreakPoint(float const* pValues, unsigned long uCount, float fPosition);
    void SetValueForBreakPoint(float fValue, float fPosition) { SetValuesForBreakPoint(&fValue, 1, fPosition); }
    void ClearBreakpoint(float fPosition);
    void Clear(unsigned long uNumValues);
    void ResetValue(int i, float fValue);                                     // sets value i at every breakpoint
    void GetValuesForPoint(float x, float* pOut, unsigned long uCount) const; // without breakpoints nothing is written
    float GetValueForPoint(float x) const;                                    // 0 without breakpoints
    virtual float GetInterpolationFactor(float x, float x0, float x1) const { return (x - x0) / (x1 - x0); }

    bool Data(void*& pBuffer, unsigned long& uSize) const; // the caller frees it
    // uCount as for CFloatVector; false: an old format
    bool InitWithData(void const* pData, unsigned long uSize, unsigned long uCount);
    bool operator==(const CDynInterpolator& other) const;

    unsigned long m_lNumValues = 0;
    float m_fDefaultValue = 0.0f;
    std::vector<CFloatVector> m_Breakpoints; // rising
private:
    mutable std::shared_mutex m_Mutex; // readers don't wait for each other
};

// The same with an S-shaped curve between breakpoints
class CDynInterpolatorSshaped : public CDynInterpolator
{
public:
    explicit CDynInterpolatorSshaped(int iNumValues) : CDynInterpolator((unsigned long)(long)iNumValues, 0.0f) {}
    float GetInterpolationFactor(float x, float x0, float x1) const override
    {
        const float t = (x - x0) / (x1 - x0);
        return t * t * (3.0f - 2.0f * t);
    }
};
}
