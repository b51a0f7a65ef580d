#pragma once
#include "platform/Lanes.h"
#include "quasar/Types.h"

namespace QuasarAudioLib2 {

// Removes the DC offset: a high-pass of first order at 5 Hz
class DCBlocker
{
public:
    // 64 frames: y[n] = x[n] - x[n - 1] + c y[n - 1]. Computes four frames of both sides at a time: first what the four
    // contribute to each other, then what the frame before contributes to all of them
    void Process(float* pLeft, float* pRight, float fSampleRate)
    {
        const float c = 1.0f - 31.415928f / fSampleRate, c2 = c * c;
        const TFloat8 vPowers = { c, c2, c2 * c, c2 * c2, c, c2, c2 * c, c2 * c2 };
        constexpr TFloat8 kNone = {};
        TFloat8 vIn = m_vIn, vOut = m_vOut;
        for (int i = 0; i < kQuasarBlock; i += 4) {
            const TFloat8 vNext = Join8(Load4(pLeft + i), Load4(pRight + i));
            TFloat8 v = vNext - __builtin_shufflevector(vIn, vNext, 3, 8, 9, 10, 7, 12, 13, 14);
            v += c * __builtin_shufflevector(kNone, v, 0, 8, 9, 10, 0, 12, 13, 14);
            v += c2 * __builtin_shufflevector(kNone, v, 0, 0, 8, 9, 0, 0, 12, 13);
            v += vPowers * vOut;
            Store4(pLeft + i, __builtin_shufflevector(v, v, 0, 1, 2, 3));
            Store4(pRight + i, __builtin_shufflevector(v, v, 4, 5, 6, 7));
            vOut = __builtin_shufflevector(v, v, 3, 3, 3, 3, 7, 7, 7, 7);
            vIn = vNext;
        }
        m_vIn = vIn;
        m_vOut = vOut;
    }

private:
    TFloat8 m_vIn = {}, m_vOut = {}; // the last four inputs of each side; its last output in four lanes
};

} // namespace QuasarAudioLib2
