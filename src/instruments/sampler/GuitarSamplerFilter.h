#pragma once
#include "dsp/filters/BiquadChain.h"
#include "instruments/sampler/SamplerFilter.h"
#include <random>

inline namespace vxdsp {

// Gives every note of a sampled guitar another tone, so that repeated ones don't sound alike: twelve bands on its
// partials, with gains that chance and the sample's layer choose
class GuitarSamplerFilter final : public ContentControlledFilter
{
public:
    GuitarSamplerFilter(unsigned uChannels, CProcData& procData);

    void SetNoteInfo(unsigned char uLayer, unsigned char uKey, unsigned char, unsigned char) override; // layer 0 to 12
    void SetParameter(unsigned uIndex, float fValue) override // 0 spread, 2 tilt
    {
        if (uIndex < 3)
            m_adParameters[uIndex] = double(fValue);
    }
    void Reset() override { m_Bands.Reset(); }
    void Process(double dSpread, long lFrames) override;

private:
    double Random0_1() { return double(m_Distribution(m_Random)) * 0.0001; }

    std::minstd_rand m_Random;
    std::uniform_int_distribution<int> m_Distribution{ 0, 10000 };
    CProcData& m_ProcData;
    CBiquadChain m_Bands;
    double m_adParameters[3] = {};
};
}
