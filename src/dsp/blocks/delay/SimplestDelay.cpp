/*
 * Ring buffers, one per channel, share a single write position. Write stores a block there without
 * moving the position, and Read counts a tap's delay back from the same place. A block therefore
 * has to reach all channels before Update moves the position on, once for all of them.
 */
#include "dsp/blocks/delay/SimplestDelay.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CSimplestDelay::CSimplestDelay(CProcData& procData, int iChannels, long long llLength, int iTaps)
    : CGen(procData), m_llLength(std::max(llLength, 1LL)), m_vChannels(size_t(std::clamp(iChannels, 0, 16))),
      m_vDelays(size_t(iTaps), m_llLength)
{
    for (TChannel& c : m_vChannels) {
        c.m_Ring.Allocate(size_t(m_llLength));
        c.m_Block.Allocate(size_t(procData.m_lMaxFrames));
    }
}

void CSimplestDelay::Reset()
{
    m_llPos = 0;
    for (TChannel& c : m_vChannels)
        c.m_Ring.Clear();
}

void CSimplestDelay::Set(int iTap, long long llDelay) { m_vDelays[iTap] = std::clamp(llDelay, 0LL, m_llLength); }

bool CSimplestDelay::Write(int iChannel, float* pIn, long long llCount)
{
    if (llCount > m_llLength)
        return false;
    float* pRing = m_vChannels[iChannel].m_Ring.data();
    const long long llFirst = std::min(llCount, m_llLength - m_llPos);
    Vec::Copy(pIn, pRing + m_llPos, Vec::TLen(llFirst));
    Vec::Copy(pIn + llFirst, pRing, Vec::TLen(llCount - llFirst));
    return true;
}

float* CSimplestDelay::Read(int iTap, int iChannel, long long llCount)
{
    TChannel& c = m_vChannels[iChannel];
    if (llCount > m_llLength)
        return nullptr;
    // Delay 0 and the whole length both start at the write position: after Write that is the new
    // block, before it the oldest samples. With length 10, position 2 and delay 5 the read starts
    // at 7, with 3 samples left to the end.
    const long long llFrom = (m_llPos + m_llLength - m_vDelays[iTap]) % m_llLength, llFirst = m_llLength - llFrom;
    if (llCount <= llFirst)
        return c.m_Ring.data() + llFrom;
    // A block of 4 from there wraps, so samples 7 to 9 and 0 are joined in m_Block. That holds
    // m_lMaxFrames samples; a longer wrapped block gets null too.
    if (llCount > (long long)c.m_Block.size())
        return nullptr;
    Vec::Copy(c.m_Ring.data() + llFrom, c.m_Block.data(), Vec::TLen(llFirst));
    Vec::Copy(c.m_Ring.data(), c.m_Block.data() + llFirst, Vec::TLen(llCount - llFirst));
    return c.m_Block.data();
}

float CSimplestDelay::MaxMagnitude(int iChannel) const
{
    float f = 0.0f;
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        if (iChannel < 0 || size_t(iChannel) == c)
            f = std::max(f, Vec::MaxMagnitude(m_vChannels[c].m_Ring.data(), m_vChannels[c].m_Ring.size()));
    return f;
}
}
