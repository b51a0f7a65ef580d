// What the arpeggiator does on the audio thread
#include "midi/arpeggiator/MidiArpeggiatorShell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/MusicalContext.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;
using TCollector = CMidiArpNoteCollector;

// Passes parameter values to the collector, the sorter and the player. Changes that need the
// current notes are merely marked here, by comparing with the value remembered from the last call,
// and UpdateEngine carries them out at the next step of the block.
void CMidiArpeggiatorShell::ControllerChange(CCTRLController*)
{
    if (const bool bOn = CtrlValue(kDudidava) != 0.0f; bOn != m_bPlayback) { // switched by hand
        m_bPlayback = bOn;
        m_bPlaybackByTransport = false;
    }
    // The collector's modes follow the menu's with an offset of 2: kLatchReset, 0, becomes 2 and
    // kLatchAdd, 3, becomes 5. New menu entries need a counterpart in TLatchMode at the same
    // distance.
    m_Collector.SetLatchMode(CtrlValue(kLatch) == 0.0f ? TCollector::kOff
                                                       : TCollector::TLatchMode(int(CtrlValue(kLatchMode)) + 2));
    m_Sorter.SetSettings(SorterSettings());
    m_pPlayer->SetSettings(PlayerSettings());
    if (const bool bGrid = CtrlValue(kGridControl) != 0.0f; std::exchange(m_bGrid, bGrid) != bGrid)
        m_bRhythmChanged = true;
    if (const bool bLock = CtrlValue(kLockOrder) != 0.0f; std::exchange(m_bLockOrder, bLock) != bLock)
        m_bLockChanged = true;
    if (m_NextGrid.HasNew()) {
        m_GridGroove = m_NextGrid.Latest();
        m_bRhythmChanged = true;
    }
    if (m_NextOrder.HasNew()) { // the locked order of a setting
        m_Order = m_NextOrder.Latest().m_Order;
        m_uOrdersTaken = m_NextOrder.Latest().m_uNumber;
        m_Sorter.SetCustomNoteOrder(m_Order, true);
        // Has to come after the comparison with kLockOrder above. If the mark stayed, UpdateEngine
        // would clear the order that was just taken and build another from the notes held now.
        m_bLockChanged = false;
    }
    m_bResumes = m_bResumes || m_bResumeSet.Take();
}

void CMidiArpeggiatorShell::OnReset()
{
    CMidiPlugInShell::OnReset();
    m_Collector.Reset(); // so the player stops, and ends its notes, with the next block
    // Ends of notes that began earlier are no longer found, so HandleNoteOff passes them on to the
    // instrument.
    m_Keys.clear();
}

// Sets m_bPlayback before the parameter, so that ControllerChange sees no difference between the
// two. Otherwise it would take the switch for one made by hand and clear m_bPlaybackByTransport.
void CMidiArpeggiatorShell::SwitchPlayback(bool bOn)
{
    m_bPlayback = bOn;
    GetController(kDudidava)->SetValue(bOn, C::kSnap | C::kFilter);
}

// The transport starts the arpeggiator, and stops it when it has started it
void CMidiArpeggiatorShell::FollowTransport(long lPosition, long lFrames)
{
    const bool bPlaying = CMusicalContext(lPosition, lFrames, GetSampleRate()).bPlaying;
    // A loaded setting was playing by transport when it was saved. If the transport runs now, it
    // takes charge of the arpeggiator again and can stop it later, and if not, the arpeggiator is
    // switched off until the next start.
    if (m_bResumes.Take()) {
        if (bPlaying)
            m_bPlaybackByTransport = true;
        else
            SwitchPlayback(false);
    }
    // Acts on changes of the transport, not on its state. While m_bRunning is false the exchange
    // isn't reached, so a change during that time is noticed afterwards.
    if (!m_bRunning || bPlaying == std::exchange(m_bTransportWasPlaying, bPlaying))
        return;
    if (bPlaying) {
        // An arpeggiator that was already on isn't claimed by the transport. When the transport
        // stops, it stays on and just loses the notes that are no longer held.
        if (!m_bPlayback)
            m_bPlaybackByTransport = true;
        SwitchPlayback(true);
        ++m_iStarts;
    } else if (m_bPlaybackByTransport) {
        SwitchPlayback(false);
    } else {
        m_Collector.RemoveReleasedNotes();
    }
}

