#pragma once
#include "dsp/spectral/WavekitSRC.h"

inline namespace vxdsp {

// Brings impulse responses to another sample rate, one after the other, in the best quality
class CResponseConverter : private CWavekitSRC_DataSource
{
public:
    CResponseConverter(double dFromFs, double dToFs) : m_Converter(dFromFs, dToFs, this, kConverterComplexityBest, 64)
    {}

    // Begins dPhase frames after the first one, 0 to below 1
    void Convert(const float* pIn, long lIn, float* pOut, long lOut, double dPhase = 0.0);

private:
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override;
    unsigned int ChannelCount() override { return 1; }

    const float* m_pIn = nullptr;
    long m_lLeft = 0;
    CWavekitSRC m_Converter;
};
}
