// The recorder's transport: commands, the song, count-ins, and the beats and bars at which it starts and stops
#include "loops/LoopRecorderFX.h"
#include "dsp/FiniteSound.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kBlocksPerBatch = 32;
static constexpr double kHandMisses = 60.0;     // ms; a start further from a beat is meant to be there
static constexpr double kReserveSeconds = 16.0; // recording a second may need the blocks of two, see Publish

CLoopRecorderFX::CLoopRecorderFX(float fFs, long lChannels, long lMaxFrames, bool bLive, CBasicFXHost* pHost)
    : CLoopBaseFX(fFs, lChannels, lMaxFrames, bLive, pHost), m_Buffers(lChannels, kBlocksPerBatch),
      m_lReserve(long(kReserveSeconds * double(fFs))), m_lShort(std::max(Milliseconds(5.0), 1L)),
      m_lSeam(std::max(Milliseconds(20.0), 1L)), m_lHistory(Milliseconds(kHandMisses) + lMaxFrames + kMostLeftOut),
      m_Monitor(m_lShort, 1.0f)
{
    for (TRecordedLoop* p : { &m_Loop, &m_Fading, &m_Unfinished, &m_Import, &m_Imported })
        p->m_Sound = CLoopStream(m_Buffers);
    for (long c = 0; c < lChannels; ++c) {
        m_aIn[c].Allocate(size_t(m_lHistory + lMaxFrames));
        m_aMix[c].Allocate(size_t(m_lHistory));
        m_aMoved[c].Allocate(size_t(m_lShort));
        m_aTail[c].Allocate(size_t(2 * m_lShort)); // with room to make the next tail
    }
    m_lShownCycle = std::lround(FramesPerBeat() * double(kMaxBeats));
}

void CLoopRecorderFX::Reset()
{
    g_playerAndLooperTimeToAllowCommands = kCommandsAnyTime;
    m_Monitor.JumpTo(MonitorGain());
}

float CLoopRecorderFX::MonitorGain() const
{
    return m_lMonitoring == kMonitorOn || (m_lMonitoring == kMonitorWhileRecording && isRecording()) ? 1.0f : 0.0f;
}

static bool EndsSomething(eLooperCommand e)
{
    return e == kStopCommand || e == kRecordOffCommand || e == kPatchStoppingCommand;
}

static bool IsRecord(eLooperCommand e) { return e == kRecordOnCommand || e == kDeferredRecordCommand; }

static bool IsPlay(eLooperCommand e) { return e == kPlayCommand || e == kDeferredPlayCommand; }

// Whether a command waits for some milliseconds, because it would cut off the end of a recording that is still being
// written
bool CLoopRecorderFX::MustWait(eLooperCommand e) const
{
    if (m_bTurnsRound)
        return true;
    const bool bLeavesLoop = EndsSomething(e) || IsPlay(e);
    return m_PunchOut.m_lLeft > 0 && !IsTakeEnding() && (m_eMode == kLooperRecording || !bLeavesLoop);
}

long CLoopRecorderFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    TimeRefresh(pInfo->m_lPosition, lFrames);
    m_lHand = Milliseconds(kHandMisses) + lFrames;
    TakeImport();
    // A take that starts a little early belongs to the bar that comes
    if (m_eMode != kLooperRecording || double(m_lPosition) < 0.5 * FramesPerBeat())
        m_lTakeBar = BeatsPerBar();
    TakeCommands(lFrames);
    FollowSong();

    // The outputs may be the inputs
    float *apIn[CLoopBuffers::kMaxChannels], *apOut[CLoopBuffers::kMaxChannels];
    for (long c = 0; c < m_lChannels; ++c) {
        apIn[c] = m_aIn[c].data() + m_lHistory;
        apOut[c] = pInfo->m_ppOutputs[c];
        CopyFinite(pInfo->m_ppInputs[c], apIn[c], lFrames);
    }
    const long lChange = FrameOfChange(lFrames);
    if (lChange >= 0) {
        Render(apIn, apOut, lChange);
        ChangeAt(lChange);
        for (long c = 0; c < m_lChannels; ++c) {
            apIn[c] += lChange;
            apOut[c] += lChange;
        }
        if (m_lMissed > 0 && IsTaking())
            RecordMissed(apIn);
    }
    Render(apIn, apOut, lFrames - std::max(lChange, 0L));

    const TRamp ramp = m_Monitor.To(MonitorGain(), lFrames);
    for (long c = 0; c < m_lChannels; ++c) {
        float* const p = m_aIn[c].data();
        ramp.Add(p + m_lHistory, pInfo->m_ppOutputs[c], lFrames);
        std::copy_n(p + lFrames, m_lHistory, p);
    }
    Publish(lFrames);
    m_bMayChange.store(false, std::memory_order_release);
    return lFrames;
}

