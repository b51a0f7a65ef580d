// How a new instance sounds: a struck steel string that sings on, brighter with force, with vibrato on the wheel. In
// the corners of the morph pad it is struck near the bridge, a bell, damped by hand, and soft in the middle.
#include "instruments/monolith/shell/MonolithShell.h"

struct TValue
{
    int m_iIndex;
    float m_fValue;
};
struct TPointValue
{
    long m_lPoint, m_lValue;
    float m_fValue;
};
enum EMorphValue : long {
    kStiffness,
    kInnerLoss,
    kMediaLoss,
    kPosition = 4,
    kStrength,
    kPickupA = 16,
    kPickupB,
    kCutoff = 20
};

// clang-format off
static constexpr TValue kSound[] = {
    { 2, 16 }, { 9, 2 },                                              // voices, level
    { 39, 0.08f }, { 40, 0.3f }, { 55, 0.22f }, { 56, 0.5f },         // losses; high notes die sooner
    { 59, 2 }, { 61, 0.13f }, { 62, 0.75f },                          // the hammer
    { 93, 0.06f }, { 94, 0.25f }, { 96, 0.4f }, { 97, 0.2f },         // pickups
    { 107, 1 }, { 109, 0.75f }, { 111, 0.5f }, { 112, 0.4f },         // a low-pass that force opens
    { 120, 800 },                                                     // release
    { 134, 5.5f }, { 141, 1 }, { 143, 2 }, { 145, 0.1f },             // vibrato
    { 394, 1 }, { 395, 12 }, { 396, 0.5f },                           // the body
};
static constexpr TPointValue kCorners[] = {
    { 1, kInnerLoss, 0.02f }, { 1, kPosition, 0.05f }, { 1, kPickupA, 0.03f }, { 1, kPickupB, 0.08f }, { 1, kCutoff, 0.9f },
    { 2, kStiffness, 0.6f }, { 2, kInnerLoss, 0.02f }, { 2, kMediaLoss, 0.2f }, { 2, kPosition, 0.3f }, { 2, kStrength, 0.6f }, { 2, kPickupA, 0.2f }, { 2, kPickupB, 0.35f },
    { 3, kInnerLoss, 0.35f }, { 3, kMediaLoss, 0.6f }, { 3, kStrength, 0.9f }, { 3, kCutoff, 0.65f },
    { 4, kPosition, 0.45f }, { 4, kPickupA, 0.4f }, { 4, kPickupB, 0.5f }, { 4, kCutoff, 0.6f },
};
// clang-format on

void CMonolithShell::SetStartSound()
{
    for (TValue const& value : kSound)
        Set(value.m_iIndex, value.m_fValue);
    for (long p = 1; p < kMorphPoints; ++p)
        for (long k = 0; k < kMorphValues; ++k)
            Set(MorphValue(p, k), CtrlValue(MorphValue(0, k)));
    for (TPointValue const& value : kCorners)
        Set(MorphValue(value.m_lPoint, value.m_lValue), value.m_fValue);
}
