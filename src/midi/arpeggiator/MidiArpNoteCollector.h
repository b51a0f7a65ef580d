#pragma once
#include "midi/arpeggiator/ArpNotes.h"
#include "platform/MidiEvent.h"

inline namespace vxdsp {

// Collects the notes to arpeggiate from the keys that are played. A hand begins with the first key after all were up;
// the latch decides what a new hand does to the notes that are there. Special keys enter rests, ties and chords between
// the notes, and so a rhythm.
class CMidiArpNoteCollector
{
public:
    using TEvent = CMidiEvent<ZeroExtension>;
    enum TLatchMode : int { kOff = 1, kReset, kTranspose, kGatedTranspose, kAdd, kAddTemporarily, kThrough };
    enum EStepKey : int { kRestKey = 200, kTieKey, kChordKey }; // no keyboard has them
    struct TChanges
    {
        bool m_bRestart, m_bNotes, m_bGroove, m_bTranspose;
    };

    void Reset();
    void SetLatchMode(TLatchMode e) { m_eWantedMode = e; } // from the next UpdateLists on
    void SetLatchAllowed(bool bAllowed);
    // True: the key's own note isn't to be heard. bTake is the answer for notes that are collected.
    bool HandleNoteOn(TEvent const& event, bool bTake);
    void HandleNoteOff(TEvent const& event);
    // Adds a step after those that are there, in every mode of the latch; without a latch nothing happens
    void AddStep(CArpMidiNote::EMarker eStep, int iVelocity);
    void DeleteLast();                           // of the steps that only the latch holds
    void RemoveReleasedNotes(int iChannel = -1); // -1: of all channels
    TChanges UpdateLists();                      // before the lists are read

    TArpNotes const& GetCollected() const { return m_Collected; }
    TArpNotes const& GetNotes() const { return m_Notes; }
    TArpSteps const& GetGroove() const { return m_Groove; }
    bool IsGateOpen() const { return m_bGateOpen; }
    int GetTranspose() const { return m_iTranspose; }

    static void MakeNotes(TArpNotes const& collected, TArpNotes& notes); // chord steps stay in it
    static void MakeGroove(TArpNotes const& collected, TArpSteps& groove);
    static void MakeOrder(TArpNotes const& notes, TArpOrder& order); // none for one note, or for too many

private:
    enum EState { kCollecting, kTransposing, kPassingThrough };

    void ApplyMode();
    void BeginHand(int iKey);
    void Collect(CArpMidiNote note);
    void Changed() { m_bNotesChanged = m_bGrooveChanged = true; }

    TArpNotes m_Held, m_Collected, m_Notes;
    TArpSteps m_Groove;
    TLatchMode m_eMode = TLatchMode(0), m_eWantedMode = kReset;
    EState m_eState = kCollecting;
    int32_t m_i32Arrival = 1;
    int m_iTranspose = 0, m_iReportedTranspose = 0;
    bool m_bRemoveOnRelease = false, m_bLatchAllowed = true, m_bGateOpen = false;
    bool m_bGrooveChanged = false, m_bNotesChanged = false, m_bRestart = false, m_bTransposeChanged = false;
};
}
