#pragma once
#include "params/CTRLController.h"
#include "params/ParamTable.h"

inline namespace vxdsp {

// The curves of CWaveShaper as menus offer them. The last entry has never had a name; it counts as "Off".
inline constexpr TParamEntry kWaveShaperTypes[] = {
    { "Off" }, { "Tanh" }, { "Sine" }, { "LinCube" }, { "Tube" }, { "Sine2" }, { "Squared" }, { "Diode" }, { "5thSoftClip" },
    { "9thSoftClip" }, { "13thSoftClip" }, { "Zest Tube" }, { "Zest Mech" }, { "Zest Bit" }, { "Zest Bit 2" }, { "Linear" },
    { "Overdrive" }, { "VariKnee" }, { "", -1 },
};

// Twice the sample rate as a switch: the value is the factor
inline constexpr TParamMore kOversamplingSwitch = { .flags = CCTRLController::kFlagSwitch,
                                                    .softMute = true,
                                                    .menu = { { "Off", 1 }, { "On", 2 } } };
}
