// What a performer is expected to play, and onsets near it
#include "analysis/notes/NoteFinderAlgo.h"
#include "platform/Forever.h"
#include "platform/Random.h"
#include <cmath>
#include <algorithm>

inline namespace vxdsp {

static constexpr uint32_t kWithLess = VXDSPEvent::kFastChange | VXDSPEvent::kLenient;

// The end of the chord that begins at uFirst
static size_t ChordEnd(VXDSPEvents const& events, size_t uFirst)
{
    size_t u = uFirst;
    while (u < events.size() && events[u].m_llPosition == events[uFirst].m_llPosition)
        ++u;
    return u;
}

// Compares index by index, so the same notes listed in another order count as different.
static bool SameNotes(VXDSPEvent const* a, VXDSPEvent const* b, size_t uCount)
{
    return std::equal(a, a + uCount, b, [](auto const& x, auto const& y) { return x.m_u8Data1 == y.m_u8Data1; });
}

// Limits the windows of the events, and flags what the matching must know of their neighbours
static void Annotate(VXDSPEvents& events, int64_t llFast, int64_t llLongestWindow)
{
    for (VXDSPEvent& event : events) {
        event.m_llPreWindow = std::min(event.m_llPreWindow, llLongestWindow);
        event.m_llPostWindow = std::min(event.m_llPostWindow, llLongestWindow);
    }
    for (size_t uFirst = 0, uEnd, uNext; uFirst < events.size(); uFirst = uEnd) {
        uEnd = ChordEnd(events, uFirst);
        VXDSPEvent* const pChord = &events[uFirst];
        const size_t uSize = uEnd - uFirst;
        // The note just before in the list has the same pitch class, as when 48 follows 60 (both 0
        // modulo 12), and may still sound, so pitch alone proves little.
        if (uFirst > 0 && pChord[0].m_u8Data1 % 12 == pChord[-1].m_u8Data1 % 12)
            pChord[0].m_u32Flags |= VXDSPEvent::kNeedsOnset;
        // Behind the last chord uEnd is the list's size and uNext equals it, so the size
        // comparison below fails before events[uEnd] is read.
        uNext = ChordEnd(events, uEnd);
        const bool bFast = uSize > 1 && uNext - uEnd == uSize &&
                           events[uEnd].m_llPosition < pChord[0].m_llPosition + llFast &&
                           !SameNotes(pChord, &events[uEnd], uSize);
        // Leniency is taken from the first note only and spread over the chord. The loop leaves
        // out the last note, so it never makes a single note need an onset.
        const uint32_t uShared = (pChord[0].m_u32Flags & kWithLess) | (bFast ? VXDSPEvent::kFastChange : 0u);
        for (size_t i = 0; i < uSize; ++i)
            pChord[i].m_u32Flags |= uShared | (i + 1 < uSize ? VXDSPEvent::kNeedsOnset : 0u);
    }
}

void CNoteFinderAlgo::SetAprioriEvents(VXDSPEvents const& events)
{
    if (&events != &m_References)
        m_References = events;
    PublishReferences();
    m_bBeginAnew = true;
}

void CNoteFinderAlgo::PublishReferences()
{
    // Annotate works on m_References itself, so the copy kept for this comparison holds the
    // annotated events. Publishing again without a change in between does nothing.
    if (m_References == m_LastPublished)
        return;
    Annotate(m_References, int64_t(0.33f * m_pProcData.m_fFs), m_llQuarterSecond);
    m_LastPublished = m_References;
    m_Published.Publish(std::make_unique<const VXDSPEvents>(m_References));
}

static const TForever<VXDSPEvents> kNone; // not static in the function, where the audio thread might create it

VXDSPEvents const& CNoteFinderAlgo::References() const
{
    VXDSPEvents const* const p = m_Published.Playing();
    return p ? *p : *kNone;
}

// About one note-on in three is picked for each kind of change, which is then drawn from -2 to 2
// and may be 0. At 48 kHz a step is 4800 frames, so a note moves by up to 9600.
VXDSPEvents CNoteFinderAlgo::CreateSimilarEvents(bool bKeepPitch, bool bKeepTiming) const
{
    const int64_t llStep = int64_t(0.1f * m_pProcData.m_fFs);
    const auto chance = [](uint32_t uOf) { return int((PlatformRandom32() >> 1) % uOf); };
    VXDSPEvents events = m_References;
    for (VXDSPEvent& event : events) {
        if (event.m_u16Status != 0x90)
            continue;
        if (!bKeepTiming && chance(3) == 0)
            event.m_llPosition += (chance(5) - 2) * llStep;
        if (!bKeepPitch && chance(3) == 0)
            event.m_u8Data1 = uint8_t(event.m_u8Data1 + chance(5) - 2);
    }
    return events;
}

// Returns false only when every reference is past; true with an empty m_Local means that the next
// chord is not due. m_uLocalFirst only moves forward here, so references must be in order of
// position.
bool CNoteFinderAlgo::SetLocalAprioriEvents(int64_t llPosition)
{
    VXDSPEvents const& events = References();
    m_Local.clear();
    while (m_uLocalFirst < events.size() &&
           events[m_uLocalFirst].m_llPosition + Window(events[m_uLocalFirst].m_llPostWindow) < llPosition)
        ++m_uLocalFirst;
    m_uLocalEnd = m_uLocalFirst;
    if (m_uLocalFirst == events.size())
        return false;
    // The window's end is excluded: with a reference at 1000 and a post window of 200, position
    // 1200 neither skips it above nor makes it due.
    const auto isDue = [&](VXDSPEvent const& e) {
        return e.m_llPosition == events[m_uLocalFirst].m_llPosition &&
               e.m_llPosition - Window(e.m_llPreWindow) <= llPosition &&
               e.m_llPosition + Window(e.m_llPostWindow) > llPosition;
    };
    while (m_uLocalEnd < events.size() && isDue(events[m_uLocalEnd]))
        m_Local.push_back(events[m_uLocalEnd++]);
    std::sort(m_Local.begin(), m_Local.end(), [](auto const& a, auto const& b) { return a.m_u8Data1 < b.m_u8Data1; });
    return true;
}

// Walks back from the newest transient and stops at the first one before the window, so
// m_Transients must be in order of position. Strength is tested on the nearest one only, not on
// others in the window.
CTransient const* CNoteFinderAlgo::FindTransient(int64_t llPosition, int64_t llBefore, int64_t llBehind,
                                                 float fStrength) const
{
    CTransient const* pNearest = nullptr;
    int64_t llNearest = INT64_MAX;
    for (auto p = m_Transients.rbegin(); p != m_Transients.rend() && p->m_llPosition >= llPosition - llBefore; ++p) {
        const int64_t llDistance = std::abs(p->m_llPosition - llPosition);
        if (p->m_llPosition < llPosition + llBehind && llDistance < llNearest) {
            pNearest = &*p;
            llNearest = llDistance;
        }
    }
    // The limit is truncated, so 1.5 is met by a strength of 1.
    return pNearest && pNearest->m_fStrength >= std::trunc(fStrength) ? pNearest : nullptr;
}

float CNoteFinderAlgo::StrengthFor(VXDSPEvent const& reference) const
{
    return reference.m_u32Flags & kWithLess ? 0.0f : 0.3f * m_fTransientStrength;
}

// Without a transient the event keeps its position and the result is false. References ask for
// less strength (a factor of 0.3, or none) than other notes (0.8).
bool CNoteFinderAlgo::ImproveNoteOnPositionByPossibleTransient(VXDSPEvent& event, bool bReference) const
{
    CTransient const* const p =
        FindTransient(event.m_llPosition, Window(event.m_llPreWindow), Window(event.m_llPostWindow),
                      bReference ? StrengthFor(event) : 0.8f * m_fTransientStrength);
    if (p)
        event.m_llPosition = p->m_llPosition;
    return p;
}
}
