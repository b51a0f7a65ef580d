#pragma once

namespace QuasarAudioLib2 {

// A gain that glides to a new value over a block; the first gain after a reset holds at once
class BlockGain
{
public:
    void reset() { m_bFirst = true; }
    void Apply(float fGain, int iFrames, float* pLeft, float* pRight)
    {
        const float fFrom = m_bFirst ? fGain : m_fGain, fStep = (fGain - fFrom) / float(iFrames);
        for (int i = 0; i < iFrames; ++i) {
            pLeft[i] *= fFrom + fStep * float(i);
            pRight[i] *= fFrom + fStep * float(i);
        }
        m_fGain = fGain;
        m_bFirst = false;
    }

private:
    float m_fGain = 1.0f;
    bool m_bFirst = true;
};

} // namespace QuasarAudioLib2
