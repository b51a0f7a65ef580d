#pragma once
#include "analysis/ml/MLModelManager.h"
#include "dsp/filters/BiquadChainDualRateFX.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Three analog mastering chains, each with its transformers on ("Silk") or off
enum AMMCDeviceType : int { kThermionicOn, kThermionicOff, kAPIOn, kAPIOff, kGMLOn, kGMLOff };

// Plays one of them as a model, with a high pass at 20 Hz
class CAnalogModelingMasteringChainFX final : public CBasicFX
{
public:
    CAnalogModelingMasteringChainFX(float fFs, unsigned long uChannels, long lMaxFrames, float fFadeMs);

    void SetModel(AMMCDeviceType eDevice);        // call it from idle calls, like Idle
    void Idle() { m_Manager.Idle(); }             // frees replaced models
    void KeepModel(bool b) { m_Manager.Keep(b); } // on the audio thread; true: a new model waits
    void SetOutputGain(float fGain) { m_Gain.Set(fGain); }
    long GetDelay() { return m_HighPass.GetProcessDelay() + long(m_Manager.GetMaximumLatency()); }

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CProcData m_ProcData;
    CBiquadChainDualRateFX m_HighPass;
    MLModelManager m_Manager;
    std::vector<CAlignedBuffer<float>> m_vInputs; // copies, which the model may overwrite
    std::vector<float*> m_vpInputs;
    CGlide m_Gain;
    long m_lSilent = 0; // frames
};
}
