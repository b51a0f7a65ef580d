#include "analysis/notes/NoteFinderMatch.h"
#include <iterator>
#include <numeric>
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

template <class T> static bool HasNote(T const& events, int iNote)
{
    return std::any_of(events.begin(), events.end(), [=](VXDSPEvent const& e) { return e.m_u8Data1 == iNote; });
}

void CNoteFinderMatch::OnReset()
{
    m_afLevels.fill(-70.0f);
    m_uLevel = 0;
    m_llGroup = m_llOnset = -1;
    m_bOnset = false;
    for (TEvents* p : { &m_Candidates, &m_Matched, &m_Extra })
        p->clear();
}

void CNoteFinderMatch::OnSpectrum()
{
    if (!SetLocalAprioriEvents(BirthTime()))
        return;
    ReportMatches();
    FindExtraNotes();
}

bool CNoteFinderMatch::IsLoudEnough(float fLevel, float fBelowMean)
{
    m_afLevels[m_uLevel] = fLevel;
    m_uLevel = (m_uLevel + 1) % m_afLevels.size();
    const float fMean = std::accumulate(m_afLevels.begin(), m_afLevels.end(), 0.0f) / float(m_afLevels.size());
    return fLevel + fBelowMean > fMean;
}

// Half the distance from the current chord to the one before (-1) or behind it (1), so that an onset belongs to only
// one of them; at least an eighth of a second. References nearer than that belong to the same chord, which is spread.
int64_t CNoteFinderMatch::HalfWayTo(int iDirection) const
{
    VXDSPEvents const& references = References();
    const auto distance = [&, llPosition = references[m_uLocalFirst].m_llPosition](size_t u) {
        return std::abs(references[u].m_llPosition - llPosition);
    };
    size_t u = m_uLocalFirst;
    while (u < references.size() && distance(u) < m_llQuarterSecond / 2)
        u += size_t(iDirection);
    return u < references.size() ? std::max(distance(u), m_llQuarterSecond) / 2 : INT64_MAX;
}

// Looks for the onset of the current chord. False: there is none, but the chord needs one.
bool CNoteFinderMatch::FindOnset()
{
    VXDSPEvent const& first = m_Local.front();
    if (first.m_llPosition != m_llGroup) {
        m_llGroup = first.m_llPosition;
        m_bOnset = false;
    }
    if (!m_bOnset || m_llOnset < first.m_llPosition) { // a nearer one may still come
        CTransient const* const p =
            FindTransient(first.m_llPosition, std::min(Window(first.m_llPreWindow), HalfWayTo(-1)),
                          std::min(Window(first.m_llPostWindow), HalfWayTo(1)), StrengthFor(first));
        if (!m_bOnset || (p && p->m_fStrength > 0.25f * m_fStrength)) { // weaker ones come from the beating of chords
            m_bOnset = p;
            m_llOnset = p ? p->m_llPosition : first.m_llPosition;
            m_fStrength = p ? p->m_fStrength : 0.0f;
        }
    }
    return m_bOnset || !(first.m_u32Flags & (VXDSPEvent::kNeedsOnset | VXDSPEvent::kUnchecked));
}

bool CNoteFinderMatch::IsWindowBehind(int64_t llOnset) const
{
    return BirthTime() >= llOnset + int64_t(0.35f * float(GetAnalysisSpan()));
}

// Right behind an onset, earlier notes still fill the spectrum, so a wrong note may pass for a repeated one. A later
// look would miss short notes.
bool CNoteFinderMatch::IsPlayed(VXDSPEvent const& reference, int64_t& llOnset)
{
    const bool bLenient = reference.m_u32Flags & (VXDSPEvent::kFastChange | VXDSPEvent::kLenient);
    const float fHz = m_Groups.NoteFrequency(reference.m_u8Data1);
    CHarmonicGroups::TLoudest loudest;
    if (!m_Groups.IsAt(fHz, false, bLenient, loudest) && !m_Groups.IsAt(fHz, true, bLenient, loudest))
        return false;
    llOnset = loudest.m_llOnset;
    return !HasNote(m_Matched, reference.m_u8Data1) && IsLoudEnough(loudest.m_fLevel, 20.0f);
}

void CNoteFinderMatch::ReportMatches()
{
    if (!m_Local.empty() && !FindOnset())
        return;
    const int64_t llNow = BirthTime();
    const bool bUnchecked = !m_Local.empty() && (m_Local.front().m_u32Flags & VXDSPEvent::kUnchecked);
    for (VXDSPEvent const& reference : m_Local) {
        int64_t llOnset = -1;
        if (bUnchecked ? HasNote(m_Matched, reference.m_u8Data1) : !IsPlayed(reference, llOnset))
            continue;
        VXDSPEvent event = reference;
        event.m_llPosition = llNow;
        const auto distance = [&](int64_t ll) { return std::abs(ll - reference.m_llPosition); };
        if (llOnset >= 0 && distance(llOnset) < distance(llNow))
            event.m_llPosition = llOnset;
        if (m_bOnset)
            event.m_llPosition = m_llOnset;
        event.m_u32Flags |= VXDSPEvent::kMatched;
        m_Matched.push_back(reference);
        AddEvent(event);
    }
    m_Matched.erase_if([&](VXDSPEvent const& matched) {
        return std::none_of(m_Local.begin(), m_Local.end(), [&](VXDSPEvent const& e) {
            return e.m_u8Data1 == matched.m_u8Data1 && e.m_llPosition == matched.m_llPosition;
        });
    });
}

