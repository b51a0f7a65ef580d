#pragma once
#include "dsp/glide/Glide.h"
#include "effects/amps/DIBox.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The direct box beside a bass amplifier
class CBassAmp2DIFX final : public CBasicFX
{
public:
    enum EParam : long {
        kBypass,                                        // 1: the input as it is
        kGain = 2,                                      // dB
        kTone,                                          // see DIBox
        kHighCut,                                       // off or on
        kLevel,                                         // dB
        kNumParams
    };

    CBassAmp2DIFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames);

    void Coefficients(long lParam, float fValue);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override; // not in place

private:
    void Voice();

    CProcData m_ProcData;
    CBiquadChain m_Chain;
    TChainStage m_aApplied[kDIBoxStages];
    float m_afParams[kNumParams] = { 0, 0, 0, 0, 0, 6 }; // kLevel: about as loud as the amplifiers
    bool m_bChanged = true;
    CGlide m_Share; // 1: the box, 0: bypass
};
}