void CMidiArpeggiatorShell::TakeButtons()
{
    // Presses are counted elsewhere and worked off one by one, so two quick presses give two
    // steps. A press at a time when no notes are taken is used up without effect.
    const auto enter = [&](TShared<int>& iCount, CArpMidiNote::EMarker eStep) {
        for (; iCount > 0; --iCount)
            if (TakesNotes())
                m_Collector.AddStep(eStep, int(CtrlValue(kVelocityBase)));
    };
    enter(m_iRests, CArpMidiNote::kRest);
    enter(m_iTies, CArpMidiNote::kTie);
    enter(m_iChords, CArpMidiNote::kChord);
    for (; m_iDeletes > 0; --m_iDeletes)
        m_Collector.DeleteLast();
    if (m_bClearRequest.Take())
        m_Collector.RemoveReleasedNotes();
}

void CMidiArpeggiatorShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames)
{
    // After a jump of the position, the player and the start of the current hand move by the same
    // distance. A chord that is still being gathered thus keeps its age.
    if (const long lJump = lPosition - m_lNextPosition) {
        m_pPlayer->Move(lJump);
        m_lHand += lJump;
    }
    const bool bWasRunning = std::exchange(m_bRunning, IsRunning()),
               bWasProcessing = std::exchange(m_bProcessing, IsProcessing());
    if (m_bRunning || m_bResumes)
        FollowTransport(lPosition, lFrames);
    if ((!m_bRunning && bWasRunning) || (!m_bProcessing && bWasProcessing)) // a latched pedal may keep it running
        m_Collector.Reset();

    // Plays up to each event, and goes on with what the event has changed
    for (long lTime = lPosition, lEnd = lPosition + lFrames;;) {
        TakeButtons();
        UpdateEngine(lTime, out);
        // An event at 100 in a block from 0 to 512 splits it: 0 to 100 is played, the event is
        // handled, UpdateEngine applies it, and 100 to 512 follows. An event that is already late
        // is clamped to lTime and handled at once, with nothing played before it.
        const long lNext = std::clamp(in.Look(), lTime, lEnd);
        if (lNext > lTime && m_pPlayer->IsPlaying())
            PlayNotes(lTime, lNext - lTime, out);
        lTime = lNext;
        // Events at or after the block's end stay in the queue for a later call.
        if (in.Look() >= lEnd)
            return;
        TEvent event;
        in.Out(event, true);
        if (IsNoteOn(event))
            HandleNoteOn(event, out);
        else if (IsNoteOff(event))
            HandleNoteOff(event, out);
        else if (!m_bRunning || !HandleController(event)) {
            // Gets here if HandleController didn't use the event or wasn't asked. Panic messages
            // first end the arpeggiator's own notes and then go on to the instrument like the
            // rest.
            if (IsPanic(event))
                HandlePanic(event, out);
            out.In(event, false);
        }
    }
}

// Makes the function with which the player's queue turns a note into an event: on channel 2 a
// start has the status 0x92 and an end 0x82 with velocity 0. It refers to the output queue, so it
// must not outlive it.
static auto SendTo(CMidiEventQueue& out)
{
    return [&out](CArpMidiNote const& note, long lTime, bool bOn) {
        CMidiArpeggiatorShell::TEvent event(lTime, uint8_t((bOn ? 0x90 : 0x80) | note.m_ucChannel), note.m_ucNote,
                                            bOn ? note.m_ucVelocity : 0);
        event.articulation = note.m_ucArticulation;
        event.m_iDetune = note.m_i8Detune;
        out.In(event, false);
    };
}

