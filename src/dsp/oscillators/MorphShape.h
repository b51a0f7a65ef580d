#pragma once
#include <cmath>

inline namespace vxdsp {

// Bends a cross-fade from linear (0) to nearly a switch in its middle (1)
class CMorphShape
{
public:
    explicit CMorphShape(float fShape) : m_fBend(100.0f * fShape * fShape * fShape * fShape) {}
    float operator()(float fFade) const
    {
        const float f = 2.0f * fFade - 1.0f;
        return m_fBend == 0.0f ? fFade : f * (m_fBend + 1.0f) * 0.5f / (m_fBend * std::abs(f) + 1.0f) + 0.5f;
    }

private:
    float m_fBend;
};
}
