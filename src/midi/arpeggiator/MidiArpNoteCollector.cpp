/*
 * Keeps the keys that are held and the notes collected for the arpeggio in two lists, and lets the
 * latch mode decide how the first changes the second. Key events and added steps edit these lists
 * at once but only raise flags for the lists made from them. UpdateLists applies a newly wanted
 * mode, rebuilds notes and rhythm where a flag is up and reports the changes, so it has to run
 * before they are read. While a hand transposes or passes through, its keys are held but not
 * collected.
 */
#include "midi/arpeggiator/MidiArpNoteCollector.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

// Keys below 200 stay as they are; 200 becomes kRest, 201 kRest + 1 and 202 kRest + 2. The markers
// therefore have to follow one another in the order of EStepKey.
static uint8_t NoteOfKey(int iKey) // as it is collected
{
    return uint8_t(
        iKey < CMidiArpNoteCollector::kRestKey ? iKey : iKey - CMidiArpNoteCollector::kRestKey + CArpMidiNote::kRest);
}

// Velocity and detune are left out, since a note-off can carry others than its note-on. The result
// refers to a, which has to outlive it.
static auto IsSameKey(CArpMidiNote const& a)
{
    return [&a](CArpMidiNote const& b) {
        return a.m_ucNote == b.m_ucNote && a.m_ucChannel == b.m_ucChannel && a.m_ucArticulation == b.m_ucArticulation;
    };
}

static CArpMidiNote MakeNote(CMidiArpNoteCollector::TEvent const& event)
{
    CArpMidiNote note;
    note.m_ucNote = NoteOfKey(event.GetData1());
    note.m_ucChannel = uint8_t(event.Channel());
    note.m_ucVelocity = uint8_t(event.GetData2());
    note.m_ucArticulation = event.articulation;
    note.m_i8Detune = event.m_iDetune;
    return note;
}

void CMidiArpNoteCollector::Reset()
{
    m_Held.clear();
    m_Collected.clear();
    m_eMode = TLatchMode(0); // so that the wanted mode is applied again
    m_eState = kCollecting;
    // m_iReportedTranspose stays as it is, so if a transposition was reported before, the next
    // UpdateLists reports the return to 0.
    m_iTranspose = 0;
    m_bTransposeChanged = m_bGateOpen = false;
    m_bLatchAllowed = true;
    Changed();
}

void CMidiArpNoteCollector::SetLatchAllowed(bool bAllowed)
{
    m_bLatchAllowed = bAllowed;
    if (!bAllowed)
        RemoveReleasedNotes();
}

void CMidiArpNoteCollector::RemoveReleasedNotes(int iChannel)
{
    if (m_Collected.empty())
        return;
    m_Collected.erase_if(
        [=](CArpMidiNote const& note) { return note.m_bReleased && (iChannel < 0 || note.m_ucChannel == iChannel); });
    Changed();
}

void CMidiArpNoteCollector::Collect(CArpMidiNote note)
{
    note.m_i32Arrival = ++m_i32Arrival;
    // Rests and ties shape the rhythm only, as MakeNotes drops them. A chord step stays among the
    // notes, so it takes the other branch and marks both lists.
    if (note.m_ucNote == CArpMidiNote::kRest || note.m_ucNote == CArpMidiNote::kTie) {
        note.m_ucVelocity = 0;
        m_bGrooveChanged = true;
    } else {
        Changed();
    }
    m_Collected.push_back(note);
}

