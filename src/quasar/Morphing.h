#pragma once

inline namespace vxdsp {

// Numbers of the menus "Morph" and "Morph Lin Mode", which the engine and the preset share. Both are stored: never
// renumber.
enum MorphMode : int { kXFadeLine, kMorphLine, kXFadePad, kMorphPad, kMorphElementsLine, kMorphElementsPad };
enum MorphLine : int { kLineAToB, kLineCToD, kLineAToD }; // which sources a line joins
}
