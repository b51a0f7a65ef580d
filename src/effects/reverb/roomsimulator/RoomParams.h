#pragma once
#include "effects/reverb/roomsimulator/RoomLayout.h"
#include "effects/reverb/roomsimulator/RoomSettings.h"
#include <span>

inline namespace vxdsp {

// Saved settings and automation know these numbers
namespace Room {
enum ERoomParam : int {
    kDryLevel = 1,
    kReverbLevel,
    kReverbDelay,
    kReverbTime,
    kLowFactor,
    kHighFactor,
    kRoomSize,
    kDensity,
    kFreeze,
    kClear,
    kAdd,
    kFirstDelay,
    kFirstLevel,
    kFirstSpread,
    kInternalFs,
    kLowCrossover,
    kHighCrossover,
    kModel,
    kMode,
    kEnhance,
    kBassGain,
    kBassEdge,
    kSubsonic,
    kHighCut,
    kPage,
    kConverters,
    kDrive,
    kLayoutID,
    kMacros,
    kMacroFirstDelay,
    kMacroDelay,
    kMacroHighCut,
    kMacroDryLevel,
    kMacroFirstLevel,
    kMacroLevel,
    kMacroLevelHeights,
    kShowMatrix = 44,
    kVariRate,
    kOutputs = 118,
    kInputs = 342,
    kNumRoomParams = 447
};

// Each block of outputs has its own parameters, and so has each block of inputs
enum ERoomOutputParam : int {
    kOutHeading, kOutDryLevel, kOutDrySource = 3, kOutFirstLevel, kOutFirstInverted, kOutFirstDelay, kOutFirstSpread,
    kOutFirstSource, kOutLevel, kOutDelay, kOutHighCut, kOutCorrelation,
    kOutPatterns,                                       // two each for the three modes of the YardStick and for the QRS
    kNumOutputParams = 28
};
enum ERoomInputParam : int {
    kInHeading, kInLevel, kInDelay, kInHighCut,
    kInRoomInput,                                       // one each for the three modes of the YardStick and for the QRS
    kNumInputParams = 13
};
inline constexpr int kMute = -100; // dB

constexpr int OutputParam(size_t uBlock, int iParam) { return kOutputs + kNumOutputParams * int(uBlock) + iParam; }
constexpr int InputParam(size_t uBlock, int iParam) { return kInputs + kNumInputParams * int(uBlock) + iParam; }
// Each mode has menus of its own: their index among the four
constexpr int MenuOf(ERoomMode eMode) { return eMode == kRoomQRS ? 3 : int(eMode) - 1; }
} // namespace Room

// Turn values, indexed by parameter, into the engine's settings
ERoomMode RoomMode(float fModel, float fMode);
TRoomSettings MakeRoomSettings(std::span<const float, Room::kNumRoomParams> values, std::span<const TRoomBlock> inputs,
                               std::span<const TRoomBlock> outputs);
}
