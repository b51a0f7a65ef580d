#pragma once

// Settings and automation store these numbers
namespace Vela2Param {
enum : long {
    kVoices = 1, kTune, kAnalog, kFilterReset, kOscStart, kBendUp, kGlide, kKeyboardMode, kUnison, kBeatDetune,
    // Of oscillator 1; the others follow every kPerOsc
    kOscOn, kSemitone, kDetune, kWave, kTable, kPerOsc = 5, kOsc2 = kPerOsc, kOsc3 = 2 * kPerOsc,
    kOscX = 26, kOscY, kDrive, kFilterRouting, kFilterBlend, kFilter1Mode, kCutoff1, kResonance1, kFilter2Mode,
    kFatness, kCutoff2, kResonance2, kFilterFM, kSineLevel, kVolume,
    // Of the first route; the others follow every kPerRoute, and their switches every 2
    kTarget, kSource, kVia, kAmount, kAmountVia, kPerRoute = 5, kRoutes = 10,
    kLfo1Wave = 91, kLfo1Rate, kLfo1Delay, kLfo2Wave, kLfo2Rate,
    kEnv1Mode, kEnv1Trigger, kEnv1AttackSoft, kEnv1Attack, kEnv1Decay,
    // Of envelope 2; envelope 3 has the next kPerEnv
    kAttackSoft, kAttack, kDecay, kSustainTime, kSustain, kRelease, kVelocity, kPerEnv = 7, kEnv3 = kPerEnv,
    kFilterActivity = 115, kDistType, kDistGain, kDistTone, kModType, kModRate, kModIntensity,
    kPadX, kPadY, kPadXTarget, kPadXAmount, kPadYTarget, kPadYAmount,
    kTimeScale, kTime, kRelTime, kLoopSmooth, kLoopRate, kSelectPoint, kPointSolo, kEndSeg, kSustainSeg, kStopMode,
    kLoopMode, kLoopCount, kLoopSeg, kFixTimeScale, kVectorMode,
    kRandomize, kRandomIntensity, kRandomGroup, kDisplay,
    kRouteBypass, kViaInvert,
    kBendDown = 167, kVectorCurve, kCtrlA, kCtrlF = 174,
    kFirstEasy, kLastEasy = 230, // of the small instruments, seven each
    kSurroundRange = 297, kSurroundDiversity, kMacroSelection,
    kMacroCutoff, kMacroResonance, kMacroModDepth, kMacroTuning, kMacroWave, kMacroAttack, kMacroDecay, kMacroSustain,
    kMacroRelease,
    kLegacySurround, kMidiMonoMode, kMonoModeBendRange, kMatrixMenu, kVectorMenu, kOsc1Level, kOsc3Level = 316, kPage,
    kNumParams
};
}
