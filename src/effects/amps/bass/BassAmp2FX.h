#pragma once
#include "effects/amps/bass/BassAmps.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The preamp of the bass amplifiers, with their switches
class CBassAmp2FX final : public CBasicFX
{
public:
    enum EParam : long {
        kModel,                                         // switches at once, like kToneOn: set both only while muted
        kBright,                                        // off or on
        kGain, kToneOn, kBass,                          // kToneOn: off or on; knobs: 0 to 10
        kLow,                                           // -1: more bass, 0: normal, 1: low cut
        kMids,
        kMidRange,                                      // 0 to 2
        kTreble,
        kHigh,                                          // off or on
        kMaster = 11,
        kNumParams
    };

    CBassAmp2FX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames);

    void Coefficients(long lParam, float fValue);
    long GetProcessDelay() override { return m_Preamp.GetLatency(); }
    void Reset() override { m_bReset = true; }
    void TickleMemory() override { m_Preamp.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    void Voice();
    float MidSwitch() const;

    CProcData m_ProcData;
    CAmpPreamp m_Preamp;
    CBiquadChain m_Output; // high pass: keeps the distortion's DC from the power amp
    float m_afParams[kNumParams] = { 1, 0, 5, 1, 5, 0, 5, 1, 5, 0, 0, 5 };
    bool m_bChanged = true, m_bReset = true;
};
}
