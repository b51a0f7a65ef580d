/*
 * Overlapping blocks are added into a ring from which finished sums are taken in order. Both sides
 * split their work in two where the ring ends. Offsets count from the read position, which each
 * read moves on, so producers must allow for the reads in between.
 */
#include "dsp/blocks/SumBuffer.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

// The power of two lets a mask wrap positions: 700 frames give 2048 places.
CSumBuffer::CSumBuffer(unsigned uChannels, unsigned uMaxFrames)
    : m_uSize(std::bit_ceil(2 * uMaxFrames)), m_uChannels(uChannels), m_Sums(size_t(uChannels) * m_uSize)
{}

void CSumBuffer::Sum(float** ppIn, unsigned uChannels, unsigned uFrames, int iOffset)
{
    m_bClear = false;
    // With an offset of -10, the first 10 of 64 frames are skipped and 54 are added at the read
    // position.
    const long lSkip = std::max(-long(iOffset), 0L), lStart = std::max(long(iOffset), 0L);
    const long lCount = std::min(long(uFrames) - lSkip, long(m_uSize) - lStart);
    if (lCount <= 0)
        return;
    const unsigned uPos = (m_uRead + unsigned(lStart)) & (m_uSize - 1);
    const unsigned uFirst = std::min(unsigned(lCount), m_uSize - uPos);
    for (unsigned c = 0; c < std::min(uChannels, m_uChannels); ++c) {
        float* pSums = m_Sums.data() + size_t(c) * m_uSize;
        const float* pIn = ppIn[c] + lSkip;
        Vec::Add(pSums + uPos, pIn, pSums + uPos, uFirst);
        Vec::Add(pSums, pIn + uFirst, pSums, unsigned(lCount) - uFirst);
    }
}

void CSumBuffer::Read(float** ppOut, unsigned uChannels, unsigned uFrames)
{
    const unsigned uCount = std::min(uFrames, m_uSize), uFirst = std::min(uCount, m_uSize - m_uRead);
    for (unsigned c = 0; c < std::min(uChannels, m_uChannels); ++c) {
        float* pSums = m_Sums.data() + size_t(c) * m_uSize;
        Vec::Copy(pSums + m_uRead, ppOut[c], uFirst);
        // The place must be 0 when the ring comes round, as Sum only adds.
        Vec::Clear(pSums + m_uRead, uFirst);
        Vec::Copy(pSums, ppOut[c] + uFirst, uCount - uFirst);
        Vec::Clear(pSums, uCount - uFirst);
    }
    m_uRead = (m_uRead + uCount) & (m_uSize - 1);
}

void CSumBuffer::Clear()
{
    // Nothing was added since the last clearing, so the sums are still 0 and any read position
    // will do.
    if (m_bClear)
        return;
    m_Sums.Clear();
    m_uRead = 0;
    m_bClear = true;
}
}
