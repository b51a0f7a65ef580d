#pragma once
#include "quasar/Types.h"

namespace QuasarAudioLib2 {

// Takes out what moves away slowly, below 5 Hz
class DCBlocker
{
public:
    void Process(float* pLeft, float* pRight, float fSampleRate) // 64 frames
    {
        const float fCoeff = 1.0f - 31.415928f / fSampleRate;
        float fInLeft = m_aIn[0], fInRight = m_aIn[1], fOutLeft = m_aOut[0], fOutRight = m_aOut[1];
        for (int i = 0; i < kQuasarBlock; ++i) {
            const float fLeft = pLeft[i], fRight = pRight[i];
            pLeft[i] = fOutLeft = (fLeft - fInLeft) + fCoeff * fOutLeft;
            pRight[i] = fOutRight = (fRight - fInRight) + fCoeff * fOutRight;
            fInLeft = fLeft;
            fInRight = fRight;
        }
        m_aIn[0] = fInLeft;
        m_aIn[1] = fInRight;
        m_aOut[0] = fOutLeft;
        m_aOut[1] = fOutRight;
    }

private:
    float m_aIn[2] = {}, m_aOut[2] = {};
};

} // namespace QuasarAudioLib2
