/*
 * Writes wrap round the end of a ring, and a read answers a pointer straight into it while the
 * samples asked for lie together. If they span the end, both parts are joined in a second buffer.
 * A later write or read may overwrite what the pointer shows.
 */
#include "dsp/blocks/LinRingBuffer.h"
#include <algorithm>

inline namespace vxdsp {

CLinRingBuffer::CLinRingBuffer(long long llCapacity, long long llWindow)
    : m_vRing(size_t(llCapacity + 2 * llWindow)), m_vWindow(size_t(llWindow))
{
    Init();
}

void CLinRingBuffer::Init()
{
    std::fill(m_vRing.begin(), m_vRing.end(), 0.0f);
    // One window of zeros lies before this place, so the first reads need no copy.
    m_llWrite = (long long)m_vWindow.size();
}

void CLinRingBuffer::WriteData(float* pIn, long long llCount)
{
    const auto llSize = (long long)m_vRing.size();
    if (llCount > llSize) { // only the newest fit
        pIn += llCount - llSize;
        llCount = llSize;
    }
    const long long llFirst = std::min(llCount, llSize - m_llWrite);
    std::copy_n(pIn, llFirst, m_vRing.data() + m_llWrite);
    std::copy_n(pIn + llFirst, llCount - llFirst, m_vRing.data());
    m_llWrite = (m_llWrite + llCount) % llSize;
}

float* CLinRingBuffer::ReadDataLinear(long long& llCount)
{
    const auto llWindow = (long long)m_vWindow.size();
    if (llCount <= 0 || llCount > llWindow)
        llCount = llWindow;
    if (m_llWrite >= llCount)
        return m_vRing.data() + m_llWrite - llCount;
    // With a ring of 10, the write position at 2 and 4 samples wanted, places 8 and 9 come first,
    // then 0 and 1.
    const long long llOld = llCount - m_llWrite;
    std::copy_n(m_vRing.data() + (long long)m_vRing.size() - llOld, llOld, m_vWindow.data());
    std::copy_n(m_vRing.data(), m_llWrite, m_vWindow.data() + llOld);
    return m_vWindow.data();
}
}
