#pragma once

inline namespace vxdsp {

// Automation stores these numbers. Settings have an order of their own: kSlots in Vela2ShellSettings.cpp.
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

// Entries of menus

// Waveforms. The first oscillator has degrees of frequency modulation from kFM1 on, the others widths of a pulse from
// kPulse on. The second oscillator has a ring modulation where the third has noise.
enum EWave1 : long { kDigital1, kTriangle1, kSaw1, kPulse1, kNarrowPulse1, kFM1 };
enum EWave : long { kDigital, kRingOrNoise, kSyncedSaw, kSyncedPulse, kTriangle, kSaw, kPulse };
// What the vector envelope moves: the mix of the oscillators, the pad, or both; bits
enum EVectorMode : long { kVectorOff, kVectorMix, kVectorPad, kVectorMixAndPad };
enum EVectorAction : long {
    kDeletePoint = 1, kInsertPoint, kCopyPoint, kPastePoint, kPasteToAllPoints, kAverageTime, kInit8, kInit16,
    kClearEnvelope, kCopyEnvelope, kPasteEnvelope
};
enum EMatrixAction : long { kClearMatrix = 1, kCopyMatrix, kPasteMatrix };
enum ERandomGroup : long {
    kRandomAll, kRandomAllButMatrix, kRandomAllButVector, kRandomWaves, kRandomTables, kRandomFilters,
    kRandomEnvelopes, kRandomLfos, kRandomMatrix, kRandomEffects, kRandomVector, kRandomVectorMix, kRandomVectorPad,
    kRandomVectorTimes, kRandomVectorStructure, kRandomVectorPadX, kRandomVectorPadY, kRandomShuffledTimes
};
}

// Entries of the menus of the modulation matrix
struct TVela2Matrix
{
    enum ESource : short {
        kLfo1, kLfo2, kEnv1, kEnv2, kEnv3, kMax, kKeys, kVelocity, kBender, kWheel, kTouch, kCtrlA, kCtrlB, kPadX,
        kPadY, kCtrlC, kCtrlD, kCtrlE, kCtrlF, kWheelTouch, kRandom1, kRandom2, kSideChain, kNumSources
    };
    enum EVia : short {
        kNone, kByKeys, kByVelocity, kByWheel, kByTouch, kByCtrlA, kByCtrlB, kByCtrlC, kByCtrlD, kByCtrlE, kByCtrlF,
        kByPadX, kByPadY, kByWheelTouch, kByBender, kByLfo1, kByLfo2, kByEnv1, kByEnv2, kByEnv3, kByRandom1, kByRandom2,
        kBySideChain, kNumVias
    };
    enum ETarget : short {
        kNowhere, kPitch, kPitch2, kPitch3, kApart, kWaves, kWave1, kWave2, kWave3, kSine, kLevel, kLevel1, kLevel2,
        kLevel3, kCutoff1, kReso1, kCutoff2, kReso2, kFM, kCutoffs, kCutoffsApart, kAmp, kPan, kLfo1Rate, kEnv2Decay,
        kEnv2Time, kEnv3Decay, kEnv3Time, kGlide, kPitch1, kBlend, kWaveB1, kWaveB2, kWaveB3, kWavesB, kEnv2Attack,
        kEnv3Attack, kEnv2Release, kEnv3Release, kLfo1Asymmetry, kLfo1Curve, kDiversity, kNumTargets
    };
};
}
