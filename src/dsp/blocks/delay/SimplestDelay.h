#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// Keeps the last samples of up to 16 channels and hands out pointers to delayed blocks. The owner writes a block of
// every channel, reads its taps, and moves on with Update.
class CSimplestDelay : public CGen
{
public:
    CSimplestDelay(CProcData& procData, int iChannels, long long llLength, int iTaps);

    void Reset() override;
    void Set(int iTap, long long llDelay); // until then the tap has the whole length
    long long Size(int iTap) const { return m_vDelays[iTap]; }
    bool Write(int iChannel, float* pIn, long long llCount); // false: the block is longer than the ring and was dropped
    void Update(long long llCount) { m_llPos = (m_llPos + llCount) % m_llLength; }
    // Answers the delayed block, valid until the next read or write of the channel. Null: the block is longer than the
    // ring. If delay and block together are longer than the ring, read before the block is written.
    float* Read(int iTap, int iChannel, long long llCount);
    float MaxMagnitude(int iChannel) const; // below 0: of all channels
    bool Empty() const { return MaxMagnitude(-1) == 0.0f; }

private:
    struct TChannel
    {
        CAlignedBuffer<float> m_Ring, m_Block;
    };

    long long m_llLength, m_llPos = 0;
    std::vector<TChannel> m_vChannels;
    std::vector<long long> m_vDelays;
};
}
