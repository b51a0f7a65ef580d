#pragma once
#include <cmath>

// A factor that follows its target without clicks and then stands still, so that loops can leave it out
class CSoftGlide
{
public:
    void Reset() { m_fValue = -1.0f; } // starts at the next target
    float Value() const { return m_fValue; }

    // True when the factor moves: then its values are written. The weight is one of SmoothingWeight.
    bool Run(float fTarget, float fWeight, float* pValues, long lFrames)
    {
        if (m_fValue < 0.0f)
            m_fValue = fTarget;
        if (m_fValue == fTarget)
            return false;
        float f = m_fValue;
        for (long i = 0; i < lFrames; ++i)
            pValues[i] = f += fWeight * (fTarget - f);
        m_fValue = std::abs(fTarget - f) <= 1e-5f * fTarget ? fTarget : f;
        return true;
    }

private:
    float m_fValue = -1.0f;
};