// Leaves the step and its velocity for display, with -1 for none. The velocity is also -1 in grid
// mode. The counter is raised last, after the values that belong to it.
void CMidiArpeggiatorShell::ShowStep()
{
    m_iShownStep = m_pPlayer->IsPlaying() ? m_pPlayer->GetStepCounter() : -1;
    m_iShownVelocity = m_pPlayer->IsPlaying() && !m_bGrid ? m_pPlayer->GetDisplayVelocity() : -1;
    ++m_iStepsPlayed;
}

void CMidiArpeggiatorShell::PlayNotes(long lPosition, long lFrames, CMidiEventQueue& out)
{
    if (m_pPlayer->Play(lPosition, lFrames))
        ShowStep();
    m_pPlayer->GetQueue().Play(lPosition + lFrames, SendTo(out));
}

// Brings the engine up to date in the order of its data: the collector's lists, the locked order,
// the sorter, then the player. Each stage reads what the one before has produced, so they can't
// change places.
void CMidiArpeggiatorShell::UpdateEngine(long lTime, CMidiEventQueue& out)
{
    constexpr float kHandSeconds = 0.05f; // keys that come within this time belong to one chord
    const TCollector::TChanges changes = m_Collector.UpdateLists();
    bool bNews = changes.m_bNotes || changes.m_bGroove || changes.m_bTranspose;
    if (std::exchange(m_bLockChanged, false)) {
        // Locking freezes the order of the notes that are there at this moment. Unlocking leaves
        // the list empty.
        m_Order.clear();
        if (m_bLockOrder)
            TCollector::MakeOrder(m_Collector.GetNotes(), m_Order);
        m_Sorter.SetCustomNoteOrder(m_Order, false);
        bNews = true;
    }
    if (changes.m_bNotes) {
        m_Sorter.UpdateNotes(m_Collector.GetNotes());
        m_pPlayer->SetChord({ m_Collector.GetNotes().begin(), m_Collector.GetNotes().size() });
    }
    if (changes.m_bTranspose)
        m_pPlayer->SetTranspose(m_Collector.GetTranspose());
    // The exchange stands first so that the mark is cleared whenever this line runs. A changed
    // live rhythm matters only while the grid is off.
    if (std::exchange(m_bRhythmChanged, false) || (changes.m_bGroove && !m_bGrid))
        m_pPlayer->SetRhythm(m_bGrid ? m_GridGroove : m_Collector.GetGroove(), m_bGrid);
    if (m_Sorter.Update(changes.m_bRestart))
        m_pPlayer->SetNotes({ m_Sorter.GetOrdered().begin(), m_Sorter.GetOrdered().size() }, m_Sorter.HasChordSteps());

    // Read before Update, which may end the playing. The comparison below needs the earlier state
    // to know when sounding notes have to be stopped.
    const bool bWasPlaying = m_pPlayer->IsPlaying(), bPlay = IsActive() && m_Collector.IsGateOpen();
    m_pPlayer->Update(bPlay, changes.m_bRestart);
    if (changes.m_bRestart)
        m_lHand = lTime;
    // At 48000 samples per second the window is 2400 samples. The restart above sets m_lHand to
    // the current time, so the note that starts a hand has a distance of 0 and falls into the
    // window itself.
    if (changes.m_bNotes && lTime - m_lHand <= long(kHandSeconds * GetSampleRate()))
        m_pPlayer->JoinChord(lTime);
    if (bWasPlaying && !bPlay) {
        m_pPlayer->GetQueue().Stop(lTime, SendTo(out));
        ShowStep();
    }
    if (bNews)
        m_State.Publish({ m_Collector.GetCollected(), m_Order, m_Sorter.GetCustomNoteOrder(), m_uOrdersTaken,
                          m_Collector.GetTranspose() });
}

