#include "effects/remix/slicer/LoopClock.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cmath>

void CLoopClock::Begin(long lPosition, long lFrames, float fQuarterNotes)
{
    constexpr double kTicksPerQuarter = 15360.0, kTolerance = 1e-3, kShortest = 64.0; // the latter two in frames
    const CMusicalContext context(lPosition, lFrames, m_fFs);
    TakeTempo(context);
    const double dSongTick = Advance(context, lPosition, lFrames, true),
                 dLoop = std::max(double(fQuarterNotes) * kTicksPerQuarter, kShortest * m_dTicksPerSample);
    const auto phaseAt = [=](double dTick) {
        const double d = dTick / dLoop;
        return std::min(d - std::floor(d), 1.0 - 1e-15);
    };

    // A host tells its position once for a block, of which this may be a part: behind the cycle's end it runs on
    if (std::abs(dSongTick - m_dNextTick) > 0.5 * m_dTicksPerSample)
        m_dWentBack = 0.0;
    m_dNextTick = dSongTick + m_dTicksPerSample * double(lFrames);
    const double dTick = dSongTick - m_dWentBack;
    m_dPhase = phaseAt(dTick);
    m_dFrames = dLoop * m_dSamplesPerTick;

    m_lJump = lFrames;
    const double dEnd = double(context.lCycleEndTick), dCycle = dEnd - double(context.lCycleStartTick);
    if (!m_bRunning || !context.bCycling || dCycle <= 0.0 || dTick > dEnd + kTolerance * m_dTicksPerSample)
        return;
    const double dLeft = std::max((dEnd - dTick) * m_dSamplesPerTick, 0.0);
    if (dLeft - kTolerance > double(lFrames - 1))
        return;
    m_lJump = long(std::ceil(std::max(dLeft - kTolerance, 0.0)));
    m_dJumpPhase = phaseAt(dTick + m_dTicksPerSample * double(m_lJump) - dCycle);
    m_dWentBack += dCycle;
}
