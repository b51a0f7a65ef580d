/*
 * Plays a loop file in time with the host's song, and beside it a preview with a player of its
 * own. Opened files go to the engine through hand-over objects, and OnProcess takes them up at the
 * start of a block. There the order matters: first new files, then beats and bars of the song,
 * then commands, which use these beats. A command mostly just sets the mode or asks for a jump;
 * FrameOfChange then finds the frame at which this happens, and ChangeAt carries it out between
 * two pieces of rendering. Afterwards FollowController brings the mode into line with what the
 * player really did.
 */
#include "loops/LoopPlaybackFX.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CLoopPlaybackFX::CLoopPlaybackFX(float fFs, long lChannels, long lMaxFrames, bool bLive, CBasicFXHost* pHost)
    : CLoopBaseFX(fFs, lChannels, lMaxFrames, bLive, pHost), m_Controller(fFs, lChannels, true),
      m_Preview(fFs, lChannels, false)
{
    m_BesidePreview.SetLength(CGlide::Frames(5.0f, fFs));
    SetSubBlockSize(CPlaybackPlayer::kMaxFrames); // so that hardly more than one beat begins in a block
}

// ---- Files

void CLoopPlaybackFX::Show(TFile pFile)
{
    // Three holders share the file: m_pFile for the functions here, m_Files and m_EngineFiles. As
    // each has a shared pointer of its own, the file lives until the last one lets go.
    m_pFile = std::move(pFile);
    m_Files.Replace(std::make_unique<const TFile>(m_pFile));
    if (m_pFile)
        SetFileInformation(m_pFile->m_dBeats, std::lround(m_pFile->m_dLoopEnd), float(m_pFile->m_dFs));
    else
        ClearFileTimeValues();
    m_dShownPosition = 0.0;
    // An empty pointer is published, too: with it the engine lets go of the file before.
    m_EngineFiles.Publish(std::make_unique<const TFile>(m_pFile));
}

eLooperErrorCodes CLoopPlaybackFX::OpenFileCommand(CFileRef const& file, bool bFindPitch, CLoopStreamSource& streams)
{
    TFile pFile;
    const eLooperErrorCodes eResult = TLoopFile::Open(file, true, streams, pFile);
    // Tests the pointer, not the result, because a file with several tempi is open although its
    // result isn't kLoopFileOpened. If opening fails, the file before stays.
    if (!pFile)
        return eResult;
    if (bFindPitch)
        pFile->FindPitch();
    Show(std::move(pFile));
    return eResult;
}

void CLoopPlaybackFX::FreeFileIO() { Show(nullptr); }

bool CLoopPlaybackFX::PreviewFileStart(CFileRef const& file, CLoopStreamSource& streams)
{
    TFile pFile;
    // Opened without analysis, so nothing is written to the file and it has no beats. Files with 8
    // bits or fewer are refused.
    if (TLoopFile::Open(file, false, streams, pFile) != kLoopFileOpened || pFile->m_IO.Info().m_uBitsPerSample <= 8)
        return false;
    StopCommand();
    m_Previews.Publish(std::make_unique<const TFile>(std::move(pFile)));
    return true;
}

// Publishes an empty pointer instead of stopping the player directly, so that TakeFiles lets the
// sound fade out on the engine's side.
void CLoopPlaybackFX::PreviewFileStop() { m_Previews.Publish(std::make_unique<const TFile>()); }

void CLoopPlaybackFX::KeepReady()
{
    // Exchanging with -1 takes each place just once. It is limited to the last frame, because a
    // seek may lie beyond the end of the file.
    if (const long lPlace = m_lNextPlace.Exchange(-1); lPlace >= 0 && m_pFile)
        m_pFile->m_pMarkers->SetCurrentCachePos(std::min(lPlace, m_pFile->m_lFrames - 1));
    m_Files.DeleteOld();
    m_EngineFiles.DeleteReturned();
    m_Previews.DeleteReturned();
}

