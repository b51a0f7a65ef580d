/*
 * Counts the samples written and, for each client, the samples read; the counts run on without
 * wrapping, and their remainder by the ring's size gives the place in the ring. Both writers go
 * through WriteWith, which cuts a write to the room that the slowest client leaves, so a client
 * that stops releasing ends up stopping the writer. Reads answer pointers into the ring itself,
 * which is why they end at its last sample and the rest takes another call.
 */
#include "dsp/blocks/VXDSPRingBuffer.h"
#include "platform/Convert.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

VXDSPRingBuffer::VXDSPRingBuffer(int iClients, long long llSize, bool bPowerOfTwo)
    : m_vRead(size_t(std::clamp(iClients, 0, 128)))
{
    const auto uSize = size_t(std::clamp(llSize, 1LL, 1LL << 40)); // beyond that the allocation fails
    m_Ring.Allocate(bPowerOfTwo ? std::bit_ceil(uSize) : uSize);
}

VXDSPRingBuffer::VXDSPRingBuffer(int iClients, float fSeconds, double dRate, bool bPowerOfTwo)
    : VXDSPRingBuffer(iClients, ToInt64(double(fSeconds) * dRate), bPowerOfTwo)
{}

void VXDSPRingBuffer::Reset()
{
    m_Ring.Clear();
    m_llWritten = 0;
    std::fill(m_vRead.begin(), m_vRead.end(), 0);
}

template <class F> void VXDSPRingBuffer::WriteWith(long long& llCount, F&& sample)
{
    const long long llOldest = m_vRead.empty() ? m_llWritten : *std::min_element(m_vRead.begin(), m_vRead.end());
    // With 8 places, 10 samples written and the slowest client at 5, a request for 6 becomes 3.
    // Without clients up to a whole ring is written.
    llCount = std::clamp(llCount, 0LL, Size() - (m_llWritten - llOldest));
    size_t uPos = size_t(m_llWritten % Size());
    for (long long i = 0; i < llCount; ++i) {
        m_Ring[uPos] = sample(i);
        uPos = uPos + 1 < m_Ring.size() ? uPos + 1 : 0;
    }
    m_llWritten += llCount;
}

void VXDSPRingBuffer::Write(float const* pIn, long long& llCount)
{
    WriteWith(llCount, [=](long long i) { return pIn[i]; });
}

void VXDSPRingBuffer::WriteAndCombineChannels(float const* pInterleaved, int iChannels, long long& llFrames)
{
    const auto fScale = float(1.0 / double(std::max(iChannels, 1)));
    WriteWith(llFrames, [=](long long i) {
        float fSum = 0.0f;
        for (int c = 0; c < iChannels; ++c)
            fSum += pInterleaved[i * iChannels + c];
        return fSum * fScale;
    });
}

float* VXDSPRingBuffer::Read(long long llPosition, long long& llCount)
{
    if (llPosition < 0 || llPosition >= m_llWritten || llPosition < m_llWritten - Size() || llCount < 1) {
        llCount = 0;
        return nullptr;
    }
    const long long llIndex = llPosition % Size();
    llCount = std::min({ llCount, m_llWritten - llPosition, Size() - llIndex });
    return m_Ring.data() + llIndex;
}

void VXDSPRingBuffer::Release(int iClient, long long llPosition)
{
    // A position before the current one hands samples out again. The lower bound keeps the
    // distance to the writer within the ring, or WriteWith would get a negative room.
    if (IsClient(iClient))
        m_vRead[iClient] = std::clamp(llPosition, std::max(m_llWritten - Size(), 0LL), m_llWritten);
}

float* VXDSPRingBuffer::ReadAndRelease(int iClient, long long& llCount, long long& llPosition)
{
    llPosition = std::min(llPosition, m_llWritten);
    llCount = std::min(llCount, m_llWritten - llPosition);
    // Nothing to read answers the ring's start rather than null, so callers have to go by llCount.
    if (!IsClient(iClient) || llCount <= 0) {
        llCount = 0;
        return m_Ring.data();
    }
    long long& llRead = m_vRead[iClient];
    const long long llIndex = llRead % Size();
    llCount = std::min({ llCount, m_llWritten - llRead, Size() - llIndex });
    llRead += llCount;
    return m_Ring.data() + llIndex;
}

void VXDSPRingBuffer::ResetClient(int iClient)
{
    if (IsClient(iClient))
        m_vRead[iClient] = m_llWritten;
}
}
