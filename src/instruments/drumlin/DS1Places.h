#pragma once

// The parameters of a drum. Settings store these numbers. A modulated one is followed by its source, the value at full
// modulation, the via source and the value there.
namespace Place {
enum EPlace : int {
    kKeyTracking = 1, kFilterTracking, kPlayMode, kKeyOffset, kTriggerMode, kGroup, kPitchOffset, kGate, kPanning,
    kOsc1 = 11, kFilter1, kType1, kLevel1, kPitch1 = 19, kDetune1 = 24, kAsym1,
    kSat1 = 30, kSlope1, kFM1, kHertz1 = 34, kOsc2 = 36, kFilter2, kType2, kLevel2,
    kPitch2 = 44, kDetune2 = 49, kAsym2, kSat2, kSlope2 = 56, kHertz2, kStiff = 61, kLoss, kElements, kExciter,
    kSample = 72, kStartFull = 74, kStartSoft, kReverse, kLayerMin, kLayerMax, kNoise = 81, kFilter3, kLevel3,
    kDirt = 88, kNoiseMode = 93, kNoiseCut, kNoiseReso = 99, kNoiseSeed, kRing = 104, kFilterR, kLevelR,
    kLfoSelect = 112, kLfo1On, kSync1, kRate1, kCycles1, kWave1, kRamp1, kLfo2On = 122, kSync2, kRate2, kCycles2,
    kWave2, kRamp2, kEffectFirst = 218, kEffect, kCrush = 221, kDown, kCrushClip, kDrive = 227, kTone, kWet,
    kFilterOn = 233, kMode, kSlope, kCutoff, kReso = 245, kEQ1 = 253, kShelf1, kGain1, kFreq1, kQ1, kEQ2 = 260,
    kShelf2, kGain2, kFreq2, kQ2, kAmp = 268, kAmpFrom, kLevel, kAmpVia, kLevelVia, kPanFrom, kPanTo, kPanVia,
    kPanViaTo, kPanMode, kSpreadLow, kSpreadHigh
};
inline constexpr int kFrom = 1, kTo = 2, kVia = 3, kViaTo = 4; // behind a modulated one

// Of an envelope: its times, the curves of attack and decay, and what the velocity changes by how much
enum EEnv : int {
    kAttack = 1, kDecay, kSustain, kAttackX1 = 5, kAttackY1, kAttackX2, kAttackY2, kX1, kY1, kX2, kY2, kSustains,
    kTouches, kTouch
};
inline constexpr int kEnvStep = 21;
constexpr int Env(int iEnv, int iPlace) { return 133 + kEnvStep * (iEnv - 1) + iPlace; } // they count from 1
} // namespace Place
