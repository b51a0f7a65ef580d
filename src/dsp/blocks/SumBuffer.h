#pragma once
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// A ring of running sums for overlap-add: producers add blocks at an offset from the read position, the consumer reads
// them in order, and what was read is cleared
class CSumBuffer
{
public:
    CSumBuffer(unsigned uChannels, unsigned uMaxFrames); // room for 2 * uMaxFrames per channel, or more
    virtual ~CSumBuffer() = default;

    // Samples that would land before the read position, or too far ahead of it to fit, are dropped
    void Sum(float** ppIn, unsigned uChannels, unsigned uFrames, int iOffset);
    void Sum(float* pIn, unsigned uFrames, int iOffset) { Sum(&pIn, 1, uFrames, iOffset); }
    void Read(float** ppOut, unsigned uChannels, unsigned uFrames);
    void Read(float* pOut, unsigned uFrames) { Read(&pOut, 1, uFrames); }
    void Clear();

private:
    unsigned m_uSize; // a power of two
    unsigned m_uChannels;
    unsigned m_uRead = 0;
    bool m_bClear = true;
    CAlignedBuffer<float> m_Sums; // channel after channel
};
}
