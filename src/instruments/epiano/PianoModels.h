#pragma once
#include "instruments/epiano/Tines.h"
#include <array>

// The electric pianos that there are. Settings store their numbers; the last one is for hosts that ask for it.
namespace pianos {
// Measured ones have a firm hammer and richer partials
constexpr int kNumModels = 20, kFirstMeasured = 15, kHidden = 19;

struct TVoicing
{
    float m_fDecay = 1.0f, m_fRelease = 1.0f, m_fBell = 1.0f, m_fDamper = 1.0f; // factors
    float m_fSoftDelay = 0.0f, m_fHardDelay = 0.0f;                             // seconds
};

// What a key is like, in numbers that can be drawn over the keyboard. Times in ms.
enum EValue : int {
    kHammer,
    kSoftFall,
    kHardFall,
    kForce,
    kVelocity,
    kDecay,
    kRelease,
    kRatio1,
    kRatio2,
    kBellDecay,
    kBellRelease,
    kBell,
    kDamper,
    kThumpHz,
    kThumpQ,
    kThump,
    kThumpVelocity,
    kPlace,
    kCoilHz,
    kCoilQ,
    kCoilGain,
    kBellChance,
    kDecayChance,
    kContact,
    kSmoothing,
    kSubRatio,
    kSubDecay,
    kSubRelease,
    kSub,
    kHighNoise,
    kHighPitch,
    kLowNoise,
    kLowPitch,
    kStiffDecay,
    kStiffening,
    kInteraction,
    kNumValues
};
using TValues = std::array<float, kNumValues>;
TValues ValuesOf(int iModel, int iKey);
float Chance(int iKey); // 0 to 1, each key's own, always the same: songs depend on them

struct TKind
{
    bool m_bFirmHammer = false, m_bFieldAdds = false, m_bDifference = false, m_bMeasuredRatios = false;
};
constexpr TKind KindOf(int iModel)
{
    const bool b = iModel >= kFirstMeasured;
    return { b, b, b, b };
}

// The sound of a MIDI key, without its place
TTineTone MakeTone(TValues const& values, TKind kind, int iKey, float fHz, TVoicing const& voicing, float fFs);
float ThumpShare(TValues const& values, float fVelocity); // how much of it a strike makes

struct TEqualizer
{
    int m_iBassBand, m_iTrebleBand;         // which the tone controls move
    float m_afGain[5], m_afHz[5], m_afQ[3]; // the latter of the bands in the middle
    bool m_bLowest, m_bShelf2, m_bShelf4;   // whether there is the first band; whether others are shelves
    float m_fLevel;                         // dB
};
TEqualizer const& EqualizerOf(int iModel);
}
