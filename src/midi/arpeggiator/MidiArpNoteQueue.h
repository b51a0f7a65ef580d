#pragma once
#include "midi/arpeggiator/ArpNotes.h"
#include <algorithm>

inline namespace vxdsp {

// The notes of the arpeggio from the moment they are planned until they have ended. Every one that has begun ends.
class CMidiArpNoteQueue
{
public:
    // bJoins: the note joins a chord that sounds, and doesn't strike again a key that sounds already
    void Add(CArpMidiNote const& note, long lOn, long lOff, bool bJoins)
    {
        m_Notes.push_back({ note, lOn, lOff, false, bJoins });
    }
    void Move(long lFrames) // all notes, when the host's position has jumped
    {
        for (TNote& note : m_Notes) {
            note.m_lOn += lFrames;
            note.m_lOff += lFrames;
        }
    }

    // What is due before lEnd, in order: send(note, time, whether it begins)
    template <class F> void Play(long lEnd, F&& send)
    {
        for (;;) {
            TNote* const p = std::min_element(m_Notes.begin(), m_Notes.end(), IsBefore);
            if (p == m_Notes.end() || p->Next() >= lEnd)
                return;
            const TNote note = *p;
            if (note.m_bBegun) {
                m_Notes.erase(p);
                send(note.m_Note, note.m_lOff, false);
                continue;
            }
            TNote* const pSounding = std::find_if(m_Notes.begin(), m_Notes.end(), [&](TNote const& other) {
                return other.m_bBegun && other.m_Note.m_ucNote == note.m_Note.m_ucNote &&
                       other.m_Note.m_ucChannel == note.m_Note.m_ucChannel;
            });
            if (pSounding == m_Notes.end()) {
                p->m_bBegun = true;
                send(note.m_Note, note.m_lOn, true);
            } else if (pSounding->m_lOn == note.m_lOn || note.m_bJoins) { // two notes that became the same one
                pSounding->m_lOff = std::max(pSounding->m_lOff, note.m_lOff);
                m_Notes.erase(p);
            } else { // it is struck again: its old end is forgotten
                const CArpMidiNote old = pSounding->m_Note;
                m_Notes.erase(pSounding);
                send(old, note.m_lOn, false);
            }
        }
    }
    // Takes the notes as they were planned: take(note, on, off)
    template <class F> void TakePlanned(F&& take)
    {
        for (TNote const& note : m_Notes)
            take(note.m_Note, note.m_lOn, note.m_lOff);
        m_Notes.clear();
    }
    // Ends what sounds; what has not begun never will. -1: on all channels
    template <class F> void Stop(long lTime, F&& send, int iChannel = -1)
    {
        m_Notes.erase_if([&](TNote const& note) {
            const bool bStops = iChannel < 0 || note.m_Note.m_ucChannel == iChannel;
            if (bStops && note.m_bBegun)
                send(note.m_Note, lTime, false);
            return bStops;
        });
    }

private:
    struct TNote
    {
        CArpMidiNote m_Note;
        long m_lOn, m_lOff;
        bool m_bBegun, m_bJoins;
        long Next() const { return m_bBegun ? m_lOff : m_lOn; }
    };
    static bool IsBefore(TNote const& a, TNote const& b) // ends come before beginnings
    {
        return a.Next() != b.Next() ? a.Next() < b.Next() : a.m_bBegun && !b.m_bBegun;
    }

    TBoundedList<TNote, 1024> m_Notes;
};
}
