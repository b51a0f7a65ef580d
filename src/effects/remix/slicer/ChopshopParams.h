#pragma once
#include "effects/remix/slicer/SliceHandler.h"

inline namespace vxdsp {

class ChopshopShell;

namespace Chopshop {
// Saved settings and automation store these numbers
enum EParam : int {
    kPatternHeading = 1, kSlot, kAction, kLibrary, kPrevious, kNext,
    kFXHeading = 100, kMix, kDeclick, kLength, kBypassBelow,
    kSnapOutput = 201, kSnapInput, kSnapSpeed, kSnapFilter, kSnapFilterSlope, kSnapPan, kSnapPanSlope,
    kView = 301, kNumSavedParams,
    kSlicesHeading = 10001, kNumSlices, kFirstOfSlices = 10004, // behind the heading of the first group
    kNumParams = 10466                                          // with room for filter and pan
};

// Each value of the slices has a heading and a parameter for every slice
inline int ControlOf(int iParam, int iSlice) { return kFirstOfSlices + iParam * (kMaxSlices + 1) + iSlice; }
inline bool IsOfSlice(long lIndex)
{
    return lIndex >= kFirstOfSlices && lIndex < ControlOf(SliceHandler::NumParams, 0) - 1 &&
           (lIndex - kFirstOfSlices) % (kMaxSlices + 1) < kMaxSlices;
}
inline SliceHandler::Param ParamOf(long lIndex)
{
    return SliceHandler::Param((lIndex - kFirstOfSlices) / (kMaxSlices + 1));
}
inline int SliceOf(long lIndex) { return int((lIndex - kFirstOfSlices) % (kMaxSlices + 1)); }

constexpr long kLeastApart = 32; // positions of two slices' "Output Beat"

// Parameters that every pattern has of its own. OwnParam numbers them from 0 on.
inline bool IsOwnParam(long lIndex)
{
    return lIndex == kDeclick || lIndex == kLength || lIndex == kNumSlices || IsOfSlice(lIndex);
}
// OwnParam also numbers kLibrary: the choice of a pattern from the library replaces all others, and travels with them
constexpr size_t kNumOwnParams = 4 + SliceHandler::NumParams * (kMaxSlices + 1);
inline size_t OwnParam(long lIndex)
{
    return lIndex == kDeclick     ? 0
           : lIndex == kLength    ? 1
           : lIndex == kNumSlices ? 2
           : lIndex == kLibrary   ? 3
                                  : size_t(4 + lIndex - kFirstOfSlices);
}
inline long IndexOfOwnParam(size_t u)
{
    constexpr long kOthers[] = { kDeclick, kLength, kNumSlices, kLibrary };
    return u < 4 ? kOthers[u] : long(kFirstOfSlices + u - 4);
}

void AddSliceParams(ChopshopShell& shell); // all but kPatternHeading to kNext
}
}
