#pragma once
#include "analysis/notes/PitchChunk.h"
#include "analysis/notes/PitchEvent.h"
#include <functional>
#include <memory>

inline namespace vxdsp {

class CTransients;

// The results of an analysis: the chunks that a file may keep. Callers pass it empty; only missing chunks are added.
struct CAKFAnalysisResults
{
    CAKFAnalysisResults() = default;
    ~CAKFAnalysisResults();
    CAKFAnalysisResults(CAKFAnalysisResults const&) = delete;
    CAKFAnalysisResults& operator=(CAKFAnalysisResults const&) = delete;

    void Fill(CEAPitchChunk const& periods, CPliantPitchEvents const& events, float fReference);

    CChunkData* m_pPitchChunk = nullptr; // periods, see CEAPitchChunk
    CChunkData* m_pNoteChunk = nullptr;  // events, see CPliantPitchEvent
};

// One frame of a pitch analysis, however it was made
struct TAnalysedFrame
{
    long long m_llPosition; // samples
    float m_fPeriod;        // samples; below 0: the pitch model's guess where there is no pitch; 0: nothing
    float m_fClarity;       // 0 to 1; -1: the pitch model found no pitch
    float m_fLevel;         // dB
};

// The events of frames (three for each: pitch, clarity, level) and of the notes in them. The reference is note 69.
CPliantPitchEvents MakeFrameEvents(std::vector<TAnalysedFrame> const& vFrames, float fFs, float fReference);
CPliantPitchEvents FindNotes(CPliantPitchEvents const& frameEvents, float fFs, CTransients const* pOnsets);
CPliantPitchEvents FindNotes(CPliantPitchEvents const& pitches, CPliantPitchEvents const& confidences,
                             CPliantPitchEvents const& levels, float fFs, CTransients const* pOnsets);
// The notes without those far softer than the loudest, such as the hum of a room. Both lists share the events, which
// still belong to the first.
CPliantPitchEvents LoudNotes(CPliantPitchEvents const& notes, CPliantPitchEvents const& levels);

// Shows how far the analysis of a file is
class CAnalysisIndicator
{
public:
    CAnalysisIndicator(CFileRef const& file, bool bShown);
    ~CAnalysisIndicator();
    CAnalysisIndicator(CAnalysisIndicator const&) = delete;
    CAnalysisIndicator& operator=(CAnalysisIndicator const&) = delete;
    void Say(char const* pWhat) const;
    bool Show(float fShare) const; // true: the user has cancelled it

private:
    unsigned long m_uID;
};

// The results of a pitch analysis that a file keeps: reads them, and adds those of a new analysis
class CPitchFile
{
public:
    using TProgress = std::function<bool(CFileRef const&, float)>; // true: stop

    // A reference of 0 asks for no notes
    CPitchFile(CFileRef const& file, float fReference, std::initializer_list<unsigned> versions);

    // Fills the results with the stored chunks; true when none is missing
    bool Reuse(CAKFAnalysisResults* pResults) const;
    // Makes both chunks, keeps them in the file if that is asked for, and fills the results. False: not written.
    bool Complete(CEAPitchChunk const& periods, std::vector<TAnalysedFrame> const& vFrames, float fFs,
                  CTransients const* pOnsets, bool bWrite, CAKFAnalysisResults* pResults) const;

private:
    CFileRef const& m_File;
    float m_fReference;
    std::unique_ptr<CEAPitchChunk> m_pPeriods; // stored in the file, if their version is one of those asked for
    bool m_bHasNotes;
};
}
