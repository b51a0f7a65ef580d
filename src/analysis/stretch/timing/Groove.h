#pragma once
#include <algorithm>

inline namespace vxdsp {

// How two notes of the grid are played: the second one late, one of them louder. Places go from 0 to below 1 through
// both notes, and are those of the output.
struct TGroove
{
    float m_fSwing = 0.0f;  // 0 straight; 0.5: the second note comes at three quarters
    float m_fAccent = 0.0f; // gain on top of 1
    bool m_bAccentSecond = false;
    double m_dQuarters = 1.0; // how long the two notes are together

    // A line from 1 at the first note to -1 at the second and back
    static float Triangle(float fPlace, float fSecond)
    {
        return fPlace < fSecond ? 1.0f - 2.0f * fPlace / fSecond : 2.0f * (fPlace - fSecond) / (1.0f - fSecond) - 1.0f;
    }
    // The delay of the sound at a place, as a share of both notes. A hit is delayed as a whole: by the delay at its
    // place when played straight.
    float Delay(float fPlace, bool bHit) const
    {
        const float fSecond = bHit ? 0.5f : 0.5f + 0.5f * m_fSwing;
        return 0.5f * m_fSwing * std::max(0.45f - 0.55f * Triangle(fPlace, fSecond), 0.0f);
    }
    float LongestDelay() const { return 0.5f * m_fSwing; }
    float Gain(float fPlace) const
    {
        fPlace += m_bAccentSecond ? 0.5f - 0.5f * m_fSwing : 0.0f;
        const float f = std::max(Triangle(fPlace < 1.0f ? fPlace : fPlace - 1.0f, 0.95f), 0.0f);
        return 1.0f + m_fAccent * f * f;
    }
};
}
