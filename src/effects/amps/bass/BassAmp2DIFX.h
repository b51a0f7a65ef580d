#pragma once
#include "effects/amps/DIBox.h"
#include "framework/BasicFX.h"

// The direct way past a bass amplifier
class CBassAmp2DIFX final : public CBasicFX
{
public:
    CBassAmp2DIFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames);

    void Coefficients(float fGaindB, long lTone, bool bHighCut); // tone: see DIBox
    void Reset() override { m_Chain.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CProcData m_ProcData;
    CBiquadChain m_Chain;
    TChainStage m_aApplied[kDIBoxStages];
};
