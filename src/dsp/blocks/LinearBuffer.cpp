/*
 * Keeps a sliding window per channel and translates stream positions into pointers. Each block is
 * appended to every channel's history, then the window's start moves on by the same number of
 * frames. Pointers that were handed out hold only until the next block or reset.
 */
#include "dsp/blocks/LinearBuffer.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

// The length is rounded up to a power of two: 48000 frames become 65536.
CLinearBuffer::CLinearBuffer(CProcData& procData, int iChannels, float fSeconds)
    : CGen(procData), m_vChannels(size_t(iChannels)),
      m_lLength(long(std::bit_ceil(size_t(std::max(procData.m_fFs * fSeconds, 1.0f))))), m_llStart(-m_lLength)
{
    for (TChannel& c : m_vChannels)
        c.m_History = CHistoryBuffer(m_lLength, long(procData.m_lMaxFrames));
    CLinearBuffer::Reset();
}

void CLinearBuffer::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pIn = In(pBuffer);
}

void CLinearBuffer::Reset()
{
    for (TChannel& c : m_vChannels) {
        c.m_History.Reset();
        c.m_pOldest = c.m_History.Append(0) - m_lLength;
    }
    // The silence before the stream has negative positions, so position 0 is the first new sample
    // and is found only after a block.
    m_llStart = -m_lLength;
}

void CLinearBuffer::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    for (TChannel& c : m_vChannels) {
        float* const pNew = c.m_History.Append(lFrames);
        Vec::Copy(c.m_pIn, pNew, Vec::TLen(lFrames));
        c.m_pOldest = pNew + lFrames - m_lLength;
    }
    m_llStart += lFrames;
}

float* CLinearBuffer::BufferForPosition(long long llPosition, int iChannel)
{
    const long long llOffset = llPosition - m_llStart;
    return llOffset >= 0 && llOffset < m_lLength ? m_vChannels[iChannel].m_pOldest + llOffset : nullptr;
}
}
