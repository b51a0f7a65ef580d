#pragma once
#include "platform/AlignedBuffer.h"
#include <algorithm>

inline namespace vxdsp {

// Samples that are silent right after Clear, which takes no time however many they are: a song that starts resets all
// effects in the same block. The old sound is overwritten piece by piece, right before a piece is used again.
class CLazyClearBuffer
{
public:
    CLazyClearBuffer() = default;
    explicit CLazyClearBuffer(size_t uCount) : m_Samples(uCount), m_Old(uCount / kPiece) {}

    void Clear()
    {
        std::fill(m_Old.begin(), m_Old.end(), true);
        m_uOld = m_Old.size();
        std::fill(m_Samples.begin() + m_uOld * kPiece, m_Samples.end(), 0.0f); // the rest, too short for a piece
    }
    // Comes before each access: answers the first of uCount samples that lie together
    float* Use(size_t uFirst, size_t uCount)
    {
        if (m_uOld > 0)
            ClearOld(uFirst, uCount);
        return m_Samples.data() + uFirst;
    }
    bool HasOld() const { return m_uOld > 0; }
    // For samples that Use was called for
    float* data() { return m_Samples.data(); }
    float const* data() const { return m_Samples.data(); }
    size_t size() const { return m_Samples.size(); }

private:
    static constexpr size_t kPiece = 256;

    void ClearOld(size_t uFirst, size_t uCount)
    {
        const size_t uEnd = std::min((uFirst + uCount + kPiece - 1) / kPiece, m_Old.size());
        for (size_t u = uFirst / kPiece; u < uEnd; ++u)
            if (m_Old[u]) {
                std::fill_n(m_Samples.data() + u * kPiece, kPiece, 0.0f);
                m_Old[u] = false;
                --m_uOld;
            }
    }

    CAlignedBuffer<float> m_Samples;
    CAlignedBuffer<bool> m_Old; // by piece
    size_t m_uOld = 0;          // pieces
};
}