// Gives the key's distance from the first remote key, such as 2 for key 38 when the range starts
// at 36. The result is -1 outside the range, without a split, or when the range's end lies below
// its start.
int CMidiArpeggiatorShell::FindRemoteKey(int iKey) const
{
    const int iFirst = int(CtrlValue(kRemoteStart) + 0.5f), iLast = int(CtrlValue(kRemoteEnd) + 0.5f);
    return CtrlValue(kSplit) != 0.0f && iKey >= iFirst && iKey <= iLast ? iKey - iFirst : -1;
}

void CMidiArpeggiatorShell::HandleNoteOn(TEvent const& event, CMidiEventQueue& out)
{
    m_Keys.ForgetLost(event);
    // The note is dropped altogether, neither collected nor sent, because nothing would remember
    // where its end has to go.
    if (m_Keys.full()) // the note's end wouldn't be found
        return;
    const int iKey = event.GetData1(), iRemote = m_bRunning ? FindRemoteKey(iKey) : -1;
    TKey key;
    static_cast<THeldNote&>(key) = THeldNote(event, iKey);
    if (iRemote >= 0) {
        // The function is stored with the key, so its release reaches the same function even if
        // the keys are assigned anew meanwhile. Keys of the range beyond the last function do
        // nothing.
        key.m_iRemote = iRemote < kNumRemoteKeys ? m_aiRemoteKeyIDs[iRemote].Get() : int(kNoFunction);
        HandleRemoteKey(key, true);
    } else {
        const bool bOurs = CtrlValue(kSplit) == 0.0f ||
                           (iKey >= int(CtrlValue(kArpStart) + 0.5f) && iKey <= int(CtrlValue(kArpEnd) + 0.5f));
        key.m_bCollected = TakesNotes() && bOurs;
        // A key can be both collected and sent: the collector's answer decides whether the
        // instrument hears it as well. Its end then has to go both ways, which HandleNoteOff does
        // from these two flags.
        key.m_bSent = !key.m_bCollected || !m_Collector.HandleNoteOn(event, CtrlValue(kSilentCapture) == 0.0f);
    }
    m_Keys.push_back(key);
    if (key.m_bSent)
        out.In(event, false);
}

void CMidiArpeggiatorShell::HandleNoteOff(TEvent event, CMidiEventQueue& out)
{
    TKey key;
    // The end follows what was stored when the note began, not the current parameters. Moving the
    // split while a key is down therefore leaves no note hanging.
    if (!m_Keys.TakeEnded(event, key))
        key.m_bSent = true; // the note began before a reset
    LetGo(key, event);
    if (key.m_bSent)
        out.In(event, false);
}

void CMidiArpeggiatorShell::LetGo(TKey const& key, TEvent const& end)
{
    if (key.m_bCollected)
        m_Collector.HandleNoteOff(end);
    else if (key.m_iRemote != kNoFunction)
        HandleRemoteKey(key, false);
}

// Notes that have to end do so before the instrument gets the event
void CMidiArpeggiatorShell::HandlePanic(TEvent const& event, CMidiEventQueue& out)
{
    m_Keys.LetGo(event, [&](TKey& key) {
        LetGo(key, key.Event(event.m_lTime, key.m_iKey, 0));
        // The key has been let go, so its real release must not do it a second time. m_bSent
        // stays, because the instrument may still need that release.
        key.m_bCollected = false;
        key.m_iRemote = kNoFunction;
    });
    if (IsAllSoundOff(event)) {
        m_Collector.RemoveReleasedNotes(event.Channel());
        m_pPlayer->GetQueue().Stop(event.m_lTime, SendTo(out), event.Channel());
    }
    // Done here and not left to the loop in ProcessMidi, which would put the event out before its
    // next update.
    UpdateEngine(event.m_lTime, out);
}

