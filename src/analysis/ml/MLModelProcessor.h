#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/models/EffectModels.h"
#include "framework/Source.h"
#include <atomic>
#include <memory>
#include <span>
#include <vector>

inline namespace vxdsp {

// Plays a set of effect models, one a channel, and changes from one set to another without a click
class IMLModelProcessor
{
public:
    virtual ~IMLModelProcessor() = default;

    // The audio thread. Answers the buffers with the result; the inputs may have been faded.
    virtual std::span<float*> ProcessModel(std::span<float*> buffers, int iFrames) = 0;
    virtual void Reset() = 0;

    // The main thread
    virtual long QueryFirstActiveModel() = 0; // its latency in frames, 0 without one
    virtual void UpdateModelsOnMainThread(std::vector<VAVozivuzOvuzadov::ModelData const*> const& vModels) = 0;
    virtual void ReleaseModelsOnMainThreadIfNeeded() = 0; // to be called now and then
    virtual void UpdateConditioning(std::span<float> values) = 0;
    virtual bool IsSwapPending() = 0; // the models asked for last don't play yet
};

// The old models fade out before the new ones begin, whose input fades in. After a gap in the stream the new ones begin
// at once. Earlier sets stay ready until they are released.
class MLModelProcessor final : public IMLModelProcessor
{
public:
    using TModels = std::vector<VAVozivuzOvuzadov::ModelData const*>; // one a channel; they must outlive the processor

    // The models get the first control as an input; their loudness is corrected for its value
    MLModelProcessor(CProcData& procData, unsigned char ucChannels, float fFadeMs,
                     std::vector<std::unique_ptr<ICSource>> vControls);
    MLModelProcessor(CProcData& procData, unsigned char ucChannels, float fFadeMs, unsigned long uControls);
    ~MLModelProcessor() override;

    std::span<float*> ProcessModel(std::span<float*> buffers, int iFrames) override;
    void Reset() override;
    void Keep(bool b) { m_bKeeps = b; } // the audio thread; true: the current models go on, whatever was asked for
    long QueryFirstActiveModel() override;
    void UpdateModelsOnMainThread(TModels const& vModels) override;
    void ReleaseModelsOnMainThreadIfNeeded() override;
    void UpdateConditioning(std::span<float> values) override;
    void SetControls(std::span<float> values); // any thread; pending models are not prepared for them
    bool IsSwapPending() override { return m_pAskedFor != m_pActive.load(std::memory_order_acquire); }

private:
    struct TChannel
    {
        CAlignedBuffer<float> m_vThrough; // the sound without a model
        float m_fLastGain = 1.0f;
    };

    static std::vector<std::unique_ptr<ICSource>> MakeControls(CProcData& procData, unsigned long uCount);
    bool IsContinuous();
    void SwapIfNeeded();
    bool TakePending(TModels const* pPending);
    void RunControl();
    float* RunModel(size_t uChannel, float* pIn, int iFrames);
    bool Plays(TModels const* pModels);
    void WarmUp(TModels const& vModels) const;
    static void Release(TModels const& vModels);

    CProcData& m_ProcData;
    std::vector<std::unique_ptr<ICSource>> m_vpControls;
    std::vector<CAlignedBuffer<float>> m_vControlSteps; // one value per control block, by control
    CAlignedBuffer<float> m_vControl;                   // of the first control, one value per frame
    CAlignedBuffer<float> m_vGainSteps, m_vGain;        // gains of the current channel, likewise
    float m_fLastControl = 0.0f;
    bool m_bKeeps = false;
    bool m_bStarts = true; // nothing was played since the last reset: gains and controls don't glide
    std::vector<TChannel> m_vChannels;
    std::vector<float*> m_vpOutputs;

    CGlide m_FadeIn, m_FadeOut;
    int64_t m_lExpected = -1; // expected position of the next block

    // Every set that is ready to play. The audio thread writes a set to m_pActive before it takes it from m_pPending,
    // so that the main thread always finds it in one of them.
    std::vector<std::unique_ptr<TModels const>> m_vpReady;
    TModels const* m_pAskedFor = nullptr;
    std::atomic<TModels const*> m_pPending{ nullptr }, m_pActive{ nullptr };
    std::atomic<bool> m_bSwaps{ false }; // the audio thread may be changing both right now
};

// The gain that keeps the loudness the same at a control value, from straight lines through the pairs, also beyond them
float CalculateLoudnessCompensation(std::vector<VAVozivuzOvuzadov::ModelLoudnessPair> const& vPairs, float fValue);
}
