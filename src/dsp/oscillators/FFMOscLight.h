#pragma once
#include "dsp/oscillators/FormantFM.h"

inline namespace vxdsp {

// The formant FM oscillator reduced to six parameters. High notes and formants stay below Nyquist.
class CFFMOscLight final : public CFormantFMOsc
{
public:
    enum TModTargets { kFormant = 1, kInharmonicity, kAsymmetryA, kAsymmetryB, kFMBtoA, kMix, kNumTargets };

    explicit CFFMOscLight(CProcData& procData);
    void SetModulationBaseValue(TModTargets eTarget, float fValue);
    void SetModulationScale(TModTargets eTarget, float fScale); // of base value and modulation together

private:
    void PrepareBlock(float fStep, const float* pMods, long lFrames) override;
};
}
