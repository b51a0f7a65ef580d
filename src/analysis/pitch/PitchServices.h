#pragma once
#include "analysis/pitch/PitchResults.h"

inline namespace vxdsp {

// The pitch and the notes of a recording of one voice, by a pitch model, 100 frames a second. The reference is the
// frequency of note 69. False: nothing to analyse, cancelled, or a chunk could not be written.
// Every onset that isn't weak begins a new note. Without onsets, repeated notes of one pitch become one. With all that
// VXDSPTransientService finds, a bowed note falls into dozens, because vibrato has transients, too.

// For a file: gives back the chunks stored in it, unless bForce asks for a new analysis. Null onsets: those stored in
// the file. fnProgress answers whether to stop. The number behind it has no meaning.
extern "C" bool VXDSPServiceAnalyzePitchForFile(bool& bCancelled, CFileRef const& file, bool bForce,
                                                CAKFAnalysisResults* pResults, CTransients* pOnsets, bool bWriteChunks,
                                                bool bShowProgress, CPitchFile::TProgress const& fnProgress, float,
                                                float fReference);
// For a mono buffer: events of the frames, unless bDeleteFrameEvents drops them, and, with onsets, of the notes. They
// belong to the caller.
extern "C" bool VXDSPServiceAnalyzePitchForAudioBuffer(bool& bCancelled, float const* pSound, long long llFrames,
                                                       CPliantPitchEvents* pEvents, bool bDeleteFrameEvents,
                                                       CTransients* pOnsets, CAKFAnalysisResults* pResults, float fFs,
                                                       float fReference);
// The same, but a flag that is already set counts, too; another thread may set it
bool AnalyzePitchOfBuffer(bool const& bCancelled, float const* pSound, long long llFrames, CPliantPitchEvents* pEvents,
                          bool bDeleteFrameEvents, CTransients* pOnsets, CAKFAnalysisResults* pResults, float fFs,
                          float fReference);
}
