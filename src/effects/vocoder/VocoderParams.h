/*
 * Tables of the choices for parameters, whose entries hold a text and, where given, a value and a
 * shorter text.
 */
#pragma once
#include "params/ParamTable.h"

inline namespace vxdsp {

// Choices that the plug-ins of the vocoder family share

inline constexpr TParamEntry kOnOff[] = { { "Off" }, { "On" } };
inline constexpr TParamEntry kLfoWaves[] = {
    { "Triangle" }, { "Saw Down" }, { "Saw Up" }, { "Square 1" }, { "Square 2" }, { "Sample & Hold", 5, "S/H" },
    { "Lag Sample & Hold", 6, "Lag S/H" }, { "Sine" }
};
// The values run against the list order: LP comes first but carries 1.
inline constexpr TParamEntry kLowBandModes[] = { { "LP", 1 }, { "BP", 0 } };
inline constexpr TParamEntry kHighBandModes[] = { { "HP", 1 }, { "BP", 0 } };
inline constexpr TParamEntry kStereoModes[] = { { "Mono/Stereo", 0, "m/s" }, { "Stereo/Stereo", 1, "s/s" } };
inline constexpr TParamEntry kOutModes[] = { { " Voc  " }, { " Syn  " }, { " Ana  " } };
}
