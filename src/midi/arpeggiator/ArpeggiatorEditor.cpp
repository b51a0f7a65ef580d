// What the arpeggiator's editor asks for and is told
#include "midi/arpeggiator/MidiArpeggiatorShell.h"

inline namespace vxdsp {

using C = CCTRLController;

CMidiArpeggiatorShell::TState CMidiArpeggiatorShell::State()
{
    // HasNew is asked before Latest fetches the state, and the news is kept in a flag. Otherwise a
    // property request that comes between two idle calls would use it up, and UserIdle would tell
    // the editor nothing.
    if (m_State.HasNew())
        m_bStateChanged = true;
    return m_State.Latest();
}

TArpGroove CMidiArpeggiatorShell::LiveGroove()
{
    TArpSteps steps;
    CMidiArpNoteCollector::MakeGroove(State().m_Collected, steps);
    return TArpGroove(steps.begin(), steps.end());
}

TArpOrder CMidiArpeggiatorShell::CustomNoteOrder()
{
    const TState state = State();
    // Until the count of orders taken catches up with the count of orders set, the state still
    // holds the previous order. The one that was set last is returned meanwhile, so the editor
    // doesn't see its change jump back.
    return state.m_uOrdersTaken == m_uOrdersSet ? state.m_Order : m_OrderSet;
}

// Rebuilds the arpeggio from a copy of the state, with a sorter and an offline player of its own,
// so that it can be played through without disturbing the live one. The sorter has to be updated
// before the player gets its notes, because the player is given the sorted result.
std::unique_ptr<CMidiArpeggiatorShell::TStudy> CMidiArpeggiatorShell::MakeStudy()
{
    const TState state = State();
    std::unique_ptr<TStudy> p(new TStudy{ {}, {}, CMidiArpNotePlayerOffline(GetSampleRate()) });
    CMidiArpNoteCollector::MakeNotes(state.m_Collected, p->m_Notes);
    p->m_Sorter.SetSettings(SorterSettings());
    p->m_Sorter.UpdateNotes(p->m_Notes);
    p->m_Sorter.SetCustomNoteOrder(state.m_uOrdersTaken == m_uOrdersSet ? state.m_Heard : m_OrderSet, true);
    p->m_Sorter.Update(true);

    // With the grid on, the rhythm is the user's pattern; otherwise it comes from how the notes
    // were entered.
    const bool bGrid = CtrlValue(kGridControl) != 0.0f;
    const TArpGroove groove = bGrid ? m_vUserGroove : LiveGroove();
    TArpSteps steps;
    for (CArpStep const& step : groove)
        steps.push_back(step);
    p->m_Player.SetSettings(PlayerSettings());
    p->m_Player.SetTranspose(state.m_iTranspose);
    p->m_Player.SetRhythm(steps, bGrid);
    p->m_Player.SetChord({ p->m_Notes.begin(), p->m_Notes.size() });
    // These views point into the sorter, which belongs to the same study as the player.
    p->m_Player.SetNotes({ p->m_Sorter.GetOrdered().begin(), p->m_Sorter.GetOrdered().size() },
                         p->m_Sorter.HasChordSteps());
    p->m_Player.Update(true, true);
    return p;
}

KolxRef<__KolxDictionary> CMidiArpeggiatorShell::MakePatternDict()
{
    // A grid pattern has a length set by the user, which can differ from the sum of its steps; a
    // live one is counted.
    if (CtrlValue(kGridControl) != 0.0f)
        return MakeGrooveDict(m_vUserGroove, int(CtrlValue(kPatternLength)));
    const TArpGroove groove = LiveGroove();
    return MakeGrooveDict(groove, CountGrooveSteps(groove));
}

int CMidiArpeggiatorShell::NoteOfRemoteKey(int iFunction) const
{
    // Adding 0.5 rounds the controllers to whole keys. From 36 to 40 there are 5 keys, and a
    // function at index 3 lies on key 39.
    const int iFirst = int(CtrlValue(kRemoteStart) + 0.5f), iKeys = int(CtrlValue(kRemoteEnd) + 0.5f) - iFirst + 1;
    // Without the split the loop doesn't start, and the answer is -1, as for a function that no
    // key within the range has.
    for (int i = 0; CtrlValue(kSplit) != 0.0f && i < std::min(iKeys, int(kNumRemoteKeys)); ++i)
        if (m_aiRemoteKeyIDs[i] == iFunction)
            return iFirst + i;
    return -1;
}

// Notes that the editor makes a region of: one cycle of the arpeggio, or the collected notes as they were entered. Null
// when there are none.
KolxRef<__KolxDictionary> CMidiArpeggiatorShell::MakeRegion(bool bCollected)
{
    const auto pEvents = KolxAdopt(__KolxArray::CreateMutable());
    const auto add = [&](CArpMidiNote const& note, int iNote, long lTime, long lLength) {
        const auto pEvent = KolxAdopt(__KolxDictionary::CreateMutable());
        pEvent->Put("Pos", KolxNumberWithInt(int(lTime)));
        pEvent->Put("Length", KolxNumberWithInt(int(lLength)));
        // 0x90 is the note-on status, so channel 3 gives 0x93.
        pEvent->Put("MB0", KolxNumberWithInt(0x90 | note.m_ucChannel));
        pEvent->Put("MB1", KolxNumberWithInt(iNote));
        // At least 1, because a note-on with velocity 0 would end a note.
        pEvent->Put("MB2", KolxNumberWithInt(std::max(int(note.m_ucVelocity), 1)));
        pEvent->Put("MB3", KolxNumberWithInt(note.m_ucArticulation));
        pEvents->Append(pEvent.Get());
    };
    long lRegion;
    if (bCollected) {
        // 240 is four beats of 60 seconds: at tempo 120 and 48000 samples a second a whole note
        // has 96000 samples. With the latch on, the region is a quarter of that.
        const double dWholeNote = double(GetSampleRate()) * 240.0 / double(CMidiArpNotePlayerOffline::kTempo);
        lRegion = long(CtrlValue(kLatch) != 0.0f ? dWholeNote * 0.25 : dWholeNote);
        const TState state = State();
        // A marker less kRest is the number of its function: kTie, 129, gives 1. If no key enters
        // it, the step is left out.
        for (CArpMidiNote const& note : state.m_Collected)
            // Steps without a note lie on the keys that enter them
            if (const int i = note.IsNote() ? note.m_ucNote : NoteOfRemoteKey(note.m_ucNote - CArpMidiNote::kRest);
                i >= 0)
                add(note, i, 0, lRegion);
    } else {
        struct TNote
        {
            CArpMidiNote m_Note;
            long m_lOn, m_lOff;
        };
        const std::unique_ptr<TStudy> p = MakeStudy();
        std::vector<TNote> vNotes;
        lRegion = p->m_Player.GetArpeggioLengthInSamples();
        constexpr long kPiece = 4096; // short enough for the queue to hold its notes
        // The planned notes are taken out after each piece, before the next one fills the queue. A
        // region of 10000 samples is played as 4096, 4096 and 1808.
        for (long l = 0; l < lRegion; l += kPiece) {
            p->m_Player.Play(l, std::min(kPiece, lRegion - l));
            p->m_Player.GetQueue().TakePlanned([&](CArpMidiNote const& note, long lOn, long lOff) {
                vNotes.push_back({ note, lOn, lOff });
            });
        }
        // The search below stops at the first start that is late enough, which works only in order
        // of time. A stable sort keeps notes that start together in the order they were played.
        std::stable_sort(vNotes.begin(), vNotes.end(),
                         [](TNote const& a, TNote const& b) { return a.m_lOn < b.m_lOn; });
        // A note ends where its key is struck again, even if that is in the next round: otherwise, when the region is
        // played, its end would cut off the new note
        for (size_t i = 0, n = vNotes.size(); i < n; ++i) {
            auto& [note, lOn, lOff] = vNotes[i];
            // k runs on past the last note into the following rounds: k % n is the note and k / n
            // the round, whose starts lie that many regions later. It can come back to the note
            // itself.
            for (size_t k = i + 1;; ++k) {
                auto const& [next, lNextOn, lNextOff] = vNotes[k % n];
                const long lNext = lNextOn + long(k / n) * lRegion;
                // As lOff refers to the stored note, shortening it below also ends this search
                // sooner.
                if (lNext >= lOff)
                    break;
                // In a region of 1000, a note from 0 to 1200 meets its own repeat at 1000 and is
                // cut there. Notes that start at the same moment don't cut each other, as that
                // would leave a length of 0.
                if (lNext > lOn && next.m_ucNote == note.m_ucNote && next.m_ucChannel == note.m_ucChannel)
                    lOff = lNext;
            }
        }
        for (TNote const& note : vNotes)
            add(note.m_Note, note.m_Note.m_ucNote, note.m_lOn, note.m_lOff - note.m_lOn);
    }
    if (pEvents->Count() == 0)
        return {};
    auto pRegion = KolxAdopt(__KolxDictionary::CreateMutable());
    pRegion->Put("Samplerate", KolxNumberWithFloat(GetSampleRate()));
    pRegion->Put("Tempo", KolxNumberWithFloat(CMidiArpNotePlayerOffline::kTempo));
    pRegion->Put("Regionlength", KolxNumberWithInt(int(lRegion)));
    pRegion->Put("SubtickSpread", KolxNumberWithInt(bCollected));
    pRegion->Set("Events", pEvents.Get());
    return pRegion;
}

// The keys that the arpeggio plays
KolxRef<__KolxSet> CMidiArpeggiatorShell::MakePitches()
{
    const auto pSet = KolxAdopt(__KolxSet::CreateMutable());
    const std::unique_ptr<TStudy> p = MakeStudy();
    // A negative pitch means that there is no key to show, and the set merges notes that land on
    // the same key.
    for (CArpMidiNote const& note : p->m_Sorter.GetOrdered())
        if (const int i = p->m_Player.FindPitch(note); i >= 0)
            pSet->Add(KolxAdopt(KolxNumberWithInt(i)).Get());
    return pSet;
}

void const* CMidiArpeggiatorShell::OnGetProperty(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (lID < kPropPattern || lID > kPropKeyRanges)
        return CMidiPlugInShell::OnGetProperty(pID);
    // SetProperty takes the same hold before it changes the pattern or the remote keys, so the
    // methods called here don't meet them half changed.
    const CHold hold(this);
    switch (lID) {
    case kPropPattern: return KolxLendRef(MakePatternDict());
    case kPropRemoteKeys: {
        const auto pKeys = KolxAdopt(__KolxArray::CreateMutable());
        for (int i : m_aiRemoteKeyIDs)
            pKeys->Append(KolxAdopt(KolxNumberWithInt(i)).Get());
        return KolxLendRef(pKeys);
    }
    case kPropArpeggioRegion: return KolxLendRef(MakeRegion(false));
    case kPropCollectedRegion: return KolxLendRef(MakeRegion(true));
    case kPropHasArpeggio: return KolxLend(KolxNumberWithBool(m_bArpeggioAvailable && !m_bLiveContext));
    case kPropHasCollected: return KolxLend(KolxNumberWithBool(m_bCollectedNotesAvailable && !m_bLiveContext));
    case kPropPitches: return KolxLendRef(MakePitches());
    // Reached by IDs in the range that are written but not read here, such as kPropKeyRanges.
    default: return nullptr;
    }
}

void const* CMidiArpeggiatorShell::GetPropertyInfo(void const* pID)
{
    // Both the range and the first flag below depend on the numeric order of the IDs.
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (lID < kPropPattern || lID > kPropPitches || lID == kPropPatternName)
        return CMidiPlugInShell::GetPropertyInfo(pID);
    return VXPlugInUserDataCpp_PropertyInfo(lID <= kPropRemoteKeys, true);
}

void CMidiArpeggiatorShell::SetProperty(void const* pID, void const* pValue)
{
    if (!pValue || !IsSetUp())
        return;
    const CHold hold(this);
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    case kPropPattern: return SetPattern(KolxCast<__KolxDictionary>(pValue));
    case kPropRemoteKeys: return SetRemoteKeys(KolxCast<__KolxArray>(pValue));
    case kPropPatternName:
        // The name is just kept for a later save. A value of another type leaves the old name.
        if (auto const* const p = KolxCast<__KolxString>(pValue))
            m_sNameToSave = p->Text();
        return;
    case kPropKeyRanges: return SetKeyRanges(KolxCast<__KolxArray>(pValue));
    default: return CMidiPlugInShell::SetProperty(pID, pValue);
    }
}

