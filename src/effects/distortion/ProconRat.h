#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/analog/tube/TubeOversampling.h"
#include "effects/distortion/DiodeClipper.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// A distortion pedal: an amplifier that leaves the bass clean, a pair of diodes at four times the rate, and a low-pass.
// Amplifiers use the diodes alone.
class CProconRat final : public CBasicFX
{
public:
    // With bDelaysDry the dry part of the mix is as late as the rest
    CProconRat(float fFs, long lChannels, long lMaxFrames, bool bDelaysDry);

    // dB (-20 to 100), Hz (20 to 20000), dB (-100 to 40). Gains below 0 dB count with the diodes alone, where the
    // output level counts twice. Values out of range are clamped and reported.
    long Coefficients(float fDrive, float fTone, float fOutput, float fDiodesOnly);
    void SetMix(float fShare) { m_fMix = fShare; }

    long GetProcessDelay() override { return m_Oversampling.GetLatency(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    enum { kWet, kDry, kDrive, kOutput, kNumGains };

    void DesignAmplifier(float fGain);
    void KeepDry(const TProcessInfo& info);

    const bool m_bDelaysDry;
    CProcData m_ProcData;
    CBiquadChain m_Amplifier, m_Tone;
    CTubeOversampling m_Oversampling;
    CDiodeClipper m_Diodes;
    std::vector<CAlignedBuffer<float>> m_vDry, m_vPast; // by channel; m_vPast: last frames, as many as the latency
    CGlide m_aGains[kNumGains];
    float m_fMix = 1.0f, m_fDrive = 1.0f, m_fOutput = 1.0f;
    bool m_bDiodesOnly = false;
};
}
