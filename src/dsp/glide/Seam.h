#pragma once

inline namespace vxdsp {

// Hides the step where a sound breaks off and another one goes on at once: the new sound starts at the value that the
// old one would have had next, and this offset fades out within 256 frames
class CSeam
{
public:
    void Break() { m_bBroken = true; } // call it before the first block of the new sound
    void Run(float* p, long lFrames)
    {
        constexpr long kFrames = 256;
        if (lFrames < 1)
            return;
        if (m_bBroken) {
            const float fStep = m_fNext - p[0];
            m_fStep = -8.0f < fStep && fStep < 8.0f ? fStep : 0.0f; // otherwise one of the sounds is damaged: no offset
            m_lLeft = kFrames;
            m_bBroken = false;
        }
        for (long i = 0; i < lFrames && m_lLeft > 0; ++i, --m_lLeft) {
            const float f = float(m_lLeft) / float(kFrames);
            p[i] += m_fStep * f * f * (3.0f - 2.0f * f);
        }
        m_fNext = lFrames > 1 ? 2.0f * p[lFrames - 1] - p[lFrames - 2] : p[0];
    }

private:
    bool m_bBroken = false;
    float m_fNext = 0.0f; // the sound's next sample, extrapolated
    float m_fStep = 0.0f;
    long m_lLeft = 0; // frames until the offset is gone
};
}