void CMidiArpeggiatorShell::SetPattern(__KolxDictionary const* pGroove)
{
    // With the grid off the pattern follows from the notes played, so there is nothing to set.
    if (!pGroove || CtrlValue(kGridControl) == 0.0f)
        return;
    // It is the presence of a boolean that counts here, not whether it is true.
    if (KolxCast<__KolxBoolean>(pGroove->Get("Touch")))
        TriggerFullSettingUndoStep();
    KeepGroove(KolxRef<__KolxDictionary const>(pGroove));
    if (GetController(kPatterns)->GetPosition() > 0) { // a pattern of a library becomes the user's own
        m_sSourceGrooveName.clear();
        ActivateGroove(pGroove);
        ChooseCustomPattern();
    } else {
        SetUserGroove(pGroove);
        TellPattern();
    }
}

void CMidiArpeggiatorShell::SetRemoteKeys(__KolxArray const* pKeys)
{
    // A null array changes nothing, while a null entry clears its key's function.
    for (long i = 0; pKeys && i < kNumRemoteKeys; ++i)
        m_aiRemoteKeyIDs[i] = pKeys->At(i) ? IntFromKolxNumber(pKeys->At(i)) : int(kNoFunction);
}

void CMidiArpeggiatorShell::SetKeyRanges(__KolxArray const* pRanges)
{
    constexpr long kWithoutRules = C::kSnap | C::kFilter | C::kReport | C::kChange; // the four values come together
    // The ranges are taken as a whole or not at all, and the four parameters must have consecutive
    // numbers from kArpStart on.
    for (int i = 0; pRanges && pRanges->Count() == 4 && i < 4; ++i)
        SetParam(kArpStart + i, float(IntFromKolxNumber(pRanges->At(i))), kWithoutRules);
}

