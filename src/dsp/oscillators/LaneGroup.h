#pragma once
#include "platform/Lanes.h"
#include <cmath>

inline namespace vxdsp {

// A group's voices lie side by side in buffers of four floats per frame. Calls render(write), where write(p, v) writes
// one frame or two; lanes without a voice stay as they are.
template <class F> inline void WriteLanes(long lVoices, F&& render)
{
    struct TAll
    {
        void operator()(float* p, TFloat4 v) const { Store4(p, v); }
        void operator()(float* p, TFloat8 v) const { Store8(p, v); }
    };
    struct TUsed
    {
        void operator()(float* p, TFloat4 v) const { Store4(p, m_vi ? v : Load4(p)); }
        void operator()(float* p, TFloat8 v) const
        {
            Store8(p, TInt8(Join8(TFloat4(m_vi), TFloat4(m_vi))) ? v : Load8(p));
        }
        TInt4 m_vi;
    };
    if (lVoices >= 4)
        return render(TAll{});
    render(TUsed{ TInt4{ 0, 1, 2, 3 } < int32_t(lVoices) });
}

inline bool AnyLane(TInt4 vi)
{
    typedef int64_t TLong2 __attribute__((vector_size(16)));
    const auto vl = TLong2(vi);
    return (vl[0] | vl[1]) != 0;
}
inline bool AnyLane(TInt8 vi) { return AnyNegative8(TFloat8(vi)); }

// Phases and steps in cycles as integers, where 2^32 is a cycle: they wrap by themselves and never drift. At 48 kHz a
// step is off by less than 0.00002 Hz, as a pitch in single precision is.
inline uint32_t PhaseToInt(double dCycles) { return uint32_t(int64_t(dCycles * 0x1p32)); }
// For steps from 0 to below 0.5
inline TUInt4 StepsToInt4(TFloat4 vSteps) { return TUInt4(__builtin_convertvector(vSteps * 0x1p32f + 0.4999f, TInt4)); }
// As a float from -1 to 1; a cycle is 2
inline float PhaseToFloat(uint32_t u) { return float(int32_t(u)) * 0x1p-31f; }
inline TFloat4 PhaseToFloat(TUInt4 vu) { return __builtin_convertvector(TInt4(vu), TFloat4) * 0x1p-31f; }

// The phase after lFrames frames, 0 to below 1 for any input
inline double AdvancePhase(double dPhase, float fStep = 0.0f, long lFrames = 0)
{
    double d = dPhase + double(fStep) * double(lFrames);
    d -= std::floor(d);
    return d >= 0.0 && d < 1.0 ? d : 0.0;
}
}
