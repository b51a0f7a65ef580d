#pragma once
#include "midi/HeldNotes.h"
#include <cstdint>

inline namespace vxdsp {

class CChunkReader;
class CStoredSetting;

using TNotes = TBoundedList<int, 48>;

// Which notes a key plays: one chord that moves with the key, or one for each key; as semitones from the key
struct TChordMemory
{
    using TChord = TBoundedList<int8_t, 32>;

    TNotes NotesOf(int iKey, bool bMulti) const
    {
        TNotes notes;
        if (!bMulti || (iKey >= 0 && iKey < 128))
            for (int i : bMulti ? m_aKeys[iKey] : m_Single)
                notes.push_back(iKey + i);
        return notes;
    }
    void Store(int iKey, bool bMulti, TNotes const& notes);
    void Shift(int iSemitones); // moves the keys' chords along the keyboard, as far as no key leaves it
    void ClearKeys()
    {
        for (TChord& chord : m_aKeys)
            chord.clear();
    }

    // For settings: the single chord's length and offsets, the number of keys, and each one with its chord; 32-bit
    // words
    void AddTo(CStoredSetting& setting) const; // to its last record
    void Read(CChunkReader& reader);

    TChord m_Single, m_aKeys[128];
    uint32_t m_uVersion = 0; // counts what the main thread has changed
};

// Learns chords from notes that are played, or clicked on two keyboards: one for triggers, one for chords
class CChordLearner
{
public:
    enum ESource : int { kPlayed = 1, kTriggerKeyboard, kChordKeyboard };
    enum EState : int { kOff, kWaits, kCollects, kEdits }; // kEdits: changes the chord of a chosen key

    explicit CChordLearner(TChordMemory& memory) : m_Memory(memory) {}
    void Start(bool bMulti);
    void Stop(); // stores what has been collected
    void Forget() { m_Notes.clear(); }
    void Abandon() // stores nothing
    {
        m_eState = kOff;
        m_iHeld = 0;
        m_Notes.clear();
    }
    // Answers whether the notes that sound have to stop. bPlay: then m_Notes are to be played.
    bool Handle(CMidiEvent<ZeroExtension> const& event, ESource eSource, bool& bPlay);

    EState m_eState = kOff;
    int m_iKey = -1; // the key that plays the chord
    TNotes m_Notes;

private:
    void Save();
    void Edit(int iKey);
    void Toggle(int iNote);

    TChordMemory& m_Memory;
    bool m_bMulti = false;
    int m_iHeld = 0;
};
}
