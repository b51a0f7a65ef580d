#pragma once
#include "framework/PlugInShell.h"
#include "instruments/notefinder/NoteFinderSynth.h"
#include "platform/ObjectHandOver.h"

inline namespace vxdsp {

// Finds the notes on its side chain and plays them. For another downsampling, a new engine is made on the main thread.
class CNoteFinderSynthShell final : public CPlugInShell
{
public:
    CNoteFinderSynthShell();

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override;
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override { m_vEngine[lIndex] = fValue; }
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override;
    void OnIdle() override;
    long GetMaxNumUsedVoices(bool bReset) override { return bReset ? m_lMostVoices.Exchange(-1) : m_lMostVoices.Get(); }
    long GetNumUsedVoices() override { return m_pActive ? m_pActive.Get()->GetNumVoicesInUse() : -1; }

    // For editors, on the main thread: the engine that plays, until the next Idle
    CNoteFinderSynth* GetEngine() { return m_pActive; }
    float GetGlobalMeasuredTuning() { return m_pActive.Get()->GetMeasuredTuning(); }
    VXDSPEvents* GetAllEventsPointer() { return m_pActive.Get()->GetAllEventsPointer(); }

private:
    using TEngine = std::unique_ptr<CNoteFinderSynth>;
    void MakeEngine();
    void TakeEngine();
    TNoteFinderSynthSettings Settings() const;

    TObjectHandOver<TEngine> m_Engines;
    TShared<CNoteFinderSynth*> m_pActive{ nullptr };
    long m_lDownSampling = 4;     // of the newest engine
    std::vector<float> m_vEngine; // the audio thread's values
    TShared<long> m_lMostVoices{ -1 };
};
}
