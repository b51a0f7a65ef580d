#pragma once
#include "framework/PlugInShell.h"

// Stereo and surround, with a mono side chain on a second input bus
inline constexpr tIOConfig kSurroundSynthLayouts[] = {
    { 8, 2, { 0, 1 }, 1, { 2 } },  { 15, 2, { 0, 1 }, 1, { 3 } }, { 21, 2, { 0, 1 }, 1, { 4 } },
    { 27, 2, { 0, 1 }, 1, { 5 } }, { 33, 2, { 0, 1 }, 1, { 6 } }, { 39, 2, { 0, 1 }, 1, { 9 } },
    { 45, 2, { 0, 1 }, 1, { 8 } }, { 51, 2, { 0, 1 }, 1, { 7 } },
};
inline constexpr tIOConfig const* kSurroundSynthLayoutList[] = {
    &kSurroundSynthLayouts[0], &kSurroundSynthLayouts[1], &kSurroundSynthLayouts[2],
    &kSurroundSynthLayouts[3], &kSurroundSynthLayouts[4], &kSurroundSynthLayouts[5],
    &kSurroundSynthLayouts[6], &kSurroundSynthLayouts[7], nullptr
};
