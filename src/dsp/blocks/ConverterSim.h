#pragma once
#include "dsp/blocks/mixing/GenXFade.h"

inline namespace vxdsp {

// Simulates a converter to a few bits and back (bit reduction). The bits may deviate from their ideal weights.
// For callers outside the library.
class ConverterSim : public CGenXFade
{
public:
    ConverterSim(CProcData& procData, unsigned long uChannels, unsigned long uBits); // up to 24 bits

    void OnSetInput(long lIndex, float* pBuffer) override { m_vIn[lIndex] = In(pBuffer); }
    void OnSetOutput(long lIndex, float* pBuffer) override { m_vOut[lIndex] = Out(pBuffer); }
    void OnProcess() override;
    void OnProcess(long, long, ICGen**) override { OnProcess(); }

    void SetMaxAmplitude(float fAmplitude) { m_fAmplitude = fAmplitude; } // level at the ends of the code range
    void SetWeightForBit(float fWeight, unsigned long uBit)
    {
        if (uBit < m_vWeights.size())
            m_vWeights[uBit] = fWeight;
    }

private:
    std::vector<float*> m_vIn, m_vOut;
    std::vector<TShared<float>> m_vWeights; // 1 is ideal
    TShared<float> m_fAmplitude{ 1.0f };
};
}
