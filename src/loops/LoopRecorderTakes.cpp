// The recorder's loop: how long it is, and what can be undone
#include "loops/LoopRecorderFX.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

double CLoopRecorderFX::FramesPerBeat() const
{
    const double dQuarter = m_eSyncMode == kSyncOff ? 60.0 * double(m_fFs) / m_dTempo : m_dSamplesPerBeat.Get();
    return dQuarter * 4.0 / double(m_lDenominator);
}

double CLoopRecorderFX::TempoOf(long lBeats, double dFrames) const
{
    return double(lBeats) * 4.0 / double(m_lDenominator) * 60.0 * double(m_fFs) / dFrames;
}

// Frames from one start of the loop to the next. A loop that fits the song takes its length from the song: whole frames
// would add up to a shift.
double CLoopRecorderFX::Cycle() const
{
    const double dMost = double(CLoopStream::kMaxFrames);
    if (m_lLength == 0) // the longest first take
        return std::min(m_eSyncMode == kSyncOff ? double(kMaxSeconds) * double(m_fFs)
                                                : FramesPerBeat() * double(kMaxBeats / BeatsPerBar() * BeatsPerBar()),
                        dMost);
    TRecordedLoop const& loop = m_lFadeOutLeft > 0 && m_Loop.m_Sound.IsEmpty() ? m_Fading : m_Loop;
    const double dSong = FramesPerBeat() * double(m_lLength), dStored = double(loop.m_lFrames),
                 dLonger = dStored - dSong;
    if (loop.m_Sound.IsEmpty())
        return std::min(dSong, dMost);
    constexpr double kRounded = 6.5; // a file of 44.1 kHz at 192 kHz
    return m_eSyncMode != kSyncOff && dLonger > -0.001 && dLonger < kRounded ? dSong : dStored;
}

void CLoopRecorderFX::StartPass()
{
    const double dCycle = Cycle();
    if (m_Loop.m_Sound.IsEmpty())
        m_Loop.m_lFrames = long(std::ceil(dCycle - 0.001));
    m_lPassFrames = std::clamp(std::lround(dCycle + m_dCarry), 1L,
                               m_lLength == 0 ? CLoopStream::kMaxFrames : m_Loop.m_lFrames.Get());
    m_dCarry = std::clamp(dCycle + m_dCarry - double(m_lPassFrames), -1.0, 1.0);
}

void CLoopRecorderFX::EndPass()
{
    if (m_lLength != 0 || !EstablishLoopLength(false)) { // else it is as long as a take may be
        m_lPosition = 0;
        StartPass();
    }
    if (IsTaking() && !IsShort())
        Commit();
}

// Doubles the number of bars until the loop's tempo is near the song's. A single bar without whole beats counts as one
// of 4/4.
long CLoopRecorderFX::GuessLengthFromFrames(long lFrames) const
{
    long lBeats = BeatsPerBar();
    if (TempoOf(lBeats, double(lFrames)) > HostTempo() * 4.0 / 3.0)
        lBeats = std::min(lBeats, m_lNumerator.Get());
    while (2 * lBeats <= kMaxBeats && TempoOf(lBeats, double(lFrames)) <= HostTempo() * 2.0 / 3.0)
        lBeats *= 2;
    return lBeats;
}

