/*
 * Numbers the parameters, menu entries and modes that the synthesizer's settings, user interface
 * values and sound code have in common. The numbers are part of the stored data, so existing ones
 * must not move and new ones belong in gaps or at the end. Several groups repeat at a fixed
 * distance, and MonolithParams.cpp calculates with these distances and with the order inside a
 * group. The menu enums serve as table indices and ranges in the modulation code. MorphParam
 * builds the number for one value of one morph point.
 */
#pragma once

inline namespace vxdsp {

// The parameters of the physical-modelling synthesizer. Stored settings and automation hold these numbers.
namespace Monolith {
// An entry without a number is one more than the entry before it, so inserting a name shifts all
// that follow up to the next explicit number. The explicit numbers keep gaps open.
enum EParam : int {
    kGlobalTitle = 1, kPolyphony, kKeyboardMode, kGlideTime, kTune, kWarmth, kBendUp, kBendDown, kLevel,
    // From kVibratoAssign to kMorphYAssign the order is that of the table of controls in
    // SetGlobal.
    kLimiterMode, kTranspose, kMonoMode, kMonoBendRange, kRenderMode, kAssignmentsTitle, kVibratoAssign,
    kCtrlAAssign, kCtrlBAssign, kEnv1Assign, kEnv2Assign, kMorphXAssign, kMorphYAssign, kPage = 25, kAssignments,
    // From kVibratoWave to kVibratoCurve the order is that of the table in SetLfo which finds the
    // matching parameter of LFO 1.
    kVibratoTitle, kVibratoWave, kVibratoRate, kVibratoMinDepth, kVibratoMaxDepth, kVibratoPhaseVari,
    kVibratoSyncMode, kVibratoCurve, kStringTitle, kResolution, kTensionMod, kStiffness, kInnerLoss, kMediaLoss,
    kScalingTitle = 43, kInnerLossRelease, kMediaLossRelease, kScaling, kResolutionLow, kResolutionHigh,
    kTensionModLow, kTensionModHigh, kStiffnessLow, kStiffnessHigh, kInnerLossLow, kInnerLossHigh, kMediaLossLow,
    // The three objects start at 58, 70 and 82. Inside each group of 12 the parameters have the
    // same places, with the velocity 8 after the switch; object 3 has none.
    kMediaLossHigh, kObject1Title, kObject1On, kObject1Type, kObject1GateMode, kObject1Position, kObject1Strength,
    kObject1Timbre, kObject1Variation, kObject1Velocity = 66, kObject2Title = 69, kObject2On, kObject2Type,
    kObject2GateMode, kObject2Position, kObject2Strength, kObject2Timbre, kObject2Variation, kObject2Velocity = 78,
    kObject3Title = 81, kObject3On, kObject3Type, kObject3GateMode, kObject3Position, kObject3Strength,
    kObject3Timbre, kObject3Variation, kPickupsTitle = 92, kPickupAPosition, kPickupBPosition, kPickupBPhase,
    kPickupStereo, kKeyStereo, kSurroundRange, kSurroundDiversity, kProcessingTitle, kWaveShapeOn, kWaveShapeType,
    kWaveShapeInScale, kWaveShapeVariation, kFilterOn = 107, kFilterType, kFilterCutoff, kFilterResonance,
    kFilterKeyTrack, kFilterVelocity, kAmpTitle = 115, kAmpAttackSoft, kAmpAttackHard, kAmpDecay, kAmpSustain,
    kAmpRelease, kVelocityTitle = 123, kVeloOn1, kVeloTarget1, kVeloAmount1, kVeloCurve1, kVeloOn2, kVeloTarget2,
    // The parameters of LFO 1 from kLfo1Waveform on are repeated for LFO 2 in the same order, 18
    // higher. The title stands before the repeated part, as LFO 2 has none of its own.
    kVeloAmount2, kVeloCurve2, kLfo1Title, kLfo1Waveform, kLfo1Rate, kLfo1RateModSource, kLfo1RateModAmount,
    kLfo1PhaseVari, kLfo1Delay, kLfo1Curve, kLfo1SyncMode, kLfo1On1, kLfo1Target1, kLfo1Via1, kLfo1Amount1,
    kLfo1ViaAmount1, kLfo1On2, kLfo1Target2, kLfo1Via2, kLfo1Amount2, kLfo1ViaAmount2, kLfo2Waveform, kLfo2Rate,
    kLfo2RateModSource, kLfo2RateModAmount, kLfo2PhaseVari, kLfo2Delay, kLfo2Curve, kLfo2SyncMode, kLfo2On1,
    kLfo2Target1, kLfo2Via1, kLfo2Amount1, kLfo2ViaAmount1, kLfo2On2, kLfo2Target2, kLfo2Via2, kLfo2Amount2,
    kLfo2ViaAmount2, kRandomTitle = 173, kJitter1Bandwidth = 175,
    kJitter1On1 = 182, kJitter1Target1, kJitter1Amount1 = 185, kJitter1On2 = 187, kJitter1Target2,
    kJitter1Amount2 = 190, kJitter2Bandwidth = 193, kJitter2On1 = 200, kJitter2Target1, kJitter2Amount1 = 203,
    kJitter2On2 = 205, kJitter2Target2, kJitter2Amount2 = 208, kRandom1On = 210, kRandom1Target, kRandom1Amount,
    // The second envelope repeats the first one 50 higher, gaps included: kEnv1RunMode is 221,
    // kEnv2RunMode is 271. A parameter added to one of them needs its counterpart in the other.
    kRandom2On, kRandom2Target, kRandom2Amount, kEnv1Title = 220, kEnv1RunMode, kEnv1On1, kEnv1Target1, kEnv1Via1,
    kEnv1Amount1, kEnv1ViaAmount1, kEnv1On2, kEnv1Target2, kEnv1Via2, kEnv1Amount2, kEnv1ViaAmount2, kEnv1Record,
    kEnv1RecordTrigger = 234, kEnv1TimeMode = 236, kEnv1DataMode, kEnv1Point0, kEnv1Point1, kEnv1Point2,
    // From kEnv1Time1 to kEnv1Level4 there are four groups of time, curve, variation and level.
    // SetFreeEnv divides by 4 to find the point.
    kEnv1Point3, kEnv1Point4, kEnv1Level0, kEnv1Time1, kEnv1Curve1, kEnv1Vari1, kEnv1Level1, kEnv1Time2,
    kEnv1Curve2, kEnv1Vari2, kEnv1Level2, kEnv1Time3, kEnv1Curve3, kEnv1Vari3, kEnv1Level3, kEnv1Time4,
    kEnv1Curve4, kEnv1Vari4, kEnv1Level4, kEnv1SustainMode, kEnv1SustainPoint, kEnv1VariModSource,
    kEnv1VariModAmount, kEnv1LoopPoint, kEnv1TimeScale, kEnv1AttackVelocity = 268, kEnv1LevelVelocity, kEnv2Title,
    kEnv2RunMode, kEnv2On1, kEnv2Target1, kEnv2Via1, kEnv2Amount1, kEnv2ViaAmount1, kEnv2On2, kEnv2Target2,
    kEnv2Via2, kEnv2Amount2, kEnv2ViaAmount2, kEnv2Record, kEnv2RecordTrigger = 284, kEnv2TimeMode = 286,
    kEnv2DataMode, kEnv2Point0, kEnv2Point1, kEnv2Point2, kEnv2Point3, kEnv2Point4, kEnv2Level0, kEnv2Time1,
    kEnv2Curve1, kEnv2Vari1, kEnv2Level1, kEnv2Time2, kEnv2Curve2, kEnv2Vari2, kEnv2Level2, kEnv2Time3,
    kEnv2Curve3, kEnv2Vari3, kEnv2Level3, kEnv2Time4, kEnv2Curve4, kEnv2Vari4, kEnv2Level4, kEnv2SustainMode,
    kEnv2SustainPoint, kEnv2VariModSource, kEnv2VariModAmount, kEnv2LoopPoint, kEnv2TimeScale,
    kEnv2AttackVelocity = 318, kEnv2LevelVelocity, kMorphTitle, kSelectedPoint, kAutoSelect, kMorphX, kMorphY,
    kPointAction, kRandomGroup, kRandomPoint, kRandomIntensity, kRandomTrigger,
    kMorphEnvTitle = 334, kMorphRunMode, kMorphEnvSelected, kMorphRecord, kMorphRecordTrigger,
    // From here to kMorphEnvLevelY8 there are groups of time, X and Y, of which the first lacks
    // the time. SetMorphEnv divides by 3 to find the point.
    kMorphEnvTimeMode = 340, kMorphEnvLevelX0 = 352, kMorphEnvLevelY0, kMorphEnvTime1, kMorphEnvLevelX1,
    kMorphEnvLevelY1, kMorphEnvTime2, kMorphEnvLevelX2, kMorphEnvLevelY2, kMorphEnvTime3, kMorphEnvLevelX3,
    kMorphEnvLevelY3, kMorphEnvTime4, kMorphEnvLevelX4, kMorphEnvLevelY4, kMorphEnvTime5, kMorphEnvLevelX5,
    kMorphEnvLevelY5, kMorphEnvTime6, kMorphEnvLevelX6, kMorphEnvLevelY6, kMorphEnvTime7, kMorphEnvLevelX7,
    kMorphEnvLevelY7, kMorphEnvTime8, kMorphEnvLevelX8, kMorphEnvLevelY8, kMorphEnvSustainMode, kMorphSustainPoint,
    kMorphEnvLoopPoint, kMorphEnvDepth, kMorphEnvDepthModSource, kMorphEnvDepthModAmount, kMorphEnvScan,
    kMorphEnvTimeScale, kMorphEnvShape = 388, kEQTitle = 393, kEQOn, kEQModel, kEQLow, kEQMid, kEQHigh, kEQMidFreq,
    kDelayTitle = 401, kDelayOn, kDelayLevel, kDelayTimeMode, kDelayBaseTime, kDelayInputBalance, kDelaySpread,
    // From kCtrlAOn1 to kCtrlBMode2 there are four groups of switch, target, amount and mode.
    // SetRoute finds the router from the distance between the modes, which is 4.
    kDelaySideGroove, kDelayFeedback, kDelayCrossfeed, kDelayHighDamp, kDelayLowDamp, kDelayWidth,
    kDelayDepthGroove, kCtrlAOn1 = 416, kCtrlATarget1, kCtrlAAmount1, kCtrlAMode1, kCtrlAOn2, kCtrlATarget2,
    kCtrlAAmount2, kCtrlAMode2, kCtrlBOn1, kCtrlBTarget1, kCtrlBAmount1, kCtrlBMode1, kCtrlBOn2, kCtrlBTarget2,
    kCtrlBAmount2, kCtrlBMode2, kHelpersTitle, kModulationSwitch, kEnvelopeSwitch, kStringAnimation, kEnvAutoZoom,
    // kFirstMorphValue begins a block of 135 numbers without names, 27 for each of 5 points;
    // MorphParam gives the single numbers.
    kMorphEnvAutoZoom, kDelayCrossfeedMode, kFirstMorphValue = 444,
    // kLegacySurround also marks the end of the morph values: SetMorphPoint refuses numbers from
    // here on.
    kLegacySurround = 579, kMorphByPad = 599, kMorphByEnv, kMorphPadMode, kEnv1ByCtrl, kEnv1ByEnv, kEnv2ByCtrl,
    // From kCurrentStiffness to kCurrentFilterResonance the order is that of EMorphValue, so
    // kCurrentStiffness + kMorphFilterCutoff, 607 + 20, is kCurrentFilterCutoff.
    kEnv2ByEnv, kCurrentStiffness = 607, kCurrentInnerLoss, kCurrentMediaLoss, kCurrentTensionMod,
    kCurrentObject1Position, kCurrentObject1Strength, kCurrentObject1Timbre, kCurrentObject1Variation,
    kCurrentObject2Position, kCurrentObject2Strength, kCurrentObject2Timbre, kCurrentObject2Variation,
    kCurrentObject3Position, kCurrentObject3Strength, kCurrentObject3Timbre, kCurrentObject3Variation,
    kCurrentPickupAPosition, kCurrentPickupBPosition, kCurrentWaveShapeInScale, kCurrentWaveShapeVariation,
    kCurrentFilterCutoff, kCurrentFilterResonance, kPointClicked, kMorphShown, kPositionShown, kPositionX,
    // kNumParams is one more than the highest number. Because of the gaps it is larger than the
    // count of named parameters.
    kPositionY, kMorphEnvAction, kEnv1Action, kEnv2Action, kDelayAction, kCompare1, kCompare2, kNumParams
};

// Values that every point of the morph pad has of its own
enum EMorphValue : int {
    // These are places inside the block of one point. 22 of the 27 are named; the rest are free.
    // Each object takes four places in a row, and SetMorphPoint relies on this when it divides by
    // 4.
    kMorphStiffness, kMorphInnerLoss, kMorphMediaLoss, kMorphTensionMod, kMorphObject1Position,
    kMorphObject1Strength, kMorphObject1Timbre, kMorphObject1Variation, kMorphObject2Position,
    kMorphObject2Strength, kMorphObject2Timbre, kMorphObject2Variation, kMorphObject3Position,
    kMorphObject3Strength, kMorphObject3Timbre, kMorphObject3Variation, kMorphPickupAPosition,
    kMorphPickupBPosition, kMorphWaveShapeInScale, kMorphWaveShapeVariation, kMorphFilterCutoff,
    kMorphFilterResonance
};
// What moves the morph: the pad, the envelope, or both added. In the last two modes the pad's MIDI controllers set the
// selected point of the envelope; kPointSolo also holds the envelope there.
enum EMorphRunMode : int { kMorphOff, kPadOnly, kEnvOnly, kEnvAndPad, kPointSet, kPointSolo };
// What moves the targets of a control envelope; bits. The morph pad's modes kPadOnly and kEnvOnly are the same numbers.
enum EEnvRunMode : int { kByCtrl = 1, kByEnv, kByCtrlAndEnv };
// What envelopes do while a key is held. kScan, of the morph envelope only: controller B sets the place.
enum ESustainMode : int { kScan = -1, kFinish, kSustain, kLoopForward, kLoopBackward, kLoopAlternate };
// kLimitBoth, 3, is the sum of kLimitSum and kLimitVoices, so each of the two can be tested as a
// bit.
enum ELimiterMode : int { kLimiterOff, kLimitSum, kLimitVoices, kLimitBoth };
// Counts from 1; there is no entry for 0.
enum EFilterType : int { kLowPass = 1, kHighPass, kPeak, kBandPass, kBandReject };
// What is randomized: parameters, a bit for each entry of the menu, and points of the morph
enum ERandomGroup : int {
    // Values can be added: 2 + 8 selects the string and the tone. kRandomNoTensionMod is an
    // exception among the groups and is a bit of its own.
    kRandomAll = 1, kRandomString = 2, kRandomObjects = 4, kRandomTone = 8, kRandomNoTensionMod = 16
};
enum ERandomPoint : int { kRandomSelected, kRandomAllPoints, kRandomCentre, kRandomCorners };
// Entries of the type menus: object 1 has the exciters, object 3 the disturbers, object 2 both and kExternalObject
inline constexpr int kExciterTypes = 8, kDisturberTypes = 6;
enum EObjectType : int {
    // After kNoObject the first 8 types, up to kNoiseObject, are exciters, and the next 6, up to
    // kDampObject, are disturbers. kExciterTypes and kDisturberTypes must be changed together with
    // this list.
    kNoObject, kImpulseObject, kStrikeObject, kGravStrikeObject, kPickObject, kBowObject, kWideBowObject, kBlowObject,
    kNoiseObject, kDisturbObject, kDisturbBothObject, kBouncingObject, kMassObject, kBoundObject, kDampObject,
    kExternalObject
};
// Entries of the menus of modulation sources
enum EModSource : int {
    // The order is that of the table in GetSourceBuffer. The held controllers must keep the same
    // distance from the direct ones, since SetRoute adds it for A and B alike.
    kFromNone, kFromVelocity, kFromCtrlA, kFromCtrlB, kFromConvexVelocity, kFromConcaveVelocity, kFromKeyScale,
    kFromHeldCtrlA, kFromHeldCtrlB
};
// Entries of the menus of modulation targets. Difference: the second pickup gets the opposite.
enum EModTarget : int {
    // GetDestBuffer treats runs of these entries as consecutive bus lines, so the order inside a
    // run counts. The unused numbers, such as 9 and 14, lead to no line.
    kToPitch = 1, kToStiffness, kToInnerLoss, kToMediaLoss, kToObject1Position, kToObject1Strength, kToObject1Timbre,
    kToObject1Variation, kToObject2Position = 10, kToObject2Strength, kToObject2Timbre, kToObject2Variation,
    kToObject3Position = 15, kToObject3Strength, kToObject3Timbre, kToObject3Variation, kToPickupAPosition = 25,
    kToPickupBPosition, kToPositionDifference, kToBothPositions, kToPickupAPan, kToPickupBPan, kToPanDifference,
    kToBothPans, kToWaveShapeInScale, kToWaveShapeVariation, kToFilterCutoff, kToFilterResonance, kToPickupADiversity,
    kToPickupBDiversity, kToBothDiversities
};
// Entries of the action menus: of morph points, and of envelopes and the delay
enum EPointAction : int { kCopyPoint = 1, kCopyPosition, kPastePoint, kExchangePoint, kPasteToAll };
enum EAction : int { kClear = 1, kCopy, kPaste };
// The steps for LFOs and envelopes come from the numbers themselves, 18 and 50. kMorphPointStep is
// fixed at 27, since the points have no names to derive it from.
inline constexpr int kMorphPointStep = 27, kLfoStep = kLfo2Waveform - kLfo1Waveform,
                     kEnvStep = kEnv2RunMode - kEnv1RunMode;
// The reverse of what SetMorphPoint calculates: point 2 with kMorphMediaLoss gives 444 + 54 + 2 =
// 500. Neither argument is checked; points run from 0 to 4.
constexpr int MorphParam(int iPoint, int iValue) { return kFirstMorphValue + kMorphPointStep * iPoint + iValue; }
} // namespace Monolith
}
