#pragma once
#include "analysis/notes/NoteFinderAlgo.h"
#include <algorithm>

inline namespace vxdsp {

// Finds notes without knowing what is played. It can also check whether the chord in its references was played.
class CNoteFinderBlind final : public CNoteFinderAlgo
{
public:
    enum EChordResult : long { kNothingToCheck, kNoSignal, kPassed, kWrong, kIncomplete };

    CNoteFinderBlind(CProcData& procData, long lDecimation, bool bTransients);

    // Note-ons as they are confirmed, note-offs as events of their own (without them, a note-on gets its length when
    // the note ends), and the pitch of every note at every spectrum. Without note-ons no events come at all.
    void SetTypeOfEventsCollected(bool bNoteOns, bool bNoteOffs, bool bPitchTracking);
    bool Hears(int iNote) const // whether a note still sounds, by the number in its note-on
    {
        return std::any_of(m_Active.begin(), m_Active.end(),
                           [=](TActiveNote const& note) { return note.m_Event.m_u8Data1 == iNote; });
    }

    // Any thread: from the next block on, the references as published are the chord to play
    void CheckForNextEvents() { m_bNextCheck = true; }
    EChordResult ChordAnalysis(); // after a block; forgets notes that are too old

private:
    struct TActiveNote
    {
        VXDSPEvent m_Event;
        int64_t m_llSeen = 0;   // when its partials appeared
        long m_lState = 1;      // spectra so far, then kConfirmed
        int m_iPitchOffset = 0; // semitones that it has moved since
    };
    struct TPlayed // a tone and the note it had one spectrum ago
    {
        size_t m_uTone;
        int m_iNote, m_iNoteNow;
    };
    static constexpr long kConfirmed = -1, kSpectraToConfirm = 5;

    void OnSpectrum() override;
    void OnReset() override
    {
        m_Active.clear();
        m_NoteOns.clear();
    }
    void OnSoundEnds(int64_t llEnd) override;
    void OnWoundBack() override { m_NoteOns.clear(); }
    void OnBlock() override;
    void LoadCheck();
    void FindPlayed();
    void FindAlso(TBoundedList<int, 32> const& notes);
    void Continue(TActiveNote& note, TPlayed const& played);
    void End(TActiveNote const& note, int64_t llEnd);
    void Begin();
    int64_t OnsetOf(CHarmonicGroups::TGroup const& tone) const;
    bool WasOvertone(TActiveNote const& note) const;
    void Resume(TActiveNote& note) const;
    bool IsLeftOver(CHarmonicGroups::TGroup const& tone, int64_t llOnset) const;
    uint8_t Velocity(float fLevel) const;
    EChordResult Masked(EChordResult eResult) const { return m_bLastPassed ? kNoSignal : eResult; }

    bool m_bNoteOns = true, m_bNoteOffs = false, m_bPitchTracking = false;
    TBoundedList<TActiveNote, 2 * CHarmonicGroups::kMaxGroups> m_Active;
    TBoundedList<TPlayed, CHarmonicGroups::kMaxGroups> m_Played;
    TBoundedList<VXDSPEvent, 64> m_NoteOns; // the latest, as in the list of events

    // The chord check
    TShared<bool> m_bNextCheck{ false };
    bool m_bChecking = false;
    bool m_bLastPassed = true;          // the last chord may still sound: no mistakes are reported yet
    unsigned m_uExpected = 0;           // pitch classes as bits
    TBoundedList<int, 32> m_Overtones;  // notes of the chord that lie on harmonics of lower ones
    TBoundedList<int, 32> m_Neighbours; // wrong notes beside these
};
}
