#pragma once
#include "dsp/spectral/WavekitSRC.h"
#include <algorithm>

inline namespace vxdsp {

// Feeds a mono buffer that is already in memory to the rate converter. The caller keeps the buffer.
class CSimpleBufferFiller : public CWavekitSRC_DataSource
{
public:
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override
    {
        const unsigned long uCount = m_pBuffer && m_uPos < m_uLength ? std::min(uFrames, m_uLength - m_uPos) : 0;
        std::copy_n(m_pBuffer + m_uPos, uCount, vBuffers[0].data());
        m_uPos += uCount;
        return uCount;
    }
    unsigned int ChannelCount() override { return 1; }

    float* m_pBuffer = nullptr;
    unsigned long m_uLength = 0, m_uPos = 0; // frames
};

// Converts a whole sound from the rate dFrom to dTo. Behind its end comes silence.
inline void ConvertRate(float const* pIn, long lIn, double dFrom, float* pOut, long lOut, double dTo,
                        unsigned uComplexity)
{
    CSimpleBufferFiller source;
    source.m_pBuffer = const_cast<float*>(pIn); // only read
    source.m_uLength = (unsigned long)lIn;
    CWavekitSRC(dFrom, dTo, &source, uComplexity, 64).RenderOutput(pOut, (unsigned long)lOut);
}
}
