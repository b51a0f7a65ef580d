#pragma once
#include "platform/Lanes.h"

// The highest value of each lWindow neighbours: p[i] becomes the maximum of p[i] to p[i + lWindow - 1] for the first lCount.
// Windows that double in length get there in a few passes. Touches up to 7 values behind p[lCount + lWindow - 2].
inline void MaxWindow(float* p, long lCount, long lWindow)
{
    const auto pass = [p](long lDistance, long lValues) {
        for (long i = 0; i < lValues; i += 8) {
            const TFloat8 a = Load8(p + i), b = Load8(p + i + lDistance);
            Store8(p + i, a > b ? a : b);
        }
    };
    long lDone = 1;
    for (; 2 * lDone <= lWindow; lDone *= 2)
        pass(lDone, lCount + lWindow - 2 * lDone);
    if (lDone < lWindow)
        pass(lWindow - lDone, lCount);
}
