#pragma once
#include "platform/Lanes.h"
#include "quasar/Types.h"
#include <algorithm>
#include <cstring>

namespace QuasarAudioLib2 {

// Where a block reads a sample: places between its frames, at a speed that may change
struct SamplePath
{
    double m_dPlace = 0.0;
    float m_fStep = 1.0f; // frames of the sample for each frame of output; below 0: backwards
    float m_fBend = 0.0f; // by which the step changes with each frame of output

    double At(int i) const // after i frames of output
    {
        return m_dPlace + double(i) * (double(m_fStep) + 0.5 * double(i - 1) * double(m_fBend));
    }
};

// A loop: behind its last frame comes its first one
struct SampleSeam
{
    int m_iStart = 0, m_iEnd = 0; // frames; the end at 0: there is no loop
};

// Reads one channel of a sample, eight frames at a time, with linear interpolation: stored sounds have been tuned by
// ear with the treble that this takes and the overtones that it adds. Places outside are read as the nearest frame, so
// callers may ask for more values than they use.
class SampleReader
{
public:
    // Frames 0 to iLast + 1 are there
    SampleReader(const short* pFrames, int iLast, SamplePath const& path, SampleSeam const& seam = {})
        : m_pFrames(pFrames), m_vLast(Splat(iLast)), m_vLoopLast(Splat(seam.m_iEnd - 1)),
          m_vLoopFirst(Splat8(float(pFrames[seam.m_iStart]))), m_vFirst(Splat(int(path.m_dPlace))),
          m_vFraction(Splat8(float(path.m_dPlace - double(int(path.m_dPlace))))), m_vStep(Splat8(path.m_fStep)),
          m_vHalfBend(Splat8(0.5f * path.m_fBend))
    {}

    struct Places
    {
        TInt8 m_vFrames;
        TFloat8 m_vBetween; // 0 to 1
    };
    Places PlacesAt(int i) const // of output frames i to i + 7
    {
        const TFloat8 v = kCountTo8 + Splat8(float(i - 1));
        const TFloat8 vPlace = m_vFraction + v * (m_vStep + (v - 1.0f) * m_vHalfBend);
        const TInt8 vWhole = __builtin_convertvector(vPlace, TInt8);
        const TFloat8 vRounded = __builtin_convertvector(vWhole, TFloat8);
        const TInt8 vBelow = vRounded > vPlace; // -1 where rounding went up
        return { m_vFirst + vWhole + vBelow, vPlace - vRounded - __builtin_convertvector(vBelow, TFloat8) };
    }

    TFloat8 Read(Places const& places) const
    {
        const TInt8 vFrames = places.m_vFrames < 0 ? Splat(0) : places.m_vFrames > m_vLast ? m_vLast : places.m_vFrames;
        TInt8 vPairs;
        for (int k = 0; k < 8; ++k) {
            int32_t iPair;
            std::memcpy(&iPair, m_pFrames + vFrames[k], sizeof iPair);
            vPairs[k] = iPair;
        }
        const TFloat8 vHere = __builtin_convertvector((vPairs << 16) >> 16, TFloat8);
        const TFloat8 vBehind = __builtin_convertvector(vPairs >> 16, TFloat8);
        const TFloat8 vNext = places.m_vFrames == m_vLoopLast ? m_vLoopFirst : vBehind;
        // Twelve bits; when all are set, only the next frame counts
        const TInt8 vBits = __builtin_convertvector(places.m_vBetween * 4096.0f, TInt8);
        const TFloat8 vWeight = __builtin_convertvector(vBits > 4095 ? Splat(4095) : vBits, TFloat8) * (1.0f / 4095.0f);
        return vHere + vWeight * (vNext - vHere);
    }

private:
    static TInt8 Splat(int i) { return TInt8{ i, i, i, i, i, i, i, i }; }

    const short* m_pFrames;
    const TInt8 m_vLast, m_vLoopLast;
    const TFloat8 m_vLoopFirst;
    const TInt8 m_vFirst;
    const TFloat8 m_vFraction, m_vStep, m_vHalfBend;
};
}
