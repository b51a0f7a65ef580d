#pragma once
#include "effects/amps/ChainStage.h"

// A direct-injection box: tone positions from 1 to 6, all others are flat, and a cut of the treble. Sets seven stages
// that are off; the gain belongs to one that is always on.
constexpr int kDIBoxStages = 7, kDIBoxGainStage = 2;
void VoiceDIBox(long lTone, bool bHighCut, TChainStage* pStages);
