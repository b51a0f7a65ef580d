#pragma once
#include <cmath>

inline namespace vxdsp {

// A gain, 0 or more, that follows its target exponentially, without clicks. It comes to rest at any target but 0, so
// that loops can use a constant.
class CSoftGlide
{
public:
    void Reset() { m_fValue = -1.0f; } // the next Run starts at its target
    float Value() const { return m_fValue; }

    // True: the factor moves, and pValues holds it for each frame. False: it is fTarget all through, and pValues isn't
    // written. fWeight: from SmoothingWeight.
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
}
