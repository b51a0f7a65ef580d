#pragma once
#include "platform/AlignedBuffer.h"
#include <vector>

// One writer hands a mono stream to up to 128 readers, the clients. What a client has not given back is never
// overwritten. Positions count the samples written since the last reset. Calls from several threads have to be
// serialised.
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

    // Counts go in as the wish and come out as what was done
    void Write(float const* pIn, long long& llCount);
    void WriteAndCombineChannels(float const* pInterleaved, int iChannels, long long& llFrames); // their average
    // Looks at the stream from a position on, at most up to the ring's end; null and 0 when the ring doesn't hold it
    float* Read(long long llPosition, long long& llCount);
    void Release(int iClient, long long llPosition); // gives back what lies before
    // The client's next samples, given back at once: to be used before the next write. The position limits the count to
    // what was written after it.
    float* ReadAndRelease(int iClient, long long& llCount, long long& llPosition);
    void ResetClient(int iClient); // skips to what is written from now on

private:
    bool IsClient(int iClient) const { return iClient >= 0 && size_t(iClient) < m_vRead.size(); }
    template <class F> void WriteWith(long long& llCount, F&& sample);

    CAlignedBuffer<float> m_Ring;
    std::vector<long long> m_vRead; // per client, how far it has read
    long long m_llWritten = 0;
};
