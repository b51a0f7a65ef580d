#pragma once
#include "framework/LayoutList.h"

// Stereo and surround, with a mono side chain on a second input bus
inline constexpr tIOConfig kSurroundSynthLayouts[] = {
    { 8, 2, { 0, 1 }, 1, { 2 } },  { 15, 2, { 0, 1 }, 1, { 3 } }, { 21, 2, { 0, 1 }, 1, { 4 } },
    { 27, 2, { 0, 1 }, 1, { 5 } }, { 33, 2, { 0, 1 }, 1, { 6 } }, { 39, 2, { 0, 1 }, 1, { 9 } },
    { 45, 2, { 0, 1 }, 1, { 8 } }, { 51, 2, { 0, 1 }, 1, { 7 } },
};
