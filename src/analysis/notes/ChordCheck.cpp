// Whether the expected chord was played
#include "analysis/notes/NoteFinderBlind.h"
#include <algorithm>

inline namespace vxdsp {

void CNoteFinderBlind::OnBlock()
{
    if (m_bNextCheck.Take())
        LoadCheck();
}

// Whether a note lies an octave, an octave and a fifth, or two octaves above: strong harmonics
static bool IsOvertone(int iNote, VXDSPEvent const& of)
{
    const int iAbove = iNote - of.m_u8Data1;
    return iAbove == 12 || iAbove == 19 || iAbove == 24;
}

void CNoteFinderBlind::LoadCheck()
{
    VXDSPEvents const& chord = References();
    const auto isOvertone = [&](int iNote) {
        return std::any_of(chord.begin(), chord.end(), [=](auto const& e) { return IsOvertone(iNote, e); });
    };
    const auto add = [](auto& notes, int iNote) {
        if (std::find(notes.begin(), notes.end(), iNote) == notes.end())
            notes.push_back(iNote);
    };
    m_uExpected = 0;
    m_Overtones.clear();
    m_Neighbours.clear();
    for (VXDSPEvent const& event : chord) {
        // One bit for each pitch class, so octaves fall together: 60, 64 and 67 set bits 0, 4 and
        // 7.
        m_uExpected |= 1u << event.m_u8Data1 % 12;
        // Expected notes that a lower chord note's harmonics could feign: in 48, 55, 60 only 60 is
        // added, as 48 + 12.
        if (isOvertone(event.m_u8Data1))
            add(m_Overtones, event.m_u8Data1);
    }
    for (int iNote : m_Overtones)
        for (int iBeside : { iNote - 2, iNote - 1, iNote + 1, iNote + 2 })
            if (!isOvertone(iBeside))
                add(m_Neighbours, iBeside);
    m_uLocalFirst = m_uLocalEnd = 0;
    m_bChecking = !chord.empty();
}

CNoteFinderBlind::EChordResult CNoteFinderBlind::ChordAnalysis()
{
    static constexpr float kWindow = 1.0f;    // seconds in which the notes of a chord come
    if (!m_bChecking || References().empty()) // an editor may have taken them away
        return kNothingToCheck;
    const auto forget = [this](auto&& which) {
        std::erase_if(m_Events, which);
        m_NoteOns.erase_if(which);
    };
    forget([](VXDSPEvent const& e) { return e.m_llLength == 1; }); // they were no notes
    if (m_Events.empty())
        return kNoSignal;
    const int64_t llOldest = m_pProcData.m_lPosition - GetNoteOnLatency() - int64_t(kWindow * m_pProcData.m_fFs) -
                             kHop * m_Groups.m_lAgeThreshold;
    // Notes that are too old no longer count, so a chord can't be gathered slowly, note by note.
    // Only when this empties the list is the last pass forgotten; the return above leaves it.
    forget([=](VXDSPEvent const& e) { return e.m_llPosition < llOldest; });
    if (m_Events.empty()) {
        m_bLastPassed = false;
        return kNoSignal;
    }
    // The first reference serves as the bass, so the chord must come with its lowest note first.
    const int iBass = References().front().m_u8Data1;
    unsigned uPlayed = 0;
    bool bBelow = false, bBass = false;
    for (VXDSPEvent const& event : m_Events) {
        uPlayed |= 1u << event.m_u8Data1 % 12;
        bBelow |= event.m_u8Data1 < iBass;
        bBass |= event.m_u8Data1 == iBass;
    }
    // Wrong notes count before absent ones. Above the bass any octave will do: for 48, 52, 55,
    // playing 48, 64, 67 passes, but an added 36 is wrong although its pitch class is expected.
    if (bBelow || (uPlayed & ~m_uExpected))
        return Masked(kWrong);
    if (!bBass || (m_uExpected & ~uPlayed))
        return Masked(kIncomplete);
    m_Active.clear();
    m_Tracker.Reset();
    // A chord passes once; later calls find nothing to check until LoadCheck runs again.
    m_bChecking = false;
    m_bLastPassed = true;
    return kPassed;
}
}