void CMidiArpeggiatorShell::UserIdle()
{
    CMidiPlugInShell::UserIdle();
    if (!IsSetUp())
        return;
    const auto tell = [this](long lID) { BroadcastPropertyChange(MakePropertyID(lID), nullptr, false); };
    const CHold hold(this);
    // This call has to come before the flag is taken, because State is what sets it.
    const TState state = State();
    if (m_bStateChanged.Take()) {
        if (CtrlValue(kGridControl) == 0.0f)
            tell(kPropPattern);
        tell(kPropPitches);
        // Rests, ties and chord markers alone make no arpeggio, though they do count as collected
        // notes below.
        const bool bArpeggio = std::any_of(state.m_Collected.begin(), state.m_Collected.end(),
                                           [](CArpMidiNote const& note) { return note.IsNote(); });
        // The new value is stored before it is announced, so a listener that asks at once gets it.
        // Nothing is sent if it stayed the same.
        if (std::exchange(m_bArpeggioAvailable, bArpeggio) != bArpeggio)
            tell(kPropHasArpeggio);
        if (const bool b = !state.m_Collected.empty(); std::exchange(m_bCollectedNotesAvailable, b) != b)
            tell(kPropHasCollected);
    }
    // Counting steps, rather than comparing the step shown, also reports a step that follows
    // itself, as in a pattern of one step.
    if (const int i = m_iStepsPlayed; std::exchange(m_iStepsTold, i) != i) {
        const bool bShows = IsProcessing();
        BroadcastNotification(kNewsStep, KolxAdopt(KolxNumberWithInt(bShows ? m_iShownStep.Get() : -1)).Get(), false);
        // -1 tells the editor that there is nothing to show. Otherwise the velocity is scaled to 0
        // to 1, so 127 is sent as 1.
        const int iVelocity = bShows ? m_iShownVelocity.Get() : -1;
        BroadcastNotification(kNewsVelocity,
                              KolxAdopt(KolxNumberWithFloat(iVelocity < 0 ? -1.0f : float(iVelocity) / 127.0f)).Get(),
                              false);
    }
    // Several starts between two idle calls are reported as one.
    if (const int i = m_iStarts; std::exchange(m_iStartsTold, i) != i)
        BroadcastNotification(kNewsPlaybackStarted, nullptr, false);
}
}
