#pragma once
#include <cstddef>
#include <vector>

inline namespace vxdsp {

// Linear interpolation between points, whose values the caller keeps alive. For callers outside the library.
class CMyInterpol
{
public:
    explicit CMyInterpol(long lPoints) : m_vBreakpoints(lPoints > 0 ? size_t(lPoints) : 0) {}
    virtual ~CMyInterpol() = default;

    void SetBreakpoints(long lFrom, float fX); // sets this breakpoint and all after it: fill them in rising order
    void SetValues(float* pValues) { m_pValues = pValues; }
    float GetValue(float fX) const;
    float GetValue(long lX) const { return GetValue(float(lX)); }

private:
    std::vector<float> m_vBreakpoints;
    float* m_pValues = nullptr;
};
}
