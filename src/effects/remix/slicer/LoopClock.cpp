/*
 * Turns the song's position into a phase within a loop, and splits a block where the song jumps
 * back, so that the part behind the jump gets a phase of its own.
 */
#include "effects/remix/slicer/LoopClock.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CLoopClock::Begin(long lPosition, long lFrames, float fQuarterNotes)
{
    constexpr double kShortest = 64.0; // frames
    m_lJump = CSongClock::Begin(lPosition, lFrames);
    const double dLoop = std::max(double(fQuarterNotes) * kTicksPerQuarter, kShortest * m_dTicksPerSample);
    const auto phase = [&] {
        const double d = m_dTick / dLoop;
        // For a tiny negative tick the difference rounds to 1.0, so it is limited to stay below 1.
        return std::min(d - std::floor(d), 1.0 - 1e-15);
    };
    m_dPhase = phase();
    m_dFrames = dLoop * m_dSamplesPerTick;
    Take(m_lJump);
    if (m_lJump < lFrames) {
        CSongClock::Begin(lPosition + m_lJump, lFrames - m_lJump);
        m_dJumpPhase = phase();
        Take(lFrames - m_lJump);
    }
}
}
