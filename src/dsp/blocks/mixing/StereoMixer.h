#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"

inline namespace vxdsp {

// Mixes channels to a stereo pair, each with a level, a pan and a polarity. Silent until a level is set.
class CStereoMixer : public CMixNtoM
{
public:
    CStereoMixer(CProcData& procData, int iChannels, float fRampMs, bool bAdd);

    void SetLeveldBForChannel(int iChannel, float fDB);
    void SetPanForChannel(int iChannel, float fPan); // -100 left to 100 right
    void SetPhaseForChannel(int iChannel, float f);  // below 0 inverts
    void CalcCoeffsForChannel(int iChannel);

private:
    // Positions from 0 left to 1 right
    struct TChannel
    {
        float m_fLevel = 0.0f, m_fPos = 0.0f, m_fPolarity = 1.0f;
    };

    std::vector<TChannel> m_vChannels;
};
}
