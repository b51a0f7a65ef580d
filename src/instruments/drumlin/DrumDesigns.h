#pragma once
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DrumSounds.h"
#include <vector>

inline namespace vxdsp {

// How the sounds are written down: values that differ from a drum's presets, and parameters that the knobs move
namespace DrumDesigns {

static constexpr float kDecayTime = 2.0f; // for kTouches: velocity changes the decay's time
enum EFrom : int { kLfo1 = 1, kEnv1 = 3, kEnv2, kEnv3, kMax = 7 };
static constexpr float kByVelocity = 1.0f; // a via source
// kFMType: for oscillator 1; kSampler and kModel: for oscillator 2
enum EOscType : int { kShaper, kFMType, kSampler = 1, kModel };

struct TValue
{
    int m_iPlace;
    float m_fValue;
};
struct TTarget
{
    int m_iPlace = 0;
    float m_fAt0 = 0.0f, m_fAt1 = 0.0f; // at the knob's ends, as parts of the parameter's fader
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
} // namespace DrumDesigns
}
