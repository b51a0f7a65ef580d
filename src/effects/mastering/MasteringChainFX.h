#pragma once
#include "analysis/ml/MLModelManager.h"
#include "dsp/filters/BiquadChainDualRateFX.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"

// Three analog mastering chains, each with its transformers on ("Silk") or off
enum AMMCDeviceType : int { kThermionicOn, kThermionicOff, kAPIOn, kAPIOff, kGMLOn, kGMLOff };

// One of them as a model, without what lies below 20 Hz
class CAnalogModelingMasteringChainFX final : public CBasicFX
{
public:
    CAnalogModelingMasteringChainFX(float fFs, unsigned long uChannels, long lMaxFrames, float fFadeMs);

    void SetModel(AMMCDeviceType eDevice);        // for idle calls, like the next one
    void Idle() { m_Manager.Idle(); }             // frees what was replaced
    void KeepModel(bool b) { m_Manager.Keep(b); } // the audio thread: while on, another one waits
    void SetOutputGain(float fGain) { m_Gain.Set(fGain); }
    long GetDelay() { return m_HighPass.GetProcessDelay() + long(m_Manager.GetMaximumLatency()); }

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CProcData m_ProcData;
    CBiquadChainDualRateFX m_HighPass;
    MLModelManager m_Manager;
    std::vector<CAlignedBuffer<float>> m_vInputs; // the model's to write to
    std::vector<float*> m_vpInputs;
    CGlide m_Gain;
    long m_lSilent = 0; // frames
};
