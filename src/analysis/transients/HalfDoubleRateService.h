#pragma once
#include "dsp/spectral/BufferUpDownSampler.h"

inline namespace vxdsp {

// Brings buffers to half their sample rate and back, for hosts. One stream in each direction; up to 32 channels.
class VXDSPHalfDoubleRateService
{
public:
    explicit VXDSPHalfDoubleRateService(int);
    virtual ~VXDSPHalfDoubleRateService();

    // iFrames: of the input; for DownsampleBuffers an even number. A channel without input or output is left out.
    void DownsampleBuffers(int iChannels, int iFrames, float** ppIn, float** ppOut);
    void UpsampleBuffers(int iChannels, int iFrames, float** ppIn, float** ppOut);
    void Reset();

private:
    CBufferUpDownSampler m_Sampler{ 2, 11, 60.0f };
};
}
