#pragma once
#include "dsp/oscillators/modulation/TempoSync.h"

// Where the host's song stands, to the frame, also when it goes back to its cycle's start within a block
class CSongClock : protected CTempoClock
{
public:
    explicit CSongClock(float fFs) : CTempoClock(fFs) {}

    // What comes of a block; answers how many frames belong together. Behind them the song goes back. So many or less
    // are to be taken.
    long Begin(long lPosition, long lFrames);
    void Take(long lFrames);

    bool IsPlaying() const { return m_bRunning; }

protected:
    static constexpr double kTolerance = 1e-3; // frames: positions come from rounded tempos
    double BarTicks() const { return m_dBarTicks; }
    double m_dTick = 0.0; // of the first frame; 1 / 15360 quarter note

private:
    double m_dBarTicks = 0.0;
    double m_dSongTick = 0.0, m_dNextSongTick = 0.0, m_dWentBack = 0.0; // the last since the host told a position
    long m_lPosition = 0;
};
