#pragma once
#include <cstddef>
#include <vector>

// Straight lines through points whose values belong to the caller
class CMyInterpol
{
public:
    explicit CMyInterpol(long lPoints) : m_vBreakpoints(lPoints > 0 ? size_t(lPoints) : 0) {}
    virtual ~CMyInterpol() = default;

    void SetBreakpoints(long lFrom, float fX); // this one and all after it: fill in rising order
    void SetValues(float* pValues) { m_pValues = pValues; }
    float GetValue(float fX) const;
    float GetValue(long lX) const { return GetValue(float(lX)); }

private:
    std::vector<float> m_vBreakpoints;
    float* m_pValues = nullptr;
};
