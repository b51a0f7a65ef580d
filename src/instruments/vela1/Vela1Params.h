/*
 * Numbers a synthesizer's controls from 1 to 39 for its table, menus and sound settings.
 */
#pragma once

inline namespace vxdsp {

// Settings and automation store these numbers
namespace Vela1Param {
enum EVela1Param : int {
    kTune = 1, kGlide, kOscMix, kDrive, kModEnvTime, kModEnvVelMin, kModEnvVelMax, kResonance, kRelease, kAttack,
    kCutoff, kDecay, kSustain, kBlank, kADSRVelMin, kADSRVelMax, kWaveform, kSubOscWave, kOctave, kFilterMode,
    kKeyFollow, kAmpMode, kAmpVelMin, kAmpVelMax, kModEnvDestination, kLFODestination, kLFOWave, kLFOWheelMin,
    kLFOWheelMax, kAnalog, kPBRangeUp, kOutLevel, kVoices, kChorus, kRate, kPBRangeDown, kMIDIMode, kFilterBoost,
    // A new id goes between these two, so that no stored number shifts.
    kPage, kNumParams
};
} // namespace Vela1Param
}
