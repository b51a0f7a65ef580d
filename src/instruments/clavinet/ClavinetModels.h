#pragma once
#include "instruments/clavinet/Strings.h"

inline namespace vxdsp {

// The clavinet models. Settings store their numbers.
namespace clavinet {
constexpr int kNumModels = 14;

// The player's settings for strings, tangents and pickups. Factors are 1 where their knob is in the middle.
struct TVoicing
{
    float m_fHardness = 1.0f, m_fNoise = 1.0f, m_fClick = 1.0f, m_fClickVelocity = 0.5f, m_fChance = 0.0f;
    float m_fTension = 1.0f, m_fInnerLoss = 1.0f, m_fMediaLoss = 1.0f, m_fStiffness = 1.0f, m_fSpread = 1.0f,
          m_fDamping = 1.0f, m_fPitchFall = 1.0f;
    int m_iPickups = 3; // 0 lower, 1 upper, 2 lower minus upper, 3 both
    float m_fPickupStereo = 0.0f, m_fKeyStereo = 0.0f;
    float m_aafPlaces[2][2] = { { 0.79f, 0.82f }, { 0.98f, 0.95f } }; // lower, upper pickup; on low, high strings
};

// The string of a key. fDamper: how far it is muted, 0 to 1.
TStringTone MakeString(int iModel, float fKey, TVoicing const& voicing, bool bHeld, float fDamper, float fPan,
                       float fFs);
TTangentTone MakeTangent(int iModel, float fKey, TVoicing const& voicing);
float PitchFall(int iModel, float fKey, TVoicing const& voicing); // semitones that the pitch falls after the release

// The four colour switches: Soft 1, Medium 2, Treble 4, Brilliant 8
struct TColorBand
{
    long m_lType = -1; // -1: off
    float m_fHz = 1000, m_fQ = 1, m_fdB = 0, m_fGain = 1;
};
struct TColor
{
    TColorBand m_aBands[5];
};
extern TColor const kColors[16];
}
}