// Takes the commands that take effect from this block on
void CLoopRecorderFX::TakeCommands(long lFrames)
{
    const auto [dDistance, dOrigin] = PointsOf(SnapTo());
    m_lMissed = 0;
    const bool bPoint = !m_bCountIn && !WillChange() && HasPoint(dDistance, lFrames, dOrigin);
    // The command waits for a fade, not until a loop has filled up
    if (m_Commands.Next() != kNoCommand && MustWait(m_Commands.Next()))
        m_PunchOut.Fade();
    if (!MayTakeCommands(bPoint) || MustWait(m_Commands.Next()))
        return;
    if (!m_bCountIn && !m_Commands.IsEmpty())
        m_lMissed = FramesMissed(dDistance, dOrigin);
    while (m_eMode == kLooperStopped && EndsSomething(m_Commands.Next())) // there is nothing to end
        ReceiveCommand();
    while (isStopped() && m_Commands.Next() == kClearCommand) // so that the next one may begin with this block
        DoNextCommand();
    DoNextCommand();
    if (IsCleared() && IsRecord(m_Commands.Next()))
        DoNextCommand();
    while (isStopped() && EndsSomething(m_Commands.Next())) // called off before it has begun
        DoNextCommand();
    while (m_bCountIn && m_lGroup != 0 && IsPlay(m_Commands.Next()) && !MustWait(m_Commands.Next()))
        DoNextCommand(); // in the same block as the others that it counts in with
}

// m_bMayChange is set before a command that may change the loop leaves the queue, so that HasNewerLoop doesn't miss it
void CLoopRecorderFX::DoNextCommand()
{
    const eLooperCommand eCommand = m_Commands.Next();
    if (eCommand == kNoCommand)
        return;
    if (std::find(kThatChangeLoop.begin(), kThatChangeLoop.end(), eCommand) != kThatChangeLoop.end())
        m_bMayChange.store(true, std::memory_order_relaxed);
    DoCommand(ReceiveCommand());
}

