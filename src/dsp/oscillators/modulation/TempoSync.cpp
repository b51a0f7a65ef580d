/*
 * Turns the host's tempo and song position into period starts, phases and steps for a block. The
 * three sync classes share one sequence: build a context, let TakeTempo refresh the tick scale and
 * the running flag, recompute lengths if something changed, then let Advance give the block's
 * first tick. Advance relies on the scale from TakeTempo, so that order matters. Setters store
 * values and raise a flag, which the next block's call takes back.
 */
#include "dsp/oscillators/modulation/TempoSync.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

static constexpr double kWholeNote = 61440.0;    // ticks
static constexpr double kSampleTolerance = 1e-3; // positions come from rounded tempos

static double BlockTick(const CMusicalContext& context)
{
    return double(context.lBlockStart) / double(1L << kSongUnitsToTicks);
}

// After how many bars a whole number of periods has passed; 1 when that takes too long
static long RealignmentBars(double dBar, double dPeriod, double dTolerance)
{
    // Advances whichever multiple is behind until both meet. A 3/4 bar and a period of 1/2 go 0.75
    // and 0.5, 0.75 and 1, 1.5 and 1, 1.5 and 1.5: 2 bars. The limit of 1000 ends the search for
    // lengths that don't meet.
    long lBars = 1, lPeriods = 1;
    while (std::abs(dBar * double(lBars) - dPeriod * double(lPeriods)) > dTolerance) {
        ++(dBar * double(lBars) < dPeriod * double(lPeriods) ? lBars : lPeriods);
        if (lBars >= 1000 || lPeriods >= 1000)
            return 1;
    }
    return lBars;
}

bool CTempoClock::TakeTempo(const CMusicalContext& context)
{
    const float fTempo = float(context.lTempo) * 0.001f;
    // Stands before the early return because the transport can start or stop without a change of
    // tempo.
    m_bRunning = context.bPlaying;
    if (fTempo == m_fTempo && context.lNumerator == m_lNumerator && context.lDenominator == m_lDenominator)
        return false;
    m_fTempo = fTempo;
    m_lNumerator = context.lNumerator;
    m_lDenominator = context.lDenominator;
    // The tempo comes in thousandths of a quarter note a minute: 120000 at 48000 Hz gives 1.5625
    // samples per tick.
    m_dSamplesPerTick = double(m_fFs) * 60000.0 / (double(context.lTempo) * 15360.0);
    m_dTicksPerSample = 1.0 / m_dSamplesPerTick;
    return true;
}

double CTempoClock::Advance(const CMusicalContext& context, long lPosition, long lFrames, bool bRestarts)
{
    // A running transport dictates the position. Otherwise the free position continues, except
    // that with bRestarts a block that doesn't follow the last one starts at 0.
    const double dStart = m_bRunning                                   ? BlockTick(context)
                          : !bRestarts || lPosition == m_lNextPosition ? m_dFreeTick
                                                                       : 0.0;
    // Kept up while the transport runs too, so that after a stop the position continues from where
    // the song was.
    m_dFreeTick = dStart + m_dTicksPerSample * double(lFrames);
    m_lNextPosition = lPosition + lFrames;
    return dStart;
}

// m_bDirty is true at first, so this call computes the period lengths before a getter can read
// them.
CTimeSync::CTimeSync(float fFs) : CTempoClock(fFs) { Process(0, 0); }

void CTimeSync::SetSyncPeriod(float fBars, float fNotes)
{
    if (!(fBars + fNotes > 0.0f))
        return; // a rate of 0 Hz, read while its parameter changes to note values: the new period follows
    m_fPeriodBars = fBars;
    m_fPeriodNotes = fNotes;
    m_bDirty = true;
}

