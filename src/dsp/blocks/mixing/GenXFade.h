#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include <memory>
#include <vector>

// Base of nodes that are switched on and off without clicks: the output fades between what the subclass makes of the
// input and the input itself. Once faded out the subclass is reset and left alone. Without fade times the subclass gets
// the owner's buffers directly.
class CGenXFade : public CGen
{
public:
    // The subclass works in place in work buffers: the larger of inputs and outputs, allocated when none are given
    CGenXFade(CProcData& procData, int iInputs, int iOutputs, float** ppWork, float fFadeInMs, float fFadeOutMs);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override; // jumps to what SetUsed said last, and holds nothing off any more
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    void SetUsed(bool bUsed) override;                                          // any thread
    long GetUsed() override { return m_bWanted || (m_pInMixer && m_bRunning); } // stays true until it has faded out

    virtual void OnSetInput(long lIndex, float* pBuffer) = 0;
    virtual void OnSetOutput(long lIndex, float* pBuffer) = 0;
    virtual void OnReset() {}
    virtual void OnProcess() = 0;
    virtual void OnProcess(long lStride, long lOffset, ICGen** ppNodes) = 0;

    // False: off, whatever SetUsed says
    void SetActive(bool bActive)
    {
        m_bHeldOff = !bActive;
        m_bActive = bActive;
    }
    // Holds until SetUsed says something new
    void SetActiveInternal(bool bActive)
    {
        m_bHeldOff = false;
        m_bActive = bActive;
    }
    bool GetActive() const { return m_bProcessing; } // whether the subclass is being run

private:
    void SetFaderLevels(bool bOn, float fMs);

    int m_iInputs, m_iOutputs;
    float m_fFadeInMs, m_fFadeOutMs;
    std::unique_ptr<CMixNtoM> m_pInMixer, m_pOutMixer; // none without fade times
    CAlignedBuffer<float> m_OwnWork;
    std::vector<float*> m_vWork;
    bool m_bConnected = false; // the subclass has the work buffers
    TShared<bool> m_bWanted{ true }, m_bActive{ true }, m_bHeldOff{ false };
    TShared<bool> m_bRunning{ true }; // the audio thread's answer to m_bWanted
    TShared<bool> m_bProcessing{ false };
    bool m_bOn = true; // where the faders are going
};
