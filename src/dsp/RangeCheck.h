#pragma once
#include <algorithm>

inline namespace vxdsp {

inline constexpr long kOutOfRange = 1005; // the status of a core whose settings had to be clamped

// Clamps settings and remembers whether any of them was out of range
class CRangeCheck
{
public:
    float operator()(float f, float fMin, float fMax)
    {
        if (!(f >= fMin && f <= fMax))
            m_lStatus = kOutOfRange;
        return f > fMin ? std::min(f, fMax) : fMin; // NaN becomes fMin
    }
    long Status() const { return m_lStatus; } // 0 or kOutOfRange

private:
    long m_lStatus = 0;
};
}
