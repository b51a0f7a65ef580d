#pragma once
#include "dsp/oscillators/modulation/TempoMemory.h"
#include "effects/remix/slicer/Slice.h"

// Where a slice reads in the recorded input. Frames and positions count from the slice's start. Each frame comes from
// the present round of the loop or, while that isn't recorded yet, from the one before.
class LoopCalculator
{
public:
    static constexpr double kTolerance = 1e-3; // frames: positions come from rounded tempos

    LoopCalculator() = default;
    // The lengths of the slice and of the loop in frames, and of the fade from one round to another; where it starts to
    // read, so many frames behind the slice's start
    LoopCalculator(Chopshop::Slice const& slice, double dFrames, double dLoop, long lFade,
                   CTempoMemory::CPlace const& place, long lPassed);

    // Finds the way from this frame on, which ends with its repetition. One that was turned meanwhile goes on from
    // where it was before.
    void Plan(long lFrame, LoopCalculator const* pBefore = nullptr);
    long Start() const { return m_lStart; }
    long End() const { return m_lEnd; } // kOpen: as long as the slice is heard
    static constexpr long kOpen = 1L << 60;

    // The frame from which on it reads another round. Both are recorded for as long as the fade lasts.
    long RoundEnd() const { return m_lRoundEnd; }
    void NextRound();

    double Position(long lFrame) const { return m_dFrom + Travel(double(lFrame - m_lRepetition)); }
    // Frame by frame, at whole positions
    bool IsStraight() const { return m_dSpeed == 1.0 && m_Bend.IsStraight() && m_dGained == 0.0; }

private:
    double Travel(double x) const;  // from the start of a repetition
    double Lead(long lFrame) const; // of position over frame, in the present round
    // Frames by which a round lies behind the present one, for what is read at lFrame
    double Age(long lRound, long lFrame) const;
    long Turn() const; // where a bent way is as fast as the time; kOpen: nowhere
    void SetRound(long lRound, long lFrame);
    void FindRoundEnd(long lFrame);

    double m_dFrames = 1.0, m_dLoop = 1.0, m_dOffset = 0.0, m_dSpeed = 1.0;
    Chopshop::CBend m_Bend;
    long m_lFade = 0, m_lRepetitions = 1;
    long m_lRepetition = 0, m_lRepetitionEnd = 0, m_lStart = 0, m_lEnd = -1;
    long m_lRound = 0, m_lNextRound = 0, m_lRoundEnd = kOpen; // rounds ago
    double m_dFrom = 0.0;
    double m_dGained = 0.0; // on the way as it is now, in this repetition
    CTempoMemory::CPlace m_Place;
    long m_lPassed = 0;
};
