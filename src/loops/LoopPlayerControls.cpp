// What the player's buttons, its host and the other loopers of its group make it do
#include "loops/LoopPlayerShell.h"
#include "platform/Clocks.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

// Tests a range, so the switch and its four variants must keep consecutive numbers with no other
// control between them.
static bool IsSwitch(long lIndex) { return lIndex >= kPlayerSwitch && lIndex <= kPlayerSwitchRelative; }
static bool IsMomentary(long lIndex)
{
    // For these a value of 0 only means that the button was let go, so it doesn't stop playing as
    // it does for the switches.
    return lIndex == kPlayerPlay || lIndex == kPlayerPlayOnPatch || lIndex == kPlayerPlayOnTransport;
}
static bool IsPlayCommand(long lIndex) { return IsSwitch(lIndex) || IsMomentary(lIndex); }
static bool IsButton(long lIndex)
{
    // Fade out is left out on purpose of this list, because its change to 0 is a second press and
    // has to get through.
    return IsMomentary(lIndex) || lIndex == kPlayerStop || lIndex == kPlayerReturn || lIndex == kPlayerPrevious ||
           lIndex == kPlayerNext;
}

void CLoopPlayerShell::ControlChange(long lIndex)
{
    const float fValue = CtrlValue(lIndex);
    if (fValue == 0.0f && IsButton(lIndex)) // released; another action of the group would keep some members waiting
        return;
    bool bMayStart = lIndex != kPlayerTransportStarts && lIndex != kPlayerPlayOnTransport;
    // Cleared for each change; PlayWithOrWithoutSync sets it again if playing has to wait for the
    // song.
    m_bStartWanted = false;
    switch (lIndex) {
    case kPlayerHost: {
        // Set back at once so that the same event is a change again next time; fValue already
        // holds its number.
        Set(kPlayerHost, 0.0f);
        const long lEvent = long(fValue);
        constexpr long kActions[] = {
            // by ELooperHostEvent
            0, kPlayerPatchStarts, kPlayerPatchStops, kPlayerTransportStarts, kPlayerTransportStarts, kPlayerSelected
        };
        // The check keeps the index within the table. Start and continue share one action and
        // differ in its value: 0 when the song starts, 1 when it goes on.
        if (lEvent >= kHostStartsPatch && lEvent <= kHostSelectsPatch)
            ControlChangeInternal(kActions[lEvent], lEvent == kHostStartsSong ? 0.0f : 1.0f);
        bMayStart = lEvent != kHostStartsSong && lEvent != kHostContinuesSong;
        break;
    }
    case kPlayerSync:
    case kPlayerSnap:
    case kPlayerPlayFrom:
    case kPlayerNumerator:
    case kPlayerDenominator:
    case kPlayerFadeTime:
    case kPlayerPitchCoarse:
    case kPlayerPitchFine:
        // These settings belong to the single player unless Shift is held, which gives the whole
        // group the same value.
        VXCGEventCheckFlags(kShift) ? SendToGroup(lIndex, fValue) : ControlChangeInternal(lIndex, fValue);
        break;
    case kPlayerCountIn:
    case kPlayerCycle:
    case kPlayerStop:
    case kPlayerReturn:
    case kPlayerPrevious:
    case kPlayerNext:
    case kPlayerFadeOut:
    case kPlayerGotoMarker:
    case kPlayerPositionInput:
    case kPlayerPlace: SendToGroup(lIndex, fValue); break;
    default:
        // Whatever is neither listed above nor a play command concerns this player alone.
        if (!IsPlayCommand(lIndex)) {
            ControlChangeInternal(lIndex, fValue);
            break;
        }
        // The group begins first. Then a start, but not a stop, goes out as a mutually exclusive
        // stop action; loading a setting sends none.
        SendToGroup(lIndex, fValue);
        if (fValue != 0.0f && !SettingOperation())
            SendMutExGroupAction(int(kPlayerStopBeforeSnap), 1.0f, 0);
    }
    if (bMayStart)
        AskForStart(long(CtrlValue(kPlayerPlayFrom)) == kFromStart || CtrlValue(kPlayerPlace) == 0.0f);
}

