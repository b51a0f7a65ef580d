#pragma once
#include "effects/amps/ChainStage.h"

inline namespace vxdsp {

// A direct-injection box: tone positions from 1 to 6, all others are flat, and a treble cut. pStages: seven stages, all
// of them off. Stage kDIBoxGainStage is always on afterwards, so that callers can put a gain into it.
constexpr int kDIBoxStages = 7, kDIBoxGainStage = 2;
void VoiceDIBox(long lTone, bool bHighCut, TChainStage* pStages);
}