void CLoopRecorderFX::DoCommand(eLooperCommand eCommand)
{
    switch (eCommand) {
    case kStopCommand: Stop(); break;
    case kPlayCommand:
    case kDeferredPlayCommand:
        if (isStopped())
            Arm(eCommand == kPlayCommand ? kLooperWaitingToPlay : kLooperArmedToPlay);
        else
            BeginAnew(eCommand == kPlayCommand ? kLooperBeginsAnew : kLooperArmedAnew);
        break;
    case kRecordOnCommand:
    case kDeferredRecordCommand:
        if (IsCleared()) { // a new loop begins, with a length of its own
            Stop();
            m_lMissed = FramesJustMissed();
        }
        if (isStopped() || (m_lLength == 0 && m_eMode != kLooperRecording)) { // or there is nothing that plays
            m_dTempo = eCommand == kRecordOnCommand ? m_dTempo : HostTempo();
            Arm(eCommand == kRecordOnCommand ? kLooperWaitingToRecord : kLooperArmedToRecord);
        } else if (m_eMode != kLooperRecording) {
            GoOn();
            m_lRecordFadeLeft = m_lShort;
            m_eMode = kLooperRecording;
        }
        break;
    case kRecordOffCommand:
        if (m_eMode == kLooperRecording)
            CloseTake();
        else if (isRecording() && m_lLength == 0) // it hasn't begun yet
            Stop();
        else if (isRecording()) // the loop that there is plays instead
            m_eMode = m_eMode == kLooperArmedToRecord ? kLooperArmedToPlay : kLooperWaitingToPlay;
        break;
    case kEstablishLengthCommand:
        // If "record off" follows, or when the song is to start with the loop, the take ends. Else it becomes the
        // loop, and recording goes on over it.
        if (m_eMode != kLooperRecording)
            break;
        if (m_Commands.Next() == kRecordOffCommand) {
            ReceiveCommand();
            CloseTake();
        } else if (m_bLive && m_bSetsConcertTempo && m_eSyncMode == kSyncOff && m_lLength == 0) {
            CloseTake();
        } else if (const long lBefore = m_lPosition; EstablishLoopLength(false) && m_lPosition < lBefore) {
            Commit();
        }
        break;
    case kPatchStoppingCommand:
        if (m_eMode == kLooperRecording)
            CloseTake();
        GoOn();
        if (m_eMode == kLooperPlaying)
            m_eMode = kLooperStopping;
        else if (m_eMode != kLooperStopping)
            Stop();
        break;
    case kClearCommand:
    case kFadeOutCommand:
        if (isPlaying() && m_lLength != 0) {
            GoOn(); // beginning anew would end the fade at once
            FadeAway(eCommand == kClearCommand ? 0.1 : double(m_fFadeTime));
        } else {
            FullClear();
        }
        m_bDrawBlank = false;
        break;
    case kUndoCommand: Undo(); break;
    case kRedoCommand: Redo(); break;
    case kPlayReverseCommand: Reverse(); break;
    default: break;
    }
}

void CLoopRecorderFX::Arm(eLooperTransportMode eMode)
{
    ResetFadeOut();
    m_eMode = eMode;
    m_lCountInLeft = 0;
    m_bCountInArmed =
        m_bCountIn && !m_bSetsConcertTempo && (eMode == kLooperWaitingToPlay || eMode == kLooperWaitingToRecord);
}

// Whether only the length is left of a loop that runs, and is to go, too. A group keeps its length.
bool CLoopRecorderFX::IsCleared() const
{
    return m_bLengthGoes && m_lGroup == 0 && isPlaying() && m_eMode != kLooperRecording && m_lNewest == 0 &&
           !m_bHeard && m_lFadeOutLeft <= Milliseconds(100.0);
}

// Frames since the last point of the song, if a hand has just missed it; else 0
long CLoopRecorderFX::FramesJustMissed() const
{
    const auto [dDistance, dOrigin] = PointsOf(SnapTo());
    const long l = m_bHostPlaying && dDistance > 0.0 ? FramesSinceLastPoint(dDistance, dOrigin) : 0;
    return l <= m_lHand ? l : 0;
}

// Starts the loop again at the next point; until then it sounds on. A recording becomes a take first, and a loop that
// fades out goes on fading.
void CLoopRecorderFX::BeginAnew(eLooperTransportMode eMode)
{
    if (m_eMode == kLooperRecording)
        CloseTake();
    if (m_eMode == kLooperStopping)
        m_eMode = kLooperPlaying;
    if (isStopped() || m_eMode == kLooperRecording || isFadingOut())
        return;
    ResetCountIn();
    m_eMode = eMode;
    m_lCountInLeft = 0;
    m_bCountInArmed = m_bCountIn && m_bCountInAnew && !m_bSetsConcertTempo && eMode == kLooperBeginsAnew;
    m_bClickStop = m_bClickStop || !m_bCountInArmed; // those that it counted in with may have gone
}

// Calls BeginAnew off: the loop sounds on
void CLoopRecorderFX::GoOn()
{
    if (m_eMode < kLooperBeginsAnew)
        return;
    m_eMode = kLooperPlaying;
    ResetCountIn();
    m_bClickStop = true;
}

