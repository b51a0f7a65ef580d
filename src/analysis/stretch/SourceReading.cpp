/*
 * Reads a block from a source at a position that may be negative, and fills the channels that the
 * source doesn't have.
 */
#include "analysis/stretch/SourceReading.h"
#include "analysis/stretch/AudioDataProvider.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr unsigned kMaxChannels = 128;

void SilenceChannels(float** ppTo, unsigned uChannels, unsigned uFrames)
{
    for (unsigned c = 0; c < uChannels; ++c)
        Vec::Clear(ppTo[c], uFrames);
}

int64_t ReadSource(CAudioDataProvider& source, float** ppTo, unsigned uChannels, int64_t iStart, unsigned uFrames)
{
    static constexpr unsigned kNoTransient = ~0u;
    unsigned uTransient = kNoTransient;
    const unsigned uOwn = std::min(source.numChannels(), std::min(uChannels, kMaxChannels));
    // From -100 on, a block of 256 gets 100 silent frames and 156 read from frame 0.
    const unsigned uBefore = iStart < 0 ? unsigned(std::min<int64_t>(uFrames, -iStart)) : 0;
    const int64_t iFrom = std::max<int64_t>(iStart, 0);
    SilenceChannels(ppTo, uChannels, uBefore);
    float* apTo[kMaxChannels];
    for (unsigned c = 0; c < uOwn; ++c)
        apTo[c] = ppTo[c] + uBefore;
    const unsigned n = uFrames - uBefore;
    if (!uOwn || iFrom >= int64_t(source.numFrames()))
        SilenceChannels(ppTo, uChannels, uFrames);
    else if (n)
        source.read(apTo, uOwn, unsigned(iFrom), n, false, false, &uTransient);
    // Without channels of its own the source has no last one to repeat, and uOwn - 1 would wrap
    // around; all is silent by then.
    for (unsigned c = uOwn; uOwn && c < uChannels; ++c)
        Vec::Copy(ppTo[uOwn - 1], ppTo[c], uFrames);
    return uTransient == kNoTransient ? -1 : int64_t(uTransient);
}
}