void CLoopPlaybackFX::TickleMemory()
{
    if (m_pFile)
        m_pFile->m_pCache->TickleMemory();
}

void CLoopPlaybackFX::GetWaveformArrayWithSeconds(float fStart, float fEnd, int iPoints, float* pPairs) const
{
    // Writes a maximum and a minimum for each point. Without a file all of them are 0; a point
    // that begins before the file or after its last pair keeps -1 and 1, so its maximum is below
    // its minimum.
    WithFile([=](TLoopFile const* pFile) {
        if (!pFile || iPoints < 1)
            return std::fill_n(pPairs, 2 * std::max(iPoints, 0), 0.0f);
        const double dFirst = pFile->m_dFs * double(fStart) / double(MDOverview::kFramesPerPair);
        const double dStep =
            pFile->m_dFs * double(fEnd - fStart) / (double(MDOverview::kFramesPerPair) * double(iPoints));
        const long lPairs = pFile->m_Overview.IsEmpty() ? 0 : pFile->m_Overview.NumPairs();
        for (int i = 0; i < iPoints; ++i) {
            float fMax = -1.0f, fMin = 1.0f;
            // Each point covers at least one pair, so that a close view has no gaps. With dFirst =
            // 10 and dStep = 0.25, points 0 to 3 all show pair 10; with dStep = 4, point 1 shows
            // pairs 14 to 17.
            const long lFrom = long(std::floor(dFirst + double(i) * dStep)),
                       lTo = std::min(std::max(long(dFirst + double(i + 1) * dStep), lFrom + 1), lPairs);
            for (long l = lFrom; l >= 0 && l < lTo; ++l) {
                fMax = std::max(fMax, pFile->m_Overview.Max(l));
                fMin = std::min(fMin, pFile->m_Overview.Min(l));
            }
            pPairs[2 * i] = fMax;
            pPairs[2 * i + 1] = fMin;
        }
        return pPairs;
    });
}

// Takes the newest file, while the one before fades out; null: there is none. Nothing of an older one may sound any
// more.
TLoopFile* CLoopPlaybackFX::TakeFile(TObjectHandOver<TFile>& files, CPlaybackPlayerController& controller)
{
    files.TakeNewAndFade();
    TLoopFile* const pFile = files.Playing()->get();
    if (pFile)
        pFile->m_pCache->commitDiscStream();
    controller.SetFile(pFile);
    return pFile;
}

void CLoopPlaybackFX::TakeFiles()
{
    // Fades that are over end first, because a new file is only taken when no older one fades. It
    // can then be taken in this same block, and there are never more than two files at once, one
    // playing and one fading.
    if (TFile const* const p = m_EngineFiles.Fading(); p && !m_Controller.Plays(p->get()))
        m_EngineFiles.EndFade();
    if (TFile const* const p = m_Previews.Fading(); p && !m_Preview.Plays(p->get()))
        m_Previews.EndFade();
    if (m_EngineFiles.HasNew() && !m_EngineFiles.Fading()) {
        Stop();
        m_pPlaying = TakeFile(m_EngineFiles, m_Controller);
        // A negative target means the start of the file. m_uJump stays as it is, so that a later
        // seek that only changes the cycle isn't mistaken for a jump.
        m_Seek.m_dTarget = -1.0;
        m_Seek.m_bRelative = false;
        m_Seek.m_Cycle = { .m_bOn = m_Seek.m_Cycle.m_bOn }; // its range was the old file's
    }
    if (m_Previews.HasNew() && !m_Previews.Fading())
        if (TLoopFile const* const pFile = TakeFile(m_Previews, m_Preview)) {
            // The speed is in file frames per output frame: 44100 Hz in an engine at 48000 Hz
            // gives 0.91875. The preview keeps its own tempo and doesn't follow the song.
            m_Preview.SetStyle({ .m_dSpeed = pFile->m_dFs / double(m_fFs) });
            m_Preview.SetCycle({ .m_bOn = true });
            m_Preview.Start(0.0);
        }
}