bool CTimeSync::Process(long lPosition, long lFrames, long& lSync, float& fPhase)
{
    // The flag is taken before the period is read, so a SetSyncPeriod in between leaves it raised
    // for the next block. fPhase is an input only here; it is overwritten below.
    const bool bJumps = fPhase != kNoJumps, bSet = m_bDirty.Exchange(false);
    const CMusicalContext context(lPosition, lFrames, m_fFs);
    const float fBars = m_fPeriodBars, fNotes = m_fPeriodNotes;
    bool bChanged = bSet;
    // TakeTempo stands first in the condition so that it is called in each block, even if bSet
    // alone would do.
    if (TakeTempo(context) || bSet) {
        const double dBar = double(m_lNumerator) / double(m_lDenominator),
                     dPeriod = dBar * double(fBars) + double(fNotes);
        // In milliseconds: at tempo 120 a whole note lasts 2000, and a 3/4 bar 1500.
        const float fWholeNote = 240000.0f / m_fTempo, fBar = float(dBar) * fWholeNote,
                    fPeriod = float(dPeriod) * fWholeNote;
        bChanged = bChanged || fWholeNote != m_fWholeNoteMs || fBar != m_fBarMs || fPeriod != m_fPeriodMs;
        m_fWholeNoteMs = fWholeNote;
        m_fBarMs = fBar;
        m_fPeriodMs = fPeriod;
        // A period of whole bars realigns after its own length, 3 bars after 3, and needs no
        // search.
        m_lRealignmentBars = fNotes == 0.0f && fBars == std::floor(fBars) ? long(std::clamp(fBars, 1.0f, 1e6f))
                                                                          : RealignmentBars(dBar, dPeriod, 0.0001);
        m_dPeriodTicks = dPeriod * kWholeNote;
    }

    const double dStart = Advance(context, lPosition, lFrames, true), dPeriod = m_dPeriodTicks;
    fPhase = m_fJumpPhase = -1.0f;
    m_lJump = lSync = -1;
    if (!(dPeriod > 0.0))
        return bChanged;
    // Floor instead of truncation keeps the phase of negative ticks in range: a quarter period
    // before 0 gives 0.75.
    const auto PhaseAt = [=](double dTick) { return dTick / dPeriod - std::floor(dTick / dPeriod); };

    if (bJumps && m_bRunning && context.bCycling) {
        const double dCycleStart = double(context.lCycleStartTick), dCycleEnd = double(context.lCycleEndTick);
        // The cycle's end lies in this block, or else the block begins at the cycle's start and
        // the jump is at frame 0.
        if (dStart <= dCycleEnd && dCycleEnd < dStart + double(lFrames) * m_dTicksPerSample)
            m_lJump = long((dCycleEnd - dStart) * m_dSamplesPerTick);
        else if (std::abs(dStart - dCycleStart) <= 0.5 * m_dTicksPerSample)
            m_lJump = 0;
        if (m_lJump >= 0) {
            m_fJumpPhase = float(PhaseAt(dCycleStart));
            // Reckons back from the jump to the first frame: with a period of 1000 samples, a
            // cycle start at phase 0 and the jump at frame 100, this is 0.9.
            fPhase = float(PhaseAt(dCycleStart - m_dTicksPerSample * double(m_lJump)));
        }
    }

    const double dPeriodSamples = dPeriod * m_dSamplesPerTick;
    double dNext = dPeriodSamples * (1.0 - PhaseAt(dStart)); // samples to the next start
    // Right on a start, or a hair behind it, the distance is a whole period. Without this the
    // start at frame 0 would be missed.
    if (dPeriodSamples - dNext < kSampleTolerance)
        dNext = 0.0;
    m_fBlockPhase = dNext > 0.0 ? float(1.0 - dNext / dPeriodSamples) : 0.0f;
    // Truncates, so a start at 10.4 is reported at frame 10; the tolerance lifts 9.9995 to 10.
    const long lNext = long(std::min(dNext + kSampleTolerance, 1e15));
    if (lNext < lFrames)
        lSync = lNext;
    return bChanged;
}

// Rate n is entry n - 1. The first 21 come in threes of triplet, straight and dotted, such as
// 1/96, 1/64 and 3/128 of a whole note; numbers of bars follow.
static constexpr struct TLfoRate { float m_fDivisor, m_fMultiplier; bool m_bBars; } kLfoRates[] = {
    { 96.0f, 1.0f, false }, { 64.0f, 1.0f, false }, { 128.0f, 3.0f, false }, { 48.0f, 1.0f, false }, { 32.0f, 1.0f, false },
    { 64.0f, 3.0f, false }, { 24.0f, 1.0f, false }, { 16.0f, 1.0f, false }, { 32.0f, 3.0f, false }, { 12.0f, 1.0f, false },
    { 8.0f, 1.0f, false }, { 16.0f, 3.0f, false }, { 6.0f, 1.0f, false }, { 4.0f, 1.0f, false }, { 8.0f, 3.0f, false },
    { 3.0f, 1.0f, false }, { 2.0f, 1.0f, false }, { 4.0f, 3.0f, false }, { 3.0f, 2.0f, false }, { 1.0f, 1.0f, false },
    { 2.0f, 3.0f, false }, { 1.0f, 1.0f, true }, { 2.0f, 1.0f, true }, { 3.0f, 1.0f, true }, { 4.0f, 1.0f, true },
    { 5.0f, 1.0f, true }, { 6.0f, 1.0f, true }, { 8.0f, 1.0f, true }, { 10.0f, 1.0f, true }, { 12.0f, 1.0f, true },
    { 16.0f, 1.0f, true }, { 20.0f, 1.0f, true }, { 24.0f, 1.0f, true }, { 28.0f, 1.0f, true }
};

