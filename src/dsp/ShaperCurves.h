#pragma once

inline namespace vxdsp {

// Waveshapers (soft clippers), linear up to a knee. fPosition, 0 to 1, sets the gain in front of the curve: 1 to 11
// (TMechCurve) or 1 to 5 (TTubeCurve).

// Above the knee a flatter straight line, on which full scale stays full scale
struct TMechCurve
{
    explicit TMechCurve(float fPosition) : m_fGain(1.0f + 10.0f * fPosition), m_fSlope(0.25f / (m_fGain - 0.75f)) {}
    float operator()(float x) const
    {
        const float v = m_fGain * x, u = v < 0.0f ? -v : v;
        const float y = u > 0.75f ? 0.75f + (u - 0.75f) * m_fSlope : u;
        return x < 0.0f ? -y : y;
    }
    float m_fGain, m_fSlope;
};

// Above the knee a parabola with its top at full scale: louder input gets softer again
struct TTubeCurve
{
    explicit TTubeCurve(float fPosition) : m_fGain(1.0f + 4.0f * fPosition), m_fSlope(1.0f / (m_fGain - 0.6f)) {}
    float operator()(float x) const
    {
        const float v = m_fGain * x, u = v < 0.0f ? -v : v, t = (1.0f - (u - 0.6f) * m_fSlope) * 0.707107f;
        const float y = u > 0.6f ? 0.6f + 0.79999995f * (0.5f - t * t) : u;
        return x < 0.0f ? -y : y;
    }
    float m_fGain, m_fSlope;
};
}
