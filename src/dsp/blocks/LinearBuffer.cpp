#include "dsp/blocks/LinearBuffer.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>

CLinearBuffer::CLinearBuffer(CProcData& procData, int iChannels, float fSeconds)
    : CGen(procData), m_vChannels(size_t(iChannels)), m_lLength(long(std::bit_ceil(size_t(std::max(procData.m_fFs * fSeconds, 1.0f))))),
      m_llStart(-m_lLength)
{
    for (TChannel& c : m_vChannels)
        c.m_Buffer.Allocate(size_t(m_lLength));
}

void CLinearBuffer::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[size_t(lChannel)].m_pIn = pBuffer ? pBuffer : m_pNullBuf;
}

void CLinearBuffer::Reset()
{
    for (TChannel& c : m_vChannels)
        c.m_Buffer.Clear();
    m_llStart = -m_lLength;
}

void CLinearBuffer::Process()
{
    const long lFrames = m_pProcData.m_lFrames, lNew = std::min(lFrames, m_lLength);
    for (TChannel& c : m_vChannels) {
        Vec::Copy(c.m_Buffer.data() + lNew, c.m_Buffer.data(), Vec::TLen(m_lLength - lNew));
        Vec::Copy(c.m_pIn + lFrames - lNew, c.m_Buffer.data() + m_lLength - lNew, Vec::TLen(lNew));
    }
    m_llStart += lFrames;
}

float* CLinearBuffer::BufferForPosition(long long llPosition, int iChannel)
{
    const long long llOffset = llPosition - m_llStart;
    return llOffset >= 0 && llOffset < m_lLength ? m_vChannels[size_t(iChannel)].m_Buffer.data() + llOffset : nullptr;
}