// ---- The song

void CLoopPlaybackFX::HostClockStopped(long)
{
    Stop();
    // No beat is known any more, so PrepareCountIn counts a whole bar from the next beat on.
    m_lLastBeat = -1;
}

void CLoopPlaybackFX::SetStartWithTransport(bool b)
{
    m_bStartWithTransport = b;
    if (!b)
        m_lCountInBeats = 0;
}

// Finds the speed, and where beats and bars begin: those of the song, unless the user has chosen a metre other than 4/4
// for the file. With "Sync", a file with beats follows the song's position, because the tempo is rounded and would lead
// away from it in the long run.
void CLoopPlaybackFX::FollowSong(long lFrames)
{
    // 4/4 counts as "not chosen", so such a file takes the song's metre.
    const bool bNotChosen = m_lFileNumerator == 4 && m_lFileDenominator == 4,
               bSameMetre = m_lFileNumerator == m_lHostNumerator && m_lFileDenominator == m_lHostDenominator;
    const bool bSongs = bNotChosen || bSameMetre;
    const long lBeats = bSongs ? m_lHostNumerator.Get() : m_lFileNumerator.Get();
    // In quarter notes: in 6/8 a beat is 0.5 and a bar 3.
    m_dBeat = 4.0 / double(bSongs ? m_lHostDenominator.Get() : m_lFileDenominator.Get());
    m_dBar = m_dBeat * double(lBeats);
    m_dOrigin = bSongs ? m_dBarBeat : 0.0;
    m_lBeatFrame = m_bHostPlaying ? FrameOfNextPoint(m_dBeat, lFrames, m_dOrigin) : -1;
    m_lBarFrame = m_bHostPlaying ? FrameOfNextPoint(m_dBar, lFrames, m_dOrigin) : -1;
    if (m_bHostPlaying) { // also behind a jump, and before the first beat
        // Measures at the beat that begins in this block, or else at the start of the block. The
        // frame of a beat is rounded, so the quotient may fall just short of a whole number and is
        // rounded as well; between beats, floor gives the beat that is under way.
        const double dQuarters = m_dBlockBeat + double(std::max(m_lBeatFrame, 0L)) / m_dSamplesPerBeat - m_dOrigin;
        const long lBeat = m_lBeatFrame >= 0 ? std::lround(dQuarters / m_dBeat) : long(std::floor(dQuarters / m_dBeat));
        // Stays within the bar before the origin, too: in 4/4, beat -1 becomes 3.
        m_lLastBeat = (lBeat % lBeats + lBeats) % lBeats;
    }

    // How far this block begins from where the last one ended, in quarter notes. Exchanged before
    // the test for a file, so that the end is up to date when one arrives.
    const double dJump = m_dBlockBeat - std::exchange(m_dSongBeat, m_dBlockEndBeat);
    if (!m_pPlaying)
        return;
    TPlaybackStyle style = { .m_dSpeed = m_pPlaying->m_dFs / double(m_fFs) };
    if (m_eSyncMode == kSyncToHost) {
        style.m_eMode = m_Style.m_eMode;
        style.m_dTranspose = double(m_lSemitones) + 0.01 * double(m_lCents);
    }
    if (m_eSyncMode == kSyncToHost && m_pPlaying->HasBeats()) {
        // Where FileQuarters(1.0) is 1, a file of 120 beats a minute at 44100 Hz has 22050 frames
        // per beat; a song at 100 and 48000 Hz has 28800, so the speed is 0.765625.
        style.m_dSpeed = FileQuarters(1.0) * m_pPlaying->FramesPerBeat() / m_dSamplesPerBeat;
        // Less than a millisecond, 48 frames at 48000 Hz, is drift and is made up for, converted
        // to frames of the file.
        if (std::abs(dJump) * m_dSamplesPerBeat < 0.001 * double(m_fFs)) // else somebody has moved the song
            m_Controller.Correct(dJump * m_dSamplesPerBeat * style.m_dSpeed);
    }
    m_Controller.SetStyle(style);
}

