#pragma once
#include "effects/reverb/roomsimulator/RoomSettings.h"
#include <cstdint>
#include <span>

inline namespace vxdsp {

// Every output hears all loops, each upright or inverted. Outputs with different patterns of signs sound wide.

std::span<const uint8_t> DiscorValues(long lInputs, ERoomMode eMode); // those that can be chosen, the silent one last
float PatternSign(long lLoops, int iPattern, long lLoop);             // -1, 0 or 1
float EnhancedSign(long lOutput, long lLoop);
// Gain of a loop that brings the outputs of a pair closer together or further apart (fCorrelation 0.5 to -0.5).
// bSameSign: both outputs play the loop with the same sign.
float CorrelationGain(float fCorrelation, bool bSameSign);
}
