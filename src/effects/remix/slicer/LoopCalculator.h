#pragma once
#include "effects/remix/slicer/Slice.h"

// Where a slice reads in the recorded input. Frames and positions count from the slice's start, and the position of a
// frame is never ahead of it: that has not been recorded yet. A sound which would get there comes from as many loops
// ago as it takes to play it in one go.
class LoopCalculator
{
public:
    static constexpr double kTolerance = 1e-3; // frames: positions come from rounded tempos

    LoopCalculator() = default;
    // The lengths of the slice and of the loop in frames, and how far back there is something to read
    LoopCalculator(Chopshop::Slice const& slice, double dFrames, double dLoop, long lHistory);

    // Finds the way from this frame on. A way ends with its repetition, or earlier, where it leaves what is recorded.
    void Plan(long lFrame);
    long Start() const { return m_lStart; }
    long End() const { return m_lEnd; } // kOpen: as long as the slice is heard
    static constexpr long kOpen = 1L << 60;

    double Position(long lFrame) const { return m_dFrom + Travel(double(lFrame - m_lRepetition)); }
    bool IsStraight() const { return m_dSpeed == 1.0 && m_Bend.IsStraight(); } // frame by frame, at whole positions

private:
    double Travel(double x) const; // from the start of a repetition
    struct TRange
    {
        double m_dLow, m_dHigh;
    };
    TRange Lead(long lFrom, long lTo) const; // of position over frame

    double m_dFrames = 1.0, m_dLoop = 1.0, m_dOffset = 0.0, m_dSpeed = 1.0;
    Chopshop::CBend m_Bend;
    long m_lHistory = 0, m_lRepetitions = 1;
    long m_lRepetition = 0, m_lStart = 0, m_lEnd = -1;
    double m_dFrom = 0.0;
};