// What was recorded stays, whatever the song does meanwhile. A first take that is too short to be a loop goes.
void CLoopRecorderFX::Stop(eLooperTransportMode eMode)
{
    if (m_eMode == kLooperRecording && !EndRecording())
        FullClear();
    TakeTail();
    m_PunchOut.Fade();
    m_bClickStop = true;
    m_bSongStopped = false;
    m_eMode = eMode;
    ResetFadeOut();
    // A loop that holds only silence since it was cleared goes, too
    if (std::exchange(m_bLengthGoes, false) && (m_Loop.m_Sound.IsEmpty() || (m_lNewest == 0 && !m_bHeard))) {
        m_Loop.m_Sound.Clear();
        ForgetTakes();
        m_lLength = 0;
        Changed();
    }
}

// Recording ends, the loop plays on. A first take that is too short for a loop goes on.
void CLoopRecorderFX::CloseTake()
{
    const bool bFirst = m_lLength == 0;
    if (!EndRecording(true))
        return;
    m_eMode = kLooperPlaying;
    if (bFirst && m_bLive && m_bConcertTempo) // the host starts its song with this tempo, and the loop with it
        Stop(kLooperArmedToPlay);
}

void CLoopRecorderFX::Reverse()
{
    if (m_lLength == 0 || isFadingOut())
        return;
    if (m_eMode == kLooperRecording)
        m_bTurnsRound = EndRecording();
    else
        TurnRound();
}

void CLoopRecorderFX::TurnRound()
{
    m_bTurnsRound = false;
    m_lRecordFadeLeft = m_lShort;
    TakeTail();
    AntiClickPlaybackFadeIn();
    m_Loop.m_bReversed = !m_Loop.m_bReversed;
    m_lPosition = Wrap(m_lPosition + 2 * m_Loop.m_lLate, m_lPassFrames); // its beats stay on those of the song
    m_Loop.m_lLate = -m_Loop.m_lLate;
    Changed();
}

void CLoopRecorderFX::FollowSong()
{
    if (m_bHostPlaying) {
        const bool bGoesOn = std::exchange(m_bSongStopped, false);
        if (std::exchange(m_lCountInLeft, 0) > 0 && m_bCountingIn)
            StartWithCountIn();
        if (!m_bHostWasPlaying && m_eMode != kLooperStopped && isStopped() && !m_bLive &&
            m_eWhenTransportStarts == kClear)
            FullClear();
        if (m_eMode == kLooperArmedToPlay || m_eMode == kLooperArmedToRecord) {
            Arm(m_eMode == kLooperArmedToPlay ? kLooperWaitingToPlay : kLooperWaitingToRecord);
            if (m_lGroup == 0 && std::exchange(m_bCountInArmed, false))
                StartWithCountIn();
        }
        // With a count-in, a group that has only just begun without the song begins anew with it
        const double dBar = 4.0 * double(m_lHostNumerator) / double(m_lHostDenominator);
        if (!m_bHostWasPlaying && !bGoesOn && m_eMode == kLooperPlaying && m_lGroup != 0 && m_bCountIn &&
            m_bCountInAnew && !m_bSetsConcertTempo && double(m_lSinceStart) < dBar * m_dSamplesPerBeat)
            BeginAnew(kLooperBeginsAnew);
        return;
    }
    if (m_bHostWasPlaying && isStopped() && m_eMode != kLooperArmedToRecord)
        Stop();
    // Some hosts stop for a moment before they start
    m_bSongStopped = (m_bSongStopped || m_bHostWasPlaying) && isPlaying();
    if (m_bSongStopped && m_lSinceStart >= Milliseconds(100.0) && !MustWait(kStopCommand))
        Stop(m_bLive || m_eMode == kLooperStopping ? kLooperStopped : kLooperArmedToPlay);
}

