#pragma once
#include "dsp/filters/ScalableFIRFilter.h"
#include "dsp/glide/Glide.h"
#include "effects/analog/tube/TubePowerAmpFX.h"

inline namespace vxdsp {

// The power amplifier of the bass amplifiers, and a filter for how it and the cabinet influence each other
class CBassPowerStage final : public CBasicFX
{
public:
    CBassPowerStage(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames);

    void SetTrims(float fIn, float fOut);                     // linear
    void SetMaster(long lAmp, float fKnob);                   // lAmp: 0 to 2; fKnob: 0 to 10
    void SetCabinet(long lAmp, long lCabinet, float fAmount); // lCabinet: kind from 0 to 2; below 0: none

    long GetProcessDelay() override { return m_Amp.GetProcessDelay(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CTubePowerAmpFX m_Amp;
    CScalableFIRFilterFX m_ToCabinet;
    CGlide m_In, m_Out;
    long m_lCurve = -1; // the filter's; -1: none yet
    float m_fAmount = -1.0f;
};
}
