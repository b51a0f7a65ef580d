#pragma once
#include "dsp/spectral/LibFFT.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// The framework of a spectral pitch shifter: overlapping windows of 1024 samples are transformed to spectra and back,
// unchanged. The output is the input 1024 samples late. For callers outside the library.
class CFFTPitchShift : public CBasicFX
{
public:
    // As many outputs as inputs, else std::invalid_argument
    CFFTPitchShift(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;
    long GetProcessDelay() override { return kSize; }

private:
    static constexpr long kOrder = 10, kSize = 1L << kOrder, kHop = kSize / 2;

    struct TChannel
    {
        long lFill = 0;    // samples since the last frame
        float aIn[kSize];  // the latest input, oldest first
        float aOut[kSize]; // the next output; the second half still lacks the next window
    };
    void TransformFrame(TChannel& channel);

    CLibFFT m_FFT{ unsigned(kOrder) };
    std::vector<TChannel> m_vChannels;
    float m_aWindow[kSize], m_aFrame[kSize], m_aSpectrum[kSize];
};
}