// ---- Commands

// The engine only gets the newest seek, so each one repeats the last target
void CLoopPlaybackFX::SuperSeek(TLoopSeek seek)
{
    // A negative target changes only the cycle. The count in m_uAskedJump then stays the same, by
    // which Seek tells the two apart.
    if (seek.m_dTarget >= 0.0) {
        m_dAskedTarget = seek.m_dTarget;
        m_bAskedRelative = seek.m_bRelative;
        m_uAskedJump += 1;
        constexpr unsigned kAhead = 8192; // frames that the disk begins to read
        m_dPendingSeek = seek.m_dTarget / double(m_fFileSampleRate);
        m_lNextPlace = long(seek.m_dTarget);
        WithFile([&](TLoopFile const* p) {
            return p && p->m_pCache->read(nullptr, p->m_pStream->numChannels(), unsigned(seek.m_dTarget), kAhead, false,
                                          true, nullptr);
        });
        if (IsMainThread())
            KeepReady();
    }
    seek.m_dTarget = m_dAskedTarget;
    seek.m_bRelative = m_bAskedRelative;
    seek.m_uJump = m_uAskedJump;
    // Published before the command is sent; otherwise the engine could receive the command, find
    // nothing new and lose the seek.
    m_Seeks.Publish(seek);
    SendCommand(kSeekCommand);
}

void CLoopPlaybackFX::DoCommand(eLooperCommand eCommand)
{
    switch (eCommand) {
    case kStopCommand: Stop(); break;
    case kPlayCommand: Play(false); break;
    case kDeferredPlayCommand:
    case kPatchStartingCommand: Play(true); break;
    case kPatchStoppingCommand:
        // Stopping waits for the same snap points as starting: the mode is only marked here, and
        // FrameOfChange finds the frame.
        m_lCountInBeats = 0;
        if (isPlaying())
            m_eMode = kLooperStopping;
        else
            Stop();
        break;
    case kFadeOutCommand: FadeOut(); break;
    case kSeekCommand:
        // Of several seek commands in a row the first takes the newest seek, and the others find
        // nothing to do.
        if (m_Seeks.HasNew())
            Seek(m_Seeks.Latest());
        break;
    default: break;
    }
}

void CLoopPlaybackFX::Stop()
{
    // m_Seek isn't touched below, so the next start uses the last target again.
    if (m_eMode != kLooperStopped)
        m_bClickStop = true;
    m_eMode = kLooperStopped;
    m_bPlayRetained = m_bWillJump = false;
    m_lCountInBeats = 0;
    m_dPendingSeek = -1.0;
    ResetFadeOut();
    m_Controller.Stop();
}

void CLoopPlaybackFX::Play(bool bDeferred)
{
    m_bPlayRetained = false;
    if (!m_pPlaying)
        return;
    if (m_eMode == kLooperStopping) { // the file plays on, and begins again where it would have stopped
        // While stopping, a jump may be set at a marker that would end the sound; it has to go
        // before the file can play on.
        m_Controller.CancelJump();
        m_Controller.EndFade();
        m_eMode = kLooperPlaying;
        m_bWillJump = true;
    } else if (m_eMode == kLooperPlaying) {
        // With sync a file that plays is already where the song wants it, so playing again changes
        // nothing.
        m_bWillJump = m_bWillJump || m_eSyncMode != kSyncToHost; // begins again
    } else {
        if (m_eMode >= kLooperPlaying)
            Stop();
        m_eMode = kLooperWaitingToPlay;
    }
    if (m_bCountIn && (m_eMode == kLooperWaitingToPlay || (m_bWillJump && m_bCountInAnew))) {
        PrepareCountIn(bDeferred);
    } else if (m_eMode == kLooperPlaying) { // those that it counted in with may have gone
        m_lCountInBeats = 0;
        m_bClickStop = true;
    }
}

