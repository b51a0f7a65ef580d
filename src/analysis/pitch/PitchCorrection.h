#pragma once
#include "analysis/notes/PitchEvent.h"

class CTransients;

// What the pitch analysis of a sample says, made into one pitch for every frame. All answer 1.

// Takes the events of frames as VXDSPServiceAnalyzePitchForAudioBuffer makes them, one of each kind for every frame,
// and writes the corrected pitches into the pitch events: no octave errors, nothing between notes, no gaps. The cancel
// flag may be set by another thread.
extern "C" int VXDSPAKFAnalysisServicePitchErrorCorrection(bool* pbCancelled, CPliantPitchEvents* pPitch,
                                                           CPliantPitchEvents* pConfidence, CPliantPitchEvents* pLevels,
                                                           CTransients* pOnsets, float fFs);

// The note of a sample, from its longest one, and how far it is from that in cents. Rhythmic material has to be more
// clearly voiced to count as pitched.
extern "C" int VXDSPAKFAnalysisServiceAnalyzeRootNote(CPliantPitchEvents* pPitch, CPliantPitchEvents* pConfidence,
                                                      CPliantPitchEvents* pLevels, CTransients* pOnsets, bool bRhythmic,
                                                      int* piRootNote, float* pfCents, bool* pbPitched,
                                                      float* pfVoicedShare, float* pfConfidence, float fFs);

// The same for tracks: semitones, doubt from 0 to 1, and dB by frame. The notes are those found in it.
struct TCorrectedPitch
{
    std::vector<float> m_vPitch;
    int m_iNote = 60;
    bool m_bPitched = false;
};
TCorrectedPitch pitchTrackErrorCorrection(std::vector<float> const& vPitch, std::vector<float> const& vUnreliable,
                                          std::vector<float> const& vLevels, CTransients const& onsets, long lHop,
                                          CPliantPitchEvents const& notes, float fFs, bool const& bCancelled);
