/*
 * Keeps a fixed list of guitar rigs and finds entries by their number or by their pair of
 * amplifier and cabinet. Both searches go through Find, which returns a pointer into the list or
 * null.
 */
#include "effects/amps/GuitarRigs.h"
#include <algorithm>

inline namespace vxdsp {

// Rows can be moved to rearrange the menu, but a rig's number has to stay with it. The number
// isn't the amplifier's: rig 6 uses amplifier 9. Amplifier and cabinet agree except in the last
// row, which has cabinet 0 and leaves the microphone alone.
static constexpr TGuitarRig kRigs[] = {
    // number name                     amp cab mic x      z
    { 1,   "Small Tweed Combo",       2,  2,  2,  0,     1 },
    { 6,   "Large Tweed Combo",       9,  9,  2,  0.25f, 1 },
    { 8,   "Mini Tweed Combo",        11, 11, 2,  0.25f, 1 },
    { 2,   "Large Black Panel Combo", 1,  1,  0,  0.25f, 0 },
    { 9,   "Silver Panel Combo",      6,  6,  2,  0.25f, 1 },
    { 11,  "Mini Black Panel Combo",  8,  8,  2,  0.25f, 1 },
    { 10,  "Small Brown Panel Combo", 7,  7,  2,  0.25f, 1 },
    { 7,   "Blues Blaster Combo",     10, 10, 2,  0.25f, 1 },
    { 3,   "Vintage British Stack",   3,  3,  1,  0.25f, 1 },
    { 12,  "Modern British Stack",    12, 12, 2,  0.25f, 1 },
    { 13,  "Brown Stack",             13, 13, 2,  0.25f, 1 },
    { 14,  "British Blues Combo",     14, 14, 2,  0.25f, 1 },
    { 4,   "Modern American Stack",   4,  4,  1,  0.25f, 1 },
    { 15,  "Studio Combo",            15, 15, 2,  0.25f, 1 },
    { 5,   "British Combo",           5,  5,  2,  0,     1 },
    { 16,  "Small British Combo",     16, 16, 2,  0,     1 },
    { 17,  "Boutique British Combo",  17, 17, 2,  0,     1 },
    { 18,  "Sunshine Stack",          18, 18, 2,  0.25f, 1 },
    { 19,  "Small Sunshine Combo",    19, 19, 2,  0.25f, 1 },
    { 20,  "Stadium Stack",           20, 20, 2,  0.25f, 1 },
    { 21,  "Stadium Combo",           21, 21, 2,  0.25f, 1 },
    { 22,  "Boutique Retro Combo",    22, 22, 2,  0.25f, 1 },
    { 23,  "High Octane Stack",       24, 24, 2,  0.25f, 1 },
    { 24,  "Turbo Stack",             25, 25, 2,  0.25f, 1 },
    { 25,  "Pawnshop Combo",          23, 23, 2,  0.25f, 1 },
    { 26,  "Clean Preamp",            26, 0,  -1, 0.25f, 1 },
};

std::span<const TGuitarRig> GuitarRigs() { return kRigs; }

// Searches from the top, so the first match wins. The pointer stays valid, as the table is static.
template <class F> static const TGuitarRig* Find(F&& matches)
{
    const auto p = std::ranges::find_if(kRigs, matches);
    return p == std::end(kRigs) ? nullptr : p;
}

// No row has the number 0, so an unlisted rig gives null.
const TGuitarRig* FindGuitarRig(long lID)
{
    return Find([=](const TGuitarRig& rig) { return rig.m_lID == lID; });
}

// Microphone and position aren't compared. Amplifier 26 with cabinet 0 gives rig 26, while
// amplifier 1 with cabinet 2 gives null.
const TGuitarRig* FindGuitarRig(long lAmp, long lCabinet)
{
    return Find([=](const TGuitarRig& rig) { return rig.m_lAmp == lAmp && rig.m_lCabinet == lCabinet; });
}
}
