#pragma once
#include "instruments/epiano/Tines.h"
#include <array>

inline namespace vxdsp {

// The electric piano models. Settings store their numbers. The last one is only in the menu if a preference asks for
// it.
namespace pianos {
// From kFirstMeasured on, models are measured: they have a firm hammer and richer partials
constexpr int kNumModels = 20, kFirstMeasured = 15, kHidden = 19;

struct TVoicing
{
    float m_fDecay = 1.0f, m_fRelease = 1.0f, m_fBell = 1.0f, m_fDamper = 1.0f; // factors
    float m_fSoftDelay = 0.0f, m_fHardDelay = 0.0f;                             // seconds
};

// The values of a key's sound, which EP-modeler interpolates over the keyboard. Times in ms.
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
float Chance(int iKey); // random, 0 to 1, for each key always the same: songs depend on it

struct TKind
{
    bool m_bFirmHammer = false, m_bFieldAdds = false, m_bDifference = false, m_bMeasuredRatios = false;
};
constexpr TKind KindOf(int iModel)
{
    const bool b = iModel >= kFirstMeasured;
    return { b, b, b, b };
}

// The sound of a MIDI key, without its place in the stereo field
TTineTone MakeTone(TValues const& values, TKind kind, int iKey, float fHz, TVoicing const& voicing, float fFs);
float ThumpShare(TValues const& values, float fVelocity); // factor of the thump for a velocity

struct TEqualizer
{
    int m_iBassBand, m_iTrebleBand;         // bands that the tone controls move, from 1 on
    float m_afGain[5], m_afHz[5], m_afQ[3]; // the last: of the three bands in the middle
    bool m_bLowest, m_bShelf2, m_bShelf4;   // whether the lowest band is on; whether bands 2 and 4 are shelves
    float m_fLevel;                         // dB
};
TEqualizer const& EqualizerOf(int iModel);
}
}
