#pragma once
#include "platform/LaneLimits.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

// A sliding maximum: for the first lCount values p[i] becomes the highest of p[i] to p[i + lWindow - 1]. Windows that
// double in length get there in a few passes. Touches up to 7 values behind p[lCount + lWindow - 2].
inline void MaxWindow(float* p, long lCount, long lWindow)
{
    if (lCount <= 0)
        return;
    const auto higher = [](float a, float b) { return a > b ? a : b; };
    if (2 * lCount <= lWindow) { // most values are in all windows
        float fHighest = p[lCount - 1] = Vec::MaxValue(p + lCount - 1, Vec::TLen(lWindow - lCount + 1));
        for (long i = lCount - 1; i-- > 0;)
            p[i] = higher(p[i], p[i + 1]);
        for (long i = 1; i < lCount; ++i) {
            fHighest = higher(fHighest, p[lWindow - 1 + i]);
            p[i] = higher(p[i], fHighest);
        }
        return;
    }
    const auto pass = [p](long lDistance, long lValues) {
        for (long i = 0; i < lValues; i += 8)
            Store8(p + i, Max8(Load8(p + i), Load8(p + i + lDistance)));
    };
    long lDone = 1;
    for (; 2 * lDone <= lWindow; lDone *= 2)
        pass(lDone, lCount + lWindow - 2 * lDone);
    if (lDone < lWindow)
        pass(lWindow - lDone, lCount);
}
}
