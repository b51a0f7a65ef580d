#pragma once
#include "dsp/synthfilters/GroupBuffers.h"
#include "framework/Gen.h"
#include <memory>
#include <utility>

inline namespace vxdsp {

// Arguments and state of the kernels: one lane per voice. Buffers are interleaved by four; eight lanes have two of
// each.
template <class V> struct T4poleLanesOf
{
    V m_vCutoff, m_vResonance, m_vFatness, m_vOutputGain;
    V m_avStates[5];
    V m_avReached[4]; // pole, gain, feedback and fatness at the end of the last control block; gain 0: there was none
    TGroupBuffers<const float, V> m_Input;
    TGroupBuffers<float, V> m_Output;
    TGroupBuffers<const float, V> m_CutoffMod, m_ResonanceMod; // four values per control block
    const float* m_pTable;                                     // pairs of pole and gain, 129 of them
    uint32_t m_uFrames, m_uControlBlock;
};
struct T4poleLanes : T4poleLanesOf<TFloat4>
{};

extern "C" {
void ZUDOrarivo_C4poleTV_6dB(T4poleLanes* pLanes);
void ZUDOrarivo_C4poleTV_12dB(T4poleLanes* pLanes);
void ZUDOrarivo_C4poleTV_18dB(T4poleLanes* pLanes);
void ZUDOrarivo_C4poleTV_24dB(T4poleLanes* pLanes);
}

// Resonant low-pass of four one-pole stages whose cutoff and resonance may change with every control block, with
// frequency modulation at audio rate. The feedback runs through a soft clipper, or, in vintage mode, the whole input of
// the cascade through a saturator. Cutoff 0 to 1 is 20 Hz to 20 kHz.
class C4poleTV : public CGen
{
public:
    explicit C4poleTV(CProcData& procData); // throws std::invalid_argument without a sample rate

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override
    {
        if (lIndex == 0)
            m_pInput = In(pBuffer);
    }
    void SetOutput(long lIndex, float* pBuffer) override
    {
        if (lIndex == 0)
            m_pOutput = pBuffer;
    }
    // 0 cutoff, 1 resonance, 3 FM depth: one value per control block; 2 the FM signal: one per sample
    void SetModulation(long lIndex, float* pBuffer) override
    {
        if (lIndex >= 0 && lIndex < 4)
            m_apMod[lIndex] = In(pBuffer);
    }
    void Reset() override { SetStates(0.0f); }
    void Start() override { SetStates(0.7f); }
    void Process() override { Process(1, 0, nullptr); }
    // A group may have up to eight nodes: two times four, where each four have buffers of their own
    void Process(long lStride, long lLane, ICGen** ppNodes) override;
    virtual bool CoreDispatch(long lStride, long lCount, ICGen** ppNodes);

    void SetCutoff(float f) { m_fCutoff = f; }
    void SetResonance(float f) { m_fResonance = f; }
    void SetFatness(float f) { m_fFatness = f; } // how much of the input the feedback leaves out
    void SetFMAmount(float f) { m_fFMAmount = f; }
    void SetFMModAmount(float f) { m_fFMModAmount = f; }
    void SetFMTblMode(bool b) { m_bFMTable = b; }
    void SetResoLoudness(float f) { m_fSatLevel = f; }
    void SetVintageMode(bool b) { m_bVintage = b; }
    void SetMode(long lMode); // 0 to 3: 6, 12, 18, 24 dB per octave; others are silent. Cross-fades while it sounds.
    float ResonanceScaling(float fTablePosition, float fResonance) const;

private:
    static constexpr long kTableSteps = 127;

    struct TTables
    {
        float m_aPairs[2 * (kTableSteps + 2)];
    };
    static std::shared_ptr<const TTables> TablesFor(float fFs);

    void SetStates(float f)
    {
        for (float& s : m_afStates)
            s = f;
        m_Reached = {};
        m_lSwitching = 0;
        m_bSounds = false;
    }
    void KeepStates(const float* pStates); // for the next block
    bool IsConnected(int iMod) const { return m_apMod[iMod] != m_pNullBuf; }
    bool IsSimple() const
    {
        return m_lMode <= 1 && m_lMode >= 0 && m_fResonance == 0.0f && !IsConnected(1) && m_lSwitching == 0;
    }
    void SetFMReached(bool bFM)
    {
        if (std::exchange(m_bFMReached, bFM) != bFM)
            m_Reached = {};
    }
    bool HasFM() const { return m_fFMAmount > 0.0f || (m_fFMModAmount != 0.0f && IsConnected(3)); }
    static bool CanShareLanes(ICGen** ppNodes, long lCount);
    template <class V> static void ProcessGroup(ICGen** ppNodes, long lCount);
    void ProcessSimple(long lStride, long lLane);
    template <bool bFM, bool bVintage> void ProcessFull(long lStride, long lLane);

    std::shared_ptr<const TTables> m_pTables;
    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
    float* m_apMod[4] = { m_pNullBuf, m_pNullBuf, m_pNullBuf, m_pNullBuf };
    float m_afStates[5] = {}; // four stages and the last output of the cascade
    struct TStage             // with FM the pole is the cutoff and the gain 1
    {
        float m_fPole, m_fGain, m_fFeedback, m_fFatness, m_fDepth;
    } m_Reached = {}; // at the end of the last control block; gain 0: there was none
    bool m_bFMReached = false;
    float m_fCutoff = 0.0f, m_fResonance = 0.0f, m_fFatness = 0.0f;
    long m_lMode = 1;
    float m_afGains[4] = {}, m_afHeard[4] = {}; // m_afHeard: while the mode changes
    long m_lSwitching = 0;                      // frames left of that change
    bool m_bSounds = false;                     // since the last reset
    float m_fFMAmount = 0.0f, m_fFMModAmount = 0.0f;
    float m_fSatLevel = 2.0f / 3.0f;
    bool m_bVintage = false, m_bFMTable = true;
};
}