void CLoopPlayerShell::SendToGroup(long lIndex, float fValue)
{
    // The order matters. The control's own effect comes first, since it may seek and so fill
    // m_Seek and set m_bSought; then this player starts from that place; only then do the others
    // hear of it, because DoGroupAction reads both from the sender.
    StartingAtomicOperation();
    m_bSought = false;
    ControlChangeInternal(lIndex, fValue);
    if (IsPlayCommand(lIndex) && m_pEngine->IsPatchActive() && !SettingOperation()) {
        // ControlChangeInternal only chooses the place for a play command. The start or stop
        // itself happens here, and only with an active patch.
        if (fValue != 0.0f)
            PlayWithOrWithoutSync();
        else if (!IsMomentary(lIndex))
            StopPlaying();
    }
    if (!SettingOperation())
        SendGroupAction(int(lIndex), fValue, 0);
    EndingAtomicOperation();
}

void CLoopPlayerShell::DoGroupAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long llAnew)
{
    CLoopBaseFX const* const pOther = pSender->GetLoopEngine();
    // Players whose patch isn't active, on either side, take no part in the group.
    if (pSender == this || !m_pEngine || !m_pEngine->IsPatchActive() || !pOther || !pOther->IsPatchActive())
        return;
    long lIndex = iAction;
    if (iAction >= kFromRecorder) {
        const long lTheirs = iAction - kFromRecorder;
        const bool bRecords = lTheirs == kRecRecord,
                   bPlays = bRecords || lTheirs == kRecPlay || lTheirs == kRecPlayStop;
        // Translates the recorder's control into the player's: its play and stop switch becomes
        // the switch, recording and playing become "Play". What has no counterpart becomes 0 and
        // is ignored below.
        lIndex = lTheirs == kRecCountIn          ? long(kPlayerCountIn)
                 : lTheirs == kRecPlayStop       ? long(kPlayerSwitch)
                 : bPlays                        ? long(kPlayerPlay)
                 : lTheirs == kRecStopBeforeSnap ? long(kPlayerStopBeforeSnap)
                                                 : 0L;
        // What runs begins anew only together with the recorder's loop
        const bool bRuns = m_pEngine->isPlaying(), bGoesOn = bRuns ? llAnew == kGoesOn : m_pEngine->IsPlayRetained();
        // "Play" is dropped if what runs is meant to go on, or if a player that doesn't run has
        // its start retained. The end of a recording, with value 0, changes nothing here.
        if (lIndex == 0 || (lIndex == kPlayerPlay && bGoesOn) || (bRecords && !(fValue > 0.0f)))
            return;
        // A recorder has no seek record to follow, so the place is set here: the start, or where
        // the song is for a player that already runs.
        if (bPlays && fValue != 0.0f)
            MasterSeek(0.0, bRuns && llAnew == kWhereSongIs);
    }
    // Null if the sender is a recorder; then there is no place to take over.
    auto const* const pPlayer = dynamic_cast<CLoopPlayerShell const*>(pSender);
    C const* const pController = GetController(int(lIndex));
    if (!pController)
        return;
    // For these the sender's finished seek is taken over instead of being worked out again. With
    // its own markers or position each player could otherwise end up somewhere else.
    switch (lIndex) {
    case kPlayerReturn:
    case kPlayerPrevious:
    case kPlayerNext:
        if (fValue == 0.0f)
            return;
        [[fallthrough]];
    case kPlayerPositionInput:
    case kPlayerPlace:
    case kPlayerGotoMarker:
        if (pPlayer)
            SlaveSeek(*pPlayer);
        return;
    default: break;
    }
    Set(lIndex, pController->CheckFlag(C::kFlagMomentary) ? 0.0f : fValue); // the next press is a change again
    RememberControlChange(lIndex);
    AutomationCallback(lIndex, kHintChanged, -1, kSourceLibrary);
    // Passes on fValue and not the stored value, which has just been set to 0 for a momentary
    // control.
    if (!IsPlayCommand(lIndex)) {
        ControlChangeInternal(lIndex, fValue);
    } else if (lIndex == kPlayerPlayOnTransport && CtrlValue(kPlayerOnPlay) != 0.0f) {
        return; // the player starts by itself
    } else if (fValue != 0.0f) {
        // Set only if the sender really sought. If it was playing already, its switch moved
        // nothing, and this player keeps its place too.
        if (pPlayer && pPlayer->m_bSought)
            SlaveSeek(*pPlayer);
        PlayWithOrWithoutSync();
    } else if (!IsMomentary(lIndex)) {
        StopPlaying();
    }
}

