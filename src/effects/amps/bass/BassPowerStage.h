#pragma once
#include "dsp/filters/ScalableFIRFilter.h"
#include "dsp/glide/Glide.h"
#include "effects/analog/tube/TubePowerAmpFX.h"

// The power amplifier of the bass amplifiers, and how it gets on with the cabinet
class CBassPowerStage final : public CBasicFX
{
public:
    CBassPowerStage(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames);

    void SetTrims(float fIn, float fOut);                     // linear
    void SetMaster(long lAmp, float fKnob);                   // amplifiers from 0 to 2, 0 to 10
    void SetCabinet(long lAmp, long lCabinet, float fAmount); // kinds from 0 to 2; none below 0

    long GetProcessDelay() override { return m_Amp.GetProcessDelay(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CTubePowerAmpFX m_Amp;
    CScalableFIRFilterFX m_ToCabinet;
    CGlide m_In, m_Out;
    long m_lCurve = -1; // of the filter
    float m_fAmount = -1.0f;
};
