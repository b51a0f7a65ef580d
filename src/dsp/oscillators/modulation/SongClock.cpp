#include "dsp/oscillators/modulation/SongClock.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

long CSongClock::Begin(long lPosition, long lFrames)
{
    constexpr double kWholeNote = 61440.0; // ticks
    const CMusicalContext context(lPosition, lFrames, m_fFs);
    TakeTempo(context);
    m_dBarTicks = kWholeNote * double(context.lNumerator) / double(context.lDenominator);
    m_dSongTick = Advance(context, lPosition, lFrames, true);
    m_lPosition = lPosition;
    // A position that doesn't follow the last one is right as it is: the host has told a new one, or the context has
    // gone back to the cycle's start.
    if (std::abs(m_dSongTick - m_dNextSongTick) > 0.5 * m_dTicksPerSample)
        m_dWentBack = 0.0;
    m_dTick = m_dSongTick - m_dWentBack;

    const double dEnd = double(context.lCycleEndTick), dCycle = dEnd - double(context.lCycleStartTick);
    if (!m_bRunning || !context.bCycling || dCycle <= 0.0 || m_dTick > dEnd + kTolerance * m_dTicksPerSample)
        return lFrames;
    double dLeft = (dEnd - m_dTick) * m_dSamplesPerTick;
    if (dLeft <= kTolerance) {
        m_dWentBack += dCycle;
        m_dTick -= dCycle;
        dLeft += dCycle * m_dSamplesPerTick;
    }
    return std::min(lFrames, std::max(long(std::ceil(std::min(dLeft, 1e12) - kTolerance)), 1L));
}

void CSongClock::Take(long lFrames)
{
    m_dNextSongTick = m_dSongTick + m_dTicksPerSample * double(lFrames);
    m_dFreeTick = m_dTick + m_dTicksPerSample * double(lFrames);
    m_lNextPosition = m_lPosition + lFrames;
}
}