// The divisor is still 0, so this takes just the tempo. GetSyncPosition answers -1 until
// SetLfoRate has set a rate.
CLfoSync::CLfoSync(float fFs) : CTempoClock(fFs) { GetSyncPosition(0, 0); }

void CLfoSync::ValueForRate(int iRate, float& fDivisor, float& fMultiplier, bool& bBars)
{
    const TLfoRate rate = iRate >= 1 && iRate <= 34 ? kLfoRates[iRate - 1] : TLfoRate{ 32.0f, 1.0f, true };
    fDivisor = rate.m_fDivisor;
    fMultiplier = rate.m_fMultiplier;
    bBars = rate.m_bBars;
}

void CLfoSync::SetLfoRate(int iRate, float fSamplesPerStep)
{
    float fDivisor, fMultiplier;
    bool bBars;
    ValueForRate(iRate, fDivisor, fMultiplier, bBars);
    m_fDivisor = fDivisor;
    m_fMultiplier = fMultiplier;
    m_bBars = bBars;
    m_fSamplesPerStep = fSamplesPerStep;
    m_bDirty = true;
}

long CLfoSync::GetSyncPosition(long lPosition, long lFrames)
{
    const CMusicalContext context(lPosition, lFrames, m_fFs);
    const bool bSet = m_bDirty.Exchange(false);
    if ((TakeTempo(context) || bSet) && m_fDivisor > 0.0f) {
        const double dBar = double(m_lNumerator) / double(m_lDenominator);
        // In whole notes
        const double dCycle = m_bBars ? dBar * double(m_fDivisor) : double(m_fMultiplier) / double(m_fDivisor);
        const double dSeconds = dCycle * 240.0 / double(m_fTempo);
        m_fPeriodMs = float(dSeconds * 1000.0);
        // A quarter note at tempo 120 lasts 0.5 seconds; with 32 samples per step at 48000 Hz that
        // makes 64 / 24000 per step.
        m_fPhaseIncrement = float(2.0 * double(m_fSamplesPerStep) / (dSeconds * double(m_fFs)));
        // A dotted quarter note in 4/4 meets the bar again after 3 bars, or 184320 ticks.
        m_dRealignmentTicks =
            dBar * kWholeNote * double(m_bBars ? long(m_fDivisor) : RealignmentBars(dBar, dCycle, 1e-9));
    }
    // Without a restart, a gap between blocks leaves the standing clock's position as it was.
    const double dStart = Advance(context, lPosition, lFrames, false), L = m_dRealignmentTicks;
    m_bSyncInBlock = false;
    if (!(L > 0.0))
        return -1;
    double dNext = (L - (dStart - std::floor(dStart / L) * L)) * m_dSamplesPerTick;
    if (L * m_dSamplesPerTick - dNext < kSampleTolerance)
        dNext = 0.0;
    m_dSyncDistance = dNext;
    const long lNext = long(dNext + kSampleTolerance);
    m_bSyncInBlock = m_bRunning && lNext < lFrames;
    return lNext;
}

// Takes the tempo without calling Process, so m_bStepLengthChanged stays raised and the first
// Process computes the step's length.
CStepSync::CStepSync(float fFs) : CTempoClock(fFs) { TakeTempo(CMusicalContext(0, 256, fFs)); }

void CStepSync::SetStepLength(long lNumerator, long lDenominator)
{
    m_lStepNumerator = lNumerator;
    m_lStepDenominator = lDenominator;
    m_bStepLengthChanged = true;
}

