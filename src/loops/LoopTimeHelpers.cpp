/*
 * Keeps track of where the song is in each audio block and converts between song positions, frames
 * and positions in a sound file. TimeRefresh has to come first in a block: the point searches and
 * file conversions start from the block's position, beat and frames per quarter that it stores.
 * The file's length and metre are set separately.
 */
#include "loops/LoopTimeHelpers.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cmath>
#include <numeric>

inline namespace vxdsp {

// Finds the exact tempo: rounded to a float, it would let an hour's loop end some samples off. The host tells it in
// thousandths, and the song's positions tell the missing digits.
void CLoopTimeHelpers::RefreshTempo(double dTempo, long lPosition, bool bGoesOn)
{
    constexpr double kRounded = 0.0006, kNoticed = 0.01; // beats a minute; frames
    const double dTold = 60.0 * double(m_fSampleRate) / dTempo, dFrames = double(lPosition - m_lSteadyPosition),
                 dBeats = m_dBlockBeat - m_dSteadyBeat;
    // Restarts the measurement when the song hasn't moved on as the told tempo predicts, within
    // its rounding: at 120 and 48 kHz, 480000 frames allow 2.4 frames of difference. No distance,
    // or a jump back, fails the strict comparison too, so the division below never sees zero
    // beats.
    if (!bGoesOn || !(std::abs(dFrames - dBeats * dTold) < dFrames * kRounded / dTempo)) {
        m_lSteadyPosition = lPosition;
        m_dSteadyBeat = m_dBlockBeat;
        m_dSamplesPerBeat = dTold;
    } else if (std::abs(dFrames - dBeats * m_dSamplesPerBeat) > kNoticed) {
        m_dSamplesPerBeat = dFrames / dBeats;
    }
}

void CLoopTimeHelpers::TimeRefresh(long lPosition, long lFrames)
{
    const CMusicalContext context(lPosition, lFrames, m_fSampleRate);
    const double dOldTempo = m_dHostTempo, dTempo = 0.001 * double(context.lTempo);
    m_lBlockStart = lPosition;
    m_bHostWasPlaying = m_bHostPlaying;
    m_bHostPlaying = context.bPlaying;
    m_lHostNumerator = context.lNumerator;
    m_lHostDenominator = context.lDenominator;
    m_dHostTempo = dTempo;
    m_dBlockBeat = double(context.lBlockStart) / kSongUnitsPerQuarter;
    // Needs the new m_dBlockBeat, and must precede the block's end, which uses the refined frames
    // per quarter.
    RefreshTempo(dTempo, lPosition, m_bHostPlaying && m_bHostWasPlaying && dTempo == dOldTempo);
    m_dBlockEndBeat = m_dBlockBeat + double(lFrames) / m_dSamplesPerBeat;
    m_dBarBeat = double(context.lBarStart) / kSongUnitsPerQuarter;

    if (m_bHostPlaying && !m_bHostWasPlaying) {
        m_lSongStart = lPosition;
        HostClockStarted(lPosition);
    } else if (!m_bHostPlaying && m_bHostWasPlaying) {
        HostClockStopped(lPosition);
    }
    if (dTempo != dOldTempo)
        HostTempoDidChange(float(dOldTempo), float(dTempo));
}

long CLoopTimeHelpers::BeatsPerBar(long lChosenNumerator, long lChosenDenominator) const
{
    if (lChosenNumerator != 4 || lChosenDenominator != 4)
        return lChosenNumerator;
    const long lBar = 4 * m_lHostNumerator;
    // In 7/8, 28 / gcd(28, 8) gives 7 quarters, which are two bars; 6/8 gives 3.
    return std::clamp(lBar / std::gcd(lBar, m_lHostDenominator.Get()), 1L, kMaxBeats);
}

// With half a frame of room on either side, a point between two blocks belongs to exactly one of them. One that lies
// half-way between two frames belongs to the later, however the ends of blocks are rounded.
double CLoopTimeHelpers::HalfFrame() const
{
    constexpr double kRounded = 1e-9; // quarters
    return 0.5 / m_dSamplesPerBeat + kRounded;
}

double CLoopTimeHelpers::FirstPoint(double dQuarters, double dOrigin) const
{
    return dOrigin + std::ceil((m_dBlockBeat - HalfFrame() - dOrigin) / dQuarters) * dQuarters;
}

long CLoopTimeHelpers::FrameOfNextPoint(double dQuarters, long lFrames, double dOrigin) const
{
    const double dPoint = FirstPoint(dQuarters, dOrigin);
    // The end is drawn in by the same half frame as the next block's start, so a point left out
    // here is found there.
    if (dPoint >= m_dBlockBeat + double(lFrames) / m_dSamplesPerBeat - HalfFrame())
        return -1;
    // Rounds to the nearest frame: at 24000 frames a quarter, a block from 3.99 has point 4 at
    // frame 240.
    return std::clamp(long(std::floor((dPoint - m_dBlockBeat + HalfFrame()) * m_dSamplesPerBeat)), 0L, lFrames - 1);
}

long CLoopTimeHelpers::FramesSinceLastPoint(double dQuarters, double dOrigin) const
{
    // A point on the block's first frame doesn't count as past, so the result is then a whole
    // interval.
    const double dPoint = FirstPoint(dQuarters, dOrigin) - dQuarters;
    return long(std::ceil((m_dBlockBeat - dPoint - HalfFrame()) * m_dSamplesPerBeat));
}

void CLoopTimeHelpers::SetFileInformation(double dBeats, long lFrames, float fFs)
{
    m_dFileBeats = dBeats;
    m_lFileFrames = lFrames;
    m_fFileSampleRate = fFs;
}

void CLoopTimeHelpers::ClearFileTimeValues() { SetFileInformation(0.0, 0, 44100.0f); }

double CLoopTimeHelpers::fileOriginalTempo() const
{
    const double dMinutes = fileTotalSeconds() / 60.0;
    // A file with a length but no known beats gives 30; the constant is for one without length.
    return dMinutes > 0.0 ? fileTotalBeats() / dMinutes : 120.000001;
}

double CLoopTimeHelpers::HostPosToFilePos(double dHostSample) const
{
    // Extends this block's tempo in both directions, so distant positions hold only while the
    // tempo stays the same.
    const double dQuarters = m_dBlockBeat + (dHostSample - double(m_lBlockStart)) / m_dSamplesPerBeat;
    return BeatsToSeconds(TranslateHostToFileBeats(dQuarters)) * double(m_fFileSampleRate);
}

double CLoopTimeHelpers::FilePosToHostPos(double dFileFrame) const
{
    const double dQuarters = TranslateFileToHostBeats(SecondsToBeats(Ratio(dFileFrame, double(m_fFileSampleRate))));
    return BeatsToSecondsHost(dQuarters) * double(m_fSampleRate);
}
}
