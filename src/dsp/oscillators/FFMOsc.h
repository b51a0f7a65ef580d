#pragma once
#include "dsp/oscillators/FormantFM.h"

inline namespace vxdsp {

// The full formant FM oscillator: each of its two waves moves its own phase and the other's, and both have an
// adjustable shape
class CFFMOsc final : public CFormantFMOsc
{
public:
    enum TModTargets {
        kFormant = 1, kInharmonicity,                   // base values in harmonics
        kAsymmetryA, kSaturationA, kWarpA, kAsymmetryB, kSaturationB, kWarpB,
        kFMAtoA, kFMAtoB, kFMBtoB, kFMBtoA,
        kMix,                                           // 0: wave A, 1: wave B
        kNumTargets
    };

    explicit CFFMOsc(CProcData& procData);
    void SetModulationBaseValue(TModTargets eTarget, float fValue);

private:
    void PrepareBlock(float fStep, const float* pMods, long lFrames) override;
};
}
