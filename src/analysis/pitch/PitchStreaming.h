#pragma once
#include "analysis/pitch/PitchResults.h"

inline namespace vxdsp {

class CTransients;

// The pitch and the notes of sound that comes in pieces, by autocorrelation. Prepare a handle, feed it mono sound, ask
// for results between the pieces if you like, finalize, read the events, destroy. All answer false for no handle.

// createResults: chunks for a file, see GetResults. discardRawEvents: only notes become events. keepLastNote: the last
// note of intermediate results waits for more sound; otherwise each call tells everything again.
extern "C" void* VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Prepare(float fFs, float fReference, bool bCreateResults,
                                                                      bool bDiscardRawEvents, bool bKeepLastNote);
extern "C" bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Process(void* pHandle, float const* pSound,
                                                                     unsigned long long ullFrames);
extern "C" bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_IntermediateResults(void* pHandle,
                                                                                 bool bCorrectOctaveJumps,
                                                                                 CTransients* pOnsets);
extern "C" bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_ComputeResults(void* pHandle, bool bCorrectOctaveJumps,
                                                                            CTransients* pOnsets, bool bFinal);
extern "C" bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Finalize(void* pHandle, bool bCorrectOctaveJumps,
                                                                      CTransients* pOnsets);
// The events and results belong to the handle
extern "C" CPliantPitchEvents* VXDSPAKFAnalysisServiceAnalyzePitchStreaming_GetEventList(void* pHandle);
CAKFAnalysisResults* VXDSPAKFAnalysisServiceAnalyzePitchStreaming_GetResults(void* pHandle);
extern "C" bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Destroy(void* pHandle);

// The pitch of a whole file as text, one frequency a line, below 0 where it is only a guess; also written to the
// standard output. Windows of three lengths are analysed. Chunks are made as by VXDSPServiceAnalyzePitchForFile; when
// they come from the file, there is no text. A sample rate of 0 is the file's own.
bool VXDSPAKFAnalysisServiceAnalyzePitchForFileAndWriteToCSV(bool& bCancelled, CFileRef const& file,
                                                             std::string sCSVPath, float fFs, float fReference,
                                                             bool bForce, CAKFAnalysisResults* pResults,
                                                             bool bWriteChunks, bool bShowProgress,
                                                             CPitchFile::TProgress const& fnProgress,
                                                             CTransients* pOnsets);
}