void CLoopPlayerShell::ControlChangeInternal(long lIndex, float fValue)
{
    CLoopPlaybackFX& engine = *m_pEngine;
    // Cut to a whole number, so a value between 0 and 1 counts as off. Controls that need the
    // fraction use fValue.
    const long n = long(fValue);
    const bool bOn = n != 0;
    switch (lIndex) {
    case kPlayerActions:
        // Opening and removing files is left to the main thread; on another one the action does
        // nothing.
        if (n == 0 && IsMainThread())
            FileOpenUI("Load audio file");
        else if (n == 1 && IsMainThread())
            RemoveFile();
        break;
    case kPlayerSync: ChangeSync(bOn); break;
    case kPlayerGroup: RegisterForGroup(int(n)); break;
    case kPlayerDenominator:
        // Tell comes after this, so the engine still has its old value to compare with, and
        // setting the same value again doesn't stop playing.
        if (engine.FileDenominator() != n)
            engine.StopCommand();
        [[fallthrough]];
    case kPlayerNumerator: Tell(kTimeSignatureChanged); break;
    case kPlayerMode:
        // Exchange answers the former mode, so playing stops for a real change only.
        if (m_lMode.Exchange(n) != n)
            engine.StopCommand();
        m_bPitchWanted = n == kPliantMonophonic;
        UpdatePitchFaders();
        break;
    case kPlayerMetronome: Request(bOn ? kMetronomeOn : kMetronomeOff); break;
    // A target below 0 leaves the position alone and has just the cycle worked out again.
    case kPlayerCycle: MasterSeek(-1.0); break;
    case kPlayerSwitch:
    case kPlayerSwitchHere:
    case kPlayerSwitchStart:
    case kPlayerSwitchMarker:
    case kPlayerSwitchRelative:
    case kPlayerPlayOnPatch:
    case kPlayerPlayOnTransport:
        // Without a file or an active patch the switch just keeps its state. Otherwise turning it
        // on chooses a place, but not if the player runs already or is about to.
        if (IsSwitch(lIndex) && (isEmpty() || !engine.IsPatchActive()))
            Set(kPlayerSwitch, fValue);
        else if (bOn && !engine.isPlayingOrGoingToPlaySoon())
            StartAt(lIndex);
        break;
    case kPlayerPlay:
        // Unlike the switches, this seeks to 0 even while the player runs, so it begins again.
        if (bOn)
            MasterSeek(0.0);
        break;
    case kPlayerStop:
        if (bOn)
            StopPlaying();
        break;
    case kPlayerReturn:
        if (bOn)
            SeekAndShow(0.0);
        break;
    case kPlayerPrevious:
        if (bOn && !isEmpty())
            GoToPreviousMarker();
        break;
    case kPlayerNext:
        if (bOn && !isEmpty())
            GoToNextMarker();
        break;
    case kPlayerFadeOut: // pressed again, it fades back in
        // A state that comes with a setting must not begin a fade.
        if (SettingOperation())
            break;
        engine.FadeOutCommand();
        Set(kPlayerFadeOut, 1.0f);
        break;
    case kPlayerGotoMarker:
        if (!bOn)
            break;
        // The control counts from 1, so 3 means index 2, and a number past the last marker gives
        // the last one. Without markers the answer is -1, which becomes 0.
        SeekAndShow(engine.WithFile([&](TLoopFile const* pFile) {
            return pFile ? std::max(pFile->m_pMarkers->MarkerTimeForIndex(n - 1, isUsingBeats()), 0.0) : 0.0;
        }));
        // Back to the neutral 0, so the same number can be chosen again.
        Set(kPlayerGotoMarker, 0.0f);
        break;
    case kPlayerPositionInput:
    case kPlayerPlace: SeekAndShow(double(fValue) * Length()); break;
    case kPlayerBeatsOrSeconds: // it is only a display
        Set(kPlayerBeatsOrSeconds, isUsingBeats() ? 0.0f : 1.0f);
        break;
    case kPlayerStopBeforeSnap:
        if (bOn) {
            engine.PatchStoppingCommand();
            // Takes the flag just to clear it, or kPlayerTransportStarts would find it set when
            // the song goes on.
            engine.TakeWasPlayingAtReset(); // the song doesn't bring it back
            EnsureCountInIsTurnOff();
        }
        break;
    case kPlayerPatchStarts:
        // Before the starting command, because the engine can't begin without an active patch. If
        // the player isn't set to start with its patch, this is all that happens.
        engine.SetPatchActive(bOn);
        if (!bOn || CtrlValue(kPlayerOnPatchChange) == 0.0f)
            break;
        if (long(CtrlValue(kPlayerPlayFrom)) != kFromHere && !engine.isPlayingOrGoingToPlaySoon())
            StartAt(kPlayerPlayOnPatch);
        engine.PatchStartingCommand();
        break;
    case kPlayerPatchStops:
        if (!bOn)
            break;
        // The command is given while the patch is still active. Once it is not, SendToGroup and
        // DoGroupAction no longer start or stop this player.
        engine.PatchStoppingCommand();
        engine.SetPatchActive(false);
        EnsureCountInIsTurnOff();
        Set(kPlayerPatchStopping, 0.0f);
        break;
    case kPlayerSelected:
        if (CtrlValue(kPlayerOnPatchChange) != 0.0f)
            Set(kPlayerPlayOnPatch, 1.0f, C::kModeHostText);
        break;
    case kPlayerTransportStarts:
        if (engine.WaitsToPlay()) // the player begins with the song, at the place that it was given
            break;
        if (!bOn && CtrlValue(kPlayerOnPlay) != 0.0f) {
            // Value 0: the song starts anew, and the player joins in if it is set to.
            Set(kPlayerPlayOnTransport, 1.0f, C::kModeHostText);
        } else if (bOn && engine.TakeWasPlayingAtReset() && engine.IsPatchActive()) {
            // It goes on where it was, or was moved to
            engine.StopCommand();
            // The seek stands between stop and play so that the new start finds its place.
            // NextPosition prefers a seek that is still pending to the place where it was.
            MasterSeek(NextPosition());
            engine.PlayCommand();
        }
        break;
    default: break;
    }
}

