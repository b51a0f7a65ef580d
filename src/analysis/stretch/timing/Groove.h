#pragma once
#include <algorithm>

// Two notes of the grid as they are to be played: the second one late, one of them louder. Places go from 0 to below 1
// and are those of the output.
struct TGroove
{
    float m_fSwing = 0.0f;  // 0 straight; 0.5: the second note comes at three quarters
    float m_fAccent = 0.0f; // gain on top of 1
    bool m_bAccentSecond = false;
    double m_dQuarters = 1.0; // that both last

    // A line from 1 at the first note to -1 at the second and back
    static float Triangle(float fPlace, float fSecond)
    {
        return fPlace < fSecond ? 1.0f - 2.0f * fPlace / fSecond : 2.0f * (fPlace - fSecond) / (1.0f - fSecond) - 1.0f;
    }
    // How long ago it was played that sounds there, as a share of both notes. A hit moves as a whole, by what holds at
    // its place when played straight.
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
