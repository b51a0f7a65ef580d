#pragma once
#include "dsp/glide/Glide.h"
#include "effects/amps/ModelEQ.h"
#include "effects/amps/PreAmp.h"
#include "effects/amps/SoftStart.h"
#include "effects/amps/SpeakerAndMicFX.h"
#include "effects/dynamics/ClipCompressor.h"

inline namespace vxdsp {

// The older bass amplifier: a preamp, a compressor, a tone section, a master level and a cabinet. The owner sets the
// devices directly, and mutes the output while it switches or exchanges one.
class CBassAmpFX final : public CBasicFX
{
public:
    static constexpr long kMaxFrames = 512;

    CBassAmpFX(float fFs, long lChannels, CBasicFXHost* pHost);

    void SetMaster(float fKnob); // 0 to 10
    long GetProcessDelay() override { return m_Preamp.GetLatency(); }
    void Begin(); // resets all and fades the input in, after a change while muted
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CProcData m_ProcData;

public:
    CPreAmp m_Preamp;
    CBAComp m_Compressor;
    CModelEQ m_EQ;
    CSpeakerAndMicFX m_Speaker;

private:
    CGlide m_Master;
    CSoftStart m_Start;
};
}
