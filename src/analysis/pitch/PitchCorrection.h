#pragma once
#include "analysis/notes/PitchEvent.h"

inline namespace vxdsp {

class CTransients;

// Makes the pitch analysis of a sample reliable: one pitch for every frame, and the note of the whole. Both services
// answer 1.

// Takes the events of frames as VXDSPServiceAnalyzePitchForAudioBuffer makes them, one of each kind for every frame,
// and writes the corrected pitches into the pitch events: without octave errors, stray pitches between notes or gaps.
// The cancel flag may be set by another thread.
extern "C" int VXDSPAKFAnalysisServicePitchErrorCorrection(bool* pbCancelled, CPliantPitchEvents* pPitch,
                                                           CPliantPitchEvents* pConfidence, CPliantPitchEvents* pLevels,
                                                           CTransients* pOnsets, float fFs);

// The note of a sample, measured in its longest note, and the deviation from it in cents. Rhythmic material has to be
// more clearly voiced to count as pitched.
extern "C" int VXDSPAKFAnalysisServiceAnalyzeRootNote(CPliantPitchEvents* pPitch, CPliantPitchEvents* pConfidence,
                                                      CPliantPitchEvents* pLevels, CTransients* pOnsets, bool bRhythmic,
                                                      int* piRootNote, float* pfCents, bool* pbPitched,
                                                      float* pfVoicedShare, float* pfConfidence, float fFs);

// The error correction for tracks with one value per frame: semitones, doubt (0: none, from 1 on: no pitch) and dB.
// notes: those found in the track.
struct TCorrectedPitch
{
    std::vector<float> m_vPitch;
    int m_iNote = 60;
    bool m_bPitched = false;
};
TCorrectedPitch pitchTrackErrorCorrection(std::vector<float> const& vPitch, std::vector<float> const& vUnreliable,
                                          std::vector<float> const& vLevels, CTransients const& onsets, long lHop,
                                          CPliantPitchEvents const& notes, float fFs, bool const& bCancelled);
}
