#pragma once
#include "dsp/oscillators/modulation/TempoMemory.h"
#include "effects/remix/slicer/Slice.h"

inline namespace vxdsp {

// Where a slice reads in the recorded input. Frames and positions count from the slice's start. Each frame comes from
// the present round of the loop or, while that isn't recorded yet, from the one before.
class LoopCalculator
{
public:
    static constexpr double kTolerance = 1e-3; // frames: positions come from rounded tempos

    LoopCalculator() = default;
    // dFrames, dLoop, lFade: lengths in frames of the slice, of the loop, and of the fade from one round to another.
    // place: where it starts to read, lPassed frames after the slice's start.
    LoopCalculator(Chopshop::Slice const& slice, double dFrames, double dLoop, long lFade,
                   CTempoMemory::CPlace const& place, long lPassed);

    // Finds the way from this frame on, which ends with its repetition. pBefore: the way before the slice's values were
    // changed; the new one goes on from its position.
    void Plan(long lFrame, LoopCalculator const* pBefore = nullptr);
    long Start() const { return m_lStart; }
    long End() const { return m_lEnd; } // kOpen: as long as the slice is heard
    static constexpr long kOpen = 1L << 60;

    // The frame from which on it reads another round. Both are recorded for as long as the fade lasts.
    long RoundEnd() const { return m_lRoundEnd; }
    void NextRound();

    double Position(long lFrame) const { return m_dFrom + Travel(double(lFrame - m_lRepetition)); }
    // True: it reads frame by frame, at whole positions
    bool IsStraight() const { return m_dSpeed == 1.0 && m_Bend.IsStraight() && m_dGained == 0.0; }

private:
    double Travel(double x) const;  // from the start of a repetition
    double Lead(long lFrame) const; // of position over frame, in the present round
    // Frames by which a round lies behind the present one, for the sound that is read at lFrame
    double Age(long lRound, long lFrame) const;
    long Turn() const; // where a bent way runs as fast as the input; kOpen: nowhere
    void SetRound(long lRound, long lFrame);
    void FindRoundEnd(long lFrame);

    double m_dFrames = 1.0, m_dLoop = 1.0, m_dOffset = 0.0, m_dSpeed = 1.0;
    Chopshop::CBend m_Bend;
    long m_lFade = 0, m_lRepetitions = 1;
    long m_lRepetition = 0, m_lRepetitionEnd = 0, m_lStart = 0, m_lEnd = -1;
    long m_lRound = 0, m_lNextRound = 0, m_lRoundEnd = kOpen; // the first two: how many rounds ago
    double m_dFrom = 0.0;
    // Added in this repetition, so that a changed way goes on from the old position
    double m_dGained = 0.0;
    CTempoMemory::CPlace m_Place;
    long m_lPassed = 0;
};
}
