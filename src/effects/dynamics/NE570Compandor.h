#pragma once
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// An analogue companding cell: compresses 2:1 with the rectifier behind the gain, expands 1:2 with it in front.
// For callers outside the library.
class CNE570Compandor
{
public:
    CNE570Compandor(float fSamplePeriod, float fMicroFarads) : m_fPeriod(fSamplePeriod)
    {
        SetRectifierCapacitor(fMicroFarads);
    }

    void SetRectifierCapacitor(float fMicroFarads)
    {
        m_fWeight = m_fPeriod / (fMicroFarads * 1e-6f * 10000.0f + m_fPeriod);
    }
    void Reset() { m_fAverage = m_fLastOutput = kUnity; }

    float Compress(float const& x)
    {
        m_fAverage = std::max(kFloor, m_fAverage + m_fWeight * (std::abs(m_fLastOutput) - m_fAverage));
        return m_fLastOutput = kUnity * x / m_fAverage;
    }
    float Expand(float const& x)
    {
        // In this order std::max turns NaN into 0
        m_fAverage = std::max(0.0f, m_fAverage + m_fWeight * (std::abs(x) - m_fAverage));
        return x * m_fAverage / kUnity;
    }

private:
    static constexpr float kUnity = 0.63661977f, kFloor = 0.05f; // kUnity: 2 / pi, the mean of a rectified sine

    float m_fPeriod, m_fWeight, m_fAverage = kUnity, m_fLastOutput = kUnity;
};
}
