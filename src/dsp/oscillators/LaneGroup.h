#pragma once
#include "platform/Lanes.h"
#include <cmath>

// A group's voices lie side by side in buffers of four floats per frame; lanes without a voice stay as they are.
class CLaneWriter
{
public:
    explicit CLaneWriter(long lVoices) : m_viUsed(TInt4{ 0, 1, 2, 3 } < int32_t(lVoices)) {}
    void operator()(float* p, TFloat4 v) const { Store4(p, m_viUsed ? v : Load4(p)); }

private:
    TInt4 m_viUsed;
};

// Phases and steps in cycles as integers, where 2^32 is a cycle
inline int32_t PhaseToInt(double dCycles) { return int32_t(uint32_t(int64_t(dCycles * 0x1p32))); }
inline TInt4 StepsToInt4(TFloat4 vSteps) { return __builtin_convertvector(Min4(Max4(vSteps, TFloat4{}), Splat4(0.4999f)) * 0x1p32f, TInt4); }

// The phase after some frames, from 0 to below 1 whatever comes in
inline double AdvancePhase(double dPhase, float fStep = 0.0f, long lFrames = 0)
{
    double d = dPhase + double(fStep) * double(lFrames);
    d -= std::floor(d);
    return d >= 0.0 && d < 1.0 ? d : 0.0;
}