// Answers the frame on which the count-in ends, or -1. A recorder without a group waits for the last beat of a bar, so
// that the click starts with the next bar; a long block may be the last that begins in time. While the song stands, the
// count-in lasts a bar from here on.
long CLoopRecorderFX::CountIn(long lFrames)
{
    const double dBeat = 4.0 / double(m_lHostDenominator);
    if (!m_bHostPlaying) {
        const double dFrames = dBeat * m_dSamplesPerBeat;
        if (std::exchange(m_bCountInArmed, false)) {
            m_lCountInLeft = std::lround(dFrames * double(m_lHostNumerator));
            StartClick();
        }
        const long lEnd = std::exchange(m_lCountInLeft, std::max(m_lCountInLeft - lFrames, 0L));
        if (double(lEnd) < 0.5 * dFrames)
            m_bClickStop = true;
        m_bCountingIn = lEnd >= lFrames;
        return m_bCountingIn || m_eSyncMode != kSyncOff ? -1 : lEnd;
    }
    const double dNextBar = m_dBarBeat + dBeat * double(m_lHostNumerator), dToBar = dNextBar - m_dBlockBeat;
    const bool bTooEarly = dToBar > 0.75 * dBeat && dNextBar - m_dBlockEndBeat >= 0.15 * dBeat;
    if (m_bCountInArmed && m_lGroup == 0 && (bTooEarly || dToBar < 0.15 * dBeat))
        return -1;
    return FrameAfterCountIn(lFrames);
}

CLoopRecorderFX::TPoints CLoopRecorderFX::PointsOf(eLooperQuantizeType eSnap) const
{
    const double dBeat = 4.0 / double(m_lHostDenominator);
    if (eSnap == kSnapOff)
        return { 0.0, 0.0 };
    if (eSnap == kSnapMarker && m_lLength != 0)
        return { 4.0 * double(m_lLength) / double(m_lDenominator), 0.0 };
    return { eSnap == kSnapBeat ? dBeat : dBeat * double(m_lHostNumerator), m_dBarBeat };
}

// The frame of the next beat, bar or loop of the song, or -1; 0 also if there is nothing to wait for
long CLoopRecorderFX::PointInBlock(long lFrames)
{
    if (m_bCountInArmed || m_bCountingIn)
        return CountIn(lFrames);
    // A group that begins anew without a count-in waits for "Snap To" alone, as its players do
    const bool bAsPlayers = m_eMode >= kLooperBeginsAnew && m_lGroup != 0;
    const eLooperQuantizeType eSnap = !m_bCountIn ? SnapTo() : bAsPlayers ? m_eQuantize.Get() : kSnapBar;
    if (!m_bHostPlaying)
        return eSnap == kSnapOff || m_eSyncMode == kSyncOff ? 0 : -1;
    if (eSnap == kSnapOff || m_lMissed > 0)
        return 0;
    const TPoints points = PointsOf(eSnap);
    return FrameOfNextPoint(points.m_dDistance, lFrames, points.m_dOrigin);
}

long CLoopRecorderFX::FrameOfChange(long lFrames)
{
    if (m_bTurnsRound)
        return m_PunchOut.m_lLeft < lFrames ? m_PunchOut.m_lLeft : -1;
    switch (m_eMode) {
    case kLooperStopping: return m_bHostPlaying ? PointInBlock(lFrames) : 0;
    case kLooperArmedAnew: return m_bHostPlaying ? PointInBlock(lFrames) : -1;
    case kLooperBeginsAnew: return PointInBlock(lFrames);
    case kLooperWaitingToRecord:
        if (m_bPatchActive && m_eSyncMode == kSyncOff && m_bSetsConcertTempo)
            return 0;
        [[fallthrough]];
    case kLooperWaitingToPlay: {
        const long lPoint = PointInBlock(lFrames); // it counts in without the patch, too
        return m_bPatchActive ? lPoint : -1;
    }
    default: return -1;
    }
}

void CLoopRecorderFX::ChangeAt(long lFrame)
{
    if (m_bTurnsRound) {
        TurnRound();
    } else if (m_eMode == kLooperStopping) {
        Stop();
    } else if (m_eMode != kLooperWaitingToRecord) {
        TakeTail();
        Start(kLooperPlaying, lFrame);
    } else {
        if (m_Loop.m_Sound.IsEmpty() && m_eSyncMode == kSyncOff)
            m_lLength = 0; // the take sets a new one
        if (m_lLength == 0)
            ForgetTakes();
        m_lRecordFadeLeft = m_lShort;
        Start(kLooperRecording, lFrame);
    }
}

