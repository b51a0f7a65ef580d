#pragma once
#include "params/CTRLController.h"
#include "params/ParamTable.h"

inline namespace vxdsp {

// The notes that delays choose from, with the divisors of a whole note. Short ones leave out the last three.
inline constexpr TParamEntry kDelayNotes[] = {
    { "1/16 triplet", 24.0f },
    { "1/32 dotted", 21.333334f },
    { "1/16", 16.0f },
    { "1/8 triplet", 12.0f },
    { "1/16 dotted", 10.666667f },
    { "1/8", 8.0f },
    { "1/4 triplet", 6.0f },
    { "1/8 dotted", 5.3333335f },
    { "1/4", 4.0f },
    { "1/2 triplet", 3.0f },
    { "1/4 dotted", 2.6666667f },
    { "1/2", 2.0f },
    { "1/1 triplet", 1.5f },
    { "1/2 dotted", 1.3333334f },
    { "1/1", 1.0f },
    { "2/1 triplet", 0.75f },
    { "1/1 dotted", 0.6666667f },
};
inline constexpr std::span<TParamEntry const> kShortDelayNotes(kDelayNotes, 14);

// The scale of the length in whole notes, which a host may automate instead of note and deviation
inline constexpr std::initializer_list<TParamPoint> kDelayLengths = {
    { 0, 1.0f / 36.0f }, { 100, 1.0f / 24.0f }, { 200, 0.046875f }, { 300, 1.0f / 16.0f }, { 400, 1.0f / 12.0f },
    { 500, 0.09375f }, { 600, 1.0f / 8.0f }, { 700, 1.0f / 6.0f }, { 800, 0.1875f }, { 900, 1.0f / 4.0f },
    { 1000, 1.0f / 3.0f }, { 1100, 0.375f }, { 1200, 1.0f / 2.0f }, { 1300, 2.0f / 3.0f }, { 1400, 3.0f / 4.0f },
    { 1500, 1.0f }, { 1600, 4.0f / 3.0f }, { 1700, 1.5f }, { 1800, 2.25f }
};
inline constexpr std::initializer_list<TParamPoint> kShortDelayLengths = {
    { 0, 1.0f / 36.0f }, { 100, 1.0f / 24.0f }, { 200, 0.046875f }, { 300, 1.0f / 16.0f }, { 400, 1.0f / 12.0f },
    { 500, 0.09375f }, { 600, 1.0f / 8.0f }, { 700, 1.0f / 6.0f }, { 800, 0.1875f }, { 900, 1.0f / 4.0f },
    { 1000, 1.0f / 3.0f }, { 1100, 0.375f }, { 1200, 1.0f / 2.0f }, { 1300, 2.0f / 3.0f }, { 1400, 3.0f / 4.0f },
    { 1500, 1.125f }
};

inline constexpr int kNoteMenu = CCTRLController::kFlagPlayedChoice;

// Buttons that halve and double the time
inline constexpr int kTimeButton = CCTRLController::kFlagNotSaved | CCTRLController::kFlagTakenOver;
inline constexpr TParamEntry kHalve[] = { { "Halve" }, { "Halve" } }, kDouble[] = { { "Double" }, { "Double" } };
}
