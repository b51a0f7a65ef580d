#pragma once
#include "analysis/ml/MLModelManager.h"
#include "dsp/filters/BiquadChain.h"
#include <atomic>

inline namespace vxdsp {

// Plays one of a set of effect models and takes out the offset that a model may leave. Choosing and Idle belong to idle
// calls (CPlugInShell::OnCatchUp), the rest to the audio thread.
class CModelEngine
{
public:
    CModelEngine(CProcData& procData, long lChannels, float fFadeMs, MLModelManager::TModelSet const& models);

    void Choose(int iModel) { m_Manager.UpdateModelsOnMainThread(VAVozivuzOvuzadov::RealtimeFXModel(iModel)); }
    void Idle() { m_Manager.Idle(); } // frees replaced models
    bool IsSwapPending() { return m_Manager.IsSwapPending(); }
    void SetControl(float f) { m_Manager.SetControls({ &f, 1 }); }
    long GetLatency() const { return long(m_Manager.GetMaximumLatency()); }

    void Reset();
    void Process(float* const* ppIn, float* const* ppOut, long lFrames); // for as many channels as there are

private:
    bool WasSilentLong(float* const* ppIn, long lFrames);
    void SetCorner(float fHz);

    MLModelManager m_Manager;
    CBiquadChain m_OffsetFilter;
    std::vector<float*> m_vpBuffers;
    long m_lSilent = 0;
    float m_fCorner = 0.0f;
    bool m_bFresh = true;
};

// The models from one number to another
inline MLModelManager::TModelSet ModelsFromTo(int iFirst, int iLast)
{
    MLModelManager::TModelSet models;
    for (int i = iFirst; i <= iLast; ++i)
        models.insert(VAVozivuzOvuzadov::RealtimeFXModel(i));
    return models;
}
}