// Stores the place in the song of an empty loop that begins with this frame of the block. If it is so near to a beat
// that a hand may have missed that, the beat is meant; else the exact place. Without a song or "Sync" the loop counts
// from the song's start.
void CLoopRecorderFX::KeepPlace(long lFrame)
{
    if (!m_bHostPlaying || m_eSyncMode == kSyncOff)
        return;
    const double dQuarter = m_dBlockBeat + double(lFrame) / m_dSamplesPerBeat, dBeat = 4.0 / double(m_lHostDenominator),
                 dBeside = std::remainder(dQuarter - m_dBarBeat, dBeat) * m_dSamplesPerBeat,
                 dHand = double(dBeside < 0.0 ? Milliseconds(kHandMisses) : m_lHand) + 0.5,
                 dLate = std::abs(dBeside) < std::min(dHand, dBeat / 3.0 * m_dSamplesPerBeat) ? dBeside : 0.0;
    m_Loop.m_dStart = dQuarter - dLate / m_dSamplesPerBeat;
    m_Loop.m_lLate = std::lround(dLate - std::copysign(0.001, dLate)); // half a frame is none
    // Where the song cycles, the end is its start
    const CMusicalContext song(m_lBlockStart, 0, m_fFs);
    const double dCycleStart = double(song.lCycleStart) / kSongUnitsPerQuarter,
                 dCycleEnd = double(song.lCycleEnd) / kSongUnitsPerQuarter;
    if (song.bCycling && dCycleStart < dCycleEnd && m_dBlockBeat < dCycleEnd && m_Loop.m_dStart > dCycleEnd - 1e-6)
        m_Loop.m_dStart -= dCycleEnd - dCycleStart;
}

// The loop's position, lFrame frames into the block, if it had run on since it was recorded. Loops of a group count
// from the song's start, like players.
double CLoopRecorderFX::SongPosition(long lFrame) const
{
    const double dQuarters =
                     m_dBlockBeat - (m_lGroup == 0 ? m_Loop.m_dStart : 0.0) + double(lFrame) / m_dSamplesPerBeat,
                 dLoops =
                     dQuarters * 0.25 * double(m_lDenominator) / double(m_lLength) - double(m_Loop.m_lLate) / Cycle();
    return (dLoops - std::floor(dLoops)) * Cycle();
}

void CLoopRecorderFX::Start(eLooperTransportMode eMode, long lFrame)
{
    ResetFadeOut();
    m_bClickStop = true; // a long block may end the count-in unseen
    m_eMode = eMode;
    m_bPlayRetained = false;
    m_dCarry = 0.0;
    StartPass();
    m_lSinceStart = m_lPosition = std::min(m_lMissed, m_lPassFrames - 1);
    const bool bNew = m_Loop.m_Sound.IsEmpty() && m_lNewest < 1; // nothing comes back by "Redo" either
    if (bNew)
        m_Loop.m_dStart = m_Loop.m_lLate = 0;
    // The loop starts at the song's position, or on its own first beat
    if (m_lLength != 0 && (m_bPlayFromSong || m_Loop.m_lLate != 0)) {
        const double dFrom = m_bPlayFromSong ? SongPosition(lFrame - m_lMissed) : Cycle() - double(m_Loop.m_lLate),
                     dPosition = std::fmod(dFrom + double(m_lMissed), Cycle()), dLeft = Cycle() - dPosition;
        if (const long lLeft = std::lround(dLeft); lLeft > 0) {
            m_lPosition = std::min(std::lround(dPosition), m_Loop.m_lFrames - lLeft);
            m_lPassFrames = m_lPosition + lLeft;
            m_dCarry = dLeft - double(lLeft);
        }
    } else if (bNew && (m_lGroup == 0 || m_bPlayFromSong)) {
        // Other loops of a group keep no place in the song: they start when the group starts
        KeepPlace(lFrame - m_lMissed);
    }
    AntiClickPlaybackFadeIn();
}
}