// Counts in for a whole bar, from the next bar line on; or from here, if the song starts with this block
void CLoopPlaybackFX::PrepareCountIn(bool bDeferred)
{
    const bool bBarBegins = m_lLastBeat == 0 && m_lBeatFrame >= 0;
    const bool bWithSong = bDeferred && m_bStartWithTransport && !m_bHostWasPlaying;
    // One more than the beats of a bar, since the beat on which the file begins is counted as
    // well: in 4/4, 5 falls to 0 on the fifth beat.
    m_lCountInBeats = m_lHostNumerator + 1;
    if (m_lLastBeat >= 0 && !bBarBegins && !bWithSong) {
        // In 4/4, after beat 2 (counted from 0), this gives 8 - 2 = 6: one beat to the bar line,
        // the line itself, three more beats, and the next line, where the file begins.
        m_lCountInBeats = std::max(2 * m_lHostNumerator - m_lLastBeat, 1L); // the file's bars may be longer
        m_lCountInBeats += m_lBeatFrame >= 0; // one that begins in this block is counted, too
    }
    ResetCountIn();
    m_bCountInArmed = m_lGroup != 0;
    StartClick();
}

void CLoopPlaybackFX::FadeOut()
{
    if (!isPlaying())
        return;
    // The same command during a fade-out turns it round.
    const bool bBack = m_eMode == kLooperFadingOut;
    m_eMode = bBack ? kLooperFadingIn : kLooperFadingOut;
    m_lFadeOutLength = m_lFadeOutLeft = std::max(Milliseconds(1000.0 * double(m_fFadeTime)), 1L);
    m_Controller.FadeTo(bBack ? 1.0f : 0.0f, double(m_fFadeTime));
}

void CLoopPlaybackFX::Seek(TLoopSeek const& seek)
{
    m_bCycleActive = seek.m_Cycle.m_bOn;
    // A jump that is already set at a marker has the old target and cycle. FrameOfChange sets it
    // again with the new ones.
    m_Controller.CancelJump();
    if (seek.m_uJump != m_Seek.m_uJump) {
        m_Seek = seek;
        m_bWillJump = isPlaying();
    } else {
        m_Seek.m_Cycle = seek.m_Cycle;
        if (!m_bWillJump || !seek.m_Cycle.m_bOn) // else the cycle belongs to the jump's target
            m_Controller.SetCycle(seek.m_Cycle);
    }
}

// ---- Playing

// The frame of the file to go on from, dFrame frames after the start of this block
double CLoopPlaybackFX::Target(double dFrame) const
{
    if (!m_Seek.m_bRelative)
        return std::max(m_Seek.m_dTarget, 0.0) + Missed();
    const bool bBeats = m_eSyncMode == kSyncToHost && m_pPlaying->HasBeats();
    // For a relative seek the target isn't used: the file goes where it would be if it had run
    // since the song's start, by beats if it follows them, else by time.
    const double dSince = bBeats ? FileQuarters(m_dBlockBeat + dFrame / m_dSamplesPerBeat) * m_pPlaying->FramesPerBeat()
                                 : (double(m_lBlockStart) + dFrame) * m_pPlaying->m_dFs / double(m_fFs);
    TPlaybackCycle const& cycle = m_Seek.m_Cycle;
    const bool bPart = cycle.m_bOn && cycle.m_dEnd > cycle.m_dStart;
    const double dLength = bPart ? cycle.m_dEnd - cycle.m_dStart : m_pPlaying->m_dLoopEnd;
    constexpr double kRounded = 1.0; // frames: so close to the end it begins anew
    // With a length of 88200, 88199.5 gives floor(88200.5 / 88200) = 1 and so -0.5, which becomes
    // 0 below. Without the tolerance the file would play half a frame of its end first.
    const double dPosition = dSince - std::floor((dSince + kRounded) / dLength) * dLength;
    return (bPart ? cycle.m_dStart : 0.0) + std::max(dPosition, 0.0);
}

