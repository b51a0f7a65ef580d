#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "effects/amps/SpeakerAndMicFX.h"
#include "effects/amps/SwitchedFX.h"
#include "effects/amps/bass/BassAmp2DIFX.h"
#include "effects/amps/bass/BassAmp2FX.h"
#include "effects/amps/bass/BassAmp2GraphParEQFX.h"
#include "effects/amps/bass/BassPowerStage.h"
#include "effects/distortion/ProconRat.h"
#include "effects/dynamics/Compressor.h"

inline namespace vxdsp {

// A bass player's rig: an amplifier with equaliser, compressor, power stage, cabinet and microphone, and a direct box
// beside it. What the mix leaves out isn't processed. The owner sets the devices directly.
class CBassAmp2Rig final : public CBasicFX
{
public:
    static constexpr long kMaxFrames = 512;

    CBassAmp2Rig(float fFs, long lChannels, CBasicFXHost* pHost, bool bLight);

    void SetTrims(float fIn, float fPreamp);         // linear, before and behind the preamp
    void SetMix(float fShare) { m_Mix.Set(fShare); } // 0 amplifier, 1 direct
    void SetPedal(long lAmp);                        // one amplifier has a distortion of its own behind the preamp
    void SetSwitches(bool bEQ, bool bCompressor, bool bPower);
    void SetEQBehindCompressor(bool b) { m_bEQBehind = b; }
    void SetDirectDelay(long lFrames);

    long AmpLatency(bool bPedal, bool bPower); // frames, through the amplifier's devices
    void BeginAmp();                           // resets and fades in the amplifier, after a change while muted
    void Reset() override;
    void TickleMemory() override;
    long OnProcess(TProcessInfo* pInfo) override;

    CBassAmp2FX m_Amp;
    CBassAmp2GraphParEQFX m_EQ;
    CCompressor m_Compressor;
    CBassPowerStage m_Power;
    CSpeakerAndMicFX m_Speaker;
    CBassAmp2DIFX m_Direct;

private:
    void ResetAmp();
    void RunAmp(TProcessInfo* pInfo);

    CProconRat m_Pedal;
    CSwitchedFX m_SwitchedPedal, m_SwitchedEQ, m_SwitchedCompressor, m_SwitchedPower;
    std::vector<CFadingDelay> m_vDelays; // for the direct sound
    CGlide m_In, m_Preamp, m_Mix;
    CAlignedBuffer<float> m_aDirect[2];
    bool m_bEQBehind = false, m_bAmpRests = false, m_bDirectRests = false;
};
}
