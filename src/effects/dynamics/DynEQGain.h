#pragma once

inline namespace vxdsp {

// Turns the level above the threshold into a gain, both in dB
struct TDynEQGain
{
    float m_fThreshold = 0.0f, m_fRatio = 1.0f, m_fRange = 0.0f;

    float Gain(float fOver) const
    {
        const float f = fOver * m_fRatio, fMost = m_fRange < 0.0f ? -m_fRange : m_fRange, fGain = f < fMost ? f : fMost;
        return m_fRange < 0.0f ? -fGain : fGain;
    }
    // Converts a level above the old threshold. After the threshold was raised, an unconverted release would burst out
    // with a new ratio or range.
    float Over(float fOver, TDynEQGain const& old) const
    {
        const float fRaised = m_fThreshold - old.m_fThreshold, f = fRaised > 0.0f ? fOver - fRaised : fOver;
        return f > 0.0f ? f : 0.0f;
    }
    bool operator==(TDynEQGain const&) const = default;
};
}
