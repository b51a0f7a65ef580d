/*
 * Turns the six parameters into the targets that the shared voice ramps to in a control block.
 * PrepareBlock bends the formant first and hands it to SetFormant, which also sets m_fTopStep; the
 * FM amount and the shape of wave B depend on that step and so have to come later.
 */
#include "dsp/oscillators/FFMOscLight.h"
#include <cmath>

inline namespace vxdsp {

//                                                            pitch formant inharm. asymmetries  B to A mix
static constexpr float kScales[CFFMOscLight::kNumTargets] = { 1.0f, 15.0f, 1.0f, 0.9f, 0.9f, 3.0f, 1.0f };

CFFMOscLight::CFFMOscLight(CProcData& procData) : CFormantFMOsc(procData, kNumTargets, kScales, true) { SetBase(2.0f); }

void CFFMOscLight::SetModulationBaseValue(TModTargets eTarget, float fValue)
{
    if (eTarget >= kFormant && eTarget < kNumTargets)
        m_aBase[eTarget] = fValue;
}

void CFFMOscLight::SetModulationScale(TModTargets eTarget, float fScale)
{
    if (eTarget >= kFormant && eTarget < kNumTargets)
        m_aScale[eTarget] = fScale;
}

void CFFMOscLight::PrepareBlock(float fStep, const float* pMods, long lFrames)
{
    const auto value = [&](int t) { return m_aScale[t] * (m_aBase[t] + pMods[t]); };
    float fFormant = value(kFormant) + 1.0f;
    // Above fBend the formant only approaches 2 fBend, where the top carrier reaches Nyquist
    const float fBend = (1.0f / fStep - 1.5f) * 0.5f;
    // The curve leaves fBend with slope 1, so there is no kink. At a step of 0.01 fBend is 49.25,
    // and a formant of 100 becomes about 87.4.
    if (fFormant > fBend)
        fFormant = fBend + fBend * std::tanh((fFormant - fBend) / fBend);
    SetFormant(fFormant, value(kInharmonicity), fStep, true);

    const float fRoom = std::max(1.0f - (fStep + m_fTopStep), 0.0f);
    // A step of 0.01 and a top step of 0.49 leave a room of 0.5 and a factor of 0.3. Run squares
    // the amount, so 0.09 of the FM remains.
    SetAmount(TFormantFMVoice::kBtoA, (0.8f * fRoom * fRoom * fRoom + 0.2f) * value(kFMBtoA), lFrames);
    SetAmount(TFormantFMVoice::kMix, value(kMix), lFrames);
    SetShape(TSineShape(fStep, value(kAsymmetryA), 0.0f, 0.0f), m_Voice.m_aShapeA, m_Voice.m_aShapeAMove, lFrames);
    SetShape(TSineShape(m_fTopStep, value(kAsymmetryB), 0.0f, 0.0f), m_Voice.m_aShapeB, m_Voice.m_aShapeBMove, lFrames);
}
}
