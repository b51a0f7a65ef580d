#pragma once
#include "analysis/notes/NoteEvaluator.h"
#include "platform/Transients.h"

inline namespace vxdsp {

// Finds the notes in the analysis of a single voice. Every voiced stretch is searched for notes in narrow bands of
// pitch. The best ones stay, unless they glide or are unsure, and are extended until they meet.
class CNoteIdentifier
{
public:
    struct TSettings
    {
        float m_fGracePeriod = 0.1f;         // seconds that a note may leave its band
        float m_fSearchInterval = 1.0f;      // semitones: the width of a band
        float m_fSearchStep = 0.2f;          // semitones from band to band
        float m_fConfidenceThreshold = 0.5f; // the least of voiced frames and of notes
        float m_fMinNoteLength = 0.04f;      // seconds
        float m_fGraceInterval = 5.0f;       // semitones within which a note may leave its band
    };
    // The settings that the host has chosen for finding notes, in all files. Any thread.
    static TSettings ChosenSettings();
    static void ChooseSettings(TSettings const& settings);

    CNoteIdentifier(TNoteFrames frames, float fFs, CTransients const& onsets, TSettings const& settings)
        : m_Frames(frames), m_Onsets(onsets), m_Settings(settings), m_fFs(fFs)
    {}

    void IdentifyNotes(CPliantPitchEvents& out) const; // adds notes in order of position; they belong to the caller
    // Whether a note glides into the next one, and where
    void CheckForSlur(CPliantPitchEvent& first, CPliantPitchEvent const& second) const;

private:
    struct TStretch
    {
        long long m_llStart, m_llEnd;
    };
    struct TGlide;

    long long Frames(float fSeconds) const { return (long long)(fSeconds * m_fFs); }
    bool IsVoiced(TNoteFrame const& frame) const;

    // Candidates
    std::vector<TStretch> FindSegments(TNoteEvaluators& candidates) const;
    void SearchSegment(TNoteFrames segment, TNoteEvaluators& candidates) const;
    void SearchBand(TNoteFrames segment, float fPitch, TNoteEvaluators& candidates) const;
    bool IsAcceptable(CNoteEvaluator const& note) const;
    TNoteEvaluators ChooseByPlace(TNoteEvaluators& candidates) const;
    TNoteEvaluators ChooseOfGroups(TNoteEvaluators const& chosen) const;
    void OverlapCorrection(TNoteEvaluators& notes, bool bCheckSlurs) const;

    // Refinement
    std::vector<TStretch> FindVoicedRanges() const;
    void DropGlides(TNoteEvaluators& notes) const;
    void DropGlidesOfGroup(TNoteEvaluators& group) const;
    void DropUnsure(TNoteEvaluators& notes) const;
    void ExtendFirst(TNoteEvaluators& notes) const;
    void ExtendLast(TNoteEvaluators& notes) const;
    void CloseGap(CNoteEvaluator& first, CNoteEvaluator& second) const;
    bool IsTail(TStretch const& segment, CNoteEvaluator const& last) const;
    void FillUncovered(TNoteEvaluators& notes, std::vector<TStretch> const& segments) const;
    void AddPlainNote(TNoteEvaluators& notes, long long llStart, long long llEnd) const;
    void MatchNotesToTransients(TNoteEvaluators& notes) const;

    TNoteFrames m_Frames;
    CTransients const& m_Onsets;
    TSettings m_Settings;
    float m_fFs;
};

// Makes frames of these events. An onset is marked in the last frame before each transient that isn't weak.
std::vector<TNoteFrame> NoteFrames(CPliantPitchEvents const& events, CTransients const& onsets);
}
