#pragma once
#include "params/DEPDependency.h"
#include "params/ParamTable.h"

inline namespace vxdsp {

// Settings and automation store these numbers
namespace Velvet {
enum EVelvetParam : int {
    kDry = 1, kWet, kRoom, kPreDelay, kPreDelaySync, kDecay, kDecaySync, kAttack, kSize, kDensity, kDistance, kBalance,
    kWidth, kMonoMaker, kMonoFreq, kFreeze, kQuality, kModDepth = 19, kModSpeed, kModSource, kModSmoothing,
    kDampingLabel,
    kDamping,                                           // frequency, ratio and Q of four bands
    kEQLabel = 36, kEQOn,
    kEQ,                                                // switch, frequency, gain or order, and Q of six bands
    kOtherLabel = 62, kVisualizer, kView = 65, kPreDelayNote,
    // For the editor: the bands' ratios in dB, and the levels of both curves at the bands' frequencies
    kDampingGain, kDampingLevel = 71, kEQLevel = 75, kNumParams = 81
};
enum EDampingParam : int { kDampFreq, kDampRatio, kDampQ, kNumDampingParams };
enum EEQParam : int { kEQSwitch, kEQFreq, kEQGainOrOrder, kEQQ, kNumEQParams };

// Properties of VelvetVerb
enum EProperty : long {
    kSpectrum = 1000, // of the input: 480 floats, dB from 20 Hz to 20 kHz, evenly spaced in octaves
    kEQCurves,        // all kEQCurve by their sub-identifiers; never announced
    kEQCurve,         // a curve from -24 to 24 dB; sub-identifier: a band from 0 to 5, or -1 for all together
    kDampingCurves,   // all kDampingCurve by their sub-identifiers; never announced
    kDampingCurve,    // a curve from -24 to 6 dB; sub-identifier: a band from 0 to 3, or -1 for all together
    kDampingLevels,   // kDampingCurve of all bands together as 480 floats: dB at the frequencies of kSpectrum
    kDecayTime        // s
};
enum ECommand : long {
    kPeaksOn = 1000, // true or false: whether kDampingCurve shows the two bands in the middle
    kResetDamping,
    kResetEQ
};
} // namespace Velvet

extern const std::span<TParamRow const> kVelvetParams;

// Shows a band's decay ratio in dB on a parameter that can be dragged, too: 0.1 is -24 dB, 2 is 6 dB
class CDEPDampingRatio final : public CDEPDependency
{
public:
    CDEPDampingRatio(CPlugInShell* pShell, long lRatio, long lGain); // throws std::invalid_argument
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    enum { kRatio, kGain };
    const long m_lRatio;
};
}
