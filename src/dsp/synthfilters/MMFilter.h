#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "dsp/synthfilters/MMFilterCache.h"
#include "platform/Shared.h"
#include <atomic>
#include <memory>

inline namespace vxdsp {

struct TMMFilterSetup
{
    bool m_bOversample = false;
    float** m_ppFadeBuffers = nullptr;             // null: own ones
    float m_fFadeInMs = 0.0f, m_fFadeOutMs = 0.0f; // 0: the whole node is switched hard
    float m_fFreqMin = 20.0f, m_fFreqMax = 20000.0f;
    bool m_bLinearCutoff = false;
    long m_lCompatMode = 0;
};

// A synth filter whose type can be changed while it runs: it keeps one model of each type that was chosen, mixes the
// chosen one with the dry signal and may run it at twice the sample rate. Its settings may change on any thread.
class CMMFilter : public CGenXFade
{
public:
    CMMFilter(CProcData& procData, long lChannels, TypeAndMode eInitial, const TMMFilterSetup& setup = {});

    // From the next block on; null: there is no such filter. May allocate.
    CMMFilterType* SetTypeAndMode(long lTypeAndMode);
    void UpdateCurrentFilter(); // takes a new choice over at once; the audio thread's
    void SetCutoff(float f) { m_fCutoff = f; }
    void SetResonance(float f) { m_fResonance = f; }
    void SetDrive(float f) { m_fDrive = f; }
    void SetMix(float f) { m_fMix = f; } // 1 the filter alone
    // For the chosen type only
    void SetResonanceGainComp(float f)
    {
        m_fGainComp = f;
        m_bNewGainComp = true;
    }
    void SetResonanceClamp(float f)
    {
        m_fClamp = f;
        m_bNewClamp = true;
    }
    void SetCompatMode(long l) { m_lCompatMode = l; }
    // 0 cutoff, 1 resonance, 2 drive, 3 mix (without effect while SetMix is at 1): a value per control block
    void SetModulation(long lIndex, float* pBuffer) override;
    static char const* GetName(long lTypeAndMode) { return CMMFilterCache::GetName(lTypeAndMode); }
    static char const* GetEnumName(long lTypeAndMode) { return CMMFilterCache::GetEnumName(lTypeAndMode); }

    void OnSetInput(long lIndex, float* pBuffer) override;
    void OnSetOutput(long lIndex, float* pBuffer) override;
    void OnReset() override { m_bResetPending = true; }
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long, long, ICGen**) override; // always the whole block

private:
    struct TSettings
    {
        float m_fCutoff, m_fResonance, m_fDrive;
        long m_lCompatMode;
    };
    void SendSettings(bool bAll);
    void RunModel(long lFrom, long lFrames);
    void JoinOld(bool bNewModel);
    void Mix();

    static constexpr long kMaxChannels = CMMFilterType::kMaxChannels;
    long m_lChannels;
    float m_fFreqMin, m_fFreqMax;
    bool m_bLinearCutoff;
    TShared<float> m_fCutoff{ 0.0f }, m_fResonance{ 0.0f }, m_fDrive{ 0.0f }, m_fMix{ 1.0f }, m_fGainComp{ 0.0f },
        m_fClamp{ 1.0f };
    TShared<long> m_lCompatMode;
    TShared<bool> m_bResetPending{ true }, m_bNewGainComp{ false }, m_bNewClamp{ false };

    CMMFilterCache m_Cache;
    // By type; a choice names the entry and the mode in it
    std::atomic<CMMFilterType*> m_apModels[CMMFilterType::kNumTypes] = {};
    std::atomic<long> m_lChosen{ -1 };
    // The audio thread's
    long m_lApplied = -1, m_lJoined = -1; // the choice that runs, and the one that ran in the last block
    CMMFilterType* m_pModel = nullptr;
    TSettings m_Sent{};
    float m_fBias = 0.0f;  // keeps the recursion of some models from denormals
    float m_fStart = 1.0f; // share of the input that a new model gets
    float m_fMixNow = 0.0f;
    bool m_bMixJumps = true;
    // The last output; the step from the old model's output to the new one's, as far as it hasn't died away
    float m_afLast[kMaxChannels] = {}, m_afStep[kMaxChannels] = {};

    float* m_apIn[kMaxChannels];
    float* m_apOut[kMaxChannels];
    float* m_apMod[4] = {};
    std::unique_ptr<CProcData> m_pDoubleData; // context of the model at twice the rate
    CAlignedBuffer<float> m_vDry, m_vDouble;  // channel after channel
};
}
