#pragma once
#include "quasar/Types.h"
#include <algorithm>
#include <atomic>
#include <cmath>

// What still sounds when somebody clears the notes between two blocks. It is rendered ahead, by who clears them, and
// heard as it fades out. Also while the preset is busy: it needs nothing of it any more.
class NoteTail
{
public:
    static constexpr float kSeconds = 0.01f;
    static float Gain(float fShare) // of the fade that is over, 0 to 1
    {
        return 0.5f + 0.5f * std::cos(3.14159265f * fShare);
    }

    template <class F> void Make(float fSampleRate, F&& render) // 64 frames for each pair of channels
    {
        if (m_iLeft.load(std::memory_order_acquire) != 0)
            return; // the last one is being heard
        const int iBlocks = std::clamp(int(std::ceil(kSeconds * fSampleRate / float(kQuasarBlock))), 1, kMaxBlocks);
        const float fStep = 1.0f / float(iBlocks * kQuasarBlock);
        for (int b = iBlocks; b-- > 0;) {
            render(m_aaSound[b][0], m_aaSound[b][1]);
            for (int i = 0; i < kQuasarBlock; ++i) {
                const float fGain = Gain(fStep * float((iBlocks - 1 - b) * kQuasarBlock + i));
                m_aaSound[b][0][i] *= fGain;
                m_aaSound[b][1][i] *= fGain;
            }
        }
        m_iLeft.store(iBlocks, std::memory_order_release);
    }

    // The audio thread
    void Add(float* pLeft, float* pRight)
    {
        const int b = m_iLeft.load(std::memory_order_acquire) - 1;
        if (b < 0)
            return;
        for (int i = 0; i < kQuasarBlock; ++i) {
            pLeft[i] += m_aaSound[b][0][i];
            pRight[i] += m_aaSound[b][1][i];
        }
        m_iLeft.store(b, std::memory_order_release);
    }
    void Drop() { m_iLeft.store(0, std::memory_order_release); }

private:
    static constexpr int kMaxBlocks = 32; // at 192 kHz

    float m_aaSound[kMaxBlocks][2][kQuasarBlock]; // the last one first
    std::atomic<int> m_iLeft{ 0 };
};