// A file without beats keeps its speed, but can be transposed. While a setting is loaded, its file comes later.
void CLoopPlayerShell::ChangeSync(bool bOn)
{
    // Refused by setting the control back, with the rest left as it was.
    if (bOn && !isEmpty() && !(m_pEngine->fileTotalBeats() > 0.0) && !SettingOperation())
        return Set(kPlayerSync, 0.0f, C::kModeHost);
    if (m_bSync.Exchange(bOn) != bOn) {
        m_pEngine->StopCommand();
        // The place is kept as a fraction, since beats and seconds have different lengths: 0.25 is
        // beat 4 of 16, but 2 seconds of 8.
        SeekAndShow(double(m_fFraction) * Length());
    }
    UpdatePitchFaders();
    RefreshFaderStates();
    Tell(kMarkersChanged);
}

// ---- Playing

void CLoopPlayerShell::StartAt(long lIndex)
{
    // The four variants fix where to begin; the plain switch and the starts by patch or transport
    // use the player's setting.
    const long lFrom = lIndex == kPlayerSwitchHere       ? long(kFromHere)
                       : lIndex == kPlayerSwitchStart    ? long(kFromStart)
                       : lIndex == kPlayerSwitchMarker   ? long(kFromMarker)
                       : lIndex == kPlayerSwitchRelative ? long(kFromSong)
                                                         : long(CtrlValue(kPlayerPlayFrom));
    // At the end there is nothing left to play, so it starts at 0
    const bool bAtEnd = m_pEngine->TakeStoppedAtEnd() || m_pEngine->EndsSoon() || !(CurrentPosition() < Length());
    const double dHere = bAtEnd ? 0.0 : CurrentPosition();
    // From the song means target 0 with the relative flag. For the marker, kAhead is added because
    // timeForPrevMarker looks strictly before its time: standing on beat 4 with markers on 0 and
    // 4, it would otherwise go back to 0.
    MasterSeek(lFrom == kFromHere     ? dHere
               : lFrom == kFromMarker ? m_pEngine->WithFile([&](TLoopFile const* pFile) {
                     return pFile ? double(pFile->m_pMarkers->timeForPrevMarker(float(dHere + kAhead), isUsingBeats()))
                                  : 0.0;
                 })
                                      : 0.0,
               lFrom == kFromSong);
}