double CLoopPlaybackFX::NextMarker() const
{
    // Markers are asked for in beats if the file has them, else in seconds; the answer is turned
    // back into frames.
    const bool bBeats = m_pPlaying->HasBeats();
    const double dUnit = bBeats ? m_pPlaying->FramesPerBeat() : m_pPlaying->m_dFs;
    return double(m_pPlaying->m_pMarkers->timeForNextMarker(float(m_Controller.Position() / dUnit), bBeats)) * dUnit;
}

double CLoopPlaybackFX::SnapDistance() const
{
    const bool bBeats = m_eSyncMode == kSyncToHost && m_pPlaying && m_pPlaying->HasBeats(),
               bAtOnce = m_eQuantize == kSnapOff || (m_eQuantize == kSnapMarker && !bBeats);
    // In quarter notes; 0 means that a change needn't wait. A file that follows the beats uses
    // bars in place of markers here.
    return bAtOnce ? 0.0 : m_eQuantize == kSnapBeat ? m_dBeat : m_dBar;
}

// The frame of this block at which a waiting change takes effect, or -1
long CLoopPlaybackFX::FrameOfChange()
{
    if (m_lCountInBeats > 0) {
        if (m_lBeatFrame < 0)
            return -1;
        // At 0 the count-in is over, but the change still has to pass the tests below, so it may
        // wait further for a bar line.
        if (--m_lCountInBeats > 0) {
            if (m_lCountInBeats == 1)
                m_bClickStop = true;
            return -1;
        }
    }
    if (!m_bHostPlaying || (m_eMode != kLooperWaitingToPlay && m_eMode != kLooperStopping && !m_bWillJump))
        return -1;
    // The snap point has already passed, so the change comes at once, and Target adds what was
    // missed.
    if (m_lMissed > 0)
        return 0;
    const bool bBeats = m_eSyncMode == kSyncToHost && m_pPlaying->HasBeats();
    switch (m_eQuantize) {
    case kSnapBeat: return m_lBeatFrame;
    case kSnapBar: return m_lBarFrame;
    case kSnapMarker:
        if (!WaitsForMarker())
            return bBeats ? m_lBarFrame : 0;
        // Set only once, as the player carries out this jump by itself while rendering. Hence -1
        // is returned here, and FollowController notices when it has happened. A target of -1 ends
        // the sound.
        if (!m_Controller.WillJump()) {
            const double dMarker = NextMarker();
            m_Controller.JumpAt(dMarker, m_eMode == kLooperStopping ? -1.0 : Target(m_Controller.FramesTo(dMarker)),
                                m_Seek.m_Cycle);
        }
        return -1;
    default: return std::max(m_lBeatFrame, 0L);
    }
}

void CLoopPlaybackFX::ChangeAt(long lFrame)
{
    if (m_eMode == kLooperStopping)
        return Stop();
    if (m_eMode == kLooperWaitingToPlay) {
        m_eMode = kLooperPlaying;
        if (m_Controller.IsFadedOut()) // what has faded away must not come back
            m_Controller.Reset();
        m_Controller.EndFade();
    }
    m_bWillJump = false;
    m_lCountInBeats = 0;
    m_bClickStop = true;
    m_dPendingSeek = -1.0;
    m_Controller.SetCycle(m_Seek.m_Cycle);
    m_Controller.Start(Target(double(lFrame)), Missed());
}