// The first take becomes the loop. False when it is too short for one, or when the loop has its length already. bEnds:
// recording doesn't go on over it.
bool CLoopRecorderFX::EstablishLoopLength(bool bEnds)
{
    if (m_lLength != 0 || m_Loop.m_Sound.IsEmpty())
        return false;
    if (m_eSyncMode == kSyncOff) {
        if (double(m_lPosition) < 0.25 * double(m_fFs))
            return false;
        m_Loop.m_lFrames = m_lPosition;
        m_lLength = GuessLengthFromFrames(m_lPosition);
        m_dTempo = TempoOf(m_lLength, double(m_lPosition));
        m_bConcertTempo = m_bSetsConcertTempo;
    } else {
        const double dBeats = double(m_lPosition) / FramesPerBeat();
        if (dBeats < 0.5)
            return false;
        // Whoever is a little late has meant the beat or bar before
        const long lUnit = TakeUnit();
        const long lUnits = long((dBeats - (m_eQuantize == kSnapBeat ? 0.25 : 0.5)) / double(lUnit) + 1.0);
        m_lLength = lUnit * std::clamp(lUnits, 1L, kMaxBeats / lUnit);
        m_Loop.m_lFrames = long(std::ceil(FramesPerBeat() * double(m_lLength) - 0.001));
        m_dTempo = HostTempo();
    }
    m_bClearToZero = m_bHeard = m_bWaveformChanged = true;
    AntiClickPlaybackFadeIn(); // from here on it is heard
    m_lPassFrames = m_Loop.m_lFrames;
    m_dCarry = Cycle() - double(m_lPassFrames);
    const long lOver = m_lPosition - m_lPassFrames;
    m_lHole = std::max(-lOver, 0L);
    const bool bSeam = bEnds && lOver >= 0 && lOver < m_lSeam;
    if (lOver > 0 && double(lOver) < 2.0 * double(m_fFs))
        FoldOverhang(lOver, bSeam);
    m_Loop.m_Sound.Truncate(m_Loop.m_lFrames);
    while (m_lPosition >= m_lPassFrames) {
        m_lPosition -= m_lPassFrames;
        StartPass();
    }
    if (bSeam)
        m_PunchOut = { &m_Loop.m_Sound, m_lPosition, m_lSeam - m_lPosition, m_lSeam, false, true };
    return true;
}

// The sound recorded past the end is added to the start. bSeam: it fades out there, and the start fades in.
void CLoopRecorderFX::FoldOverhang(long lFrames, bool bSeam)
{
    constexpr long kPiece = 512;
    float aOver[CLoopBuffers::kMaxChannels][kPiece], aStart[CLoopBuffers::kMaxChannels][kPiece];
    float *apOver[] = { aOver[0], aOver[1] }, *apStart[] = { aStart[0], aStart[1] };
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, kPiece);
        m_Loop.m_Sound.Read(m_lPassFrames + lDone, apOver, n);
        m_Loop.m_Sound.Read(lDone, apStart, n);
        for (long c = 0; c < m_lChannels; ++c)
            for (long i = 0; i < n; ++i) {
                const float g = bSeam ? ShortFade(1.0f - float(lDone + i) / float(m_lSeam)) : 1.0f;
                aStart[c][i] = (bSeam ? 1.0f - g : 1.0f) * aStart[c][i] + g * aOver[c][i];
            }
        m_Loop.m_Sound.Write(lDone, apStart, n);
    }
}

// False for a first take that is too short to be a loop. bFillsUp: if the first recording of a loop ends a little
// early, the loop's end was meant, and the rest is still recorded.
bool CLoopRecorderFX::EndRecording(bool bFillsUp)
{
    ReopenTake();
    m_PunchOut.m_lLeft = 0;
    if (m_lLength == 0 && !EstablishLoopLength(true))
        return false;
    if (m_PunchOut.m_lLeft == 0)
        PunchOut(m_Loop.m_Sound, m_lShort, false);
    const long lHole = std::exchange(m_lHole, 0);
    const double dBeat = FramesPerBeat(),
                 dBar = 4.0 * double(m_lHostNumerator) / double(m_lHostDenominator) * m_dSamplesPerBeat;
    const double dMost = SnapTo() == kSnapOff ? dBeat : SnapTo() == kSnapBeat ? 0.75 * dBeat : dBar - 0.5 * dBeat;
    if (bFillsUp && lHole > 1 && double(lHole) <= dMost) { // a single frame is rounded
        m_PunchOut.m_lLeft += lHole;
        m_lSincePublished = long(m_fFs); // what there is already can be stored at once
    }
    return true;
}

void CLoopRecorderFX::PunchOut(CLoopStream& sound, long lFade, bool bSeam)
{
    const float fLevel = ShortFade(1.0f - float(m_lRecordFadeLeft) / float(m_lShort));
    m_PunchOut = { &sound, m_lPosition, lFade, lFade, m_Loop.m_bReversed, bSeam, fLevel };
}

// If a take has just ended, the sound that comes next still belongs to it. That doesn't hold for the oldest take,
// because it can't be undone.
void CLoopRecorderFX::ReopenTake()
{
    const bool bLate = m_bGoesOn && m_lTake > m_lOldest && IsShort();
    m_bGoesOn = false;
    if (!bLate && !IsTakeEnding())
        return;
    m_PunchOut.m_lLeft = 0;
    --m_lTake;
    m_bHeard = true;
}

