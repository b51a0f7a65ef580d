// What the recorder's buttons, its host and the other loopers of its group make it do
#include "framework/FileError.h"
#include "loops/LoopRecorderShell.h"
#include "platform/Clocks.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include "platform/SystemServices.h"
#include <algorithm>

// Turns a changed control of the looper into commands of its engine, and passes the change on to
// the other loopers of the group. ControlChange picks the route: some controls go to the group
// through SendToGroup, others act here alone, and both ways end in ControlChangeInternal, where
// the work is done. Actions of other members come in through DoGroupAction and take the same
// switch. The helpers below it decide whether a command takes effect at once or waits for the
// song, and keep the record and play buttons in step with the engine. Changes of the loop set
// flags instead of redrawing directly.
inline namespace vxdsp {

using C = CCTRLController;

// Buttons whose release means nothing. Undo is left out because its release chooses between
// undoing and clearing, and record and play/stop because their 0 is a command of its own.
static bool IsButton(long lIndex)
{
    return lIndex == kRecPlay || lIndex == kRecReverse || lIndex == kRecStop || lIndex == kRecClear;
}

void CLoopRecorderShell::ControlChange(long lIndex)
{
    // A change of any control cancels an earlier wish to start the song; WaitForSong sets it again
    // if this change still needs it. A release that returns early leaves the wish as it is.
    const float fValue = CtrlValue(lIndex);
    if (fValue == 0.0f && IsButton(lIndex)) // released; another action of the group would keep some members waiting
        return;
    bool bMayStart = true;
    m_bStartWanted = false;
    switch (lIndex) {
    case kRecHost: {
        // Back to 0 at once, so that the same event can arrive again as a change.
        Set(kRecHost, 0.0f);
        const long lEvent = long(fValue);
        constexpr long kActions[] = {
            // by ELooperHostEvent
            0, kRecPatchStarts, kRecPatchStops, kRecTransportStarts, kRecTransportStarts, kRecSelected
        };
        // A continued song shares its action with a started one and differs by the value 1, for
        // which kRecTransportStarts does nothing. The range check also keeps the index inside the
        // table.
        if (lEvent >= kHostStartsPatch && lEvent <= kHostSelectsPatch)
            ControlChangeInternal(kActions[lEvent], lEvent == kHostContinuesSong ? 1.0f : 0.0f);
        // The song is starting by itself in these two cases, so it must not be asked to start.
        bMayStart = lEvent != kHostStartsSong && lEvent != kHostContinuesSong;
        break;
    }
    case kRecSync:
    case kRecSnap:
    case kRecPlayFrom:
    case kRecLength:
    case kRecTempo:
    case kRecNumerator:
    case kRecDenominator:
    case kRecFadeTime:
    case kRecMonitor:
    case kRecWhenSelected:
    case kRecWhenClockStarts:
    case kRecConcertTempo:
    case kRecMonitorToggle:
        // With Shift held the whole group takes the new value, otherwise this looper alone.
        VXCGEventCheckFlags(kShift) ? SendToGroup(lIndex, fValue) : ControlChangeInternal(lIndex, fValue);
        break;
    case kRecCountIn:
    case kRecReverse:
    case kRecStop:
    case kRecUndo:
    case kRecClear:
    case kRecFadeOut: SendToGroup(lIndex, fValue); break;
    case kRecPlay:
    case kRecRecord:
    case kRecPlayStop:
        SendToGroup(lIndex, fValue);
        // Sent on a press, not on a release, nor while a setting is loaded. The value is 1 because
        // kRecStopBeforeSnap ignores 0.
        if (fValue != 0.0f && !SettingOperation())
            SendMutExGroupAction(kFromRecorder + int(kRecStopBeforeSnap), 1.0f, 0);
        break;
    default: ControlChangeInternal(lIndex, fValue); break;
    }
    if (bMayStart)
        AskForStart(CtrlValue(kRecPlayFrom) == 1.0f);
}

void CLoopRecorderShell::SendToGroup(long lIndex, float fValue)
{
    StartingAtomicOperation();
    // "Play" doesn't start the loop again if it ends a first take, if the loop fades out, or if it would play from the
    // song's position and is there already
    const bool bFromStart = CtrlValue(kRecPlayFrom) == 0.0f;
    // Worked out before ControlChangeInternal runs, since the command may change the very states
    // that are asked for here.
    const bool bAnew = lIndex == kRecPlay && m_pEngine->isLengthEstablished() && !m_pEngine->isFadingOut() &&
                       (bFromStart || !m_pEngine->IsWhereSongIs());
    const EAnew eAnew = !bAnew ? kGoesOn : bFromStart ? kAtItsStart : kWhereSongIs;
    ControlChangeInternal(lIndex, fValue);
    // A setting that is loaded changes this looper alone. The fourth argument tells the receivers
    // whether the loop goes on, begins at its start or joins the song's position.
    if (!SettingOperation())
        SendGroupAction(kFromRecorder + int(lIndex), fValue, eAnew);
    EndingAtomicOperation();
}

void CLoopRecorderShell::DoGroupAction(CPlaybackGroupClient* pSender, int iAction, float fValue, long long)
{
    // Actions of recorders carry their control's index above kFromRecorder; those of loop players
    // are translated. The player's switch becomes two controls: 1 arrives as kRecRecord with 1 and
    // starts recording, 0 as kRecPlayStop with 0 and stops or closes a first take.
    const long lIndex = iAction >= kFromRecorder           ? long(iAction - kFromRecorder)
                        : iAction == kPlayerCountIn        ? long(kRecCountIn)
                        : iAction == kPlayerSwitch         ? long(fValue != 0.0f ? kRecRecord : kRecPlayStop)
                        : iAction == kPlayerPlay           ? long(kRecPlay)
                        : iAction == kPlayerStopBeforeSnap ? long(kRecStopBeforeSnap)
                                                           : 0L;
    CLoopBaseFX const* const pEngine = pSender->GetLoopEngine();
    // The sender hears its own action too, so it is skipped here. Both loopers must belong to
    // active patches.
    if (pSender == this || !m_pEngine || !m_pEngine->IsPatchActive() || !pEngine || !pEngine->IsPatchActive() ||
        !GetController(int(lIndex)))
        return;
    // Goes straight to the switch and not through SendToGroup, which would send the action round
    // the group again.
    ControlChangeInternal(lIndex, fValue);
    const bool bButton = GetController(int(lIndex))->CheckFlag(C::kFlagMomentary) || lIndex == kRecStopBeforeSnap;
    Set(lIndex, bButton ? 0.0f : fValue); // the next press is a change again
    RememberControlChange(lIndex);
    AutomationCallback(lIndex, kHintChanged, -1, kSourceLibrary);
}

void CLoopRecorderShell::ControlChangeInternal(long lIndex, float fValue)
{
    CLoopRecorderFX& engine = *m_pEngine;
    const long n = long(fValue);
    // The value is cut to a whole number, so 0.9 counts as off. Whether there is a length is read
    // once, before the commands below can change it.
    const bool bOn = n != 0, bHasLength = engine.isLengthEstablished();
    switch (lIndex) {
    case kRecActions:
        if (n == 2)
            ClearLoop();
        else if (n < 2 && IsMainThread())
            ChooseFile(n == 1);
        break;
    case kRecSync:
        // Exchange makes sure that a repeated value doesn't stop a loop that runs.
        if (m_bSync.Exchange(bOn) != bOn) {
            engine.StopCommand();
            EnsureCountInIsTurnOff();
        }
        if (!bOn && engine.isBufferEmpty()) { // the first take sets the length
            engine.SetLength(0);
            Set(kRecLength, 0.0f);
        }
        m_bBufferChanged = m_bRefresh = true;
        break;
    case kRecGroup: RegisterForGroup(int(n)); break;
    case kRecLength:
        // If the length is fixed, the control goes back to the engine's length: with a loop of 8,
        // setting 12 shows 8 again. While a setting is loaded with sync on, the control keeps the
        // setting's value.
        if (IsLengthEditable())
            engine.SetLength(n);
        else if (n != engine.GetLoopLength() && (!SettingOperation() || CtrlValue(kRecSync) == 0.0f))
            Set(kRecLength, float(engine.GetLoopLength()));
        m_bBufferChanged = m_bRefresh = true;
        break;
    case kRecNumerator: SetNumerator(n); break;
    case kRecDenominator:
        if (m_lDenominator.Exchange(n) != n) {
            engine.StopCommand();
            EnsureCountInIsTurnOff();
        }
        Tell(kTimeSignatureChanged);
        break;
    case kRecMonitor: Set(kRecMonitorToggle, n == CLoopRecorderFX::kMonitorOff ? 0.0f : 1.0f); break;
    case kRecMonitorToggle:
        // True when switch and menu disagree. If the menu already stands on any mode but off,
        // switching on leaves that mode alone instead of replacing it with kMonitorOn.
        if (bOn == (CtrlValue(kRecMonitor) == float(CLoopRecorderFX::kMonitorOff))) {
            Set(kRecMonitor, float(bOn ? CLoopRecorderFX::kMonitorOn : CLoopRecorderFX::kMonitorOff));
            RememberControlChange(kRecMonitor);
        }
        break;
    case kRecMetronome:
        Request(bOn ? kMetronomeOn : kMetronomeOff);
        if (bOn && !engine.IsHostPlaying())
            Request(kStartTransport);
        break;
    case kRecPlay:
        // Without a length, "Play" during a first take closes the take if the song runs or we are
        // on a stage; in other cases it does nothing.
        if (bOn && (engine.isStopped() || bHasLength)) // a loop that runs begins anew
            PlayWithOrWithoutSync();
        else if (bOn && engine.transportMode() == kLooperRecording && (engine.IsHostPlaying() || m_bLive))
            CloseFirstTake();
        break;
    case kRecReverse:
        if (bOn && bHasLength)
            engine.PlayReverseCommand();
        if (bOn)
            LooperBufferChanged();
        break;
    case kRecStop:
        if (bOn) {
            engine.StopCommand();
            EnsureCountInIsTurnOff();
        }
        break;
    case kRecUndo: // held for two seconds it clears
        // The press just notes the time; the release acts. Pressed at 10.0, a release at 11.5
        // undoes and one at 12.5 clears. Exchange leaves -1 behind, so a second release without a
        // press has no effect.
        if (bOn) {
            m_dUndoPressed = MonotonicSeconds();
        } else if (const double dPressed = m_dUndoPressed.Exchange(-1.0); dPressed >= 0.0) {
            if (MonotonicSeconds() - dPressed > 2.0)
                engine.ClearCommand();
            else
                engine.UndoCommand();
            LooperBufferChanged();
        }
        break;
    case kRecClear:
        if (bOn)
            ClearLoop();
        break;
    case kRecRecord:
        if (bOn) {
            UpdateUsingAutomation(kRecPlayStop, 1.0f);
            RecordWithOrWithoutSync();
            LooperBufferChanged();
        } else {
            RecordOff();
        }
        break;
    case kRecPlayStop:
        if (bOn) {
            // Off has two meanings: a first take that is being recorded becomes the loop and plays
            // on, anything else stops.
            PlayWithOrWithoutSync();
        } else if (!bHasLength && engine.isRecording() && (engine.IsHostPlaying() || m_bLive)) {
            CloseFirstTake();
        } else {
            engine.StopCommand();
            EnsureCountInIsTurnOff();
        }
        break;
    case kRecFadeOut:
        if (!bOn)
            break;
        if (engine.isStopped())
            engine.SuspendDrawing();
        // A first take that still runs has no length and isn't faded. The button is set afterwards
        // from what the engine does, so it goes out again if nothing can fade.
        if (engine.isStopped() || bHasLength) {
            engine.FadeOutCommand();
            LooperBufferChanged();
        }
        UpdateUsingAutomation(kRecFadeOut, engine.isPlaying() && bHasLength ? 1.0f : 0.0f);
        break;
    case kRecStopBeforeSnap:
        if (bOn) {
            engine.PatchStoppingCommand();
            EnsureCountInIsTurnOff();
        }
        break;
    case kRecClearToZero: engine.SetClearToZero(bOn); break;
    case kRecPatchStarts: engine.SetPatchActive(true); break;
    case kRecPatchStops:
        engine.PatchStoppingCommand();
        engine.SetPatchActive(false);
        EnsureCountInIsTurnOff();
        break;
    case kRecSelected: DoModeAction(long(CtrlValue(kRecWhenSelected))); break;
    case kRecTransportStarts:
        // An engine that already waits for the song has its command, and the mode chosen for a
        // clock start must not replace it.
        if (!bOn && !engine.WaitsForSong())
            DoModeAction(WhenClockStarts());
        break;
    default: break;
    }
}

// The older switch counts when the menu says nothing
long CLoopRecorderShell::WhenClockStarts() const
{
    const long lMenu = long(CtrlValue(kRecWhenClockStarts));
    return lMenu ? lMenu : CtrlValue(kRecClearOnStart) != 0.0f ? long(CLoopRecorderFX::kClear) : 0L;
}

// A new metre keeps the length in bars. A setting that is loaded brings its own length.
void CLoopRecorderShell::SetNumerator(long lNumerator)
{
    // The old metre is taken with the value that Exchange returns, the new one after it is stored,
    // so the order of these declarations matters.
    const long lOld = m_pEngine->BeatsPerBar(m_lNumerator.Exchange(lNumerator), m_lDenominator), lNew = Numerator(),
               lLength = m_pEngine->GetLoopLength();
    // Whole bars are converted and the rest is capped to fit into a new bar. From 4 to 3 beats, 11
    // beats are 2 bars and 3: 2 * 3 + min(3, 2) = 8.
    if (lOld != lNew && !SettingOperation() && IsLengthEditable())
        Set(kRecLength, float(lLength / lOld * lNew + std::min(lLength % lOld, lNew - 1)), C::kModeHostText);
    Tell(kTimeSignatureChanged);
}

void CLoopRecorderShell::LooperBufferChanged()
{
    SetSettingDirty(true);
    m_bBufferChanged = m_bRefresh = true;
}

void CLoopRecorderShell::ClearLoop()
{
    m_pEngine->SuspendDrawing();
    m_pEngine->ClearCommand();
    LooperBufferChanged();
}

void CLoopRecorderShell::ChooseFile(bool bImport)
{
    constexpr long kSoundFiles = 0x4003;
    if (!GetHost())
        return;
    if (!bImport) {
        CFileRef file("~/Music/Untitled Audio Loop.aif");
        // Cancelling the dialog is silent; a failure is reported if the export itself went wrong.
        if (GetHost()->SaveFileDialog(1, "Export audio loop", &file) && m_pEngine->ExportTapeLoop(file) != 0)
            ReportFailure(file);
        return;
    }
    CFileRef file;
    if (!GetHost()->OpenFileDialog(kSoundFiles, 0, "Load audio file", nullptr, this, &file))
        return;
    // A failed import returns before the setting is marked as changed.
    if (m_pEngine->ImportFile(file) != CLoopRecorderFX::kImported)
        return FileError(*this, file);
    LooperBufferChanged();
    RefreshFaderStates();
}

void CLoopRecorderShell::CloseFirstTake()
{
    // Ends recording as well, so the loop plays without overdubbing; RecordOff sets the length
    // alone and leaves recording on.
    m_pEngine->EstablishLoopLengthCommand();
    m_pEngine->RecordOffCommand();
    UpdateUsingAutomation(kRecRecord, 0.0f);
    UpdateUsingAutomation(kRecPlayStop, 1.0f);
}

// On a stage, and in a song that runs, the first take becomes the loop, and recording goes on over it. One that still
// waits for its bar is called off.
void CLoopRecorderShell::RecordOff()
{
    CLoopRecorderFX& engine = *m_pEngine;
    if (!engine.isLengthEstablished() && engine.transportMode() == kLooperRecording &&
        (m_bLive || engine.IsHostPlaying())) {
        engine.EstablishLoopLengthCommand();
        UpdateUsingAutomation(kRecRecord, 1.0f);
    } else {
        engine.RecordOffCommand();
    }
}

void CLoopRecorderShell::DoModeAction(long lMode)
{
    using enum CLoopRecorderFX::eWhenTransportStartsMode;
    // kClearAndRecord passes through both conditions, clearing first so that the new take begins
    // with an empty loop. Modes not named here do nothing.
    if (lMode == kClear || lMode == kClearAndRecord)
        ClearLoop();
    if (lMode == kRecord || lMode == kClearAndRecord) {
        UpdateUsingAutomation(kRecPlayStop, 1.0f);
        RecordWithOrWithoutSync();
        LooperBufferChanged();
    } else if (lMode == kPlay) {
        PlayWithOrWithoutSync();
    }
}

// Asks the host for a count-in, the metronome and the song's start, as far as they are wanted
void CLoopRecorderShell::WaitForSong()
{
    const bool bStands = !m_pEngine->IsHostPlaying();
    if (bStands && m_pEngine->isStopped() && CtrlValue(kRecCountIn) != 0.0f && CtrlValue(kRecConcertTempo) == 0.0f)
        AskForCountIn();
    if (CtrlValue(kRecMetronome) != 0.0f)
        Request(kMetronomeOn);
    // A first take without sync has no tempo to follow and doesn't need the song; a loop with a
    // length does, if the song stands.
    m_bStartWanted = bStands && (CtrlValue(kRecSync) != 0.0f || m_pEngine->isLengthEstablished());
}

void CLoopRecorderShell::RecordWithOrWithoutSync()
{
    CLoopRecorderFX& engine = *m_pEngine;
    InformAtomicOperationThatWeSeeked();
    // The concert tempo holds recording back only over an existing loop; a first take on a stage
    // without sync begins at once.
    const bool bConcertTempo = CtrlValue(kRecConcertTempo) != 0.0f && engine.isLengthEstablished();
    const bool bAtOnce = engine.IsHostPlaying() || (CtrlValue(kRecSync) == 0.0f && m_bLive && !bConcertTempo);
    bAtOnce ? engine.RecordOnCommand() : engine.DeferredRecordCommand();
    WaitForSong();
}

void CLoopRecorderShell::PlayWithOrWithoutSync()
{
    CLoopRecorderFX& engine = *m_pEngine;
    InformAtomicOperationThatWeSeeked();
    // Both buttons go out and a take that was waiting or running is dropped, so the display
    // doesn't claim that something plays.
    if (m_bLive && !engine.isLengthEstablished()) { // there is nothing to play
        UpdateUsingAutomation(kRecRecord, 0.0f);
        UpdateUsingAutomation(kRecPlayStop, 0.0f);
        engine.RecordOffCommand();
        engine.StopCommand();
        return;
    }
    // No length is asked for here, unlike in recording: on a stage, a looper without one has
    // returned above.
    const bool bConcertTempo = CtrlValue(kRecConcertTempo) != 0.0f;
    const bool bAtOnce = engine.IsHostPlaying() || (CtrlValue(kRecSync) == 0.0f && m_bLive && !bConcertTempo);
    engine.SetCountInAnew(!engine.IsHostPlaying() || CanAnyBegin()); // the song begins, too
    bAtOnce ? engine.PlayCommand() : engine.DeferredPlayCommand();
    WaitForSong();
}
}
