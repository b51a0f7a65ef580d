#include "effects/remix/LiveRemixerLFObank.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cmath>

static constexpr double kWholeNote = 61440.0; // ticks
static constexpr double kTolerance = 1e-3;    // frames: positions come from rounded tempos

long CLiveRemixerLFObank::Begin(long lPosition, long lFrames)
{
    m_lNow += m_lFrames;
    const double dExpected = m_dTick + m_dTicksPerSample * double(m_lFrames);
    const CMusicalContext context(lPosition, lFrames, m_fFs);
    TakeTempo(context);
    if (m_bFresh)
        m_lNextPosition = -1; // a song that stands begins at 0
    m_dBarTicks = kWholeNote * double(context.lNumerator) / double(context.lDenominator);
    const double dSongTick = m_dSongTick = Advance(context, lPosition, lFrames, true);
    // A host tells its position once for a block: behind the cycle's end it runs on
    if (std::abs(dSongTick - m_dNextSongTick) > 0.5 * m_dTicksPerSample)
        m_dWentBack = 0.0;
    m_dTick = dSongTick - m_dWentBack;

    const double dEnd = double(context.lCycleEndTick), dCycle = dEnd - double(context.lCycleStartTick);
    if (m_bRunning && context.bCycling && dCycle > 0.0 && m_dTick <= dEnd + kTolerance * m_dTicksPerSample) {
        double dLeft = (dEnd - m_dTick) * m_dSamplesPerTick;
        if (dLeft <= kTolerance) {
            m_dWentBack += dCycle;
            m_dTick -= dCycle;
            dLeft += dCycle * m_dSamplesPerTick;
        }
        lFrames = std::min(lFrames, std::max(long(std::ceil(std::min(dLeft, 1e12) - kTolerance)), 1L));
    }
    m_lPosition = lPosition;
    const double dJump = m_dTick - dExpected;
    m_dJump = m_bFresh || std::abs(dJump) < m_dTicksPerSample ? 0.0 : dJump;
    m_bFresh = false;
    return lFrames;
}

void CLiveRemixerLFObank::Take(long lFrames)
{
    m_lFrames = lFrames;
    m_dNextSongTick = m_dSongTick + m_dTicksPerSample * double(lFrames);
    m_dFreeTick = m_dTick + m_dTicksPerSample * double(lFrames);
    m_lNextPosition = m_lPosition + lFrames;
}

double CLiveRemixerLFObank::TicksOf(Duration eDuration) const
{
    static constexpr double kNotes[] = { 2.0, 3.0, 4.0, 6.0, 8.0, 12.0, 16.0, 24.0, 32.0, 48.0, 64.0 };
    if (eDuration == k16Bars)
        return 16.0 * m_dBarTicks;
    if (eDuration < kWhole)
        return double(16 >> eDuration) * m_dBarTicks * m_dBeatRatio;
    return eDuration == kWhole ? kWholeNote : kWholeNote / kNotes[eDuration - kHalf] * m_dBeatRatio;
}

double CLiveRemixerLFObank::TicksOfNote(double dNotes) const
{
    double dTicks = kWholeNote / dNotes * m_dBeatRatio;
    while (dTicks * m_dSamplesPerTick > kLongestNote * double(m_fFs))
        dTicks *= 0.5;
    return dTicks;
}

CLiveRemixerLFObank::TPass CLiveRemixerLFObank::PassAt(double dTicks, long lFrame, double dShift) const
{
    const double dAt = m_dTick + m_dTicksPerSample * (double(lFrame - m_lNow) + kTolerance),
                 dNumber = std::floor(dAt / dTicks - dShift);
    const auto frameOf = [&](double d) {
        return m_lNow + long(std::ceil(((d + dShift) * dTicks - m_dTick) * m_dSamplesPerTick - kTolerance));
    };
    return { frameOf(dNumber), std::max(frameOf(dNumber + 1.0), lFrame + 1) };
}

void CLiveRemixerLFObank::WriteRamp(double dTicks, double dOffset, float* pOut, long lFrom, long lFrames) const
{
    const double dStep = m_dTicksPerSample / dTicks, dFirst = (m_dTick + dOffset) / dTicks + dStep * double(lFrom);
    const auto fFirst = float(dFirst - std::floor(dFirst)), fStep = float(dStep);
    for (long i = 0; i < lFrames; ++i) {
        const float f = fFirst + fStep * float(i);
        pOut[i] = 1.0f - 2.0f * (f - float(int(f)));
    }
}
