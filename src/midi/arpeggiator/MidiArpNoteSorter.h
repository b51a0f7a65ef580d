#pragma once
#include "midi/arpeggiator/ArpNotes.h"
#include <span>

inline namespace vxdsp {

// Lays the collected notes out in the order in which they are to be played, over several octaves
class CMidiArpNoteSorter
{
public:
    // The first of four variations of each order
    enum EOrder : int { kUp = 0, kDown = 4, kUpDown = 8, kOutsideIn = 12, kRandom = 16, kAsPlayed = 20 };
    struct TSettings
    {
        int m_iOrder = kUp, m_iOctaves = 1;
        bool m_bInversions = false; // instead of octaves
        bool operator==(TSettings const&) const = default;
    };
    using TOrdered = TBoundedList<CArpMidiNote, 8 * kMaxArpNotes + 8>; // four octaves, up and down

    void SetSettings(TSettings const& settings);
    void UpdateNotes(TArpNotes const& notes);
    void SetCustomNoteOrder(TArpOrder const& order, bool bAtOnce);   // otherwise with the next hand; empty: none
    bool Update(bool bRestart);                                      // true: the order is a new one
    TArpOrder const& GetCustomNoteOrder() const { return m_Custom; } // in use
    TOrdered const& GetOrdered() const { return m_Ordered; }         // without chord steps
    bool HasChordSteps() const { return m_uChordSteps > 0; }

private:
    void Expand();
    void Arrange();
    void Fill(std::span<CArpMidiNote const> source, std::span<uint8_t const> pattern, bool bReverse,
              int iTranspose = 0);
    void FillOutsideIn(int iVariation);
    void FillAsPlayed(int iOrder);
    void Add(CArpMidiNote note, int iTranspose);

    TSettings m_Settings;
    TArpNotes m_AsPlayed, m_Sorted;
    size_t m_uChordSteps = 0; // chord steps that were entered between the notes
    TBoundedList<CArpMidiNote, 4 * kMaxArpNotes> m_Expanded;
    TOrdered m_Ordered;
    TArpOrder m_Custom, m_NextCustom;
    bool m_bChanged = true, m_bCustomWaits = false, m_bCustomAtOnce = false;
};
}
