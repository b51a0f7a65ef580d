/*
 * Moves the notes of a recording to one pitch, or to its octaves or fifths, and renders the result
 * at the original length. The pitch analysis yields a chunk of periods and a chunk of notes. The
 * notes become an editable set in which each gets a transposition, and Render plays the source
 * through the elastic audio engine with these edits and the periods. The overloads at the end
 * differ in whether a file or the samples are analysed.
 */
#include "analysis/noteedit/PitchFlattening.h"
#include "analysis/notes/NoteManipulator.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/stretch/FileData.h"
#include "analysis/stretch/PliantData.h"
#include "analysis/stretch/WarpMarkerProviders.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Analysis and conversion must use the same reference, or note values and fPitch would lie on
// different scales.
static constexpr float kReference = 440.0f;

// The distance from a note to its new pitch
static float SemitonesTo(float fPitch, float fNote, ePitchLockMode eMode)
{
    const float fAway = fPitch - fNote;
    // Shifts the distance by whole octaves into the range from fLowest to below fLowest + 12. With
    // -6, a distance of 7 becomes -5.
    const auto withinOctave = [=](float fLowest) { return fAway - 12.0f * std::floor((fAway - fLowest) / 12.0f); };
    if (eMode == kLockOctave)
        return withinOctave(-6.0f);
    if (eMode != kLockOctaveAndFifth)
        return fAway;
    // Distances from 3.5 up aim at the fifth instead, 5 semitones below the octave's target. For
    // pitch 60 and note 64, -4 becomes 8 and then 3: the note goes to 67, the fifth above 60.
    // Results lie from -2.5 to below 4.5.
    const float f = withinOctave(-2.5f); // rather up than down
    return f < 3.5f ? f : f - 5.0f;
}

namespace {
// The recording in its own time, with the edits of its notes
struct TEditedNotes final : WarpMarkerProvider_Dummy
{
    explicit TEditedNotes(CPliantManipulator& edits) : m_Edits(edits) {}
    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override
    {
        pRange->pManipulator = &m_Edits;
        return WarpMarkerProvider_Dummy::FillRangesForPosition(pRange, dPosition, bReverse);
    }
    CPliantManipulator& m_Edits;
};
} // namespace

static void ReadAll(CAudioDataProvider& source, std::vector<std::vector<float>>& vSound)
{
    std::vector<float*> vpSound;
    for (auto& v : vSound)
        vpSound.push_back(v.data());
    source.read(vpSound.data(), unsigned(vSound.size()), 0, source.numFrames());
}

static void Render(CAudioDataProvider& source, CPliantManipulator& edits, CChunkData& periods,
                   std::vector<std::vector<float>>& vSound)
{
    static constexpr size_t kBlock = 1024;
    const double dFs = source.samplerate();
    void* pPeriods = CElasticAudio::CreatePliantDataFromPitchChunk(periods, 0, float(dFs));
    // This and the map are declared before the engine, which holds plain pointers to both, so that
    // they are destroyed after it.
    const std::unique_ptr<tEAPliantData> pOwned(static_cast<tEAPliantData*>(pPeriods));
    TEditedNotes map(edits);
    const auto pEngine =
        CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch, true, int(vSound.size()), int(kBlock));
    pEngine->SetSamplerate(dFs);
    pEngine->SetAudioDataProvider(&source);
    pEngine->SetWarpMarkerProvider(&map);
    pEngine->SetEAPliantDataAndFileToRegionOffset(pPeriods, 0);
    pEngine->reset();
    std::vector<float*> vpBlock(vSound.size());
    // Time isn't stretched, so the output frame is also the position in the source. The last block
    // may be shorter.
    for (size_t uDone = 0, n; uDone < vSound[0].size(); uDone += n) {
        n = std::min(kBlock, vSound[0].size() - uDone);
        std::transform(vSound.begin(), vSound.end(), vpBlock.begin(), [=](auto& v) { return v.data() + uDone; });
        pEngine->renderStretchedLoop(double(uDone), unsigned(n), vpBlock.data());
    }
}

// The last sample becomes 0. Sound no longer than the fade is left alone.
static void FadeOut(std::vector<float>& v, size_t uFade)
{
    for (size_t i = 0; v.size() > uFade && i < uFade; ++i)
        v[v.size() - 1 - i] *= float(i) / float(uFade);
}

// Without pFile the samples of pSource are analysed. vSound gets the source's channels and length;
// after false its contents are not a result.
bool PliantPitchOffLineProcess(CFileRef* pFile, CAudioDataProvider* pSource, float fPitch, ePitchLockMode eMode,
                               std::vector<std::vector<float>>& vSound)
{
    if (!pSource || !pSource->numChannels())
        return false;
    const float fFs = float(pSource->samplerate());
    vSound.assign(pSource->numChannels(), std::vector<float>(pSource->numFrames()));

    CAKFAnalysisResults results;
    CPliantPitchEvents events;
    bool bCancelled = false, bFailed = false;
    if (pFile) {
        VXDSPServiceAnalyzePitchForFile(bCancelled, *pFile, false, &results, nullptr, false, false, nullptr, 0.0f,
                                        kReference);
    } else {
        // vSound serves as a scratch buffer for the analysis, which gets the first channel; Render
        // writes over it later.
        ReadAll(*pSource, vSound);
        VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, vSound[0].data(), (long long)(vSound[0].size()), &events,
                                               false, nullptr, &results, fFs, kReference);
        DeleteEvents(events);
    }
    if (!results.m_pPitchChunk || !results.m_pNoteChunk)
        return false;
    const std::unique_ptr<CPliantPitchEvents> pFrames(
        CPliantPitchEventConcrete::ConvertChunkToVector(*results.m_pNoteChunk, kReference, bFailed));
    if (!pFrames)
        return false;
    CPliantManipulatorConcrete edits(pFrames.get(), -1, -1, fFs, nullptr, true);
    // The vector holds plain pointers, so its events are freed by hand; edits must not need them
    // after its construction.
    DeleteEvents(*pFrames);

    CPliantPitchEvents notes = edits.TakeNotes();
    // The transposition is relative to the note's own pitch, so each note needs its own.
    for (CPliantPitchEvent* pNote : notes)
        pNote->SetValueForKey(kKey_PN_Transpose, SemitonesTo(fPitch, pNote->Value(), eMode));
    const bool bNotes = edits.ReplaceNotes(notes);
    DeleteEvents(notes); // the notes that weren't taken over
    if (!bNotes)
        return false;
    Render(*pSource, edits, *results.m_pPitchChunk, vSound);
    for (auto& v : vSound)
        FadeOut(v, size_t(0.003f * fFs));
    return true;
}

bool PliantPitchOffLineProcess(CAudioDataProvider& source, float fPitch, ePitchLockMode eMode,
                               std::vector<std::vector<float>>& vSound)
{
    return PliantPitchOffLineProcess(nullptr, &source, fPitch, eMode, vSound);
}

bool PliantPitchOffLineProcess(CFileRef& file, float fPitch, ePitchLockMode eMode,
                               std::vector<std::vector<float>>& vSound)
{
    const auto pSound = std::make_shared<FileData>();
    const FileDataUserInfo request{ .bLoadAlways = true };
    return pSound->ReadFromFile(file, &request) == 0 &&
           PliantPitchOffLineProcess(&file, pSound.get(), fPitch, eMode, vSound);
}
}
