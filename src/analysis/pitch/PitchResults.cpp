/*
 * Turns analysed frames into pitch events and notes, and keeps both as chunks in the sound file
 * and in a results object. CPitchFile first looks for usable chunks in the file; Reuse hands them
 * on and tells whether they suffice. If they do not, Complete makes events from new frames, finds
 * the notes, writes the chunks and passes them to the results. Chunks already in the results are
 * kept, and a reference pitch of 0 or less means that no notes are wanted.
 */
#include "analysis/pitch/PitchResults.h"
#include "analysis/notes/NoteIdentifier.h"
#include "analysis/transients/TransientService.h"
#include "platform/AudioChunks.h"
#include "platform/AudioContainer.h"
#include "platform/Bundles.h"
#include "platform/Collections.h"
#include "platform/FileRef.h"
#include "platform/Forever.h"
#include "platform/Progress.h"
#include <algorithm>
#include <cmath>
#include <functional>

inline namespace vxdsp {

// The bytes and the chunk are separate allocations, and the bytes must come from new[]. TChunk
// uses this as its deleter, so a chunk is freed on any way out until it is released.
static void Delete(CChunkData* pChunk)
{
    if (pChunk)
        delete[] pChunk->data;
    delete pChunk;
}
using TChunk = std::unique_ptr<CChunkData, void (*)(CChunkData*)>;

CAKFAnalysisResults::~CAKFAnalysisResults()
{
    Delete(m_pPitchChunk);
    Delete(m_pNoteChunk);
}

static TChunk ChunkOf(CEAPitchChunk const& periods)
{
    TChunk pChunk(new CChunkData, Delete);
    periods.PutDataIntoChunkData(*pChunk);
    return pChunk;
}

static TChunk ChunkOf(CPliantPitchEvents const& events, float fReference)
{
    return { CPliantPitchEventConcrete::ConvertVectorToChunk(events, fReference), Delete };
}

// Fills only what is still empty, so a chunk that is already there is neither replaced nor leaked.
// After release() the results own the chunk, and their destructor frees it.
void CAKFAnalysisResults::Fill(CEAPitchChunk const& periods, CPliantPitchEvents const& events, float fReference)
{
    if (!m_pPitchChunk)
        m_pPitchChunk = ChunkOf(periods).release();
    if (!m_pNoteChunk)
        m_pNoteChunk = ChunkOf(events, fReference).release();
}

// ---- Progress

CAnalysisIndicator::CAnalysisIndicator(CFileRef const& file, bool bShown) : m_uID(kVXProgressIndicatorEmptyID)
{
    // Without an indicator the ID stays the empty one, which the other methods then pass on.
    if (!bShown)
        return;
    const KolxRef<__KolxString> pName = KolxAdopt(file.CopyFileName());
    char const* const pTitle = KolxStringUTF8(VXLocalizedKolxString("Analyzing: %@"));
    m_uID = VXAcquireProgressIndicator(KolxAdopt(KolxStringFormat(pTitle, pName.Get())).Get(), 3);
    Say("Pitch Analysis");
}

CAnalysisIndicator::~CAnalysisIndicator() { VXReleaseProgressIndicator(m_uID); }

void CAnalysisIndicator::Say(char const* pWhat) const
{
    VXSetProgressIndicatorInfoText(m_uID, VXLocalizedKolxString(pWhat));
}

bool CAnalysisIndicator::Show(float fShare) const { return VXSetProgressIndicatorValue(m_uID, fShare, 0.01f) == 1; }

// ---- Events

CPliantPitchEvents MakeFrameEvents(std::vector<TAnalysedFrame> const& vFrames, float fFs, float fReference)
{
    // The events are allocated here and belong to the caller, who frees them with DeleteEvents as
    // Complete does.
    CPliantPitchEvents events;
    events.reserve(3 * vFrames.size());
    for (TAnalysedFrame const& frame : vFrames) {
        const double dHz = double(fFs) / double(frame.m_fPeriod);
        // A period of 100 samples at 44100 Hz is 441 Hz, which is note 69.04 for a reference of
        // 440 Hz. Frames without a period get note 0, so the frequency computed from a period of 0
        // is not used.
        const float fNote = frame.m_fPeriod > 0.0f ? float(12.0 * std::log2(dHz / double(fReference)) + 69.0) : 0.0f;
        const auto Add = [&](CPliantPitchEvent::eEventKinds eKind, float fValue) {
            events.push_back(new CPliantPitchEventConcrete(frame.m_llPosition, 0, eKind, fValue));
        };
        Add(CPliantPitchEvent::eKindPitch, fNote);
        Add(CPliantPitchEvent::eKindConfidence, frame.m_fClarity);
        Add(CPliantPitchEvent::eKindEnergy, frame.m_fLevel);
    }
    return events;
}

CPliantPitchEvents FindNotes(CPliantPitchEvents const& frameEvents, float fFs, CTransients const* pOnsets)
{
    // Stands in for missing onsets, so that the code below can work with a reference in both
    // cases.
    static const TForever<CTransients> s_None;
    CPliantPitchEvents notes;
    CTransients const& onsets = pOnsets ? *pOnsets : *s_None;
    const std::vector<TNoteFrame> vFrames = NoteFrames(frameEvents, onsets);
    CNoteIdentifier(vFrames, fFs, onsets, CNoteIdentifier::ChosenSettings()).IdentifyNotes(notes);
    return notes;
}

CPliantPitchEvents FindNotes(CPliantPitchEvents const& pitches, CPliantPitchEvents const& confidences,
                             CPliantPitchEvents const& levels, float fFs, CTransients const* pOnsets)
{
    // Only the pointers are gathered; the events stay with the caller's lists.
    CPliantPitchEvents all = pitches;
    all.insert(all.end(), confidences.begin(), confidences.end());
    all.insert(all.end(), levels.begin(), levels.end());
    return FindNotes(all, fFs, pOnsets);
}

// The level that a note exceeds for a quarter of its time: its neighbours reach into its first and last frames
static float LevelOf(CPliantPitchEvent const& note, CPliantPitchEvents const& levels)
{
    std::vector<float> v;
    for (CPliantPitchEvent const* p : levels)
        if (p->Position() >= note.Position() && p->Position() < note.End())
            v.push_back(p->Value());
    // A note without any level frame ranks far below real levels, so LoudNotes drops it as soon as
    // another note has one.
    if (v.empty())
        return -1e6f;
    const auto quarter = v.begin() + long(v.size() / 4);
    // Sorted from loud to soft, eight frames give index 2, the third loudest.
    std::nth_element(v.begin(), quarter, v.end(), std::greater<>());
    return *quarter;
}

CPliantPitchEvents LoudNotes(CPliantPitchEvents const& notes, CPliantPitchEvents const& levels)
{
    static constexpr float kSoft = 36.0f; // dB below the loudest
    std::vector<float> vLevels;
    for (CPliantPitchEvent const* pNote : notes)
        vLevels.push_back(LevelOf(*pNote, levels));
    const auto loudest = std::max_element(vLevels.begin(), vLevels.end());
    CPliantPitchEvents loud;
    // With the loudest note at -10 dB, those down to -46 dB stay. For an empty list loudest is the
    // end iterator, but the loop that reads it does not run. The result shares its events with
    // notes.
    for (size_t u = 0; u < notes.size(); ++u)
        if (vLevels[u] >= *loudest - kSoft)
            loud.push_back(notes[u]);
    return loud;
}

// ---- Files

CPitchFile::CPitchFile(CFileRef const& file, float fReference, std::initializer_list<unsigned> versions)
    : m_File(file), m_fReference(fReference), m_pPeriods(CEAPitchChunk::CreateFromFile(file)),
      m_bHasNotes(CPliantPitchEventConcrete::VerifyChunkInFile(file, fReference))
{
    // Periods of a version that the caller does not list count as absent, which makes Reuse ask
    // for a new analysis.
    if (m_pPeriods && std::find(versions.begin(), versions.end(), m_pPeriods->Version()) == versions.end())
        m_pPeriods.reset();
}

bool CPitchFile::Reuse(CAKFAnalysisResults* pResults) const
{
    if (pResults && m_pPeriods && !pResults->m_pPitchChunk)
        pResults->m_pPitchChunk = ChunkOf(*m_pPeriods).release();
    if (pResults && m_bHasNotes && !pResults->m_pNoteChunk) {
        TChunk pChunk(new CChunkData{ .identifier = FourCC("EAPN") }, Delete);
        // Released only after a successful read; otherwise the deleter frees the chunk and the
        // notes stay missing.
        if (CPliantPitchEventConcrete::ChunkFromFile(*pChunk, m_File))
            pResults->m_pNoteChunk = pChunk.release();
    }
    // With results it matters what they hold now, even if it was there before the call. Without
    // them the file alone decides.
    if (pResults)
        return pResults->m_pPitchChunk && (pResults->m_pNoteChunk || m_fReference <= 0.0f);
    return m_pPeriods && (m_bHasNotes || m_fReference <= 0.0f);
}

bool CPitchFile::Complete(CEAPitchChunk const& periods, std::vector<TAnalysedFrame> const& vFrames, float fFs,
                          CTransients const* pOnsets, bool bWrite, CAKFAnalysisResults* pResults) const
{
    TChunk pPeriods = ChunkOf(periods), pNotes(nullptr, Delete);
    if (m_fReference > 0.0f) {
        // The onsets of the file are read only if the caller has none. They are a local of this
        // block because FindNotes gets their address.
        const CTransients stored = pOnsets ? CTransients() : VXDSPTransientServiceReadTransientsFromFileChunk(m_File);
        CPliantPitchEvents events = MakeFrameEvents(vFrames, fFs, m_fReference);
        const CPliantPitchEvents notes = FindNotes(events, fFs, pOnsets ? pOnsets : &stored);
        // The notes follow the frame events in one chunk. The list then holds both kinds, so
        // DeleteEvents frees the notes too, which is possible only once the chunk is made.
        events.insert(events.end(), notes.begin(), notes.end());
        pNotes = ChunkOf(events, m_fReference);
        DeleteEvents(events);
    }
    const auto Write = [&](TChunk const& pChunk, char const* pName) {
        // A chunk that was not made counts as written, so an analysis without notes can succeed.
        return !pChunk || CFileUtilAddData(m_File, *pChunk, pName, 0, nullptr) == 0;
    };
    const bool bWritten = !bWrite || (Write(pPeriods, CEAPitchChunk::kName) &&
                                      Write(pNotes, CPliantPitchEventConcrete::pcPliantDataChunkExtension));
    // The results take the chunks only after writing, which still needs them, and get them even if
    // writing failed: the answer speaks of the file alone. What they do not take is freed on
    // return.
    if (pResults && !pResults->m_pPitchChunk)
        pResults->m_pPitchChunk = pPeriods.release();
    if (pResults && !pResults->m_pNoteChunk)
        pResults->m_pNoteChunk = pNotes.release();
    return bWritten;
}
}
