#pragma once

inline namespace vxdsp {

// By path: front allpass, first delay, back allpass, second delay (ms)
extern const double kTankDelays[8][4];
}
