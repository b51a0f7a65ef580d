#pragma once
#include "dsp/oscillators/modulation/TempoSync.h"

inline namespace vxdsp {

// The host's song position, exact to the frame, also if the song goes back to its cycle's start within a block
class CSongClock : protected CTempoClock
{
public:
    explicit CSongClock(float fFs) : CTempoClock(fFs) {}

    // Begin gets a block, or the rest of it behind the frames taken so far, and answers how many of its frames come
    // before the song goes back. Take has to follow, with so many frames or fewer.
    long Begin(long lPosition, long lFrames);
    void Take(long lFrames);

    bool IsPlaying() const { return m_bRunning; }

protected:
    static constexpr double kTolerance = 1e-3; // frames: positions come from rounded tempos
    double BarTicks() const { return m_dBarTicks; }
    double m_dTick = 0.0; // song position of the first frame; 1 / 15360 quarter note

private:
    double m_dBarTicks = 0.0;
    // m_dWentBack: ticks by which the song went back since the host last told a position
    double m_dSongTick = 0.0, m_dNextSongTick = 0.0, m_dWentBack = 0.0;
    long m_lPosition = 0;
};
}