bool CStepSync::Process(long lPosition, long lFrames, long& lStep, long& lFrame, bool bStarts, bool bResync)
{
    lStep = lFrame = -1;
    // Must be read before Advance, which overwrites m_lNextPosition.
    const bool bFollows = lPosition == m_lNextPosition, bNewLength = m_bStepLengthChanged.Exchange(false);
    const CMusicalContext context(lPosition, lFrames, m_fFs);
    bool bChanged = false;
    if (TakeTempo(context) || bNewLength) {
        // A step of 1/16 has 3840 ticks, which is 6000 samples at tempo 120 and 48000 Hz.
        m_lStepTicks = m_lStepDenominator > 0 ? m_lStepNumerator * 61440 / m_lStepDenominator : 0;
        const float fSamples = float(m_dSamplesPerTick * double(m_lStepTicks));
        bChanged = std::exchange(m_fStepSamples, fSamples) != fSamples;
    }

    // The block in ticks from the clock's start on. A resync starts the clock with this block.
    double dStart = Advance(context, lPosition, lFrames, true);
    if (bResync) {
        if (!m_bRunning) {
            dStart = 0.0;
            // Advance has already moved the free position on from the old start, so it is set
            // again to follow a start at 0.
            m_dFreeTick = m_dTicksPerSample * double(lFrames);
        }
        m_lClockOffset = long(std::ceil(dStart - 1e-6)); // rounded like the steps below
    } else if (!m_bRunning && !bFollows) {
        // The clock starts at 0 again, whatever offset a resync with the song has left
        dStart += double(m_lClockOffset);
        // The next block starts from this position and subtracts the offset as well, so it needs
        // the same addition.
        m_dFreeTick += double(m_lClockOffset);
    }
    // Places the whole block relative to the cycle's start: with a cycle from 0 to 61440, a block
    // at 61400 begins at -40.
    if (m_bRunning && context.bCycling && dStart <= double(context.lCycleEndTick) &&
        double(context.lCycleEndTick) < dStart + double(lFrames) * m_dTicksPerSample)
        dStart += double(context.lCycleStartTick - context.lCycleEndTick);
    dStart -= double(m_lClockOffset);
    const double dEnd = dStart + double(lFrames) * m_dTicksPerSample;

    // Whether this block follows the last one, to a few ticks, or there was a jump
    int64_t i64First = int64_t(std::ceil(dStart - 1e-6));
    const int64_t i64End = int64_t(std::ceil(dEnd - 1e-6));
    const bool bClose = std::abs(double(i64First) - double(m_i64LastEndTick)) <= 3.0;
    // Taking over the last end makes the tick ranges adjoin, so that rounding neither skips a step
    // nor reports it twice. The initial INT64_MAX makes the first block count as a jump.
    if (bClose) {
        i64First = m_i64LastEndTick;
    } else { // steps that began since the frame before begin with this one
        i64First = int64_t(std::ceil(dStart - m_dTicksPerSample + 1e-6));
        m_lDeferredStep = -1;
    }
    m_i64LastEndTick = i64End;

    const int64_t i64Pattern = m_lNumSteps * m_lStepTicks;
    // Also keeps a step length or step count of 0 out of the divisions below.
    if (i64Pattern <= 0)
        return bChanged;
    if (m_lDeferredStep >= 0) {
        lFrame = 0;
        lStep = std::exchange(m_lDeferredStep, -1);
        return bChanged;
    }
    // The window opens after a jump or a start. With 3840 ticks, 50 percent is 1920 and 60 units
    // of 1/960 are 960, so 960 counts.
    const int64_t i64Window =
        bResync || (bFollows && !bStarts)
            ? 0
            : std::min(int64_t(float(m_lStepTicks) * m_fLateWindowPercent * 0.01f), int64_t(m_fLateWindow960 * 16.0f));

    // The first step that begins within the late window or behind it
    const int64_t i64From = i64First - std::max<int64_t>(i64Window, 0);
    // Rounds up for both signs, since integer division truncates towards 0: 3841 with steps of
    // 3840 gives 2, and -3841 gives -1.
    const int64_t i64Index = i64From > 0 ? (i64From + m_lStepTicks - 1) / m_lStepTicks : -(-i64From / m_lStepTicks);
    const int64_t i64Tick = i64Index * m_lStepTicks;
    if (i64Tick >= i64End)
        return bChanged;
    // The second modulo brings negative indices into range: of 16 steps, -1 becomes 15.
    const long lIndex = long(((i64Index % m_lNumSteps) + m_lNumSteps) % m_lNumSteps);
    const double dFrame = (double(i64Tick) - dStart) * m_dSamplesPerTick;
    // A late step has a negative distance and begins at frame 0. Others round up, 10.4 to 11, so
    // that none begins early; the tolerance keeps 10.0005 at 10.
    const long lAt = long(std::ceil(std::max(dFrame - kSampleTolerance, 0.0)));
    if (lAt < lFrames) {
        lFrame = lAt;
        lStep = lIndex;
    } else {
        m_lDeferredStep = lIndex; // the step begins between this block's last sample and the next one's first
    }
    return bChanged;
}
}
