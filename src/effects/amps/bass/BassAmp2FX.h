#pragma once
#include "effects/amps/bass/BassAmps.h"
#include "framework/BasicFX.h"

// The preamp of the bass amplifiers, with their switches
class CBassAmp2FX final : public CBasicFX
{
public:
    enum EParam : long {
        kModel, kToneOn,                                // another sound at once: set them while nothing is heard
        kGain, kBass, kMids, kTreble,                   // 0 to 10
        kMidRange,                                      // 0 to 2
        kBright, kLow, kHigh,                           // off or on; -1 more, 0, 1 less; off or on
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
    CBiquadChain m_Output; // keeps what distortion leaves at 0 Hz from the power amp
    float m_afParams[kNumParams] = { 1.0f, 1.0f, 5.0f, 5.0f, 5.0f, 5.0f, 1.0f };
    bool m_bChanged = true, m_bReset = true;
};
