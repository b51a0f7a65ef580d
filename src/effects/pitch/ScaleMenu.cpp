/*
 * Turns a value of the scale menu into the set of its notes, by way of a scale or of a chord with
 * added intervals.
 */
#include "effects/pitch/ScaleMenu.h"
#include <algorithm>
#include <iterator>

inline namespace vxdsp {

CMySet<int> NotesOfScale(int iValue, int iRoot)
{
    auto const* const pEnd = std::end(kScaleMenu);
    auto const* p = std::find_if(std::begin(kScaleMenu), pEnd, [=](auto const& e) { return e.m_iValue == iValue; });
    // A value that isn't in the menu counts as the user's notes.
    if (p == pEnd || iValue == kUserNotes)
        return CScaleHeavy().ToKeyNrSet();
    if (p->m_Scale != 0)
        return CScaleHeavy(iRoot, p->m_Scale).ToKeyNrSet();
    CChordHeavy chord(CChordHeavy::DefaultWrapIntvl);
    chord.SetRootKeyNr(iRoot);
    if (p->m_Chord != 0)
        chord.SetBasicChord(p->m_Chord);
    for (int i : p->m_aIntervals) // unused ones are 0, the root
        chord.AddIntvlInCompingRange(i);
    return chord.KeyNrSet();
}
}
