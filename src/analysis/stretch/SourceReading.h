#pragma once
#include <cstdint>

inline namespace vxdsp {

class CAudioDataProvider;

void SilenceChannels(float** ppTo, unsigned uChannels, unsigned uFrames);
// Fills every channel: silence before the start and behind the end, and channels that the source lacks repeat its last
// one. Answers a transient that the source reports, or -1.
int64_t ReadSource(CAudioDataProvider& source, float** ppTo, unsigned uChannels, int64_t iStart, unsigned uFrames);
}