void CMidiArpeggiatorShell::HandleRemoteKey(TKey const& key, bool bOn)
{
    const int i = key.m_iRemote;
    // These functions act as keys of the collector, at kRestKey plus their number, and so need
    // their release too. The release is passed on even if notes are no longer taken, or the
    // collector would go on holding the key.
    if (i >= kRemoteRest && i <= kRemoteChord) {
        const TEvent event = key.Event(0, TCollector::kRestKey + i, bOn ? key.m_uVelocity : 0);
        if (!bOn)
            m_Collector.HandleNoteOff(event);
        else if (TakesNotes() && !m_bGrid)
            m_Collector.HandleNoteOn(event, true);
        return;
    }
    // TakeValuesNow makes the new value count for the events that follow in the same block.
    const auto set = [this](int iIndex, float fValue) {
        GetController(iIndex)->SetValue(fValue, C::kModeRule);
        TakeValuesNow();
    };
    if (!bOn || i < 0)
        return;
    // The chain relies on the ascending order of the functions' numbers, as each comparison
    // assumes that the smaller ones are dealt with. Within a group the distance gives the value:
    // kRemoteOctaves + 1 sets an octave range of 2.
    if (i == kRemoteDeleteLast)
        m_Collector.DeleteLast();
    else if (i == kRemoteClear)
        m_Collector.RemoveReleasedNotes();
    else if (i <= kRemoteStop)
        set(kDudidava, i == kRemotePlay);
    else if (i <= kRemoteUnlatch)
        set(kLatch, i == kRemoteLatch);
    else if (i < kRemoteOctaves)
        set(kNoteOrder, float(i - kRemoteOrder));
    else if (i < kRemoteVariation)
        set(kOctaveRange, float(i - kRemoteOctaves + 1));
    else if (i < kRemoteCapture)
        set(kOrderVariation, float(i - kRemoteVariation + 1));
    else if (i == kRemoteCapture)
        set(kSilentCapture, CtrlValue(kSilentCapture) == 0.0f);
}

bool CMidiArpeggiatorShell::HandleController(TEvent const& event)
{
    constexpr uint8_t kStart = 0xFA, kContinue = 0xFB, kStop = 0xFC;
    // A stop message takes away the permission to latch, unless an assigned controller has
    // switched the latch on.
    if (event.status == kStart || event.status == kContinue)
        m_Collector.SetLatchAllowed(true);
    else if (event.status == kStop && !m_pLatchRemote->IsLatched())
        m_Collector.SetLatchAllowed(false);

    const int iData1 = event.GetData1(), iValue = event.GetData2();
    m_pMIDICtrlLearn->HandleMidiEvent(event.status, uint8_t(iData1), uint8_t(iValue));
    const int iNumber = event.Kind() == 0xB0   ? iData1
                        : event.Kind() == 0xD0 ? int(CCTRLMIDICtrlSelect::kAftertouch)
                                               : -1;
    bool bOurs = false;
    // The loop doesn't end at a match, so one controller can move several parameters. Messages
    // other than controllers and channel pressure have the number -1 and skip it.
    for (int i = 0; iNumber >= 0 && i < kNumMidiControllers; ++i) {
        const int iTarget = int(CtrlValue(kDestinationA + i * kControllerStride));
        if (iNumber != int(CtrlValue(kMidiControllerA + i * kControllerStride)) || iTarget < 0)
            continue;
        C* const p = GetController(iTarget);
        // Scales 0 to 127 to the target's positions and rounds. With a highest position of 5, the
        // value 64 gives 2.52 + 0.5 and thus 3, and 127 gives 5.
        p->SetFaderPosition(long(float(iValue) * float(p->GetMaxPosition()) / 127.0f + 0.5f), C::kModeRule);
        if (iTarget == kLatch && CtrlValue(kLatch) != 0.0f)
            m_pLatchRemote->SetLatched();
        bOurs = true;
    }
    if (bOurs)
        TakeValuesNow();
    return bOurs;
}
}
