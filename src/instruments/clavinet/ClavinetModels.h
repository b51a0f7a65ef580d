#pragma once
#include "instruments/clavinet/Strings.h"

// The clavinets that there are. Settings store their numbers.
namespace clavinet {
constexpr int kNumModels = 14;

// What a player turns; the factors are 1 in their middle
struct TVoicing
{
    float m_fHardness = 1.0f, m_fNoise = 1.0f, m_fClick = 1.0f, m_fClickVelocity = 0.5f, m_fChance = 0.0f;
    float m_fTension = 1.0f, m_fInnerLoss = 1.0f, m_fMediaLoss = 1.0f, m_fStiffness = 1.0f, m_fSpread = 1.0f,
          m_fDamping = 1.0f, m_fPitchFall = 1.0f;
    int m_iPickups = 3; // lower, upper, both against each other, both
    float m_fPickupStereo = 0.0f, m_fKeyStereo = 0.0f;
    float m_aafPlaces[2][2] = { { 0.79f, 0.82f }, { 0.98f, 0.95f } }; // of the pickups, on low and high strings
};

// A key's sound. fDamper: how far the strings are muted, 0 to 1.
TStringTone MakeString(int iModel, float fKey, TVoicing const& voicing, bool bHeld, float fDamper, float fPan,
                       float fFs);
TTangentTone MakeTangent(int iModel, float fKey, TVoicing const& voicing);
float PitchFall(int iModel, float fKey, TVoicing const& voicing); // semitones, when the key is let go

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
