/*
 * Boils a pitch track down to one root note, its cents and a verdict on whether the sound is
 * pitched. Notes are found first, the longest of the loud ones is measured against the raw
 * pitches, and separately the notes are compared with the confidence frames. Without a loud note
 * of some length the root is 60 with 0 cents.
 */
#include "analysis/pitch/PitchCorrection.h"
#include "analysis/pitch/PitchResults.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
struct TVoicedStatistics
{
    // The share of frames up to the last note that lie in notes, and the mean confidence of these
    float m_fShare = 0.0f, m_fConfidence = 0.0f;
};
} // namespace

// One iterator runs through the confidences for all notes, so both lists must be sorted by
// position. Frames after the last note count for neither side: 10 frames before a note, 30 in it
// and 20 behind it give 30 / 40 = 0.75.
static TVoicedStatistics MeasureVoiced(CPliantPitchEvents const& notes, CPliantPitchEvents const& confidences)
{
    double dSum = 0.0;
    int iInside = 0, iOutside = 0;
    auto event = confidences.begin();
    for (CPliantPitchEvent const* pNote : notes) {
        for (; event != confidences.end() && (*event)->Position() < pNote->Position(); ++event)
            ++iOutside;
        for (; event != confidences.end() && (*event)->Position() < pNote->End(); ++event) {
            ++iInside;
            dSum += double((*event)->Value());
        }
    }
    if (iInside == 0)
        return {};
    return { float(iInside) / float(iInside + iOutside), float(dSum / double(iInside)) };
}

// The nearest semitone to the frames of a note, and the distance in cents
static std::pair<int, float> MeasureNote(CPliantPitchEvent const& note, CPliantPitchEvents const& pitches)
{
    const int iNote = int(note.Value() + 0.5f);
    double dSum = 0.0;
    int iCount = 0;
    for (CPliantPitchEvent const* p : pitches)
        if (const float f = p->Value() - float(iNote);
            p->Position() >= note.Position() && p->Position() < note.End() && std::abs(f) <= 1.0f) {
            dSum += double(f);
            ++iCount;
        }
    const float fCents = iCount > 0 ? float(100.0 * dSum / double(iCount)) : 0.0f;
    // The mean can lie past the middle to the next semitone. A note of 60.4 whose frames average
    // 60.6 gives 60 cents above 60, which becomes 61 with -40 cents.
    const int iShift = int(std::lround(fCents / 100.0f));
    return { iNote + iShift, fCents - 100.0f * float(iShift) };
}

int VXDSPAKFAnalysisServiceAnalyzeRootNote(CPliantPitchEvents* pPitch, CPliantPitchEvents* pConfidence,
                                           CPliantPitchEvents* pLevels, CTransients* pOnsets, bool bRhythmic,
                                           int* piRootNote, float* pfCents, bool* pbPitched, float* pfVoicedShare,
                                           float* pfConfidence, float fFs)
{
    CPliantPitchEvents notes = FindNotes(*pPitch, *pConfidence, *pLevels, fFs, pOnsets);
    const CPliantPitchEvents loud = LoudNotes(notes, *pLevels);
    const auto longest = std::max_element(loud.begin(), loud.end(),
                                          [](auto const* a, auto const* b) { return a->Length() < b->Length(); });
    const std::pair<int, float> root =
        longest != loud.end() && (*longest)->Length() > 0 ? MeasureNote(**longest, *pPitch) : std::pair(60, 0.0f);
    const TVoicedStatistics voiced = MeasureVoiced(notes, *pConfidence);
    // The notes end here, so root must already hold plain numbers.
    DeleteEvents(notes);

    const auto [iNote, fCents] = root;
    const bool bUsual = iNote >= 37 && iNote <= 90 && !bRhythmic;
    // A low root needs more proof: note 38 with a share of 0.5 passes the limit of 0.2, but a
    // confidence of 0.7 still makes it unpitched.
    const bool bLowAndUnsure = iNote <= 39 && voiced.m_fShare < 0.55f && voiced.m_fConfidence < 0.8f;
    *piRootNote = iNote;
    *pfCents = fCents;
    *pfVoicedShare = voiced.m_fShare;
    *pfConfidence = voiced.m_fConfidence;
    *pbPitched = voiced.m_fShare >= (bUsual ? 0.2f : 0.4f) && !bLowAndUnsure;
    return 1;
}
}