// While the song stands, playing begins with it, and the host may count in
void CLoopPlayerShell::PlayWithOrWithoutSync()
{
    CLoopPlaybackFX& engine = *m_pEngine;
    const bool bStands = !CMusicalContext(0, 1, GetSampleRate()).bPlaying;
    // Told to the engine before the play command, which may begin the count-in.
    engine.SetCountInAnew(CanAnyBegin());
    bStands ? engine.DeferredPlayCommand() : engine.PlayCommand();
    // The metronome takes precedence, so a count-in is asked for only if that is off. An empty
    // player asks for none.
    if (CtrlValue(kPlayerMetronome) != 0.0f)
        Request(kMetronomeOn);
    else if (bStands && CtrlValue(kPlayerCountIn) != 0.0f && !isEmpty())
        AskForCountIn();
    m_bStartWanted = bStands;
}

void CLoopPlayerShell::StopPlaying()
{
    m_pEngine->StopCommand();
    // Cleared so that a song that goes on later doesn't start again what was stopped by hand.
    m_pEngine->TakeWasPlayingAtReset();
    EnsureCountInIsTurnOff();
}

// ---- Positions

double CLoopPlayerShell::CurrentPosition() const
{
    // In beats or seconds, as Length is. While the player stands, the place last shown counts,
    // which RefreshPosition keeps in m_fFraction.
    return (m_pEngine->isPlaying() ? m_pEngine->PlaybackPositionAsFraction() : double(m_fFraction)) * Length();
}

double CLoopPlayerShell::NextPosition() const
{
    // PendingSeek is in seconds of the file, so it is converted for a player that counts in beats.
    const double dPending = m_pEngine->PendingSeek();
    return dPending < 0.0 ? CurrentPosition() : isUsingBeats() ? m_pEngine->SecondsToBeats(dPending) : dPending;
}

// dPosition below 0: only the cycle changes. The cycle lasts from marker to marker; without any, it is the whole loop.
void CLoopPlayerShell::MasterSeek(double dPosition, bool bRelative)
{
    const bool bCycle = CtrlValue(kPlayerCycle) != 0.0f;
    // The record stays in beats or seconds after the seek, so each follower can convert it with
    // its own file and sample rate in SlaveSeek.
    m_Seek.m_dTarget = dPosition;
    m_Seek.m_bRelative = bRelative;
    m_Seek.m_bCycle = bCycle;
    TRegion region;
    // The cycle is the region around the place where playing will go on, so a pending seek counts
    // if there is no target. kAhead puts a place rounded to just before a marker into the region
    // behind it.
    if (bCycle && NumMarkers() > 0)
        region = MarkerRegion((dPosition < 0.0 ? NextPosition() : dPosition) + kAhead, isUsingBeats());
    m_Seek.m_dCycleStart = region.m_dStart;
    m_Seek.m_dCycleEnd = region.m_dEnd;
    SeekAs(m_Seek);
    m_bSought = true;
    InformAtomicOperationThatWeSeeked();
}

// Moves a marker to its eighth of a beat: markers stand on whole frames, just beside their beats, but a cycle lasts as
// long as its beats
static double OnBeat(double dBeats)
{
    // Beat 3.998 becomes 4, being 0.002 away; 4.06 is 0.06 from the nearest eighth and stays.
    const double dEighth = std::round(8.0 * dBeats) / 8.0;
    return std::abs(dBeats - dEighth) < 0.005 ? dEighth : dBeats;
}

