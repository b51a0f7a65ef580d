/*
 * Turns a room's macros, such as size and distance, into the many values of its sound. Each room
 * is a table of curves, and each curve ties one member of TRoomSound to one macro. Sound first
 * runs the curves that the room's family shares, tank or network, then the room's own, so that a
 * later curve for the same member replaces the earlier value. A member without a curve keeps the
 * value a new TRoomSound has. Passage estimates from the finished values how long sound takes to
 * pass through the room.
 */
#include "effects/reverb/velvet/RoomTypes.h"
#include <algorithm>

inline namespace vxdsp {

// A value of the sound that follows a macro along straight lines between these points
struct TRoomCurve
{
    // Points must stand in rising order of m_fMacro, since At stops at the first one that isn't
    // below the macro. A single point makes a constant. The scale is that of the macro: Size runs
    // from 0 to 1, Width up to 150.
    struct TPoint
    {
        float m_fMacro, m_fValue;
    };
    EMacro m_eMacro;
    // A pointer to a member lets one loop in Sound write any value. It must be a float, so counts
    // come out with fractions between points: 3 to 8 paths over Size give 5.5 in the middle.
    float TRoomSound::*m_pValue;
    // Refers to its points without owning them; those of the tables below last as long as the
    // static tables do. At least one point is needed, as At reads the first or the last without
    // asking.
    std::initializer_list<TPoint> m_Points;

    float At(float fMacro) const;
};

// What the tank's rooms have in common; a room's own curves come after it
static constexpr TRoomCurve kTankRooms[] = {
    { EMacro::Fixed,      &TRoomSound::m_fEarlyLowCut,    { { 0, 20 } } },
    { EMacro::Fixed,      &TRoomSound::m_fLateLowCut,     { { 0, 20 } } },
    { EMacro::Fixed,      &TRoomSound::m_fFxMix,          { { 0, 0 } } },
    { EMacro::Fixed,      &TRoomSound::m_fEarlyModFreq,   { { 0, 0.3f } } },
    { EMacro::Fixed,      &TRoomSound::m_fEarlyModWave,   { { 0, 2 } } },
    { EMacro::Fixed,      &TRoomSound::m_fInputDiff1,     { { 0, 0.75f } } },
    { EMacro::Fixed,      &TRoomSound::m_fInputDiff2,     { { 0, 0.625f } } },
    { EMacro::Decay,      &TRoomSound::m_fDecayDiff1,     { { 0, 0.1f }, { 0.3f, 0.1f }, { 0.8f, 0.17f }, { 0.9f, 0.7f } } },
    { EMacro::Decay,      &TRoomSound::m_fDecayDiff2,     { { 0, 0.1f }, { 0.3f, 0.2f }, { 0.5f, 0.25f }, { 0.6f, 0.5f } } },
    { EMacro::Distance,   &TRoomSound::m_fLateLevel,      { { 0, 0.09f }, { 0.5f, 0.75f }, { 1, 1 } } },
    { EMacro::Width,      &TRoomSound::m_fEarlyWidth,     { { 0, 0 }, { 150, 150 } } },
    { EMacro::Width,      &TRoomSound::m_fLateWidth,      { { 0, 0 }, { 150, 150 } } },
    { EMacro::Modulation, &TRoomSound::m_fEarlyModAmount, { { 0, 0 }, { 1, 1 } } },
};
// Three curves replace shared ones: m_fLateLevel is 0.8 instead of 0.75 at distance 0.5,
// m_fEarlyWidth stops at 120 instead of 150, and m_fEarlyModAmount starts at 0.2, so some
// modulation is left when the macro is 0. m_fLateNumInputAllpass stays 0 up to density 0.6 and
// then climbs to 4, so 0.8 gives 2.
static constexpr TRoomCurve kRoom[] = {
    { EMacro::Attack,     &TRoomSound::m_fEarlyAttack,         { { 0, 0.19f } } },
    { EMacro::Attack,     &TRoomSound::m_fLateAttack,          { { 0, 0 }, { 1, 0.42f } } },
    { EMacro::Size,       &TRoomSound::m_fEarlySize,           { { 0, 247.191f }, { 1, 803.989f } } },
    { EMacro::Size,       &TRoomSound::m_fEarlyDecay,          { { 0, 0.66f } } },
    { EMacro::Size,       &TRoomSound::m_fEarlyMinDistance,    { { 0, 5 }, { 1, 16 } } },
    { EMacro::Size,       &TRoomSound::m_fLatePredelayOffset,  { { 0, 1 }, { 1, 4 } } },
    { EMacro::Size,       &TRoomSound::m_fLateDelayFactor,     { { 0, 0.272f }, { 1, 0.371f } } },
    { EMacro::Size,       &TRoomSound::m_fLateNumTankPaths,    { { 0, 3 }, { 1, 8 } } },
    { EMacro::Density,    &TRoomSound::m_fEarlyDiffusion,      { { 0, 0.1f }, { 1, 0.56f } } },
    { EMacro::Density,    &TRoomSound::m_fEarlyIntoLate,       { { 0, 0 }, { 1, 0.1f } } },
    { EMacro::Density,    &TRoomSound::m_fLateNumInputAllpass, { { 0, 0 }, { 0.6f, 0 }, { 1, 4 } } },
    { EMacro::Distance,   &TRoomSound::m_fEarlyLevel,          { { 0, 0.58f }, { 1, 0.1f } } },
    { EMacro::Distance,   &TRoomSound::m_fEarlyDensity,        { { 0, 1 } } },
    { EMacro::Distance,   &TRoomSound::m_fEarlyCrossfeed,      { { 0, 0.05f }, { 1, 0.47f } } },
    { EMacro::Distance,   &TRoomSound::m_fEarlyHighCut,        { { 0, 13000 }, { 1, 3000 } } },
    { EMacro::Distance,   &TRoomSound::m_fLateLevel,           { { 0, 0.09f }, { 0.5f, 0.8f }, { 1, 1 } } },
    { EMacro::Distance,   &TRoomSound::m_fLateHighCut,         { { 0, 2700 }, { 1, 15000 } } },
    { EMacro::Width,      &TRoomSound::m_fEarlyWidth,          { { 0, 0 }, { 100, 85 }, { 150, 120 } } },
    { EMacro::Modulation, &TRoomSound::m_fEarlyModAmount,      { { 0, 0.2f }, { 1, 1 } } },
};
// The two high cuts move against each other with distance: near, early sound gets 12300 and late
// sound 2700; both are 6000 at 0.5; far away they are 3000 and 13200. The path count bends at size
// 0.5, so 0.25 gives 4 and 0.75 gives 6.5.
static constexpr TRoomCurve kChamber[] = {
    { EMacro::Attack,     &TRoomSound::m_fEarlyAttack,         { { 0, 0.04f }, { 1, 0.16f } } },
    { EMacro::Attack,     &TRoomSound::m_fLateAttack,          { { 0, 0 }, { 1, 0.42f } } },
    { EMacro::Size,       &TRoomSound::m_fEarlySize,           { { 0, 112.515f }, { 1, 1020 } } },
    { EMacro::Size,       &TRoomSound::m_fEarlyDecay,          { { 0, 0.82f }, { 1, 0.68f } } },
    { EMacro::Size,       &TRoomSound::m_fEarlyMinDistance,    { { 0, 5 }, { 1, 14 } } },
    { EMacro::Size,       &TRoomSound::m_fLatePredelayOffset,  { { 0, 1 }, { 0.5f, 3 }, { 1, 4 } } },
    { EMacro::Size,       &TRoomSound::m_fLateDelayFactor,     { { 0, 0.395f }, { 1, 0.545f } } },
    { EMacro::Size,       &TRoomSound::m_fLateNumTankPaths,    { { 0, 3 }, { 0.5f, 5 }, { 1, 8 } } },
    { EMacro::Density,    &TRoomSound::m_fEarlyDensity,        { { 0, 0.9f }, { 1, 1 } } },
    { EMacro::Density,    &TRoomSound::m_fEarlyDiffusion,      { { 0, 0.1f }, { 1, 0.56f } } },
    { EMacro::Density,    &TRoomSound::m_fEarlyIntoLate,       { { 0, 0 }, { 1, 0.1f } } },
    { EMacro::Density,    &TRoomSound::m_fLateNumInputAllpass, { { 0, 0 }, { 0.4f, 0 }, { 1, 5 } } },
    { EMacro::Distance,   &TRoomSound::m_fEarlyLevel,          { { 0, 0.58f }, { 1, 0.4f } } },
    { EMacro::Distance,   &TRoomSound::m_fEarlyCrossfeed,      { { 0, 0.15f }, { 1, 0.47f } } },
    { EMacro::Distance,   &TRoomSound::m_fEarlyHighCut,        { { 0, 12300 }, { 0.5f, 6000 }, { 1, 3000 } } },
    { EMacro::Distance,   &TRoomSound::m_fLateHighCut,         { { 0, 2700 }, { 0.5f, 6000 }, { 1, 13200 } } },
    { EMacro::Modulation, &TRoomSound::m_fEarlyModAmount,      { { 0, 0.2f }, { 1, 1 } } },
};
static constexpr TRoomCurve kConcertHall[] = {
    { EMacro::Fixed,    &TRoomSound::m_fEarlyLowCut,         { { 0, 48 } } },
    { EMacro::Attack,   &TRoomSound::m_fEarlyAttack,         { { 0, 0.16f }, { 1, 0.54f } } },
    { EMacro::Attack,   &TRoomSound::m_fLateAttack,          { { 0, 0 }, { 0.28f, 0.31f }, { 0.55f, 0.46f }, { 1, 0.84f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlySize,           { { 0, 227.09f }, { 1, 755.747f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyDecay,          { { 0, 0.66f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyMinDistance,    { { 0, 8 }, { 1, 12 } } },
    { EMacro::Size,     &TRoomSound::m_fLatePredelayOffset,  { { 0, 13 }, { 0.2f, 20 }, { 1, 40 } } },
    { EMacro::Size,     &TRoomSound::m_fLateDelayFactor,     { { 0, 0.333f }, { 0.4f, 0.941f }, { 0.8f, 1.105f }, { 1, 1.25f } } },
    { EMacro::Size,     &TRoomSound::m_fLateNumTankPaths,    { { 0, 3 }, { 1, 6 } } },
    { EMacro::Density,  &TRoomSound::m_fEarlyIntoLate,       { { 0, 0.01f }, { 1, 0.35f } } },
    { EMacro::Density,  &TRoomSound::m_fLateNumInputAllpass, { { 0, 0 }, { 0.15f, 1 }, { 0.5f, 3 }, { 1, 8 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel,          { { 0, 0.51f }, { 1, 0.16f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDiffusion,      { { 0, 0.32f }, { 1, 0.4f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDensity,        { { 0, 1 }, { 0.42f, 0.93f }, { 1, 0.75f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyCrossfeed,      { { 0, 0.17f }, { 1, 0.61f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyHighCut,        { { 0, 12300 }, { 0.33f, 10000 }, { 1, 1200 } } },
    { EMacro::Distance, &TRoomSound::m_fLateLevel,           { { 0, 0.2f }, { 0.5f, 0.75f }, { 1, 1 } } },
    { EMacro::Distance, &TRoomSound::m_fLateHighCut,         { { 0, 6900 }, { 0.5f, 10000 }, { 1, 11000 } } },
};
// m_fLateAttack starts at 0.07, which Passage counts as 14 ms even with the Attack macro at 0. The
// number of paths grows by one up to size 0.55 and then by three, so 0.775 gives 5.5. The late
// level has the same points as in kConcertHall.
static constexpr TRoomCurve kSynthHall[] = {
    { EMacro::Attack,   &TRoomSound::m_fEarlyAttack,         { { 0, 0.14f }, { 1, 0.5f } } },
    { EMacro::Attack,   &TRoomSound::m_fLateAttack,          { { 0, 0.07f }, { 1, 0.68f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlySize,           { { 0, 36.131f }, { 1, 470.313f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyDecay,          { { 0, 0.66f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyMinDistance,    { { 0, 9 }, { 1, 18 } } },
    { EMacro::Size,     &TRoomSound::m_fLatePredelayOffset,  { { 0, 0 }, { 1, 13 } } },
    { EMacro::Size,     &TRoomSound::m_fLateDelayFactor,     { { 0, 0.443f }, { 1, 0.669f } } },
    { EMacro::Size,     &TRoomSound::m_fLateNumTankPaths,    { { 0, 3 }, { 0.55f, 4 }, { 1, 7 } } },
    { EMacro::Density,  &TRoomSound::m_fEarlyIntoLate,       { { 0, 0 }, { 0.63f, 0.16f }, { 1, 0.48f } } },
    { EMacro::Density,  &TRoomSound::m_fLateNumInputAllpass, { { 0, 0 }, { 0.3f, 2 }, { 1, 8 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel,          { { 0, 0.58f }, { 1, 0.05f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDiffusion,      { { 0, 0.32f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDensity,        { { 0, 1 }, { 0.2f, 0.8f }, { 1, 0.7f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyCrossfeed,      { { 0, 0.03f }, { 1, 0.5f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyHighCut,        { { 0, 8700 }, { 0.33f, 6000 }, { 1, 2300 } } },
    { EMacro::Distance, &TRoomSound::m_fLateLevel,           { { 0, 0.2f }, { 0.5f, 0.75f }, { 1, 1 } } },
    { EMacro::Distance, &TRoomSound::m_fLateHighCut,         { { 0, 7400 }, { 0.5f, 10000 }, { 1, 15200 } } },
};
// Both decay diffusions are single points that replace the shared curves, so 0.7 and 0.5 hold at
// any decay. m_fLateAttack at 0.4 falls between 0.28 and 0.55: a share of 0.444 of the way from
// 0.38 to 0.56 gives 0.46.
static constexpr TRoomCurve kDigital[] = {
    { EMacro::Decay,    &TRoomSound::m_fDecayDiff1,          { { 0, 0.7f } } },
    { EMacro::Decay,    &TRoomSound::m_fDecayDiff2,          { { 0, 0.5f } } },
    { EMacro::Attack,   &TRoomSound::m_fEarlyAttack,         { { 0, 0.17f }, { 1, 0.38f } } },
    { EMacro::Attack,   &TRoomSound::m_fLateAttack,          { { 0, 0.18f }, { 0.28f, 0.38f }, { 0.55f, 0.56f }, { 0.8f, 0.71f }, { 1, 1 } } },
    { EMacro::Size,     &TRoomSound::m_fEarlySize,           { { 0, 267.292f }, { 1, 600 } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyDecay,          { { 0, 0.81f }, { 1, 0.7f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyMinDistance,    { { 0, 5 }, { 1, 9 } } },
    { EMacro::Size,     &TRoomSound::m_fLatePredelayOffset,  { { 0, 9 }, { 0.75f, 18 }, { 1, 29 } } },
    { EMacro::Size,     &TRoomSound::m_fLateDelayFactor,     { { 0, 0.438f }, { 1, 0.543f } } },
    { EMacro::Size,     &TRoomSound::m_fLateNumTankPaths,    { { 0, 2 }, { 1, 7 } } },
    { EMacro::Density,  &TRoomSound::m_fEarlyIntoLate,       { { 0, 0 }, { 0.2f, 0.05f }, { 0.7f, 0.1f }, { 1, 0.2f } } },
    { EMacro::Density,  &TRoomSound::m_fLateNumInputAllpass, { { 0, 0 }, { 0.25f, 3 }, { 1, 10 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel,          { { 0, 0.6f }, { 1, 0.1f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDiffusion,      { { 0, 0.3f }, { 1, 0.56f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDensity,        { { 0, 1 }, { 0.25f, 0.9f }, { 0.66f, 0.85f }, { 1, 0.79f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyCrossfeed,      { { 0, 0.08f }, { 1, 0.5f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyHighCut,        { { 0, 15900 }, { 1, 5000 } } },
    { EMacro::Distance, &TRoomSound::m_fLateHighCut,         { { 0, 11000 }, { 0.45f, 14500 }, { 1, 14500 } } },
};
// Pairs early sizes of up to 1500, the highest of the tank rooms, with their smallest delay
// factors. Above width 100 the early width rises slower than in the shared curve: 125 gives 107.5.
// Density 0 still gives m_fLateNumInputAllpass a value of 1, where the other tank rooms have 0.
static constexpr TRoomCurve kDarkRoom[] = {
    { EMacro::Attack,   &TRoomSound::m_fEarlyAttack,         { { 0, 0.13f }, { 1, 0.25f } } },
    { EMacro::Attack,   &TRoomSound::m_fLateAttack,          { { 0, 0.1f }, { 1, 0.42f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlySize,           { { 0, 994 }, { 1, 1500 } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyDecay,          { { 0, 0.45f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyMinDistance,    { { 0, 10 }, { 1, 18 } } },
    { EMacro::Size,     &TRoomSound::m_fLatePredelayOffset,  { { 0, 10 }, { 1, 20 } } },
    { EMacro::Size,     &TRoomSound::m_fLateDelayFactor,     { { 0, 0.254f }, { 1, 0.31f } } },
    { EMacro::Size,     &TRoomSound::m_fLateNumTankPaths,    { { 0, 3 }, { 1, 8 } } },
    { EMacro::Density,  &TRoomSound::m_fEarlyDiffusion,      { { 0, 0.1f }, { 1, 0.56f } } },
    { EMacro::Density,  &TRoomSound::m_fEarlyIntoLate,       { { 0, 0 }, { 1, 0.1f } } },
    { EMacro::Density,  &TRoomSound::m_fLateNumInputAllpass, { { 0, 1 }, { 0.6f, 3 }, { 1, 8 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel,          { { 0, 0.58f }, { 1, 0.1f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDensity,        { { 0, 1 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyCrossfeed,      { { 0, 0.03f }, { 1, 0.47f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyHighCut,        { { 0, 9000 }, { 1, 2000 } } },
    { EMacro::Distance, &TRoomSound::m_fLateHighCut,         { { 0, 1800 }, { 1, 9000 } } },
    { EMacro::Width,    &TRoomSound::m_fEarlyWidth,          { { 0, 0 }, { 100, 100 }, { 150, 115 } } },
};
static constexpr TRoomCurve kVocalHall[] = {
    { EMacro::Decay,    &TRoomSound::m_fDecayDiff1,          { { 0, 0.1f }, { 0.3f, 0.7f } } },
    { EMacro::Attack,   &TRoomSound::m_fEarlyAttack,         { { 0, 0.12f }, { 1, 0.4f } } },
    { EMacro::Attack,   &TRoomSound::m_fLateAttack,          { { 0, 0.22f }, { 0.66f, 0.5f }, { 1, 0.84f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlySize,           { { 0, 62.262f }, { 1, 122.565f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyDecay,          { { 0, 0.56f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyMinDistance,    { { 0, 9 }, { 1, 12 } } },
    { EMacro::Size,     &TRoomSound::m_fLatePredelayOffset,  { { 0, 0 }, { 1, 12 } } },
    { EMacro::Size,     &TRoomSound::m_fLateDelayFactor,     { { 0, 0.916f } } },
    { EMacro::Size,     &TRoomSound::m_fLateNumTankPaths,    { { 0, 2 }, { 1, 6 } } },
    { EMacro::Density,  &TRoomSound::m_fEarlyIntoLate,       { { 0, 0.08f }, { 1, 0.25f } } },
    { EMacro::Density,  &TRoomSound::m_fLateNumInputAllpass, { { 0, 0 }, { 1, 10 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel,          { { 0, 0.6f }, { 1, 0.05f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDiffusion,      { { 0, 0.19f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDensity,        { { 0, 1 }, { 1, 0.74f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyCrossfeed,      { { 0, 0.31f }, { 0.3f, 0.26f }, { 0.7f, 0 }, { 1, 0 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyHighCut,        { { 0, 12300 }, { 0.33f, 10000 }, { 1, 1200 } } },
    { EMacro::Distance, &TRoomSound::m_fLateHighCut,         { { 0, 7400 }, { 0.45f, 10000 }, { 1, 11000 } } },
};
// Has the same points as kDigital apart from m_fFxMix, m_fFxTime, m_fEarlyIntoLate and
// m_fLateHighCut, so other changes have to be made in both if they are to stay alike. The mix
// replaces the shared 0 and is never below 0.5: a decay of 1.5 gives 0.75, and from 2 on it is 1.
// So Passage counts m_fFxTime for this room.
static constexpr TRoomCurve kBloomy[] = {
    { EMacro::Decay,    &TRoomSound::m_fDecayDiff1,          { { 0, 0.7f } } },
    { EMacro::Decay,    &TRoomSound::m_fDecayDiff2,          { { 0, 0.5f } } },
    { EMacro::Decay,    &TRoomSound::m_fFxMix,               { { 1, 0.5f }, { 2, 1 } } },
    { EMacro::Decay,    &TRoomSound::m_fFxTime,              { { 0.5f, 100 }, { 4, 300 } } },
    { EMacro::Attack,   &TRoomSound::m_fEarlyAttack,         { { 0, 0.17f }, { 1, 0.38f } } },
    { EMacro::Attack,   &TRoomSound::m_fLateAttack,          { { 0, 0.18f }, { 0.28f, 0.38f }, { 0.55f, 0.56f }, { 0.8f, 0.71f }, { 1, 1 } } },
    { EMacro::Size,     &TRoomSound::m_fEarlySize,           { { 0, 267.292f }, { 1, 600 } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyDecay,          { { 0, 0.81f }, { 1, 0.7f } } },
    { EMacro::Size,     &TRoomSound::m_fEarlyMinDistance,    { { 0, 5 }, { 1, 9 } } },
    { EMacro::Size,     &TRoomSound::m_fLatePredelayOffset,  { { 0, 9 }, { 0.75f, 18 }, { 1, 29 } } },
    { EMacro::Size,     &TRoomSound::m_fLateDelayFactor,     { { 0, 0.438f }, { 1, 0.543f } } },
    { EMacro::Size,     &TRoomSound::m_fLateNumTankPaths,    { { 0, 2 }, { 1, 7 } } },
    { EMacro::Density,  &TRoomSound::m_fEarlyIntoLate,       { { 0, 1 } } },
    { EMacro::Density,  &TRoomSound::m_fLateNumInputAllpass, { { 0, 0 }, { 0.25f, 3 }, { 1, 10 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel,          { { 0, 0.6f }, { 1, 0.1f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDiffusion,      { { 0, 0.3f }, { 1, 0.56f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyDensity,        { { 0, 1 }, { 0.25f, 0.9f }, { 0.66f, 0.85f }, { 1, 0.79f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyCrossfeed,      { { 0, 0.08f }, { 1, 0.5f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyHighCut,        { { 0, 15900 }, { 1, 5000 } } },
    { EMacro::Distance, &TRoomSound::m_fLateHighCut,         { { 0, 2000 }, { 0.45f, 6000 }, { 1, 6000 } } },
};
// Shared by the rooms without the tank. m_fNetDecayTime equals the Decay macro between 0.3 and
// 45.2 and is held at those values outside, so 10 stays 10 and 60 becomes 45.2. m_fNetRoomWidth
// reaches 1 at width 100 and goes no further, so 50 gives 0.5 and 150 still 1.
static constexpr TRoomCurve kNetworkRooms[] = {
    { EMacro::Fixed,      &TRoomSound::m_fEarlyLowCut,      { { 0, 20 } } },
    { EMacro::Fixed,      &TRoomSound::m_fLateLowCut,       { { 0, 20 } } },
    { EMacro::Fixed,      &TRoomSound::m_fLateHighCut,      { { 0, 20000 } } },
    { EMacro::Fixed,      &TRoomSound::m_fNetEchoIntensity, { { 0, 0 } } },
    { EMacro::Fixed,      &TRoomSound::m_fNetEchoSize,      { { 0, 50 } } },
    { EMacro::Fixed,      &TRoomSound::m_fFxMix,            { { 0, 0 } } },
    { EMacro::Decay,      &TRoomSound::m_fNetDecayTime,     { { 0.2f, 0.3f }, { 0.3f, 0.3f }, { 45.2f, 45.2f }, { 100, 45.2f } } },
    { EMacro::Attack,     &TRoomSound::m_fNetAttack,        { { 0, 0 }, { 1, 1 } } },
    { EMacro::Attack,     &TRoomSound::m_fNetSpread,        { { 0, 0 }, { 1, 1 } } },
    { EMacro::Size,       &TRoomSound::m_fNetRoomSize,      { { 0, 0 }, { 1, 1 } } },
    { EMacro::Density,    &TRoomSound::m_fNetDensity,       { { 0, 0 }, { 1, 1 } } },
    { EMacro::Distance,   &TRoomSound::m_fEarlyHighCut,     { { 0, 20000 }, { 1, 3400 } } },
    { EMacro::Width,      &TRoomSound::m_fNetRoomWidth,     { { 0, 0 }, { 100, 1 }, { 150, 1 } } },
    { EMacro::Modulation, &TRoomSound::m_fEarlyModAmount,   { { 0, 0 }, { 1, 1 } } },
};
// Replaces both shared high cuts: the late one, 20000 at any distance in kNetworkRooms, now goes
// from 2700 to 15000, and the early one starts at 15000. The early and late levels cross at a
// distance of about 0.45, where both are near 0.49.
static constexpr TRoomCurve kTheatre[] = {
    { EMacro::Distance, &TRoomSound::m_fLateHighCut,  { { 0, 2700 }, { 1, 15000 } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel,   { { 0, 0.85f }, { 1, 0.05f } } },
    { EMacro::Distance, &TRoomSound::m_fEarlyHighCut, { { 0, 15000 }, { 1, 3400 } } },
    { EMacro::Distance, &TRoomSound::m_fLateLevel,    { { 0, 0.2f }, { 1, 0.85f } } },
};
// kNetworkRooms sets neither level, so each network room brings these two curves. At 0.5 the early
// level is 0.475 and the late one 0.55.
static constexpr TRoomCurve kDenseRoom[] = {
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel, { { 0, 0.9f }, { 1, 0.05f } } },
    { EMacro::Distance, &TRoomSound::m_fLateLevel,  { { 0, 0.2f }, { 1, 0.9f } } },
};
// The same points as kDenseRoom in a table of its own, so a change to one leaves the other as it
// is.
static constexpr TRoomCurve kSmoothSpace[] = {
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel, { { 0, 0.9f }, { 1, 0.05f } } },
    { EMacro::Distance, &TRoomSound::m_fLateLevel,  { { 0, 0.2f }, { 1, 0.9f } } },
};
// The levels of kTheatre without its high cuts: the late one stays at 20000, and the early one
// goes from 20000 to 3400.
static constexpr TRoomCurve kReflectiveHall[] = {
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel, { { 0, 0.85f }, { 1, 0.05f } } },
    { EMacro::Distance, &TRoomSound::m_fLateLevel,  { { 0, 0.2f }, { 1, 0.85f } } },
};
// Both levels peak at 0.7, where kDenseRoom's peak at 0.9. kAiry has the same points.
static constexpr TRoomCurve kStrangeRoom[] = {
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel, { { 0, 0.7f }, { 1, 0.05f } } },
    { EMacro::Distance, &TRoomSound::m_fLateLevel,  { { 0, 0.2f }, { 1, 0.7f } } },
};
static constexpr TRoomCurve kAiry[] = {
    { EMacro::Distance, &TRoomSound::m_fEarlyLevel, { { 0, 0.7f }, { 1, 0.05f } } },
    { EMacro::Distance, &TRoomSound::m_fLateLevel,  { { 0, 0.2f }, { 1, 0.7f } } },
};

// The flag has to fit the table: true lays it over kTankRooms and lets Passage add up the room's
// times, while false picks kNetworkRooms and a fixed passage. With the wrong flag, members that
// only the other family's curves set would keep their starting values.
const TRoomType kRoomTypes[kNumVelvetRooms] = {
    { "Room",            true,  19.8f, kRoom },
    { "Chamber",         true,  2.8f,  kChamber },
    { "Concert Hall",    true,  7.5f,  kConcertHall },
    { "Theatre",         false, 16,    kTheatre },
    { "Synth Hall",      true,  0.6f,  kSynthHall },
    { "Digital",         true,  18.7f, kDigital },
    { "Dark Room",       true,  6,     kDarkRoom },
    { "Dense Room",      false, 9,     kDenseRoom },
    { "Smooth Space",    false, 0,     kSmoothSpace },
    { "Vocal Hall",      true,  5.9f,  kVocalHall },
    { "Reflective Hall", false, 14,    kReflectiveHall },
    { "Strange Room",    false, 17,    kStrangeRoom },
    { "Airy",            false, 6,     kAiry },
    { "Bloomy",          true,  18.7f, kBloomy },
};

// Finds the first point that isn't below fMacro and goes along the line from the point before it.
// For example, kRoom's late level at distance 0.75 lies between 0.5 and 1: the share is 0.5, and
// 0.8 + 0.5 * 0.2 gives 0.9.
float TRoomCurve::At(float fMacro) const
{
    const TPoint* p = m_Points.begin();
    while (p != m_Points.end() && p->m_fMacro < fMacro)
        ++p;
    // Outside the points the value of the nearest end holds. A single point always ends here, so
    // it never reaches the division. A NaN macro fails the loop's comparison at once and gives the
    // first value.
    if (p == m_Points.begin() || p == m_Points.end())
        return (p == m_Points.end() ? p[-1] : p[0]).m_fValue;
    // The divisor is above 0: the loop passed p[-1] because it is below fMacro and stopped at p
    // because that isn't, so two points at one macro value never meet here.
    const float fShare = (fMacro - p[-1].m_fMacro) / (p->m_fMacro - p[-1].m_fMacro);
    return p[-1].m_fValue + fShare * (p->m_fValue - p[-1].m_fValue);
}

// In seconds, for a sound made by the same room. kRoom with size and attack at 0 gives 247.191 + 1
// + 800 * 0.272, about 466 ms, so 0.466.
float TRoomType::Passage(const TRoomSound& s) const
{
    if (!m_bTank)
        return 0.65f;                                          // the echo's loop and the longest comb
    constexpr float kLastPath = 200.0f, kLongestPath = 800.0f; // ms: how late it begins; until its allpasses are quiet
    // The effect counts twice its time, but only when it is mixed in. kBloomy with decay 1 and
    // with size and attack at 0 gives 267.292 + 2 * 128.571 + 9 + 36 + 350.4, about 920 ms.
    return 0.001f * (s.m_fEarlySize + (s.m_fFxMix > 0.0f ? 2.0f * s.m_fFxTime : 0.0f) + s.m_fLatePredelayOffset +
                     kLastPath * s.m_fLateAttack + kLongestPath * s.m_fLateDelayFactor);
}

TRoomSound TRoomType::Sound(const TRoomMacros& macros) const
{
    TRoomSound sound;
    // The two tables differ in length, so as arrays they have no common type; one side is made a
    // span and the other follows.
    const std::span<const TRoomCurve> common = m_bTank ? std::span<const TRoomCurve>(kTankRooms) : kNetworkRooms;
    // The order matters: Concert Hall first gets the shared early low cut of 20, then its own
    // curve sets 48. The other way round, the shared curves would undo the room's.
    for (const std::span<const TRoomCurve> curves : { common, m_Curves })
        for (const TRoomCurve& curve : curves)
            sound.*curve.m_pValue = curve.At(macros[curve.m_eMacro]);
    return sound;
}
}
