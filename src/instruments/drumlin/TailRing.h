#pragma once
#include <algorithm>
#include <array>

inline namespace vxdsp {

// The last moments of voices that had to stop at once: rendered when the voice stops, played out by the blocks that
// follow
class CTailRing
{
public:
    static constexpr long kFrames = 512;

    void Reset()
    {
        for (auto& aSide : m_aaRing)
            aSide.fill(0.0f);
        m_lRead = m_lLeft = 0;
    }
    void Add(long lSide, float const* pTail, float fGain = 1.0f) // kFrames from now on
    {
        for (long i = 0; i < kFrames; ++i)
            m_aaRing[lSide][(m_lRead + i) & (kFrames - 1)] += fGain * pTail[i];
        m_lLeft = kFrames;
    }
    bool IsEmpty() const { return m_lLeft == 0; }
    void Play(float* const* ppOut, long lSides, long lFrames) // added to what is there
    {
        const long lEnd = std::min(lFrames, m_lLeft);
        for (long lDone = 0; lDone < lEnd;) {
            const long n = std::min(lEnd - lDone, kFrames - m_lRead);
            for (long c = 0; c < lSides; ++c) {
                float* const pRing = m_aaRing[c].data() + m_lRead;
                float* const pOut = ppOut[c] + lDone;
                for (long i = 0; i < n; ++i)
                    pOut[i] += pRing[i];
                std::fill_n(pRing, n, 0.0f);
            }
            lDone += n;
            m_lRead = (m_lRead + n) & (kFrames - 1);
        }
        m_lLeft -= lEnd;
    }

private:
    std::array<std::array<float, kFrames>, 2> m_aaRing{};
    long m_lRead = 0, m_lLeft = 0;
};
}
