#pragma once
#include "quasar/Types.h"
#include <algorithm>
#include <atomic>
#include <cmath>

inline namespace vxdsp {

// The last sound of notes that are cleared between two blocks. The thread that clears them renders it ahead, with a
// fade-out, and the audio thread adds it to the next blocks. That works while the preset is busy, too: it isn't needed
// any more.
class NoteTail
{
public:
    static constexpr float kSeconds = 0.01f;
    static float Gain(float fShare) // fShare: the part of the fade that is over, 0 to 1
    {
        return 0.5f + 0.5f * std::cos(3.14159265f * fShare);
    }

    template <class F> void Make(float fSampleRate, F&& render) // render(left, right) writes 64 frames
    {
        if (IsHeard())
            return; // the last tail is still heard
        m_iEnd = kQuasarBlock;
        const int iBlocks = std::clamp(int(std::ceil(kSeconds * fSampleRate / float(kQuasarBlock))), 1, kMaxBlocks);
        const float fStep = 1.0f / float(iBlocks * kQuasarBlock);
        for (int b = 0; b < iBlocks; ++b) {
            render(m_aaSound[0] + m_iEnd, m_aaSound[1] + m_iEnd);
            for (int i = b * kQuasarBlock; i < (b + 1) * kQuasarBlock; ++i, ++m_iEnd)
                for (float* p : m_aaSound)
                    p[m_iEnd] *= Gain(fStep * float(i));
        }
        m_iLeft.store(m_iEnd - kQuasarBlock, std::memory_order_release);
    }
    bool IsHeard() const { return m_iLeft.load(std::memory_order_acquire) != 0; }
    void Drop() { m_iLeft.store(0, std::memory_order_release); }

    // Audio thread. Puts sound in front of the tail: up to a block, once
    void Precede(float const* pLeft, float const* pRight, int iFrames)
    {
        const int iLeft = m_iLeft.load(std::memory_order_relaxed) + iFrames;
        std::copy_n(pLeft, iFrames, m_aaSound[0] + m_iEnd - iLeft);
        std::copy_n(pRight, iFrames, m_aaSound[1] + m_iEnd - iLeft);
        m_iLeft.store(iLeft, std::memory_order_release);
    }
    void AddTo(float* pLeft, float* pRight) // a block
    {
        const int iLeft = m_iLeft.load(std::memory_order_acquire), iFrames = std::min(iLeft, kQuasarBlock);
        for (int i = 0; i < iFrames; ++i) {
            pLeft[i] += m_aaSound[0][m_iEnd - iLeft + i];
            pRight[i] += m_aaSound[1][m_iEnd - iLeft + i];
        }
        if (iFrames > 0)
            m_iLeft.store(iLeft - iFrames, std::memory_order_release);
    }

private:
    static constexpr int kMaxBlocks = 32; // at 192 kHz

    alignas(32) float m_aaSound[2][(kMaxBlocks + 1) * kQuasarBlock];
    int m_iEnd = 0;
    std::atomic<int> m_iLeft{ 0 }; // frames that are still to be heard
};
}
