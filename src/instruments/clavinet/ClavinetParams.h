/*
 * Gives each clavinet parameter, section titles included, the index by which the shell's tables,
 * its stored settings and its engine changes find it.
 */
#pragma once

inline namespace vxdsp {

// Settings and automation store these numbers
namespace ClavinetParam {
enum EClavinetParam : int {
    kGlobalSection = 1, kVoices, kTune, kWarmth, kBendRange, kStretch, kPressure, kDamper, kDamperController,
    kLevel, kModel, kVelocityCurve, kPage, kShape, kBrilliance, kClick, kClickVelocity, kClickMode, kClickChance,
    kStringSection, kTensionMod, kDamping, kDecay, kStiffness, kInharmonicity, kRelease, kPitchFall,
    kPickupsSection, kPickupMode, kPickupAB, kPickupCD, kPickupStereo, kKeyStereo, kLowerLow, kLowerHigh, kUpperLow,
    // kOrder is 44 and kWahRange 46: 45 belongs to no parameter, like 0 and 63, and
    // ConvertOldSetting marks these three as missing.
    kUpperHigh, kColorSection, kBrilliant, kTreble, kMedium, kSoft, kEffectsSection, kOrder, kWahRange = 46,
    kWahController, kPedal, kEnvDepth, kCompRatio, kDistGain, kDistTone, kModMode, kModIntensity, kModRate, kBypass,
    kWahOn, kDistOn, kCompOn, kModOn, kModSync, kWahMode, kMonoMode = 64, kMonoBendRange, kNumParams
};
} // namespace ClavinetParam
}
