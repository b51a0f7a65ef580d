#pragma once
#include "platform/Lanes.h"
#include "quasar/Types.h"

namespace QuasarAudioLib2 {

// Takes out what moves away slowly, below 5 Hz
class DCBlocker
{
public:
    void Process(float* pLeft, float* pRight, float fSampleRate) // 64 frames
    {
        const float fCoeff = 1.0f - 31.415928f / fSampleRate;
        m_Left.Process(pLeft, fCoeff);
        m_Right.Process(pRight, fCoeff);
    }

private:
    struct Side
    {
        // y[n] = x[n] - x[n - 1] + c y[n - 1], four frames at a time: what they get from each other, then what all get
        // from the frame before
        void Process(float* p, float c)
        {
            constexpr TFloat4 kNone = {};
            const TFloat4 vPowers = { c, c * c, c * c * c, c * c * c * c };
            TFloat4 vIn = m_vIn;
            float fOut = m_fOut;
            for (int i = 0; i < kQuasarBlock; i += 4) {
                const TFloat4 vNext = Load4(p + i);
                TFloat4 v = vNext - __builtin_shufflevector(vIn, vNext, 3, 4, 5, 6);
                v += c * __builtin_shufflevector(kNone, v, 3, 4, 5, 6);
                v += c * c * __builtin_shufflevector(kNone, v, 2, 3, 4, 5);
                v += vPowers * fOut;
                Store4(p + i, v);
                fOut = v[3];
                vIn = vNext;
            }
            m_vIn = vIn;
            m_fOut = fOut;
        }
        TFloat4 m_vIn = {}; // the last frames
        float m_fOut = 0.0f;
    };
    Side m_Left, m_Right;
};

} // namespace QuasarAudioLib2
