#pragma once
#include "effects/amps/GuitarAmpEngine.h"
#include "effects/reverb/spring/SpringReverb.h"

inline namespace vxdsp {

// The amplifiers of GuitarAmps, with ten springs. Their gain knob may control every gain and filter, see TAmpFollower.
class CGuitarAmp2FX final : public CGuitarAmpEngine
{
public:
    // bLight: a small room in place of the springs
    CGuitarAmp2FX(float fFs, long lChannels, CBasicFXHost* pHost, bool bLight);

private:
    CSpringNode& Springs() override { return m_Springs; }
    void SelectSpring(long lType) override;
    void VoiceGain(const TGuitarAmp& amp, float fKnob, TAmpVoicing& voicing) const override
    {
        FollowGain(amp.m_aFollowers, fKnob, voicing);
    }

    CSpringReverb m_Springs;
};
}
