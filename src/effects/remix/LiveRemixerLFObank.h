#pragma once
#include "dsp/oscillators/modulation/SongClock.h"

inline namespace vxdsp {

// The time of the host's song, with which effects begin and swing. Its lines are the borders of notes and bars. Frames
// count from the set-up on.
class CLiveRemixerLFObank : private CSongClock
{
public:
    // The periods that effects may swing with
    enum Duration : int {
        k16Bars, k8Bars, k4Bars, k2Bars, kWhole, kHalf, kHalfTriplet, kQuarter, kQuarterTriplet, kEighth,
        kEighthTriplet, k16th, k16thTriplet, k32nd, k32ndTriplet, k64th, kNumDurations
    };
    static constexpr double kLongestNote = 8.0; // seconds that effects have to remember; longer notes are halved

    explicit CLiveRemixerLFObank(float fFs) : CSongClock(fFs) {}

    void SetBeatRatio(float fRatio) // 2 is half time. k16Bars and kWhole stay as they are.
    {
        if (fRatio > 0.0f)
            m_dBeatRatio = double(fRatio);
    }
    void Reset() // the next block isn't taken for a jump
    {
        m_bFresh = true;
        m_lNextPosition = -1;
    }
    long Begin(long lPosition, long lFrames); // like CSongClock
    void Take(long lFrames);
    using CSongClock::IsPlaying;

    long Now() const { return m_lNow; }     // the block's first frame
    long Start() const { return m_lStart; } // the frame at which the song was started last
    double Jump() const { return m_dJump; } // ticks that the song skipped before this block
    double TicksOf(Duration eDuration) const;
    double TicksOfNote(double dNotes) const; // dNotes: how many go into a whole note; the beat ratio counts
    double FramesOfNote(double dNotes) const { return TicksOfNote(dNotes) * m_dSamplesPerTick; }

    // The frames at which the period that holds lFrame begins and ends. dShift: shifts all periods by this share of
    // one.
    struct TPass
    {
        long m_lFrom = 0, m_lTo = 0;
    };
    TPass PassAt(double dTicks, long lFrame, double dShift = 0.0) const;
    // Whether an effect that is switched now is meant for the next pass: hosts send automation on a line with the block
    // that holds the line, so mostly somewhat early, and hands may be earlier still
    static constexpr double kHostsEarly = 0.025, kHandsEarly = 0.05; // seconds, at most
    bool IsForNext(TPass const& pass, double dMostEarly = kHostsEarly) const;
    // From +1 at the start of each period down to -1
    void WriteRamp(double dTicks, double dOffset, float* pOut, long lFrom, long lFrames) const;

private:
    double m_dBeatRatio = 1.0;
    long m_lNow = 0, m_lFrames = 0, m_lStart = 0;
    double m_dJump = 0.0;
    bool m_bFresh = true;
};
}