void CLoopPlaybackFX::FollowController(bool bWouldJump)
{
    if (!isPlaying())
        return;
    // A jump that was set before rendering and is gone now has taken place.
    if (bWouldJump && !m_Controller.WillJump()) {
        m_bWillJump = false;
        m_dPendingSeek = -1.0;
    }
    // Has to come before the next case, which would stop for good. Waiting to play lets
    // FrameOfChange start the file at the next snap point.
    if (!m_Controller.IsPlaying() && m_bWillJump && m_eMode == kLooperPlaying) { // the end came before the jump
        m_eMode = kLooperWaitingToPlay;
    } else if (!m_Controller.IsPlaying() || (m_eMode == kLooperFadingOut && m_Controller.IsFadedOut())) {
        m_bStoppedAtEnd = m_eMode != kLooperStopping;
        m_bWasPlayingAtReset = false; // playing has ended since the reset
        Stop();
    } else if (m_eMode == kLooperFadingIn && !m_Controller.IsFading()) {
        m_eMode = kLooperPlaying;
        ResetFadeOut();
    }
    m_dShownPosition = std::max(m_Controller.Position(), 0.0) / m_pPlaying->m_dFs;
}

long CLoopPlaybackFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    TimeRefresh(m_lPosition, lFrames);
    TakeFiles();
    FollowSong(lFrames);
    const long lWhole = std::exchange(m_lWholeBlock, 0);
    // Worked out before the commands, since they may change what is being waited for.
    const bool bPoint = !m_bCountIn && !WillChange() && HasPoint(SnapDistance(), lWhole, m_dOrigin);
    m_lHostFrames = lWhole > 0 ? lWhole : m_lHostFrames;
    m_lMissed = 0;
    // While a new file waits for an older one to fade, commands wait, too. Otherwise a play
    // command meant for the new file would start the old one, and the Stop in TakeFiles would then
    // undo it.
    if (!m_EngineFiles.HasNew() && (m_lGroup == 0 || (lWhole > 0 && MayTakeCommands(bPoint))))
        for (eLooperCommand e; (e = ReceiveCommand()) != kNoCommand;) {
            DoCommand(e);
            if (m_lGroup != 0 && !m_bCountIn && !WaitsForMarker())
                m_lMissed = FramesMissed(SnapDistance(), m_dOrigin);
        }

    RenderSilence(pInfo->m_ppOutputs, lFrames);
    const bool bWithGroup = m_lCountInBeats > 0 && (m_bCountInArmed || m_bCountingIn);
    const long lChange = !m_pPlaying ? -1 : bWithGroup ? FrameAfterCountIn(lFrames) : FrameOfChange();
    // Read after FrameOfChange, which may have set the jump, and before rendering, which may carry
    // it out.
    const bool bWouldJump = m_Controller.WillJump();
    long lDone = 0;
    // Splits the block: with 64 frames and a change at 20, the old state renders 20 frames and the
    // new one 44.
    if (lChange >= 0) {
        m_Controller.Render(pInfo->m_ppOutputs, 0, lChange);
        ChangeAt(lChange);
        lDone = lChange;
    }
    m_Controller.Render(pInfo->m_ppOutputs, lDone, lFrames - lDone);
    FollowController(bWouldJump);
    const bool bGoesOn = m_bWillJump && m_eMode == kLooperPlaying; // it jumps instead of ending
    m_bEndsSoon = !bGoesOn && m_Controller.EndsWithin(m_lHostFrames);
    // Turns down only the loop, since the preview is rendered after the scaling.
    const TRamp ramp = m_BesidePreview.To(m_Preview.IsPlaying() ? 0.0f : 1.0f, lFrames);
    for (long c = 0; c < m_lChannels; ++c)
        ramp.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
    if (m_Preview.IsActive())
        m_Preview.Render(pInfo->m_ppOutputs, 0, lFrames);
    return lFrames;
}

void CLoopPlaybackFX::Reset()
{
    g_playerAndLooperTimeToAllowCommands = kCommandsAnyTime;
    // Noted before anything below can change the mode. A file that plays or fades is left alone
    // and sounds on.
    m_bWasPlayingAtReset = m_eMode == kLooperPlaying && isPlayingOrGoingToPlaySoon();
    if (m_eMode == kLooperPlaying || m_eMode == kLooperFadingOut || m_eMode == kLooperFadingIn)
        return;
    if (m_eMode != kLooperWaitingToPlay) // hosts reset when the song starts, for which it waits
        Stop();
    m_Controller.Reset();
}
}
