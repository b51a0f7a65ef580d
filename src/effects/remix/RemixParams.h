#pragma once
#include "params/CTRLController.h"
#include "params/ParamTable.h"

// The parameters of Tumble FX: those of the engine, the surface that people perform on, and the effects as the surface
// plays them. Saved settings and automation store these numbers.
enum ERemixParam : int {
    kTapeDelayRate = 27,
    kRepeatRate = 30,
    kTapeStopRate = 32,
    kReverseRate = 43,
    kScratcherRate = 49,
    kOrbitMode = 54,
    kFilterDrive,
    kBeatRatio = 60,

    kReset = 1000,
    kEffectL,
    kLockL,
    kPadLX,
    kPadLY,
    kPadLZ,
    kEffectR,
    kLockR,
    kPadRX,
    kPadRY,
    kPadRZ,
    kVertical1,
    kVertical1Z,
    kVertical2,
    kVertical2Z,
    kHorizontal1,
    kHorizontal1Z,
    kHorizontal2,
    kHorizontal2Z,
    kHorizontal3,
    kHorizontal3Z,
    kMotionL,
    kMotionR,
    kMotionX,
    kMotionY,

    kPadEffects = 2001,   // of each pad effect: X, Y, touch
    kFaderEffects = 2019, // of each fader effect: position, touch

    kReverseL = 3000,
    kReverseR,
    kScratchL,
    kScratchR,
    kTapeStopL,
    kTapeStopR,
    kRepeaterGrid,
    kWobbleGrid,
    kDelayGrid,
    kGaterGrid,

    kTransport = 4101,
    kNumRemixParams
};

// Touches are what no setting keeps
constexpr int kFlagTouch = CCTRLController::kFlagPlayedChoice;
constexpr bool IsTouch(long lIndex)
{
    return lIndex >= kPadEffects && lIndex < kFaderEffects + 10 &&
           (lIndex < kFaderEffects ? (lIndex - kPadEffects) % 3 == 2 : (lIndex - kFaderEffects) % 2 == 1);
}

// Effects that pads and faders switch
constexpr bool IsPlayedSwitch(long lIndex)
{
    for (long l : { 1, 4, 10, 16, 24, 28, 31, 33, 36, 41, 44, 46 })
        if (l == lIndex)
            return true;
    return false;
}

extern std::span<TParamRow const> const kRemixParams; // all but the menus of notes