void CLoopPlayerShell::SeekAs(TSeekRecord const& record)
{
    const double dLength = Length(), dTarget = record.m_dTarget;
    if (dTarget >= 0.0) { // what happened before the seek no longer counts
        m_iLastMarker = -1;
        m_pEngine->TakeStoppedAtEnd();
    }
    // Nothing is sought at or past the end. This also happens to a follower with a shorter file: a
    // seek to beat 12 stops a player whose file has 8.
    if (dLength > 0.0 && dTarget >= dLength)
        return m_pEngine->StopCommand();
    const bool bBeats = isUsingBeats();
    // Beat or second to frame of the file, for example 2 seconds at 48000 Hz to 96000. Without a
    // file it is 0.
    const auto toFrames = [&](double d) {
        return m_pEngine->WithFile([&](TLoopFile const* pFile) {
            return !pFile ? 0.0 : bBeats ? OnBeat(d) * pFile->FramesPerBeat() : d * pFile->m_dFs;
        });
    };
    // A target below 0 is passed as -1 without conversion, since it is a sign and not a time.
    m_pEngine->SuperSeek(
        { .m_dTarget = dTarget < 0.0 ? -1.0 : toFrames(dTarget),
          .m_bRelative = record.m_bRelative,
          .m_Cycle = { record.m_bCycle, toFrames(record.m_dCycleStart), toFrames(record.m_dCycleEnd) } });
}

void CLoopPlayerShell::SlaveSeek(CLoopPlayerShell const& sender)
{
    // Players that count in beats and in seconds can't follow each other
    if (CtrlValue(kPlayerSync) != sender.CtrlValue(kPlayerSync) ||
        (isUsingBeats() != sender.isUsingBeats() && !isEmpty() && !sender.isEmpty()))
        return;
    if (!sender.m_Seek.IsEmpty()) {
        SeekAs(sender.m_Seek);
        // A record that only changes the cycle leaves the shown position as it is.
        if (const double dTarget = sender.m_Seek.m_dTarget; dTarget >= 0.0)
            RefreshPosition(dTarget);
    }
    InformAtomicOperationThatWeSeeked();
}

void CLoopPlayerShell::SeekAndShow(double dPosition)
{
    // Shows the new place at once, even if the engine waits for a beat or marker before it jumps.
    MasterSeek(dPosition);
    RefreshPosition(dPosition);
}

void CLoopPlayerShell::RefreshPosition(double dPosition)
{
    // An empty player shows 0, and places outside the file are held at its ends.
    const double dLength = Length();
    const float fFraction = dLength > 0.0 ? float(std::clamp(dPosition / dLength, 0.0, 1.0)) : 0.0f;
    for (long l : { kPlayerPlace, kPlayerPositionInput, kPlayerPosition })
        Set(l, fFraction);
    m_fFraction = fFraction;
    m_bRedraw = true;
}

void CLoopPlayerShell::Seek(double dPosition)
{
    // Gives the engine no command itself. The seek follows when the change of kPlayerPlace arrives
    // in ControlChange, which passes it to the group.
    const double dLength = Length();
    Set(kPlayerPlace, dLength > 0.0 ? float(dPosition / dLength) : 0.0f, C::kModeHost);
    RefreshPosition(dPosition);
}

// ---- Steps from marker to marker. Without any, they are eight bars or 20 seconds long. Where a player stands is
// rounded and may lie just before a marker or bar, so it counts from a little further on.

int CLoopPlayerShell::MarkerAt(TLoopFile const& file, double dPosition) const
{
    return isUsingBeats() ? file.m_pMarkers->MarkerIndexForBeats(dPosition)
                          : file.m_pMarkers->MarkerIndexForSeconds(dPosition);
}

