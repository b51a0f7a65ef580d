#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include "dsp/spectral/ConvolverCell.h"

inline namespace vxdsp {

// 0.3 s of air for an instrument: adds a short diffuse reverb of its own to each of up to two channels. Input and
// output may be the same buffer.
class CAirReverb : public CGen
{
public:
    explicit CAirReverb(CProcData& procData);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override { m_aChannels[lIndex == 1].m_Convolver.SetInput(pBuffer); }
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void SetReverbLevel(float fLevel); // glides there; at 0 the reverb takes no processing time
    void AirProcess(int iUnused, int iChannels);

private:
    struct TChannel
    {
        explicit TChannel(CProcData& procData) : m_Convolver(procData, 1), m_Level(procData, 1, 1, 20.0f, true) {}
        CConvolverCell m_Convolver;
        CMixNtoM m_Level;
        bool m_bRests = false;
    };
    TChannel m_aChannels[2];
    CAlignedBuffer<float> m_Wet;
    float m_fLoudness = 1.0f;
};
}
