#pragma once
#include "analysis/ml/MLModelProcessor.h"
#include "dsp/spectral/UpDownSampler.h"
#include <unordered_map>
#include <unordered_set>

inline namespace vxdsp {

// The effect models that a plug-in can choose from, and the one that plays
class IMLModelManager
{
public:
    virtual ~IMLModelManager() = default;
    virtual unsigned GetMaximumLatency() const = 0; // frames
    virtual void Idle() = 0;                        // the main thread, now and then
    // The audio thread. Answers the buffers with the result; the given ones may have been written to.
    virtual std::span<float*> ProcessModel(std::span<float*> buffers, int iFrames) = 0;
    virtual void Reset() = 0;
    virtual void UpdateConditioning(std::span<float> values) = 0;
    // The main thread; throws std::runtime_error for a model that isn't there
    virtual void UpdateModelsOnMainThread(VAVozivuzOvuzadov::RealtimeFXModel eModel) = 0;
    virtual bool IsSwapPending() = 0;
};

// Makes all models at once, so that choosing one takes little time. Where none exists for the sample rate they run at
// half of it.
class MLModelManager final : public IMLModelManager
{
public:
    using TModelSet = std::unordered_set<VAVozivuzOvuzadov::RealtimeFXModel>;

    // Throws std::runtime_error without models, or if they take different numbers of controls. None is chosen yet.
    MLModelManager(CProcData& procData, long lChannels, float fFadeMs, TModelSet const& models);

    unsigned GetMaximumLatency() const override;
    void Idle() override { m_pProcessor->ReleaseModelsOnMainThreadIfNeeded(); }
    std::span<float*> ProcessModel(std::span<float*> buffers, int iFrames) override;
    void Reset() override;
    void Keep(bool b) { m_pProcessor->Keep(b); }
    void UpdateConditioning(std::span<float> values) override { m_pProcessor->UpdateConditioning(values); }
    void SetControls(std::span<float> values) { m_pProcessor->SetControls(values); } // any thread
    void UpdateModelsOnMainThread(VAVozivuzOvuzadov::RealtimeFXModel eModel) override;
    bool IsSwapPending() override { return m_pProcessor->IsSwapPending(); }

private:
    using TChannelModels = std::vector<std::unique_ptr<VAVozivuzOvuzadov::ModelData>>;

    // Converts to half the rate and back
    struct THalfRate
    {
        THalfRate(CProcData& host, long lChannels);
        CProcData m_ProcData;
        std::vector<std::unique_ptr<CDownSampler>> m_vpDown;
        std::vector<std::unique_ptr<CUpSampler>> m_vpUp;
        std::vector<CAlignedBuffer<float>> m_vBuffers;
        std::vector<float*> m_vpBuffers;
        int64_t m_lPosition = 0, m_lExpected = -1; // at half the rate; and the host position that is expected next
    };

    void MakeModels(TModelSet const& models, double dRate);

    CProcData& m_ProcData;
    const long m_lChannels;
    std::unordered_map<VAVozivuzOvuzadov::RealtimeFXModel, TChannelModels> m_Models;
    unsigned m_uLatency = 0; // the largest, at the models' rate
    std::unique_ptr<THalfRate> m_pHalf;
    std::unique_ptr<MLModelProcessor> m_pProcessor; // has to be destroyed before the models that it plays
};
}
