#pragma once
#include "framework/LayoutList.h"

inline namespace vxdsp {

// Stereo and surround, with a mono side chain on a second input bus
inline constexpr tIOConfig kSurroundSynthLayouts[] = {
    { 8, 2, { kBusNone, kBusMono }, 1, { kBusStereo } }, { 15, 2, { kBusNone, kBusMono }, 1, { kBusQuad } },
    { 21, 2, { kBusNone, kBusMono }, 1, { kBusLCRS } },  { 27, 2, { kBusNone, kBusMono }, 1, { kBus51 } },
    { 33, 2, { kBusNone, kBusMono }, 1, { kBus61 } },    { 39, 2, { kBusNone, kBusMono }, 1, { kBus71 } },
    { 45, 2, { kBusNone, kBusMono }, 1, { kBusSDDS } },  { 51, 2, { kBusNone, kBusMono }, 1, { kBus71Legacy } },
};
}
