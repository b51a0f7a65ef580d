#include "dsp/oscillators/FFMOsc.h"

inline namespace vxdsp {

// By TModTargets: pitch, formant, inharmonicity, three of wave A, three of wave B, FM A to A, A to B, B to B, B to A,
// mix
static constexpr float kScales[CFFMOsc::kNumTargets] = { 1.0f, 20.0f, 1.0f, 1.0f, 1.0f, 1.0f, 1.0f,
                                                         1.0f, 1.0f,  0.5f, 4.0f, 0.5f, 4.0f, 1.0f };

CFFMOsc::CFFMOsc(CProcData& procData) : CFormantFMOsc(procData, kNumTargets, kScales, false) { SetBase(1.0f); }

void CFFMOsc::SetModulationBaseValue(TModTargets eTarget, float fValue)
{
    if (eTarget >= kFormant && eTarget < kNumTargets)
        m_aBase[eTarget] = fValue;
}

void CFFMOsc::PrepareBlock(float fStep, const float* pMods, long lFrames)
{
    const auto value = [&](int t) { return m_aBase[t] + m_aScale[t] * pMods[t]; };
    const float fHalfCycles = 2.0f * fStep; // the phases run from -1 to 1
    m_bAlign = false;                       // an oscillator that runs on isn't aligned
    SetFormant(value(kFormant), value(kInharmonicity), fHalfCycles, false);
    for (int i = 0; i < TFormantFMVoice::kNumAmounts; ++i)
        SetAmount(i, value(kFMAtoA + i), lFrames);
    SetShape(TSineShape(fHalfCycles, value(kAsymmetryA), value(kSaturationA), value(kWarpA)), m_Voice.m_aShapeA,
             m_Voice.m_aShapeAMove, lFrames);
    SetShape(TSineShape(m_fTopStep, value(kAsymmetryB), value(kSaturationB), value(kWarpB)), m_Voice.m_aShapeB,
             m_Voice.m_aShapeBMove, lFrames);
}
}