// A note is judged once, when it has just become old enough
void CNoteFinderMatch::FindExtraNotes()
{
    static constexpr int kLowest = 40;
    m_Groups.Find(true);
    m_Groups.Track();
    unsigned uPitchClasses = 0;
    for (CHarmonicGroups::TGroup const& tone : m_Groups.Tones()) {
        const int iNote = m_Groups.Note(tone.m_fHz) - tone.m_iNoteChange;
        if (iNote < kLowest || iNote > 127)
            continue;
        uPitchClasses |= 1u << iNote % 12;
        if (!HasNote(m_Candidates, iNote) && tone.m_lAge <= m_Groups.m_lAgeThreshold + 1 &&
            IsLoudEnough(tone.m_fLevel, 12.0f))
            Judge(iNote, BirthTime() - kHop * tone.m_lAge);
    }
    ReportExtraNotes(uPitchClasses);
}

// Only notes with an onset count, and only once the references have begun
void CNoteFinderMatch::Judge(int iNote, int64_t llBegin)
{
    const int64_t llHalfSecond = 2 * m_llQuarterSecond;
    CTransient const* const pOnset = FindTransient(llBegin, llHalfSecond, llHalfSecond, 0.8f * m_fTransientStrength);
    if (!pOnset)
        return;
    VXDSPEvents const& references = References();
    const auto pLast = references.begin() + long(m_uLocalFirst) + 1;
    const auto now = std::find_if(std::reverse_iterator(pLast), references.rend(), [=, this](VXDSPEvent const& e) {
                         return e.m_llPosition + Window(e.m_llPreWindow) <= pOnset->m_llPosition;
                     }).base();
    if (now == references.begin())
        return;
    VXDSPEvent candidate;
    candidate.m_llPosition = pOnset->m_llPosition;
    candidate.m_llLength = VXDSPEvent::kNoWindow;
    candidate.m_u16Status = 0x100;
    candidate.m_u8Channel = candidate.m_u8Data2 = 255;
    candidate.m_u8Data1 = uint8_t(iNote);
    candidate.m_llPreWindow = candidate.m_llPostWindow = llHalfSecond;
    if (!IsExplained(iNote, pOnset->m_llPosition, size_t(now - references.begin()) - 1))
        candidate.m_u32Flags = VXDSPEvent::kExtraNote;
    m_Candidates.push_back(candidate);
}

// Whether a note is an octave or overtone of a reference: of one around that time, or of one of the last two seconds,
// which may still sound
bool CNoteFinderMatch::IsExplained(int iNote, int64_t llPosition, size_t uNow) const
{
    VXDSPEvents const& references = References();
    const auto explains = [&](VXDSPEvent const& e) {
        return e.m_u8Data1 % 12 == iNote % 12 ||
               CHarmonicGroups::MayBeOvertone(m_Groups.NoteFrequency(iNote), m_Groups.NoteFrequency(e.m_u8Data1));
    };
    for (size_t i = uNow; i < references.size(); ++i) {
        if (i > uNow && references[i].m_llPosition >= llPosition + Window(references[i].m_llPreWindow))
            break;
        if (explains(references[i]))
            return true;
    }
    for (size_t i = uNow; i-- > 0 && references[i].m_llPosition + 8 * m_llQuarterSecond > llPosition;)
        if (explains(references[i]))
            return true;
    return false;
}

// Overtones may show before their fundamental does
bool CNoteFinderMatch::MayBeOvertone(VXDSPEvent const& candidate) const
{
    return std::any_of(m_Candidates.begin(), m_Candidates.end(), [&](VXDSPEvent const& e) {
        return e.m_llPosition == candidate.m_llPosition &&
               CHarmonicGroups::MayBeOvertone(m_Groups.NoteFrequency(candidate.m_u8Data1),
                                              m_Groups.NoteFrequency(e.m_u8Data1));
    });
}

void CNoteFinderMatch::ReportExtraNotes(unsigned uPitchClasses)
{
    // Behind the last chord nothing is told any more
    const auto isKnown = [this, bLast = m_uLocalEnd == References().size()](VXDSPEvent const& e) {
        return bLast || IsWindowBehind(e.m_llPosition);
    };
    for (VXDSPEvent const& candidate : m_Candidates)
        if (candidate.m_u32Flags && isKnown(candidate) && !HasNote(m_Extra, candidate.m_u8Data1) &&
            !MayBeOvertone(candidate)) {
            m_Extra.push_back(candidate);
            AddEvent(candidate);
        }
    m_Candidates.erase_if([=](VXDSPEvent const& e) { return isKnown(e) && !(uPitchClasses & 1u << e.m_u8Data1 % 12); });
    m_Extra.erase_if([&](VXDSPEvent const& e) { return !HasNote(m_Candidates, e.m_u8Data1); });
}
}
