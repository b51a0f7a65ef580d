#pragma once
#include "platform/AlignedBuffer.h"
#include <algorithm>

inline namespace vxdsp {

// A stream whose newest samples and their past lie in one piece, so that a delay or a window is a plain pointer
class CHistoryBuffer
{
public:
    static constexpr long kPadding = 16; // floats behind the newest block that whole vectors may touch

    CHistoryBuffer() = default;
    // lChangeable: how far back the past may still be written to
    CHistoryBuffer(long lHistory, long lMaxBlock, long lChangeable = 0)
        : m_Buffer(size_t(2 * lHistory + 4 * lMaxBlock + kPadding)), m_lHistory(lHistory),
          m_lReturn(lHistory + 3 * lMaxBlock), m_lChangeable(lChangeable)
    {
        Reset();
    }

    void Reset()
    {
        std::fill_n(m_Buffer.data(), m_lHistory, 0.0f); // all behind it is written before it is read
        m_lEnd = m_lHistory;
        m_lCopied = m_lReturn;
    }
    // Answers where to write the next lFrames samples. The past lies right before them: at least lHistory samples,
    // valid until the next call.
    float* Append(long lFrames)
    {
        // At its end the stream goes on at the front. The past is copied there bit by bit: all of it at once would make
        // one block a second far longer than the others, for every plug-in at the same time.
        const bool bReturns = m_lEnd + lFrames > long(m_Buffer.size()) - kPadding;
        if (const long lFinal = bReturns ? m_lEnd : m_lEnd - m_lChangeable; lFinal > m_lCopied) {
            std::copy(m_Buffer.data() + m_lCopied, m_Buffer.data() + lFinal, m_Buffer.data() + m_lCopied - m_lReturn);
            m_lCopied = lFinal;
        }
        if (bReturns) {
            m_lEnd -= m_lReturn;
            m_lCopied = m_lReturn;
        }
        float* p = m_Buffer.data() + m_lEnd;
        m_lEnd += lFrames;
        return p;
    }

private:
    CAlignedBuffer<float> m_Buffer;
    long m_lHistory = 0, m_lReturn = 0, m_lChangeable = 0; // m_lReturn: how far the stream jumps back to the front
    long m_lEnd = 0, m_lCopied = 0;
};
}
