#pragma once
#include "dsp/oscillators/FormantFM.h"

// The formant FM oscillator with everything: four ways of modulation between its waves, both bent at will
class CFFMOsc final : public CFormantFMOsc
{
public:
    enum TModTargets {
        kFormant = 1, kInharmonicity,                   // in harmonics
        kAsymmetryA, kSaturationA, kWarpA, kAsymmetryB, kSaturationB, kWarpB,
        kFMAtoA, kFMAtoB, kFMBtoB, kFMBtoA,
        kMix,                                           // 0 wave A to 1 wave B
        kNumTargets
    };

    explicit CFFMOsc(CProcData& procData);
    void SetModulationBaseValue(TModTargets eTarget, float fValue);

private:
    void PrepareBlock(float fStep, const float* pMods, long lFrames) override;
};
