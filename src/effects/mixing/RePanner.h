#pragma once
#include "dsp/blocks/mixing/StereoMixer.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Gives each side of a stereo sound a place of its own. Every change glides for 20 ms.
class CRePanner : public CBasicFX
{
public:
    explicit CRePanner(float fFs);

    void SetPan(int iChannel, float fPan) { m_Mixer.SetPanForChannel(iChannel, fPan); } // -100 left to 100 right
    void Reset() override { m_Mixer.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up

    CProcData m_ProcData;
    CStereoMixer m_Mixer;
};
}
