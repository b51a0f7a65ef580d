#pragma once
#include "params/ParamTable.h"

inline namespace vxdsp {

// Settings and automation store these numbers. Of the envelopes, X is the time of a curve's inner point, Y its level.
namespace ConvReverb {
enum EConvParam : int {
    kDry = 1, kWet, kPreDelay,
    kLength,                                            // of synthesized responses in s, of recorded ones in percent
    kCompensate, kCrossfeed, kQuality, kPreserveLength, kReverse,
    kVolInit, kVolAttack, kVolAttackX1, kVolAttackY1, kVolAttackX2, kVolAttackY2,
    kVolDecay, kVolDecayX1, kVolDecayY1, kVolDecayX2, kVolDecayY2, kVolEnd,
    kFilterInit, kFilterAttack, kFilterAttackX1, kFilterAttackY1, kFilterAttackX2, kFilterAttackY2,
    kFilterMax, kFilterDecay, kFilterDecayX1, kFilterDecayY1, kFilterDecayX2, kFilterDecayY2, kFilterEnd,
    kFilterOn, kFilterMode = 37, kFilterResonance, kLowShelfGain, kLowShelfFreq,
    kCrossover, kSpreadLow, kDecayMode, kLoudness, kInitDensity, kEndDensity, kReflectionShape, kRampTime, kOffset,
    kBalanceHeight,
    kMode = 57, kLoadFile, kCreate, kDecode, kResetMenu, kEnvelopeView,
    kEQOn, kLowShelfOn, kLowMidOn, kHighMidOn, kHighShelfOn, kLowMidGain, kLowMidFreq, kLowMidQ,
    kHighMidGain, kHighMidFreq, kHighMidQ, kHighShelfGain, kHighShelfFreq,
    kDefinition, kUnused, kCenterLevel, kBalanceFront, kLowShelfY, kHighShelfY, kProcessMode, kLFEToReverb,
    kPreDelaySync = 85, kSize, kSpreadHigh, kShowHandles,
    kLowCutOn, kLowCutOrder, kLowCutFreq, kLowCutQ, kLowShelfQ, kHighShelfQ,
    kHighCutOn, kHighCutOrder, kHighCutFreq, kHighCutQ, kVolumeOn, kDensityOn,
    kShownGains,                                        // of the equaliser's six bands, for the editor
    kNumConvParams = 108
};
} // namespace ConvReverb

enum class EResponseMode : int { Sampled, Synthesized, Empty }; // the last one: its file is missing

extern const std::span<TParamRow const> kConvReverbParams; // all but kLoadFile and kBalanceHeight

// Recorded and synthesized responses need different values, and each mode keeps its own while the other one plays.
// Listed are the presets, and the waiting values before anything was set, that differ from the table.
struct TModeValues
{
    int m_iIndex;
    float m_fSampled, m_fSynthesized;               // presets
    float m_fSampledWaiting, m_fSynthesizedWaiting; // while the other mode plays
};
extern const std::span<TModeValues const> kModeValues;
}
