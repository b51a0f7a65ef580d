#pragma once
#include "effects/amps/GuitarAmpEngine.h"
#include "effects/reverb/spring/GAP1SpringReverb.h"

inline namespace vxdsp {

// The older amplifiers, with three springs. Their gain knob is a plain gain.
class CGuitarAmpFX final : public CGuitarAmpEngine
{
public:
    CGuitarAmpFX(float fFs, long lChannels, CBasicFXHost* pHost);
    static std::span<const TGuitarAmp> Amps();

private:
    CSpringNode& Springs() override { return m_Springs; }
    void SelectSpring(long lType) override;
    float SpringLevel(float fKnob) const override { return 0.005f * fKnob * fKnob; }
    void VoiceGain(const TGuitarAmp& amp, float fKnob, TAmpVoicing& voicing) const override;

    CGAP1SpringReverb m_Springs;
};
}
