#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Base of nodes that are switched on and off without clicks: the output cross-fades between the subclass's output and
// the unprocessed input. Once faded out, the subclass is reset and no longer called. Without fade times the subclass
// gets the owner's buffers directly, SetActive does nothing, and GetActive is always false.
class CGenXFade : public CGen
{
public:
    // ppWork: buffers in which the subclass works in place, as many as the larger of inputs and outputs; null: own ones
    CGenXFade(CProcData& procData, int iInputs, int iOutputs, float** ppWork, float fFadeInMs, float fFadeOutMs);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override; // jumps to the last SetUsed, and ends SetActive(false)
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    void SetUsed(bool bUsed) override;                                          // any thread
    long GetUsed() override { return m_bWanted || (m_pInMixer && m_bRunning); } // stays true until it has faded out

    virtual void OnSetInput(long lIndex, float* pBuffer) = 0;
    virtual void OnSetOutput(long lIndex, float* pBuffer) = 0;
    virtual void OnReset() {}
    virtual void OnProcess() = 0;
    virtual void OnProcess(long lStride, long lOffset, ICGen** ppNodes) = 0;

    // False: off, whatever SetUsed says, until SetActive(true) or a reset
    void SetActive(bool bActive)
    {
        m_bHeldOff = !bActive;
        m_bActive = bActive;
    }
    // Like SetActive, but holds only until SetUsed changes
    void SetActiveInternal(bool bActive)
    {
        m_bHeldOff = false;
        m_bActive = bActive;
    }
    bool GetActive() const { return m_bProcessing; } // whether the subclass is being called

private:
    void SetFaderLevels(bool bOn, float fMs);

    int m_iInputs, m_iOutputs;
    float m_fFadeInMs, m_fFadeOutMs;
    std::unique_ptr<CMixNtoM> m_pInMixer, m_pOutMixer; // null without fade times
    CAlignedBuffer<float> m_OwnWork;
    std::vector<float*> m_vWork;
    bool m_bConnected = false; // the subclass has been given the work buffers
    TShared<bool> m_bWanted{ true }, m_bActive{ true }, m_bHeldOff{ false };
    TShared<bool> m_bRunning{ true }; // the audio thread's answer to m_bWanted
    TShared<bool> m_bProcessing{ false };
    bool m_bOn = true; // the faders' target
};
}
