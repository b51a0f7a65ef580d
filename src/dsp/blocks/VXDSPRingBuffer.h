#pragma once
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// Passes a mono stream from one writer to up to 128 readers, the clients. Samples that a client hasn't released are
// never overwritten. Positions count the samples written since the last reset. Calls from several threads have to be
// serialised. For callers outside the library.
class VXDSPRingBuffer
{
public:
    VXDSPRingBuffer(int iClients, long long llSize, bool bPowerOfTwo);
    VXDSPRingBuffer(int iClients, float fSeconds, double dRate, bool bPowerOfTwo);

    void Reset();
    long long Size() const { return (long long)m_Ring.size(); }
    long long TotalWrite() const { return m_llWritten; }
    long long TotalRead(int iClient) const { return IsClient(iClient) ? m_vRead[iClient] : 0; }
    bool FullOrEmpty(int iClient) const { return (m_llWritten - TotalRead(iClient)) % Size() == 0; }

    // llCount, llFrames: the wanted count, replaced by the actual one
    void Write(float const* pIn, long long& llCount);
    void WriteAndCombineChannels(float const* pInterleaved, int iChannels, long long& llFrames); // their average
    // Answers the samples from llPosition on, without releasing them, at most up to the ring's end. Null and a count of
    // 0: the ring doesn't hold this position.
    float* Read(long long llPosition, long long& llCount);
    void Release(int iClient, long long llPosition); // releases all samples before llPosition
    // Answers the client's next samples and releases them at once: use them before the next write. llCount gets at most
    // the number of samples written after llPosition.
    float* ReadAndRelease(int iClient, long long& llCount, long long& llPosition);
    void ResetClient(int iClient); // skips to what is written from now on

private:
    bool IsClient(int iClient) const { return iClient >= 0 && size_t(iClient) < m_vRead.size(); }
    template <class F> void WriteWith(long long& llCount, F&& sample);

    CAlignedBuffer<float> m_Ring;
    std::vector<long long> m_vRead; // per client, how far it has read
    long long m_llWritten = 0;
};
}
