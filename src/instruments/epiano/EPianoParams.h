/*
 * Gives the electric piano's parameters the numbers by which tables, controllers and the engine
 * switch address them, counting up from 1 without gaps; new ones belong directly before
 * kNumParams, which stays one above the last, now 42.
 */
#pragma once

inline namespace vxdsp {

// Settings and automation store these numbers
namespace EPianoParam {
enum EPianoParam : int {
    kModel = 1,
    kDecay,
    kRelease,
    kBell,
    kDamper,
    kLowerStretch,
    kUpperStretch,
    kStereo,
    kVoices,
    kTune,
    kWarmth,
    kTreble,
    kBass,
    kDriveGain,
    kDriveTone,
    kPhaserRate,
    kPhaserColor,
    kPhaserStereo,
    kTremoloRate,
    kTremoloDepth,
    kTremoloStereo,
    kChorusIntensity,
    kView,
    kVolume,
    kBendDown,
    kBendUp,
    kChorusRate,
    kSoftDelay,
    kHardDelay,
    kMidiMode,
    kEQ,
    kDrive,
    kPhaser,
    kTremolo,
    kChorus,
    kBassBoost,
    kPhaserSync,
    kTremoloSync,
    kDriveMode,
    kFix,
    kPage,
    kNumParams
};
} // namespace EPianoParam
}
