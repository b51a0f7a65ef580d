#pragma once
#include "platform/AlignedBuffer.h"
#include <algorithm>

// A stream whose newest samples and their past lie in one piece, so that a delay or a window is a plain pointer
class CHistoryBuffer
{
public:
    static constexpr long kPadding = 16;                // floats behind the newest block that whole vectors may touch

    CHistoryBuffer() = default;
    CHistoryBuffer(long lHistory, long lMaxBlock)
        : m_Buffer(size_t(2 * lHistory + 4 * lMaxBlock + kPadding)), m_lHistory(lHistory), m_lEnd(lHistory) {}

    void Reset()
    {
        m_Buffer.Clear();
        m_lEnd = m_lHistory;
    }
    // Room for the next samples. The past lies right before it: at least the history, valid until the next call.
    float* Append(long lFrames)
    {
        if (m_lEnd + lFrames > long(m_Buffer.size()) - kPadding) {
            std::copy_n(m_Buffer.data() + m_lEnd - m_lHistory, m_lHistory, m_Buffer.data());
            m_lEnd = m_lHistory;
        }
        float* p = m_Buffer.data() + m_lEnd;
        m_lEnd += lFrames;
        return p;
    }

private:
    CAlignedBuffer<float> m_Buffer;
    long m_lHistory = 0, m_lEnd = 0;
};
