#include "effects/remix/slicer/LoopCalculator.h"
#include <algorithm>
#include <cmath>

LoopCalculator::LoopCalculator(Chopshop::Slice const& slice, double dFrames, double dLoop, long lHistory)
    : m_dFrames(dFrames), m_dLoop(dLoop), m_dOffset(std::round(slice.Offset() * dLoop)),
      m_dSpeed(double(slice.m_fInputTimeSlope)), m_Bend(slice.m_fInputTimeCurve), m_lHistory(lHistory),
      m_lRepetitions(std::clamp(long(slice.m_iRepetitions), 1L, std::max(long(dFrames), 1L)))
{}

double LoopCalculator::Travel(double x) const
{
    return m_dSpeed * (m_Bend.IsStraight() ? x : m_dFrames * m_Bend(std::clamp(x / m_dFrames, 0.0, 1.0)));
}

LoopCalculator::TRange LoopCalculator::Lead(long lFrom, long lTo) const
{
    TRange range = { 1e300, -1e300 };
    const auto add = [&](double dFrame) {
        const double d = m_dOffset + Travel(dFrame - double(m_lRepetition)) - dFrame;
        range = { std::min(range.m_dLow, d), std::max(range.m_dHigh, d) };
    };
    add(double(lFrom));
    add(double(lTo - 1));
    if (const double k = m_Bend.K(); k != 0.0 && m_dSpeed > 0.0) { // where a bent way is as fast as the time
        const double d = double(m_lRepetition) + m_dFrames * (std::sqrt(m_dSpeed * (k + 1.0)) - 1.0) / k;
        if (d > double(lFrom) && d < double(lTo - 1))
            add(d);
    }
    return range;
}

void LoopCalculator::Plan(long lFrame)
{
    const double dPart = m_dFrames / double(m_lRepetitions);
    const auto startOf = [=](long i) { return long(std::ceil(double(i) * dPart - kTolerance)); };
    const long i = std::clamp(long((double(lFrame) + kTolerance) / dPart), 0L, m_lRepetitions - 1);
    m_lRepetition = startOf(i);
    m_lStart = m_lEnd == lFrame ? lFrame : m_lRepetition;

    const long lRepetitionEnd = std::max(startOf(i + 1), lFrame + 1);
    long lEnd = lRepetitionEnd;
    double dLoops;
    for (;;) {
        const TRange lead = Lead(lFrame, lEnd);
        dLoops = std::ceil(lead.m_dHigh / m_dLoop);
        if (lead.m_dLow - dLoops * m_dLoop > -double(m_lHistory) || lEnd - lFrame < 64)
            break;
        lEnd = lFrame + (lEnd - lFrame) / 2; // the whole way is longer than the recording
    }
    m_lEnd = lEnd == lRepetitionEnd && i == m_lRepetitions - 1 ? kOpen : lEnd;
    m_dFrom = m_dOffset - std::round(dLoops * m_dLoop);
}
