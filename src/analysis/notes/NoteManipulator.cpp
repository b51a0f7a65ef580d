/*
 * Keeps the notes of a region and the pitch, confidence and energy frames that they are measured
 * on, and turns edits of notes into corrections of frames. Load copies the events of the file into
 * frames, and the notes come either from there or from Identify. Added notes pass through
 * JoinNotes, which sorts the list and looks for glides between new neighbours; edits put named
 * values into a note. Both then call Recalculate, as the corrections don't follow the notes by
 * themselves. The frames may be away for a while: an empty m_vFrames says so, and glides are then
 * marked to be looked for later.
 */
#include "analysis/notes/NoteManipulator.h"
#include "framework/Archiver.h"
#include <algorithm>
#include <cmath>
#include <exception>

inline namespace vxdsp {

using TConcrete = CPliantPitchEventConcrete;

CPliantManipulator* CPliantManipulator::Create(CPliantPitchEvents const* pEvents, long long llStart, long long llEnd,
                                               float fFs, CTransients const* pOnsets, bool bIdentify, int iNumber)
{
    return new CPliantManipulatorConcrete(pEvents, llStart, llEnd, fFs, pOnsets, bIdentify, iNumber);
}

CPliantManipulatorConcrete::CPliantManipulatorConcrete(CPliantPitchEvents const* pEvents, long long llStart,
                                                       long long llEnd, float fFs, CTransients const* pOnsets,
                                                       bool bIdentify, int)
    : m_fFs(fFs), m_llStart(llStart), m_llEnd(llEnd)
{
    // The onsets have to be there before Load, which marks them in the frames, and the frames
    // before Identify, which searches them.
    if (pOnsets)
        m_Onsets = *pOnsets;
    if (pEvents)
        Load(*pEvents, !bIdentify);
    if (bIdentify)
        Identify();
    // A snapshot of the first notes, which later edits don't touch. AnalyzeNote takes the end of a
    // note from it when the current list has none at that place.
    for (CPliantPitchEvent const* pNote : m_vNotes)
        m_vIdentifiedNotes.push_back(new TConcrete(pNote));
}

CPliantManipulatorConcrete::~CPliantManipulatorConcrete()
{
    DeleteEvents(m_vNotes);
    DeleteEvents(m_vIdentifiedNotes);
}

// ---- Frames

void CPliantManipulatorConcrete::Load(CPliantPitchEvents const& events, bool bNotes)
{
    // Samples on either side of the region whose events are kept too. For a region from 10000 to
    // 20000, an event at 24095 is taken and one at 24096 isn't. An event without a length at 5904
    // doesn't end behind the limit, so its position is compared as well.
    static constexpr long long kAround = 4096;
    const bool bAll = m_llStart == -1 && m_llEnd == -1;
    const auto IsInside = [&](CPliantPitchEvent const* p) {
        return bAll || (p->Position() < m_llEnd + kAround &&
                        (p->End() > m_llStart - kAround || p->Position() >= m_llStart - kAround));
    };
    std::vector<TConcrete> vFrameEvents;
    for (CPliantPitchEvent const* p : events)
        if (IsInside(p)) {
            // The constructor that takes a pointer leaves out the named values, which hold the
            // edits, so a note of the concrete type is copied as such.
            auto const* const pConcrete = dynamic_cast<TConcrete const*>(p);
            if (p->IsKind(CPliantPitchEvent::eKindPitch) || p->IsKind(CPliantPitchEvent::eKindConfidence) ||
                p->IsKind(CPliantPitchEvent::eKindEnergy)) // files of other versions have more kinds
                vFrameEvents.push_back(TConcrete(p));
            else if (bNotes && p->IsKind(CPliantPitchEvent::eKindNote))
                m_vNotes.push_back(pConcrete ? new TConcrete(*pConcrete) : new TConcrete(p));
        }
    // Sorted before pointers to the elements are taken below. From then on m_vFrameEvents must not
    // be sorted or grow, or the lists by kind would point to wrong events.
    std::stable_sort(vFrameEvents.begin(), vFrameEvents.end());

    // Copying and sorting are done by now, so a renderer waits only for the exchange. The lock is
    // held to the end, through Recalculate too, and the mutex can't be locked twice by one thread.
    const std::lock_guard lock(m_Mutex);
    m_vFrameEvents = std::move(vFrameEvents);
    for (CPliantPitchEvents* pList : { &m_vPitch, &m_vConfidence, &m_vEnergy })
        pList->clear();
    for (TConcrete& event : m_vFrameEvents)
        DataForKind(event.Kind()).push_back(&event);
    CPliantPitchEvents all;
    for (TConcrete& event : m_vFrameEvents)
        all.push_back(&event);
    m_vFrames = NoteFrames(all, m_Onsets);
    // Starts each frame with the neutral values of TRendered: offset 0, gain 1 and no note.
    m_vRendered = std::vector<TRendered>(m_vFrames.size());
    for (size_t u = 0; u < m_vFrames.size(); ++u)
        m_vRendered[u].m_llPosition = m_vFrames[u].m_llPosition;
    SortNotes();
    // Marks other than 0 and 1 are those that LookForGlide leaves while there are no frames: 2 or
    // -1. They are settled now if the second note begins within the frames; otherwise the mark
    // stays for a later Load.
    for (size_t u = 0; u + 1 < m_vNotes.size() && !m_vFrames.empty(); ++u)
        if (long long llSlur = 0; m_vNotes[u]->Int64ValueForKey(kKey_PN_HasSlur, llSlur) && llSlur != 0 &&
                                  llSlur != 1 && m_vNotes[u + 1]->Position() >= m_vFrames.front().m_llPosition &&
                                  m_vNotes[u + 1]->Position() <= m_vFrames.back().m_llPosition)
            LookForGlide(*m_vNotes[u], *m_vNotes[u + 1]);
    Recalculate();
}

void CPliantManipulatorConcrete::InitWithRange(CPliantPitchEvents const* pEvents, long long llStart, long long llEnd)
{
    const bool bAll = llStart == -1 && llEnd == -1;
    // A range that is empty, reversed or has just one end at -1 is ignored, and the old frames
    // stay.
    if (!pEvents || (!bAll && (llStart < 0 || llEnd <= llStart)))
        return;
    m_llStart = llStart;
    m_llEnd = llEnd;
    Load(*pEvents, false);
}

void CPliantManipulatorConcrete::JettisonPitchData()
{
    const std::lock_guard lock(m_Mutex);
    // These lists point into m_vFrameEvents, so they have to be emptied along with it.
    for (CPliantPitchEvents* pList : { &m_vPitch, &m_vConfidence, &m_vEnergy })
        pList->clear();
    m_vFrameEvents = {};
    m_vFrames = {};
    m_vRendered = {};
}

void CPliantManipulatorConcrete::RestorePitchData(CPliantPitchEvents const* pEvents)
{
    // Does nothing while there are frames, so it may be called repeatedly. The range is the one
    // set last.
    if (pEvents && m_vFrames.empty())
        Load(*pEvents, false);
}

// Gives the list itself, not a copy. Iterators into the notes come from here and become invalid
// when notes are added or deleted. A kind without a list of its own gets the pitch list.
CPliantPitchEvents& CPliantManipulatorConcrete::DataForKind(CPliantPitchEvent::eEventKinds eKind)
{
    switch (eKind) {
    case CPliantPitchEvent::eKindNote: return m_vNotes;
    case CPliantPitchEvent::eKindConfidence: return m_vConfidence;
    case CPliantPitchEvent::eKindEnergy: return m_vEnergy;
    default: return m_vPitch;
    }
}

// ---- Notes

void CPliantManipulatorConcrete::SortNotes()
{
    std::stable_sort(m_vNotes.begin(), m_vNotes.end(), TConcrete::ComparePosition);
}

// Without frames nothing can be searched, and the old notes stay. With frames, a search that finds
// nothing empties the list.
void CPliantManipulatorConcrete::Identify()
{
    CPliantPitchEvents notes;
    Identifier().IdentifyNotes(notes);
    if (ReplaceNotes(notes))
        return;
    DeleteEvents(notes);
    if (!m_vFrames.empty()) { // the frames were searched, and hold no notes
        DeleteEvents(m_vNotes);
        Recalculate();
    }
}

void CPliantManipulatorConcrete::IdentifyNotes(float fGracePeriod, float fSearchInterval, float fSearchStep,
                                               float fConfidence, bool)
{
    // Starts from the chosen settings so that the least note length and the grace interval keep
    // their values. They must be stored before Identify, because Identifier reads them from there.
    CNoteIdentifier::TSettings settings = CNoteIdentifier::ChosenSettings();
    settings.m_fGracePeriod = fGracePeriod;
    settings.m_fSearchInterval = fSearchInterval;
    settings.m_fSearchStep = fSearchStep;
    settings.m_fConfidenceThreshold = fConfidence;
    CNoteIdentifier::ChooseSettings(settings);
    Identify();
}

// Looks for a glide between notes that have just become neighbours. While there are no frames, a glide that leads into
// the second note is kept, and looked for when the frames are back.
void CPliantManipulatorConcrete::LookForGlide(CPliantPitchEvent& first, CPliantPitchEvent const& second) const
{
    if (!m_vFrames.empty())
        return Identifier().CheckForSlur(first, second);
    long long llStop = 0;
    const bool bLeads = NoteHasSlur(&first) && first.Int64ValueForKey(kKey_PN_SlurStop, llStop) &&
                        llStop >= second.Position() && llStop < second.End();
    // Both marks make Load look again. Until then 2 counts as a slur and -1 doesn't. With a second
    // note from 1000 to 2000, a glide that stops at 1200 gives 2, and one that stops at 2000 gives
    // -1.
    first.SetValueForKey(kKey_PN_HasSlur, bLeads ? 2LL : -1LL);
}

// Looks for the glides into and out of notes that have been added
void CPliantManipulatorConcrete::JoinNotes(CPliantPitchEvents added)
{
    SortNotes();
    // Sorted by address, not by position, just for the binary search. The copy is the function's
    // own, so the caller's order stays.
    std::sort(added.begin(), added.end());
    const auto isNew = [&](CPliantPitchEvent* p) { return std::binary_search(added.begin(), added.end(), p); };
    for (size_t u = 0; u + 1 < m_vNotes.size(); ++u)
        if (isNew(m_vNotes[u]) || isNew(m_vNotes[u + 1]))
            LookForGlide(*m_vNotes[u], *m_vNotes[u + 1]);
    Recalculate();
}

// Takes over the notes that overlap the frames and have a length, and removes them from the
// caller's list. The rest stay there and still belong to the caller.
bool CPliantManipulatorConcrete::InsertNotes(CPliantPitchEvents& notes)
{
    const auto Fits = [&](CPliantPitchEvent const* p) {
        return !m_vFrames.empty() && p->Length() > 0 && p->Position() <= m_vFrames.back().m_llPosition &&
               p->End() > m_vFrames.front().m_llPosition;
    };
    const auto rest = std::stable_partition(notes.begin(), notes.end(), Fits);
    if (rest == notes.begin())
        return false;
    const CPliantPitchEvents added(notes.begin(), rest);
    notes.erase(notes.begin(), rest);
    m_vNotes.insert(m_vNotes.end(), added.begin(), added.end());
    JoinNotes(added);
    return true;
}

bool CPliantManipulatorConcrete::ReplaceNotes(CPliantPitchEvents& notes)
{
    // The old notes are set aside first, so that glides are looked for among the new ones alone.
    // They are deleted only once the new ones are in, and come back if none fits.
    CPliantPitchEvents old = std::exchange(m_vNotes, {});
    if (!InsertNotes(notes)) {
        m_vNotes = std::move(old);
        return false;
    }
    DeleteEvents(old);
    return true;
}

// The end doesn't belong to a note: one at 100 with a length of 50 covers 100 to 149, and one
// without a length covers nothing. Where notes overlap, the first in the list wins.
CPliantPitchEvent* CPliantManipulatorConcrete::NoteAt(CPliantPitchEvents const& notes, long long llPosition) const
{
    const auto note = std::find_if(notes.begin(), notes.end(), [=](CPliantPitchEvent const* p) {
        return p->Position() <= llPosition && llPosition < p->End();
    });
    return note == notes.end() ? nullptr : *note;
}

bool CPliantManipulatorConcrete::InsertNoteAt(long long llPosition, long long llLength)
{
    const auto behind = std::find_if(m_vNotes.begin(), m_vNotes.end(),
                                     [=](CPliantPitchEvent const* p) { return p->Position() >= llPosition; });
    CPliantPitchEvent const* const pBefore = behind == m_vNotes.begin() ? nullptr : *(behind - 1);
    // Pitch and offset are borrowed from the note before, or 0 without one, until AnalyzeNote
    // measures them.
    CPliantPitchEvent* const pNote = CPliantPitchEvent::CreateNote(
        llPosition, llLength, pBefore ? pBefore->Value() : 0.0f, pBefore ? pBefore->Offset() : 0.0f);
    m_vNotes.insert(behind, pNote);
    JoinNotes({ pNote });
    return true;
}

bool CPliantManipulatorConcrete::DeleteNoteAt(long long llPosition)
{
    // Only the exact start of a note counts here, not a position inside it.
    iterator note = std::find_if(m_vNotes.begin(), m_vNotes.end(),
                                 [=](CPliantPitchEvent const* p) { return p->Position() == llPosition; });
    return note != m_vNotes.end() && DeleteNoteAt(note);
}

bool CPliantManipulatorConcrete::DeleteNoteAt(iterator& note)
{
    delete *note;
    note = m_vNotes.erase(note);
    if (note != m_vNotes.begin()) {
        // The glide led into the deleted note. With this 0, LookForGlide sets -1 if there are no
        // frames, so the new pair is looked at later.
        note[-1]->SetValueForKey(kKey_PN_HasSlur, 0LL); // there may be no note behind it
        if (note != m_vNotes.end())
            LookForGlide(*note[-1], **note);
    }
    Recalculate();
    return true;
}

std::vector<char> CPliantManipulatorConcrete::DataOfNote(iterator note) const
{
    CArchiver archive(1);
    // The cast relies on every note in the list being a TConcrete.
    static_cast<TConcrete const*>(*note)->Encode(archive);
    std::vector<char> vData;
    archive.CreateData(vData);
    return vData;
}

bool CPliantManipulatorConcrete::InsertNoteFromData(std::vector<char> const& vData)
{
    std::vector<char> v = vData;
    CUnArchiver archive(v);
    std::unique_ptr<TConcrete> pNote;
    try {
        pNote = std::make_unique<TConcrete>(archive);
    } catch (const std::exception&) { // damaged
    }
    if (!pNote || !pNote->IsKind(CPliantPitchEvent::eKindNote))
        return false;
    // The list gets the pointer before it is released, so the note isn't lost if push_back throws.
    // This also works without frames, as JoinNotes then only marks the glides.
    m_vNotes.push_back(pNote.get());
    JoinNotes({ pNote.release() });
    return true;
}

CPliantPitchEvents* CPliantManipulatorConcrete::VectorWithNotes() const
{
    auto* const pCopies = new CPliantPitchEvents;
    for (CPliantPitchEvent const* pNote : m_vNotes)
        pCopies->push_back(new TConcrete(pNote));
    return pCopies;
}

bool CPliantManipulatorConcrete::AnalyzeNote(CPliantPitchEvent* pNote)
{
    auto* const pNew = dynamic_cast<TConcrete*>(pNote);
    if (!pNew || !pNew->IsKind(CPliantPitchEvent::eKindNote))
        return false;
    // A note without a length takes the rest of the one that it was put into
    long long llEnd = pNew->End();
    TConcrete* pCut = nullptr;
    if (pNew->Length() == 0) {
        // Never finds the new note itself, since that has no length yet. For a note from 1000 to
        // 5000 and a new one at 3000, the old one is cut to 2000 samples and the new one gets the
        // other 2000.
        pCut = static_cast<TConcrete*>(NoteAt(m_vNotes, pNew->Position()));
        CPliantPitchEvent const* const pAround = pCut ? pCut : NoteAt(m_vIdentifiedNotes, pNew->Position());
        if (!pAround)
            return false;
        llEnd = pAround->End();
    }
    // Nothing has been changed up to here, so both notes are as they were if there are no frames.
    const TNoteFrames frames = FramesOf(m_vFrames, pNew->Position(), llEnd + 1);
    if (frames.empty())
        return false;
    double dSum = 0.0;
    for (TNoteFrame const& frame : frames)
        dSum += double(frame.m_fPitch);
    if (pCut)
        pCut->SetDuration(pNew->Position() - pCut->Position());
    pNew->SetDuration(llEnd - pNew->Position());
    pNew->SetValue(float(dSum / double(frames.size())));
    pNew->SetOffset(0.0f);
    // Passes over notes that lie wholly inside the new one. For a new note from 1000 to 3000, one
    // from 1500 to 2500 is skipped and one from 2500 to 4000 is taken.
    const auto next = std::find_if(m_vNotes.begin(), m_vNotes.end(), [=](CPliantPitchEvent const* p) {
        return p != pNew && p->Position() > pNew->Position() && p->End() > pNew->End(); // the new note may reach into p
    });
    if (next != m_vNotes.end())
        Identifier().CheckForSlur(*pNew, **next);
    const auto before = std::find_if(m_vNotes.rbegin(), m_vNotes.rend(), [=](CPliantPitchEvent const* p) {
        return p != pNew && p->Position() <= pNew->Position();
    });
    const bool bInList = std::find(m_vNotes.begin(), m_vNotes.end(), pNote) != m_vNotes.end(); // false: only measured
    if (bInList && before != m_vNotes.rend()) // the note before may have led to another one
        Identifier().CheckForSlur(**before, *pNew);
    Recalculate();
    return true;
}

// ---- Without a pitch

static constexpr float kOnlyAnEnd = -1.0f; // strength of a transient that begins nothing

void CPliantManipulatorConcrete::ConvertTransientsToEvents(CTransients const& transients, CPliantPitchEvents& out)
{
    for (size_t u = 0; u < transients.size(); ++u) {
        const long long llStart = transients[u].m_llPosition;
        const long long llEnd = u + 1 < transients.size() ? transients[u + 1].m_llPosition : llStart;
        if (transients[u].m_fStrength == kOnlyAnEnd)
            continue;
        // Lasts to the next transient, even one that begins nothing. The last one, and one at the
        // same position as its successor, get a length of 1, as a length of 0 would cover nothing.
        out.push_back(CPliantPitchEvent::CreateNote(llStart, std::max(llEnd - llStart, 1LL), -1.0f, 0.0f));
        out.back()->SetValueForKey(kKey_PN_NonTonal, 1.0f);
    }
}

void CPliantManipulatorConcrete::IdentifyNonTonalEvents(CPliantPitchEvents& out) const
{
    CTransients outside = m_Onsets;
    std::erase_if(outside, [&](CTransient const& t) { return NoteAt(m_vNotes, t.m_llPosition) != nullptr; });
    // Starts of notes serve as ends for what sounds before them. With a note from 1000 to 2000 and
    // transients at 500 and 1500, the one at 1500 is dropped and the one at 500 lasts until 1000.
    for (CPliantPitchEvent const* pNote : m_vNotes)
        outside.push_back({ .m_llPosition = pNote->Position(), .m_fStrength = kOnlyAnEnd });
    outside.SortByPos();
    if (!m_Onsets.empty())
        ConvertTransientsToEvents(outside, out);
}

// ---- Edits

void CPliantManipulatorConcrete::Edit(iterator note, std::string_view sKey, float fValue)
{
    (*note)->SetValueForKey(sKey, fValue);
    Recalculate();
}

void CPliantManipulatorConcrete::SetTranspose(float fSemitones, iterator note)
{
    m_fTranspose = fSemitones;
    (*note)->SetValueForKey(kKey_PN_StretchByTranspose, std::exp2(fSemitones / 12.0f));
    // Comes last because Edit recalculates, and the stretch has to be set by then. It is a ratio:
    // 12 semitones give 2, -12 give 0.5.
    Edit(note, kKey_PN_Transpose, fSemitones);
}

void CPliantManipulatorConcrete::SetTranspose(float fSemitones)
{
    m_fTranspose = fSemitones;
    for (CPliantPitchEvent* pNote : m_vNotes) {
        pNote->SetValueForKey(kKey_PN_StretchByTranspose, std::exp2(fSemitones / 12.0f));
        pNote->SetValueForKey(kKey_PN_Transpose, fSemitones);
    }
    // Once for all notes, rather than by Edit for each of them.
    Recalculate();
}

void CPliantManipulatorConcrete::SetDrift(float fSemitones, iterator note, int iWhich)
{
    if (iWhich == 0 || iWhich == 1)
        Edit(note, iWhich == 0 ? kKey_PN_DriftFront : kKey_PN_DriftBack, fSemitones);
}

// ---- Questions

bool CPliantManipulatorConcrete::NoteHasSlur(CPliantPitchEvent const* pNote) const
{
    long long llSlur = 0;
    // Marks 1 and 2 are slurs; 0, -1 and a missing value aren't.
    return pNote && pNote->Int64ValueForKey(kKey_PN_HasSlur, llSlur) && llSlur > 0;
}

bool CPliantManipulatorConcrete::IsPitched(iterator note) const
{
    long long llNonTonal;
    // The presence of the value decides, not its number.
    return !(*note)->Int64ValueForKey(kKey_PN_NonTonal, llNonTonal);
}

// Averages the dB values of the frames that are at most 20 dB below the loudest, so that pauses
// and fading ends don't count. Frames of -10, -20 and -60 dB give -15.
float CPliantManipulatorConcrete::EnergyForRangeOfNote(iterator note) const
{
    static constexpr float kLoud = 20.0f, kUnknown = -100.0f;
    const TNoteFrames frames = FramesOf(m_vFrames, (*note)->Position(), (*note)->End());
    float fLoudest = -1e6f, fSum = 0.0f;
    for (TNoteFrame const& frame : frames)
        fLoudest = std::max(fLoudest, frame.m_fEnergy);
    int iLoud = 0;
    for (TNoteFrame const& frame : frames)
        if (frame.m_fEnergy >= fLoudest - kLoud) {
            fSum += frame.m_fEnergy;
            ++iLoud;
        }
    // Frames can exist without energy events; their level then says nothing, and the answer is
    // that it isn't known.
    return iLoud > 0 && !m_vEnergy.empty() ? fSum / float(iLoud) : kUnknown;
}
}
