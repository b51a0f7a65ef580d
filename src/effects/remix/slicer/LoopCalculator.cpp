#include "effects/remix/slicer/LoopCalculator.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

LoopCalculator::LoopCalculator(Chopshop::Slice const& slice, double dFrames, double dLoop, long lFade,
                               CTempoMemory::CPlace const& place, long lPassed)
    : m_dFrames(dFrames), m_dLoop(dLoop), m_dOffset(std::round(slice.Offset() * dLoop)),
      m_dSpeed(double(slice.m_fInputTimeSlope)), m_Bend(slice.m_fInputTimeCurve), m_lFade(lFade),
      m_lRepetitions(std::clamp(long(slice.m_iRepetitions), 1L, std::max(long(dFrames), 1L))), m_Place(place),
      m_lPassed(lPassed)
{}

double LoopCalculator::Travel(double x) const
{
    return m_dGained + m_dSpeed * (m_Bend.IsStraight() ? x : m_dFrames * m_Bend(std::clamp(x / m_dFrames, 0.0, 1.0)));
}

double LoopCalculator::Lead(long lFrame) const
{
    return m_dOffset + Travel(double(lFrame - m_lRepetition)) - double(lFrame);
}

// The song may have been faster or slower in that round: m_Place tells by how much, for the sound dAgo frames before
// it. A straight way is looked up where it begins: at m_Place or, for later repetitions, at the slice's start. Any
// other way is looked up where it is at lFrame.
double LoopCalculator::Age(long lRound, long lFrame) const
{
    const double dFrames = double(lRound) * m_dLoop;
    double dAgo = dFrames - m_dOffset;
    if (!IsStraight())
        dAgo += double(m_lPassed) - Travel(double(lFrame - m_lRepetition));
    else if (m_lRepetition != 0)
        dAgo += double(m_lPassed);
    return dFrames + m_Place.Excess(dAgo);
}

long LoopCalculator::Turn() const
{
    const double k = m_Bend.K();
    if (k == 0.0 || m_dSpeed <= 0.0)
        return kOpen;
    const double d = m_dFrames * (std::sqrt(m_dSpeed * (k + 1.0)) - 1.0) / k;
    return d > 0.0 && d < m_dFrames ? m_lRepetition + std::lround(d) : kOpen;
}

void LoopCalculator::Plan(long lFrame, LoopCalculator const* pBefore)
{
    const double dPart = m_dFrames / double(m_lRepetitions);
    const auto startOf = [=](long i) { return long(std::ceil(double(i) * dPart - kTolerance)); };
    const long i = std::clamp(long((double(lFrame) + kTolerance) / dPart), 0L, m_lRepetitions - 1);
    m_lRepetition = startOf(i);
    m_lStart = m_lRepetition;
    m_dGained = 0.0;
    if (const double x = double(lFrame - m_lRepetition); pBefore && pBefore->m_lRepetition == m_lRepetition)
        m_dGained = pBefore->Travel(x) - Travel(x);
    m_lRepetitionEnd = std::max(startOf(i + 1), lFrame + 1);
    m_lEnd = i == m_lRepetitions - 1 ? kOpen : m_lRepetitionEnd;

    // A way that is about to overtake the input begins a round earlier
    const long lSoon = std::min({ lFrame + m_lFade, m_lRepetitionEnd - 1, std::max(Turn(), lFrame) });
    const double dLead = std::max(Lead(lFrame), Lead(lSoon)) - kTolerance;
    long lRound = long(std::ceil(dLead / m_dLoop));
    if (Age(lRound, lFrame) < dLead - kTolerance) // the loop was shorter then
        ++lRound;
    SetRound(lRound, lFrame);
}

void LoopCalculator::NextRound() { SetRound(m_lNextRound, m_lRoundEnd + m_lFade); }

void LoopCalculator::SetRound(long lRound, long lFrame)
{
    m_lRound = lRound;
    m_dFrom = m_dOffset - std::round(Age(lRound, lFrame));
    FindRoundEnd(lFrame);
}

// The way has three parts: until its turn, from there to its end, and while it is held there. In each it only gains on
// the input, or only falls behind it. It changes to an older round so early, and to a newer one so late, that both can
// be read during the fade.
void LoopCalculator::FindRoundEnd(long lFrame)
{
    m_lRoundEnd = kOpen;
    if (IsStraight())
        return;
    // A song that gets slower holds the last repetition for longer
    const long lEnd = m_lEnd == kOpen ? m_lRepetitionEnd + long(m_dFrames) : m_lEnd, lTurn = Turn(),
               lHeld = m_lRepetition + long(m_dFrames);
    for (long lFrom = lFrame, lTo; lFrom < lEnd; lFrom = lTo) {
        lTo = std::min({ lEnd, lFrom < lTurn ? lTurn : lEnd, lFrom < lHeld ? lHeld : lEnd });
        const bool bGains = Lead(lTo) > Lead(lFrom);
        const double dLimit = Age(bGains ? m_lRound : m_lRound - 1, lFrame) + kTolerance;
        const auto hasChanged = [&](long l) {
            return bGains ? Lead(std::min(l + m_lFade, lTo)) > dLimit : Lead(l) <= dLimit;
        };
        if (!hasChanged(lTo))
            continue;
        long lBefore = lFrom - 1, lChange = lTo;
        while (lChange - lBefore > 1) {
            const long l = lBefore + (lChange - lBefore) / 2;
            (hasChanged(l) ? lChange : lBefore) = l;
        }
        // Not for a moment only
        if (lChange >= lEnd || (!bGains && Lead(std::min(lChange + 2 * m_lFade, lEnd)) > dLimit))
            continue;
        m_lRoundEnd = lChange;
        m_lNextRound = m_lRound + (bGains ? 1 : -1);
        return;
    }
}
}