// The first key after all were up
void CMidiArpNoteCollector::BeginHand(int iKey)
{
    const bool bHasNotes = std::any_of(m_Collected.begin(), m_Collected.end(), [](auto&note) { return note.IsNote(); }),
               bTransposes = m_eMode == kTranspose || m_eMode == kGatedTranspose;
    m_bGateOpen = true;
    if (bHasNotes && bTransposes) {
        m_eState = kTransposing;
        const auto lowest = std::min_element(m_Collected.begin(), m_Collected.end(),
                                             [](auto const& a, auto const& b) { return a.m_ucNote < b.m_ucNote; });
        // With 60, 64 and 67 collected, key 65 gives 65 - 60 = 5. The flag reports the key even if
        // the interval is the same as before. A step key leaves the transposition alone.
        if (iKey < kRestKey) {
            m_iTranspose = iKey - lowest->m_ucNote;
            m_bTransposeChanged = true;
        }
        return;
    }
    if (bHasNotes && m_eMode == kThrough) {
        m_eState = kPassingThrough;
        m_iTranspose = 0;
        return;
    }
    m_eState = kCollecting;
    m_bRestart = true;
    // Reset starts from an empty list, while Add just lets the new notes join. With Add
    // Temporarily a first hand stays latched, but a hand that finds notes there loses its own
    // again on release.
    if (m_eMode == kReset) {
        m_Collected.clear();
        Changed();
    } else if (m_eMode == kAddTemporarily) {
        m_bRemoveOnRelease = bHasNotes;
    }
    if (!bHasNotes || m_eMode == kOff || m_eMode == kReset)
        m_iTranspose = 0;
}

bool CMidiArpNoteCollector::HandleNoteOn(TEvent const& event, bool bTake)
{
    const CArpMidiNote note = MakeNote(event);
    const size_t uHeldBefore = m_Held.size();
    // A key that m_Held doesn't take is not collected either, and the answer true keeps it
    // unheard.
    if (!m_Held.push_back(note))
        return true;
    if (uHeldBefore == 0) {
        // The first key may only transpose, say 65. If 69 joins it, the old notes go, 65 is
        // fetched from m_Held, and 69 is collected further down.
        BeginHand(event.GetData1());
    } else if (uHeldBefore == 1 && m_eState == kTransposing) { // two keys are a new chord
        m_Collected.clear();
        m_iTranspose = 0;
        m_eState = kCollecting;
        m_bRestart = true;
        Collect(m_Held.front());
    }
    // A key that transposes is not to be heard itself; one that passes through is.
    if (m_eState != kCollecting)
        return m_eState == kTransposing;
    Collect(note);
    return bTake || !note.IsNote();
}

void CMidiArpNoteCollector::HandleNoteOff(TEvent const& event)
{
    const CArpMidiNote key = MakeNote(event);
    const auto isKey = IsSameKey(key);
    CArpMidiNote* const pHeld = std::find_if(m_Held.begin(), m_Held.end(), isKey);
    if (pHeld == m_Held.end())
        return;
    m_Held.erase(pHeld);
    if (m_Held.empty() && (m_eMode == kOff || m_eMode == kGatedTranspose))
        m_bGateOpen = false;
    if (m_eState != kCollecting)
        return;

    // The latch keeps the note and just marks it as released. Skipping marked notes matters when
    // the same key was collected twice: the one still held is found.
    if (!m_bRemoveOnRelease && m_bLatchAllowed) {
        const auto it = std::find_if(m_Collected.begin(), m_Collected.end(),
                                     [&](CArpMidiNote const& note) { return isKey(note) && !note.m_bReleased; });
        if (it == m_Collected.end())
            return;
        it->m_bReleased = true;
    } else {
        // Searches from the end, so that of several notes of this key the newest goes and an
        // older, latched one stays.
        CArpMidiNote* it = m_Collected.end();
        while (it != m_Collected.begin() && !isKey(it[-1]))
            --it;
        if (it-- == m_Collected.begin())
            return;
        // Notes marked by ApplyMode were there before the mode began, so their release latches
        // them instead.
        if (it->m_bTemporary && m_bLatchAllowed) {
            it->m_bReleased = true;
            it->m_bTemporary = false;
        } else {
            m_Collected.erase(it);
        }
    }
    Changed();
}

void CMidiArpNoteCollector::AddStep(CArpMidiNote::EMarker eStep, int iVelocity)
{
    // Asks for the wanted mode, so a mode set since the last UpdateLists already counts.
    if (m_eWantedMode == kOff || !m_bLatchAllowed) // without a latch, nothing would hold the step
        return;
    CArpMidiNote step;
    step.m_ucNote = eStep;
    step.m_ucVelocity = uint8_t(iVelocity);
    // No key holds a step, so DeleteLast and RemoveReleasedNotes have to find it as released.
    step.m_bReleased = true;
    if (!m_Collected.empty()) // gets the channel of the step before it
        step.m_ucChannel = m_Collected.back().m_ucChannel;
    Collect(step);
    m_bRestart = m_bRestart || m_Held.empty();
}

