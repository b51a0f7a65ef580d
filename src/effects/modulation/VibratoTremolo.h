#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/LfoGlide.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "framework/Source.h"

inline namespace vxdsp {

// The tremolo and vibrato of guitar amplifiers and pedals, for one or two channels. The tremolo swings the level; the
// vibrato fades between two networks that turn the phase at different frequencies, which bends the pitch.
class CVibratoTremolo final : public CGen
{
public:
    enum TSpeedMod : int32_t { kSlow = -1, kNormal = 0, kFast = 1 };
    // kVibrato: networks of first order, kDeepVibrato: of second order
    enum EModel : long { kTremolo, kVibrato, kDeepVibrato, kNumModels };

    CVibratoTremolo(CProcData& procData, long lChannels);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override; // may be the input
    void SetModulation(long, float*) override {}
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppNodes) override;

    void SetModel(long lModel);                                     // others change nothing
    void SetDepth(float fDepth);                                    // -1 to 1
    void SetBypassAtZeroDepth(bool b) { m_bBypassAtZeroDepth = b; } // after a reset, until there is some depth
    void SetRate(float fHz);
    void SpeedMod(TSpeedMod eSpeed); // glides there in some seconds
    void SetLfoWave(long lWave);     // CPolyLfo::EWave
    void SetLfoCurve(float fCurve);
    void SetLfoAsymmetry(float fAsymmetry);
    void SetLfoSmoothing(float f) { m_fLfoSmoothing = f; } // counts from the next rate on
    void SetLfoPhaseOffset(long lChannel, float fCycles);
    void FollowPhase(float fPhase); // the next block starts at this phase, 0 to 1
    void TickleMemory();

private:
    static constexpr long kMaxChannels = 2;
    struct TChannel
    {
        explicit TChannel(CProcData& procData) : m_Lfo(procData, false), m_Glide(CGlide::Frames(20.0f, procData.m_fFs))
        {}
        CPolyLfo m_Lfo;
        CAlignedBuffer<float> m_vLfo, m_aavPath[2][2]; // m_aavPath: outputs of the networks
        float *m_pInput = m_pNullBuf, *m_pOutput = nullptr;
        CLfoGlide m_Glide; // of an LFO without smoothing
        float m_fSmoothed = 0.0f, m_fPhaseOffset = 0.0f;
    };
    void RunLfos(long lFrames);
    void Render(long lModel, const TChannel& channel, const float* pLfo, const TRamp& depth, long lFrames);

    CProcData m_LfoData; // one value a sample
    std::vector<TChannel> m_vChannels;
    CBiquadChain m_aNetworks[2][2]; // by order and frequency
    CSource m_Speed;
    CAlignedBuffer<float> m_vSpeed, m_vPart, m_vSum;
    long m_lModel = kTremolo;
    float m_fDepth = 0.0f, m_fSmoothing = 1.0f, m_fLfoSmoothing = 0.0f;
    CGlide m_DepthGlide, m_aShare[kNumModels + 1]; // shares of each model and, while idle, of the unchanged sound
    bool m_bBypassAtZeroDepth = false, m_bStarts = true, m_bIdle = false, m_bJumps = false;
};
}