// Back to the marker that is playing; pressed again at once, or standing there, to the one before
void CLoopPlayerShell::GoToPreviousMarker()
{
    const double dNow = MonotonicSeconds(), dHere = CurrentPosition(), dLength = Length();
    const bool bBeats = isUsingBeats(), bPlays = m_pEngine->isPlaying();
    // Each press stores its time, so a quick row of presses counts as one series.
    bool bAgain = dNow - m_dLastPress.Exchange(dNow) < m_dDoubleClick;
    int i = -1;
    const double dTarget = m_pEngine->WithFile([&](TLoopFile const* pFile) {
        i = pFile ? MarkerAt(*pFile, dHere + 1e-6 * dLength) : -1;
        if (!pFile || pFile->m_pMarkers->GetNumberOfMarkers() == 0) {
            const double dBars = double(Numerator());
            const double dFrom = dHere + (bPlays ? 0.0 : kAhead);
            // At beat 37 in bars of 4 it goes to (9 - 8) * 4 = 4, the start of a bar; at beat 20
            // the result is below 0 and becomes 0.
            return std::max(bBeats ? (std::floor(dFrom / dBars) - 8.0) * dBars : std::floor(dFrom) - 20.0, 0.0);
        }
        const auto time = [&](int iMarker) { return pFile->m_pMarkers->MarkerTimeForIndex(iMarker, bBeats); };
        // While a cycle repeats between markers and jumps wait for one, going back to the playing
        // marker would change nothing, so even a single press goes to the one before.
        bAgain = bAgain || (bPlays ? m_pEngine->IsCycleActive() && long(CtrlValue(kPlayerSnap)) == kSnapMarker
                                   : std::abs(time(i) - dHere) <= 1e-6 * dLength);
        // A new series begins at another marker, or after steps forward, whose step isn't
        // negative.
        const bool bMoved = m_iLastMarker != i || m_iMarkerStep >= 0;
        if (bMoved || !bPlays)
            m_iMarkerStep = -1;
        if (!bAgain || i <= 0)
            return time(i);
        // Playing behind marker 5, quick presses give 5, then 4, then 3 while the jump still
        // waits: the step goes from -1 to -2 as the index stays 5. If the jump has been made, the
        // index has changed and the step begins at -1 again.
        const int iStep = m_iMarkerStep;
        if (!bMoved)
            m_iMarkerStep = iStep - 1;
        return time(i + iStep);
    });
    SeekAndShow(dTarget);
    // After the seek, because SeekAs sets m_iLastMarker to -1.
    m_iLastMarker = i;
}

void CLoopPlayerShell::GoToNextMarker()
{
    const double dHere = CurrentPosition(), dLength = Length();
    const bool bBeats = isUsingBeats(), bPlays = m_pEngine->isPlaying();
    int i = -1;
    const double dTarget = m_pEngine->WithFile([&](TLoopFile const* pFile) {
        const int iMarkers = pFile ? pFile->m_pMarkers->GetNumberOfMarkers() : 0;
        const double dFrom = dHere + (bPlays ? 0.0 : kAhead);
        if (iMarkers == 0) {
            const double dBars = double(Numerator());
            // From beat 37 in bars of 4 this is (9 + 8) * 4 = 68. Past the end it wraps to 0 in a
            // cycle; otherwise there is no target.
            const double d = bBeats ? (std::floor(dFrom / dBars) + 8.0) * dBars : std::floor(dFrom) + 20.0;
            return d < dLength ? d : m_pEngine->IsCycleActive() ? 0.0 : -1.0;
        }
        i = MarkerAt(*pFile, dFrom);
        if (m_iLastMarker != i || !bPlays) {
            const bool bWaits = long(CtrlValue(kPlayerSnap)) == kSnapMarker;
            // Playing with jumps that wait for a marker would reach the next marker anyway, so the
            // first press aims at the one after it.
            m_iMarkerStep = bPlays && bWaits && !m_pEngine->IsCycleActive() ? 2 : 1;
        } else {
            // Each further press behind the same marker goes one further, also after steps back.
            // The limit keeps the step from growing beyond the last marker: of 10 markers with
            // index 8 it is at most 2.
            m_iMarkerStep = std::min(std::max(m_iMarkerStep.Get(), 0) + 1, iMarkers - i);
        }
        if (i + 1 >= iMarkers || i + m_iMarkerStep >= iMarkers)
            return -1.0;
        const double d = pFile->m_pMarkers->MarkerTimeForIndex(i + m_iMarkerStep, bBeats);
        // A marker right at the end has nothing behind it to play, so it is no target.
        return d + kAhead < dLength ? d : -1.0;
    });
    if (dTarget >= 0.0) {
        SeekAndShow(dTarget);
    } else {
        // Without a target playing goes on and only the cycle is worked out again. The step
        // returns to 0, so the next press tries the very next marker.
        MasterSeek(-1.0);
        m_iMarkerStep = 0;
    }
    m_iLastMarker = i;
}
}
