#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Gain, balance, polarity, swapped sides and mono for one or two channels. Every change glides for 20 ms.
class CVolume : public CBasicFX
{
public:
    // Throws std::invalid_argument without inputs or outputs
    CVolume(float fFs, long lInputs, long lOutputs, long lMaxFrames);

    // dB, % to the right, and 0 or 1: inverted left and right, swapped, mono. Values out of range are clamped and
    // reported.
    long Coefficients(float fGain, float fBalance = 0.0f, float fPhaseL = 0.0f, float fPhaseR = 0.0f,
                      float fSwap = 0.0f, float fMono = 0.0f);
    void Reset() override { m_Mixer.Reset(); }
    long GetSmoothingFramesForIdx(int) override { return long(m_fFs * 0.02f); }
    long OnProcess(TProcessInfo* pInfo) override;
    long GetSrc() const { return m_lNumInputs; }

private:
    CProcData m_ProcData;
    CMixNtoM m_Mixer;
};
}
