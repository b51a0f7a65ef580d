#pragma once
#include "dsp/oscillators/modulation/SongClock.h"

inline namespace vxdsp {

// Where a loop of so many quarter notes stands in the host's song
class CLoopClock : private CSongClock
{
public:
    explicit CLoopClock(float fFs) : CSongClock(fFs) {}

    void Begin(long lPosition, long lFrames, float fQuarterNotes); // a block
    double Phase() const { return m_dPhase; }                      // of its first frame, from 0 to below 1
    double Frames() const { return m_dFrames; }                    // of the whole loop
    double FramesPerQuarter() const { return kTicksPerQuarter * m_dSamplesPerTick; }
    // The frame at which the song goes back to its cycle's start, or the block's length; and the phase there
    long Jump() const { return m_lJump; }
    double JumpPhase() const { return m_dJumpPhase; }

private:
    static constexpr double kTicksPerQuarter = 15360.0;
    double m_dPhase = 0.0, m_dFrames = 1.0, m_dJumpPhase = 0.0;
    long m_lJump = 0;
};
}
