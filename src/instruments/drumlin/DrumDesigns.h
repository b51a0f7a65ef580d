#pragma once
#include "instruments/drumlin/DrumSounds.h"
#include <vector>

// How the sounds are written down: what differs from a drum's presets, and what the knobs move

// Places of a drum's parameters. A modulated one is followed by its source, the value at full modulation, the via
// source, the value there; what isn't set stays at the main value.
enum EPlace : int {
    kKeyTracking = 1, // of the compact instrument: 0 off, 2 on
    kKeyOffset = 4,
    kGroup = 6,
    kOsc1 = 11,
    kFilter1,
    kType1,
    kLevel1,
    kPitch1 = 19,
    kDetune1 = 24,
    kAsym1,
    kSat1 = 30,
    kSlope1,
    kFM1,
    kOsc2 = 36,
    kFilter2,
    kType2,
    kLevel2,
    kPitch2 = 44,
    kDetune2 = 49,
    kAsym2,
    kSat2,
    kStiff = 61,
    kLoss,
    kElements,
    kExciter,
    kSample = 72, // one of the built-in sounds, from 1 on
    kNoise = 81,
    kFilter3,
    kLevel3,
    kDirt = 88,
    kNoiseMode = 93,
    kNoiseCut,
    kNoiseReso = 99,
    kRing = 104,
    kFilterR,
    kLevelR,
    kRate1 = 115,
    kCycles1,
    kWave1,
    kEffect = 219,
    kCrush = 221,
    kDown,
    kDrive = 227,
    kTone,
    kWet,
    kFilterOn = 233,
    kMode,
    kSlope,
    kCutoff,
    kReso = 245,
    kEQ1 = 253,
    kGain1 = 255,
    kFreq1,
    kEQ2 = 260,
    kShelf2,
    kGain2,
    kFreq2,
    kLevel = 270,
    kLevelVia = 272
};
static constexpr int kFrom = 1, kTo = 2, kVia = 3, kViaTo = 4; // behind a modulated parameter
constexpr int Env(int n, int iPlace) { return 133 + 21 * (n - 1) + iPlace; }
// Of an envelope: its times, the curve of the decay, and what the velocity changes by how much
enum EEnv : int { kAttack = 1, kDecay, kX1 = 9, kY1, kX2, kY2, kTouches = 14, kTouch };
static constexpr float kDecayTime = 2.0f;
enum EFrom : int { kLfo1 = 1, kEnv1 = 3, kEnv2, kEnv3, kMax = 7 };
static constexpr float kByVelocity = 1.0f;                      // a via source
enum EOscType : int { kShaper, kFMType, kSampler = 1, kModel }; // the second is for one oscillator each

struct TValue
{
    int m_iPlace;
    float m_fValue;
};
struct TTarget
{
    int m_iPlace = 0;
    float m_fAt0 = 0.0f, m_fAt1 = 0.0f; // parts of its fader
};
enum EAttribute : int {
    kUnused = -1, kPunch, kTension, kAttackKnob, kSnap, kToneKnob = 8, kBody, kShape, kSize, kDecayKnob, kSpeed, kSweep,
    kHarmonic, kSaturation = 17, kCrushKnob = 20, kDirtKnob, kMaterial, kPosition, kNoiseKnob, kBell, kCharacter,
    kCyclesKnob = 28, kMetallic = 35, kDissonance = 37, kColor = 7, kPitchKnob = 40, kVolume
};
struct TKnob
{
    EAttribute m_eAttribute = kUnused;
    float m_fValue = 0.0f;
    TTarget m_aTargets[3] = {};
};
struct TDrumModule
{
    TDrumModuleName m_Name;
    std::vector<TValue> m_vValues;
    TKnob m_aKnobs[6]; // between pitch and volume
    bool m_bPitch = true;
    float m_fPitch = 0.0f;
};
struct TStartDrum
{
    char const* m_pName;
    std::vector<TValue> m_vValues;
};
std::vector<TDrumModule> const& GetDrumDesigns();
std::vector<TStartDrum> const& GetStartDesigns();
