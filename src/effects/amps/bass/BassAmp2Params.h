#pragma once
#include "params/ParamTable.h"

inline namespace vxdsp {

// Settings and automation store these numbers
namespace BassAmp2 {
enum EBassAmp2Param : int {
    kDI = 1, kDIGain, kDIHighCut, kDIToneOn, kDITone,
    kInput, kPreGain, kChannel, kBright,
    kMainKnobs, kGain, kToneOn, kBass, kLow, kMids, kMidRange, kTreble, kHigh, kPreampTrim, kPowerTrim, kMaster,
    kOutTrim, kToCabinet,
    kCompLabel, kComp, kCompAmount, kCompAttack, kCompGain,
    kEQLabel, kEQ, kEQPosition, kEQType, kGraphic, kParametric = kGraphic + 7,
    kSelectors = 46, kModel, kAmp, kSpeaker, kMicrophone, kPositionX, kPositionZ = 53,
    kGainReduction = 59, kOutputLabel = 63, kMix, kOutput, kPage, kCompensation, kNumParams
};
// Entries of menus. An amplifier's second channel has the next number.
enum EAmp : int { kModernAmp = 1, kClassicAmp = 3, kFlipTopAmp = 5 };
enum ESpeaker : int {
    kModern15, kModern10, kModern6, kModernDistant, kClassic8x10, kFlipTop1x15, kPowerAmpOut, kPreAmpOut
};
} // namespace BassAmp2

std::span<TParamRow const> BassAmp2Params();
std::span<TParamRow const> BassAmp2HostParams(bool bFull); // those that differ between desktop and mobile hosts
}
