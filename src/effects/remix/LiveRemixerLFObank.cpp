/*
 * Counts frames beside the song's ticks and converts between the two, so that effects find the
 * frames where notes and bars begin. Begin and Take have to alternate: Take stores the length by
 * which the next Begin moves m_lNow on and predicts the tick. The other methods reckon from the
 * block that Begin has set.
 */
#include "effects/remix/LiveRemixerLFObank.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr double kWholeNote = 61440.0; // ticks

long CLiveRemixerLFObank::Begin(long lPosition, long lFrames)
{
    // m_lFrames is still the length of the block before.
    m_lNow += m_lFrames;
    const double dExpected = m_dTick + m_dTicksPerSample * double(m_lFrames);
    const bool bStood = !IsPlaying();
    const long n = CSongClock::Begin(lPosition, lFrames);
    if (bStood && IsPlaying())
        m_lStart = m_lNow;
    const double dJump = m_dTick - dExpected;
    m_dJump = m_bFresh || std::abs(dJump) < m_dTicksPerSample ? 0.0 : dJump;
    m_bFresh = false;
    return n;
}

void CLiveRemixerLFObank::Take(long lFrames)
{
    CSongClock::Take(lFrames);
    m_lFrames = lFrames;
}

double CLiveRemixerLFObank::TicksOf(Duration eDuration) const
{
    static constexpr double kNotes[] = { 2.0, 3.0, 4.0, 6.0, 8.0, 12.0, 16.0, 24.0, 32.0, 48.0, 64.0 };
    if (eDuration == k16Bars)
        return 16.0 * BarTicks();
    // k8Bars is 1, so 16 >> 1 gives 8 bars; k2Bars is 3 and gives 2.
    if (eDuration < kWhole)
        return double(16 >> eDuration) * BarTicks() * m_dBeatRatio;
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
    // A line between two frames counts from the later one on. The end is kept above lFrame, so a
    // pass is never over already.
    return { frameOf(dNumber), std::max(frameOf(dNumber + 1.0), lFrame + 1) };
}

bool CLiveRemixerLFObank::IsForNext(TPass const& pass, double dMostEarly) const
{
    // At 48000 Hz a pass of 2000 frames allows the smaller of 1200 and 500 frames, so short notes
    // aren't skipped too early.
    return pass.m_lTo - m_lNow <= std::min(long(dMostEarly * double(m_fFs)), (pass.m_lTo - pass.m_lFrom) / 4);
}

void CLiveRemixerLFObank::WriteRamp(double dTicks, double dOffset, float* pOut, long lFrom, long lFrames) const
{
    const double dStep = m_dTicksPerSample / dTicks, dFirst = (m_dTick + dOffset) / dTicks + dStep * double(lFrom);
    const auto fFirst = float(dFirst - std::floor(dFirst)), fStep = float(dStep);
    for (long i = 0; i < lFrames; ++i) {
        const float f = fFirst + fStep * float(i);
        // f isn't negative, so int(f) rounds down; a phase of 0.25 gives 0.5.
        pOut[i] = 1.0f - 2.0f * (f - float(int(f)));
    }
}
}
