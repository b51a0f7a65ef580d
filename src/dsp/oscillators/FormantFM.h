#pragma once
#include "dsp/oscillators/Oscillator.h"
#include "dsp/oscillators/ShapableSine.h"

// What the formant oscillators carry from frame to frame, for one voice (float, uint32_t) or four (TFloat4, TUInt4).
// Phases run from -1 to 1, kept as integers that wrap by themselves.
template <class F, class I> struct TFormantFM
{
    enum EAmount { kAtoA, kAtoB, kBtoB, kBtoA, kMix, kNumAmounts };

    I m_aPhase[4], m_aStep[4]; // wave A, then the three carriers of the formant
    F m_aGain[3], m_aGainTarget[3];
    F m_fLastA, m_fLastB;
    F m_aAmount[kNumAmounts], m_aAmountMove[kNumAmounts];
    F m_aShapeA[TSineShape::kNumValues], m_aShapeAMove[TSineShape::kNumValues];
    F m_aShapeB[TSineShape::kNumValues], m_aShapeBMove[TSineShape::kNumValues];
};
using TFormantFMVoice = TFormantFM<float, uint32_t>;

// Base of the two formant FM oscillators. Wave A plays the note; wave B is a formant: three carriers on neighbouring
// harmonics, cross-faded so that it can glide over them. The waves move each other's phases, and a mix of both sounds.
class CFormantFMOsc : public COscillator
{
public:
    void SetModulation(long lIndex, float* pBuffer) override; // 1 and up: the parameters, one value per control block
    void Start() override;
    void OnSetPhase(float fPhase) override; // half cycles
    float GetPhase() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppOscs) override;

protected:
    static constexpr int kMaxTargets = 14;

    // bLight: only B moves A, and the waves have no saturation and warp
    CFormantFMOsc(CProcData& procData, int iTargets, const float* pScales, bool bLight);

    // Sets what the next lFrames frames lead to, for this phase step and these modulation values
    virtual void PrepareBlock(float fStep, const float* pMods, long lFrames) = 0;

    void SetFormant(float fPosition, float fInharmonicity, float fStep, bool bClamp);
    void SetAmount(int iAmount, float fTarget, long lFrames);
    void SetShape(const TSineShape& target, float* pShape, float* pMove, long lFrames) const;

    TFormantFMVoice m_Voice{};
    TShared<float> m_aBase[kMaxTargets], m_aScale[kMaxTargets]; // by target; 0 is the pitch
    float m_fTopStep = 0.0f;                                    // of the highest carrier
    bool m_bAlign = false;                                      // the carriers start again in step with wave A

private:
    bool PrepareVoice(long lIndex, long lFrames);                   // whether nothing moves any more
    bool AreSteady(long lIndex, ICGen** ppOscs, long lCount) const; // all of them up to the next control block
    void RenderLanes(long lCount, ICGen** ppOscs);
    void Arrive(long lFrames); // where the block's moves lead

    float* m_apMods[kMaxTargets];
    // What the voice was prepared from: the step, then modulation, base and scale
    float m_aPrepared[3 * kMaxTargets] = {};
    bool m_bRests = false;
    bool m_bBegins = true; // a note does, with its own sound from the first frame on
    const int m_iTargets;
    const bool m_bLight;
};
