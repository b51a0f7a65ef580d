#pragma once
#include "params/CTRLController.h"
#include "params/ParamTable.h"

inline namespace vxdsp {

// The parameters of Tumble FX: those of the engine, the surface that people perform on, and the effects as the surface
// plays them. Saved settings and automation store these numbers.
namespace Tumble {
enum ERemixParam : int {
    kFilterOn = 1, kFilterCutoff, kFilterQ, kGaterOn, kGaterRate, kGaterDepth, kGaterPulsewidth, kGaterNoiseLevel,
    kGaterNoiseCutoff, kFlangerOn, kFlangerFrequency, kFlangerDepth, kFlangerRate, kFlangerMix, kFlangerFeedback,
    kPhaserOn, kPhaserRate, kPhaserFeedback, kPhaserMix, kBitcrusherOn, kBitcrusherCrush, kBitcrusherCutoff,
    kBitcrusherQ, kTapeDelayOn, kTapeDelayFeedback, kTapeDelayLevel, kTapeDelayRate, kRepeaterOn, kRepeatMix,
    kRepeatRate, kTapeStopOn, kTapeStopRate, kFreezeReverbOn, kFreezeReverbMix, kFreezeReverbTime, kAutofilterOn,
    kAutofilterCutoff, kAutofilterQ, kAutofilterRate, kAutofilterDepth, kReverseOn, kReverseMix, kReverseRate,
    kDownsamplerOn, kDownsamplerFrequency, kScratcherOn, kScratcherMix, kScratcherSlope, kScratcherRate,
    kReverbTone, kDownsamplerMode, kFilterMode, kGaterNoise, kOrbitMode, kFilterDrive, kEngineBeatRatio, kUnused1,
    kUnused2, kUnused3, kBeatRatio, kReset = 1000, kEffectL, kLockL, kPadLX, kPadLY, kPadLZ, kEffectR, kLockR,
    kPadRX, kPadRY, kPadRZ, kVertical1, kVertical1Z, kVertical2, kVertical2Z, kHorizontal1, kHorizontal1Z,
    kHorizontal2, kHorizontal2Z, kHorizontal3, kHorizontal3Z, kMotionL, kMotionR, kMotionX, kMotionY,
    kPlayedFilterCutoff = 2001, kPlayedFilterResonance, kPlayedFilterOn, kPlayedWobbleRate, kPlayedWobbleDepth,
    kPlayedWobbleOn, kPlayedOrbitRate, kPlayedOrbitDepth, kPlayedOrbitOn, kPlayedRepeaterRate, kPlayedRepeaterMix,
    kPlayedRepeaterOn, kPlayedReverbTime, kPlayedReverbMix, kPlayedReverbOn, kPlayedDelayRate,
    kPlayedDelayFeedback, kPlayedDelayOn, kPlayedGaterRate, kPlayedGaterOn, kPlayedDownsamplerFrequency,
    kPlayedDownsamplerOn, kPlayedReverseRate, kPlayedReverseOn, kPlayedScratcherRate, kPlayedScratcherOn,
    kPlayedTapeStopSpeed, kPlayedTapeStopOn, kReverseL = 3000, kReverseR, kScratchL, kScratchR, kTapeStopL,
    kTapeStopR, kRepeaterGrid, kWobbleGrid, kDelayGrid, kGaterGrid,
    kTransport = 4101, kNumRemixParams
};
inline constexpr int kPadEffects = kPlayedFilterCutoff; // of each pad effect: X, Y, touch
inline constexpr int kFaderEffects = kPlayedGaterRate;  // of each fader effect: position, touch

// Settings don't keep touches
constexpr int kFlagTouch = CCTRLController::kFlagPlayedChoice;
constexpr bool IsTouch(long lIndex)
{
    return lIndex >= kPadEffects && lIndex < kFaderEffects + 10 &&
           (lIndex < kFaderEffects ? (lIndex - kPadEffects) % 3 == 2 : (lIndex - kFaderEffects) % 2 == 1);
}

// Effects that pads and faders switch
constexpr bool IsPlayedSwitch(long lIndex)
{
    for (long l : { kFilterOn, kGaterOn, kFlangerOn, kPhaserOn, kTapeDelayOn, kRepeaterOn, kTapeStopOn, kFreezeReverbOn,
                    kAutofilterOn, kReverseOn, kDownsamplerOn, kScratcherOn })
        if (l == lIndex)
            return true;
    return false;
}
} // namespace Tumble

extern std::span<TParamRow const> const kRemixParams; // all but those of CLiveRemixerShell::AddNoteMenus
}
