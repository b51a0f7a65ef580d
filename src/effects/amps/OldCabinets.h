#pragma once
#include "effects/amps/CabinetFile.h"

inline namespace vxdsp {

// The cabinets of the older amplifiers, at their centre and beside it, with a dynamic (1) or a condenser microphone
// (2). They take a few milliseconds to make. False: there is none of that number.
bool MakeOldCabinet(long lCabinet, long lMicrophone, bool bBass, float fFs, TCabinetResponses& responses);

std::vector<float> CabinetAtRate(std::vector<float> v, float fFrom, float fTo);
}
