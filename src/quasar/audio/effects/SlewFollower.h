#pragma once
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// A level that rises and falls at a limited speed. The times are for full scale, but the fall slows the rise down. NaN
// and huge samples count as silence
class SlewFollower
{
public:
    SlewFollower(float fRiseSeconds, float fFallSeconds) : m_fRiseSeconds(fRiseSeconds), m_fFallSeconds(fFallSeconds) {}
    void reset(float fSampleRate)
    {
        m_fRise = 1.0f / (m_fRiseSeconds * fSampleRate);
        m_fFall = 1.0f / (m_fFallSeconds * fSampleRate);
        m_fLevel = 0.0f;
    }
    float Follow(float x)
    {
        const float fLevel = std::abs(x) < 1e15f ? std::abs(x) : 0.0f, fLower = m_fLevel - m_fFall;
        return m_fLevel = std::max(fLower + std::clamp(fLevel - fLower, 0.0f, m_fRise), 0.0f);
    }

private:
    float m_fRiseSeconds, m_fFallSeconds, m_fRise = 0.0f, m_fFall = 0.0f, m_fLevel = 0.0f;
};

} // namespace QuasarAudioLib2
