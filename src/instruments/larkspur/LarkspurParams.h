/*
 * Fixes the numbers by which the controllers and the filters in their menu are known, and declares
 * the access to the parameter table. The shell finds controllers by these numbers and also
 * calculates with them, so the order of neighbours matters as much as the values.
 */
#pragma once
#include "params/ParamTable.h"

inline namespace vxdsp {

// Settings and automation store these numbers
namespace Larkspur {
// Some neighbours must stay together: an amount follows its target, a pulse width its wave,
// kFXRate follows kFXIntensity, and the five values of an envelope run from attack to velocity.
// kNumParams ends the range of numbers; it isn't a count, as there are gaps.
enum ELarkspurParam : int {
    kGlobalTitle = 1, kPolyphony, kUnison, kTranspose, kTune, kVolume, kMonoMode = 8, kBendRange,
    kChannelBendRange, kVintage, kSpread, kVoiceDetune, kControllersTitle = 101, kShapeNames, kVelocityTo,
    kVelocityAmount, kWheelTo, kWheelAmount, kPressureTo, kPressureAmount, kVariationNames, kControlX, kControlXTo,
    kControlXAmount, kOscTitle = 201, kOscType, kVibratoDepth, kGlideOn, kGlideType, kGlideMode, kAutobend,
    kGlideTime, kShapeMod, kOscMix, kSine, kStartPhase, kAnalogWave1 = 302, kAnalogWidth1, kAnalogWave2,
    kAnalogWidth2, kTableShape1, kTableShape2, kSemitone, kDetune, kSyncWave1, kSyncWidth1, kSyncWave2,
    kSyncWidth2, kSyncAmount, kFMIntensity, kFMHarmonic, kFMInharmonic, kFMShape, kFMTarget, kTableTarget,
    kFilterTitle = 401, kFilterOn, kFilterType, kCutoff, kResonance, kKeyFollow, kCutoffByLfo, kCutoffByEnv,
    kFilterFM, kFXTitle = 501, kFXOn, kFXType, kFXSync, kFXIntensity, kFXRate,
    kLfoTitle = 601, kLfoWave = 603, kLfoSync, kLfoRate, kLfoVia, kLfoViaAmount,
    kVibratoTitle = 651, kVibWave = 653, kVibSync, kVibRate, kVibVia, kVibViaAmount,
    kFilterEnvTitle = 701, kFilterAttack = 703, kFilterDecay, kFilterSustain, kFilterRelease, kFilterVelocity,
    kAmpEnvTitle = 801, kAmpAttack = 803, kAmpDecay, kAmpSustain, kAmpRelease, kAmpVelocity,
    kActiveTab = 901, kSettings, kSyncTimbre, kWavetableTitle = 2000, kWavetables, kTableAction, kAnalysis,
    kReversed = 2007, kNumParams = 2009
};
// Entries of the menu of filters; from kFirstNoFilter on they are headings and lines
enum ELarkspurFilter : int {
    // The gap from 12 to 23 is filled with -1 in the shell's table kFilters.
    kLP24LushFat, kLP24Lush, kLP18Lush, kLP12Creamy, kHP12Creamy, kBP6Creamy, kBR6Creamy, kPeakCreamy, kLP6Lush,
    kLP12Gritty, kBP6Gritty, kHP12Gritty, kLP24Edgy = 24, kBP12Edgy, kHP24Edgy, kLP12Sharp, kBP6Sharp, kHP6Sharp,
    kFirstNoFilter = 38, kFilterLine
};
} // namespace Larkspur

std::span<TParamRow const> LarkspurParams();
}
