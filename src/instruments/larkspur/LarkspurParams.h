#pragma once
#include "params/ParamTable.h"

// Settings and automation store these numbers
enum ELarkspurParam : int {
    kPolyphony = 2, kUnison, kTranspose, kTune, kVolume, kMonoMode = 8, kBendRange, kChannelBendRange, kVintage,
    kSpread, kVoiceDetune, kShapeNames = 102, kVelocityTo, kVelocityAmount, kWheelTo, kWheelAmount, kPressureTo,
    kPressureAmount, kVariationNames, kControlX, kControlXTo, kControlXAmount, kOscType = 202, kVibratoDepth,
    kGlideOn, kGlideType, kGlideMode, kAutobend, kGlideTime, kShapeMod, kOscMix, kSine, kStartPhase,
    kAnalogWave1 = 302, kAnalogWidth1, kAnalogWave2, kAnalogWidth2, kTableShape1, kTableShape2, kSemitone, kDetune,
    kSyncWave1, kSyncWidth1, kSyncWave2, kSyncWidth2, kSyncAmount, kFMIntensity, kFMHarmonic, kFMInharmonic,
    kFMShape, kFMTarget, kTableTarget, kFilterOn = 402, kFilterType, kCutoff, kResonance, kKeyFollow, kCutoffByLfo,
    kCutoffByEnv, kFilterFM, kFXOn = 502, kFXType, kFXSync, kFXIntensity, kFXRate, kLfoWave = 603, kLfoSync,
    kLfoRate, kLfoVia, kLfoViaAmount, kVibWave = 653, kVibSync, kVibRate, kVibVia, kVibViaAmount,
    kFilterAttack = 703, kFilterDecay, kFilterSustain, kFilterRelease, kFilterVelocity, kAmpAttack = 803, kAmpDecay,
    kAmpSustain, kAmpRelease, kAmpVelocity, kActiveTab = 901, kSettings, kSyncTimbre, kWavetables = 2001,
    kTableAction, kAnalysis, kReversed = 2007, kNumParams = 2009
};

std::span<TParamRow const> LarkspurParams();