// Makes a take of what has been recorded since the last one
void CLoopRecorderFX::Commit()
{
    ReopenTake();
    const long lTaken = std::exchange(m_lTaken, 0);
    if (!std::exchange(m_bHeard, false))
        return;
    for (long t = m_lTake + 1; t <= m_lNewest; ++t)
        m_aTakes[t % kTakes].Clear();
    m_lNewest = ++m_lTake;
    m_lOldest = std::max(m_lOldest, m_lTake - kTakes + 1);
    CLoopStream& take = m_aTakes[m_lTake % kTakes];
    take = m_Loop.m_Sound;
    Changed();
    m_bGoesOn = IsTaking();
    if (!m_bGoesOn)
        return;
    // Recording goes on, but in the take it ends here. If it had begun before the loop's start, it runs on over the
    // start, which mustn't fade in then.
    const bool bSeam = m_lTake == 0 && m_lPosition == 0 && lTaken <= m_Loop.m_lFrames;
    PunchOut(take, bSeam ? m_lSeam : m_lShort, bSeam);
}

// A pass that has brought something is undone first. It can be redone too.
void CLoopRecorderFX::Undo()
{
    if (m_lTake < 0) // there is no take yet
        return;
    Commit();
    if (m_lTake > m_lOldest)
        ShowTake(m_lTake - 1);
}

void CLoopRecorderFX::Redo()
{
    if (m_lTake < 0)
        return;
    Commit();
    if (m_lTake < m_lNewest)
        ShowTake(m_lTake + 1);
}

void CLoopRecorderFX::ShowTake(long lTake)
{
    TakeTail();
    AntiClickPlaybackFadeIn();
    m_lRecordFadeLeft = m_lShort;
    m_bGoesOn = false;
    m_lTake = lTake;
    m_Loop.m_Sound = m_aTakes[lTake % kTakes];
    Changed();
}

// Fades the sound out. The loop runs on and may be recorded anew.
void CLoopRecorderFX::FadeAway(double dSeconds)
{
    const long lFrames = std::max(long(dSeconds * double(m_fFs)), m_lShort);
    if (m_Loop.m_Sound.IsEmpty()) { // already fading: now at least as fast
        if (m_lFadeOutLeft > lFrames) {
            m_lFadeOutLength = long(double(m_lFadeOutLength) * double(lFrames) / double(m_lFadeOutLeft));
            m_lFadeOutLeft = lFrames;
        }
        return;
    }
    if (m_lFadeOutLeft > 0) { // an older fade-out ends at once
        CLoopStream& spare = m_aTakes[0];
        spare.Clear();
        spare.Exchange(m_Loop.m_Sound);
        TakeTail();
        spare.Exchange(m_Loop.m_Sound);
    }
    m_Fading.m_Sound.Clear();
    m_Fading.m_Sound.Exchange(m_Loop.m_Sound);
    m_Fading.m_bReversed = m_Loop.m_bReversed;
    m_Fading.m_lFrames = m_Loop.m_lFrames;
    m_lFadeOutLength = m_lFadeOutLeft = lFrames;
    m_bLengthGoes = m_bClearToZero;
    ForgetTakes();   // "Undo" doesn't bring the loop back, on purpose
    m_bHeard = true; // silence is the first take: the next layer can be undone
    Commit();
    m_PunchOut.m_lLeft = 0;
    if (IsTaking()) { // what was recorded last may come past again
        PunchOut(m_Fading.m_Sound, m_lShort, false);
        m_PunchOut.m_bReversed = m_Fading.m_bReversed;
    }
    m_lRecordFadeLeft = m_lShort;
}

void CLoopRecorderFX::ForgetTakes()
{
    for (CLoopStream& take : m_aTakes)
        take.Clear();
    m_lTake = m_lNewest = -1;
    m_lOldest = 0;
    m_Loop.m_bReversed = m_bHeard = m_bGoesOn = m_bTurnsRound = false;
    m_PunchOut.m_lLeft = m_lTaken = 0;
}

// Also clears a first take, which then begins anew if "Sync" is off
void CLoopRecorderFX::FullClear()
{
    ForgetTakes();
    m_Loop.m_Sound.Clear();
    if (m_bClearToZero)
        m_lLength = 0;
    if (m_eMode == kLooperRecording && m_eSyncMode == kSyncOff)
        m_lPosition = 0;
    m_lRecordFadeLeft = m_lShort;
    Changed();
}
}
