/*
 * Stores chords as semitone offsets from their key, and runs the state machine that learns them.
 * Handle gathers notes in m_Notes, through Toggle and Edit, and Save passes them to the memory's
 * Store, which makes them relative to m_iKey. Handle doesn't test for kOff, so it expects a
 * learner that Start has set going.
 */
#include "midi/ChordMemory.h"
#include "framework/StoredSetting.h"

inline namespace vxdsp {

void TChordMemory::Store(int iKey, bool bMulti, TNotes const& notes)
{
    if (bMulti && (iKey < 0 || iKey > 127))
        return;
    TChord& chord = bMulti ? m_aKeys[iKey] : m_Single;
    chord.clear();
    // Notes 60, 64 and 67 for key 60 become 0, 4 and 7.
    for (int i : notes)
        chord.push_back(int8_t(i - iKey));
}

void TChordMemory::Shift(int iSemitones)
{
    const auto isUsed = [](TChord const& chord) { return !chord.empty(); };
    const long lLowest = std::find_if(m_aKeys, std::end(m_aKeys), isUsed) - m_aKeys;
    long lHighest = 127;
    while (lHighest > lLowest && m_aKeys[lHighest].empty())
        --lHighest;
    if (lLowest > 127)
        return;
    // Used keys 36 to 59 can move by -36 to 68, so a shift of 80 becomes 68. The entries that
    // rotate past an end of the array are therefore empty, and the rotation acts as a plain shift.
    const long lBy = std::clamp(long(iSemitones), -lLowest, 127 - lHighest);
    if (lBy > 0)
        std::rotate(m_aKeys, std::end(m_aKeys) - lBy, std::end(m_aKeys));
    else
        std::rotate(m_aKeys, m_aKeys - lBy, std::end(m_aKeys));
}

void TChordMemory::AddTo(CStoredSetting& setting) const
{
    const auto add = [&](TChord const& chord) {
        setting.AddInt32(int(chord.size()));
        for (int i : chord)
            setting.AddInt32(i);
    };
    add(m_Single);
    // Read relies on this number, so it has to count the same keys that the loop below writes.
    setting.AddInt32(int(std::count_if(m_aKeys, std::end(m_aKeys), [](auto const& c) { return !c.empty(); })));
    for (int k = 0; k < 128; ++k)
        if (!m_aKeys[k].empty()) {
            setting.AddInt32(k);
            add(m_aKeys[k]);
        }
}

void TChordMemory::Read(CChunkReader& reader)
{
    const auto read = [&](TChord& chord) {
        // The bytes that are left limit a stored length, and a negative one reads nothing.
        // Repeated offsets are dropped.
        for (long n = std::min(long(reader.ReadInt32()), reader.GetBytesLeft() / 4); n > 0; --n) {
            const int8_t i = int8_t(std::clamp(reader.ReadInt32(), -127, 127));
            if (std::find(chord.begin(), chord.end(), i) == chord.end())
                chord.push_back(i);
        }
    };
    m_Single.clear();
    ClearKeys();
    read(m_Single);
    // A key takes at least two words, its number and its chord's length: hence 8 bytes.
    for (long n = std::min(long(reader.ReadInt32()), reader.GetBytesLeft() / 8); n > 0; --n) {
        const int iKey = reader.ReadInt32();
        TChord other; // for a key that doesn't exist
        // The chord of an invalid key is read all the same, or the next key would be looked for in
        // the middle of it.
        read(iKey >= 0 && iKey < 128 ? m_aKeys[iKey] : other);
    }
}

void CChordLearner::Start(bool bMulti)
{
    m_bMulti = bMulti;
    m_eState = kWaits;
    m_iHeld = 0;
    m_Notes.clear();
}

void CChordLearner::Save()
{
    // In kEdits an empty list is stored too, which deletes the key's chord; in kCollects it leaves
    // the memory alone.
    if (m_eState == kEdits || (m_eState == kCollects && !m_Notes.empty()))
        m_Memory.Store(m_iKey, m_bMulti, m_Notes);
}

void CChordLearner::Stop()
{
    // Saves first, because Abandon clears both the state and the notes that Save needs.
    Save();
    Abandon();
}

void CChordLearner::Edit(int iKey)
{
    m_iKey = iKey;
    m_eState = kEdits;
    m_Notes = m_Memory.NotesOf(iKey, m_bMulti);
}

void CChordLearner::Toggle(int iNote)
{
    if (int* const p = std::find(m_Notes.begin(), m_Notes.end(), iNote); p != m_Notes.end())
        m_Notes.erase(p);
    else
        m_Notes.push_back(iNote);
    // While notes are collected, the lowest is the key: if 60 joins 64 and 67, the key becomes 60.
    // In kEdits the chosen key stays.
    if (m_eState == kCollects && !m_Notes.empty())
        m_iKey = *std::min_element(m_Notes.begin(), m_Notes.end());
}

bool CChordLearner::Handle(CMidiEvent<ZeroExtension> const& event, ESource eSource, bool& bPlay)
{
    const int iNote = event.GetData1();
    const bool bOn = IsNoteOn(event);
    bPlay = false;
    if (m_eState == kWaits) {
        // A single key, pressed and released, chooses the key whose chord is changed
        const bool bAlone = !bOn && eSource == kPlayed && m_iHeld == 1 && !m_Notes.empty() && m_Notes[0] == iNote;
        if (eSource == kTriggerKeyboard || bAlone) {
            m_iHeld = 0;
            Edit(iNote);
            bPlay = true;
        } else if (bOn && m_iHeld == 0) {
            // One key alone decides nothing yet: its release picks it for editing, while a second
            // key makes it the first note of a new chord.
            m_Notes.clear();
            m_Notes.push_back(iNote);
            m_iHeld = 1;
        } else if (bOn && m_iHeld == 1 && m_Notes[0] != iNote) {
            m_Notes.push_back(iNote);
            m_iHeld = 2;
            m_eState = kCollects;
            m_iKey = std::min(m_Notes[0], iNote);
            bPlay = true;
        }
        return false;
    }
    if (!bOn) {
        // m_iHeld counts played keys only, so releasing a click ends nothing; the release of the
        // last played key completes the chord.
        if (eSource != kPlayed || --m_iHeld > 0)
            return false;
        m_iHeld = 0;
        Save();
        // With a chord for each key, the learner waits for the next one. With a single chord it is
        // done, unless toggling has removed every note. Save has to come before, as it goes by the
        // old state.
        m_eState = m_bMulti || (m_eState == kCollects && m_Notes.empty()) ? kWaits : kOff;
        m_Notes.clear();
        return true;
    }
    bPlay = true;
    if (eSource == kTriggerKeyboard) {
        if (m_bMulti) {
            Save();
            Edit(iNote);
        } else { // the same notes, seen from another key
            // Notes 60, 64 and 67, seen from key 62, will be stored as -2, 2 and 5.
            m_iKey = iNote;
            m_eState = kEdits;
        }
        return true;
    }
    m_iHeld += eSource == kPlayed;
    Toggle(iNote);
    return true;
}
}
