#pragma once
#include "dsp/oscillators/Oscillator.h"
#include "dsp/oscillators/ShapableSine.h"

inline namespace vxdsp {

// State of the formant oscillators, for one voice (float, uint32_t) or four (TFloat4, TUInt4).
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
// harmonics, cross-faded so that the formant can glide over them. Wave B moves wave A's phase, and the output is a mix
// of both.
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

    // Sets the targets to which the next lFrames frames ramp, for a phase step and modulation values by target
    virtual void PrepareBlock(float fStep, const float* pMods, long lFrames) = 0;

    void SetFormant(float fPosition, float fInharmonicity, float fStep, bool bClamp);
    void SetAmount(int iAmount, float fTarget, long lFrames);
    void SetShape(const TSineShape& target, float* pShape, float* pMove, long lFrames) const;

    TFormantFMVoice m_Voice{};
    TShared<float> m_aBase[kMaxTargets], m_aScale[kMaxTargets]; // by target; 0 is the pitch
    float m_fTopStep = 0.0f;                                    // phase step of the highest carrier
    bool m_bAlign = false;                                      // the carriers start again in step with wave A

private:
    bool PrepareVoice(long lIndex, long lFrames); // true: all ramps are done
    // Whether no input changes in the next control block
    bool AreSteady(long lIndex, ICGen** ppOscs, long lCount) const;
    void RenderLanes(long lCount, ICGen** ppOscs);
    void Arrive(long lFrames); // jumps to where the block's ramps lead

    float* m_apMods[kMaxTargets];
    // Inputs of the last PrepareBlock: the step, then modulation, base and scale by target
    float m_aPrepared[3 * kMaxTargets] = {};
    bool m_bRests = false; // inputs unchanged, ramps done
    bool m_bBegins = true; // a note begins: the next block starts at its targets, without ramps
    const int m_iTargets;
    const bool m_bLight;
};
}
