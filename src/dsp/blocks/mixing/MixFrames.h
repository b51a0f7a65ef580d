#pragma once
#include "platform/Lanes.h"
#include <span>

inline namespace vxdsp {

// One input of a mix. m_pGains: one row for each output, with the gain at the start of every control block and at the
// end of the last one.
struct TMixInput
{
    const float *m_pIn, *m_pGains;
};

// Where the frames lie, alike in all buffers
struct TMixFrames
{
    long m_lFirst, m_lStride; // in floats
    long m_lFrames, m_lBlock; // m_lBlock: length of a control block; the last one may be shorter
};

// Mixes inputs into one to eight outputs, where fImpose times the old content stays. The outputs may be inputs. lRow:
// distance between an input's rows of gains. bStill: the gains don't change, and the rows need none for the end.
void MixFrames(std::span<const TMixInput> inputs, long lRow, std::span<float* const> outputs, const TMixFrames& frames,
               float fImpose, bool bStill);

// Up to eight floats of any distance
inline TFloat8 LoadSome(const float* p, long lStride, long lCount)
{
    if (lCount == 8)
        return lStride == 1 ? Load8(p) : TFloat8{ p[0],           p[lStride],     p[2 * lStride], p[3 * lStride],
                                                  p[4 * lStride], p[5 * lStride], p[6 * lStride], p[7 * lStride] };
    TFloat8 v = {};
#pragma GCC unroll 8 // otherwise the compiler takes the way through memory
    for (long i = 0; i < 8; ++i)
        if (i < lCount)
            v[i] = p[i * lStride];
    return v;
}
}