void CMidiArpNoteCollector::DeleteLast()
{
    for (CArpMidiNote* it = m_Collected.end(); it != m_Collected.begin();)
        if ((--it)->m_bReleased) {
            m_Collected.erase(it);
            return Changed();
        }
}

void CMidiArpNoteCollector::ApplyMode()
{
    m_eMode = m_eWantedMode;
    m_bRemoveOnRelease = m_eMode == kOff || (m_eMode == kAddTemporarily && !m_Collected.empty());
    if (m_eMode == kOff) {
        RemoveReleasedNotes();
        m_iTranspose = 0;
        if (m_eState == kTransposing) { // what is held has nothing to transpose any more, so it plays
            m_eState = kCollecting;
            for (CArpMidiNote const& note : m_Held)
                Collect(note);
        }
    }
    // Runs in every mode, so leaving Add Temporarily takes the marks away again.
    for (CArpMidiNote& note : m_Collected)
        note.m_bTemporary = m_eMode == kAddTemporarily;
    if (m_Held.empty() && (m_eMode == kOff || m_eMode == kGatedTranspose))
        m_bGateOpen = false;
}

CMidiArpNoteCollector::TChanges CMidiArpNoteCollector::UpdateLists()
{
    // Has to come before the flags are read, because ApplyMode can raise them.
    if (m_eMode != m_eWantedMode)
        ApplyMode();
    const TChanges changes = { std::exchange(m_bRestart, false), std::exchange(m_bNotesChanged, false),
                               std::exchange(m_bGrooveChanged, false),
                               std::exchange(m_iReportedTranspose, m_iTranspose) != m_iTranspose ||
                                   m_bTransposeChanged };
    m_bTransposeChanged = false;
    if (changes.m_bNotes)
        MakeNotes(m_Collected, m_Notes);
    if (changes.m_bGroove)
        MakeGroove(m_Collected, m_Groove);
    return changes;
}

void CMidiArpNoteCollector::MakeNotes(TArpNotes const& collected, TArpNotes& notes)
{
    notes = collected;
    notes.erase_if([](CArpMidiNote const& note) { return !note.IsNote() && note.m_ucNote != CArpMidiNote::kChord; });
}

void CMidiArpNoteCollector::MakeGroove(TArpNotes const& collected, TArpSteps& groove)
{
    groove.clear();
    // A note, a tie, a rest and a note become three steps of lengths 2, 1 and 1. A tie with no
    // step before it is dropped.
    for (CArpMidiNote const& note : collected)
        switch (note.m_ucNote) {
        case CArpMidiNote::kTie:
            if (!groove.empty())
                groove.back().m_fLength += 1.0f;
            break;
        case CArpMidiNote::kRest: groove.push_back({ 0, CArpStep::kRest, 1.0f }); break;
        case CArpMidiNote::kChord: groove.push_back({ note.m_ucVelocity, CArpStep::kChord, 1.0f }); break;
        default: groove.push_back({ note.m_ucVelocity, CArpStep::kNote, 1.0f });
        }
}

void CMidiArpNoteCollector::MakeOrder(TArpNotes const& notes, TArpOrder& order)
{
    order.clear();
    if (notes.size() > kMaxArpOrder)
        return;
    bool abPlayed[CArpMidiNote::kRest] = {};
    for (CArpMidiNote const& note : notes)
        if (note.IsNote())
            abPlayed[note.m_ucNote] = true;
    // Each note's rank is the number of different lower notes: 64, 60, 67, 60 gives 1, 0, 2, 0.
    // Equal notes share a rank, whatever their channel.
    for (CArpMidiNote const& note : notes)
        if (note.IsNote())
            order.push_back(uint8_t(std::count(abPlayed, abPlayed + note.m_ucNote, true)));
    if (order.size() < 2)
        order.clear();
}
}
