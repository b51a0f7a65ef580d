#pragma once

inline namespace vxdsp {

// A peak detector with a slow release, then smoothing with separate attack and release; all as weights per sample
struct TLevelFollower
{
    void Follow(float x, float fAttack, float fRelease, float fPeakRelease)
    {
        constexpr float kNoDenormals = 1e-10f;
        m_fPeak = x > m_fPeak ? x : m_fPeak + fPeakRelease * (x - m_fPeak) + kNoDenormals;
        m_fEnvelope += (m_fPeak > m_fEnvelope ? fAttack : fRelease) * (m_fPeak - m_fEnvelope) + kNoDenormals;
    }
    float m_fPeak = 0.0f, m_fEnvelope = 0.0f;
};
}
