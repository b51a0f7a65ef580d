#pragma once

inline namespace vxdsp {

// The note of a recorded sound: the last one that a tuner shows before its first pause. 60 is the middle C. fReference:
// frequency of A, 400 to 500 Hz; others have no effect. False: no note.
extern "C" bool VXDSPFindNoteAndDetune(float const* pSound, long lFrames, int* piNote, float* pfCents, float fFs,
                                       float fReference);
extern "C" bool VXDSPFindNote(float const* pSound, long lFrames, int* piNote, int* piCents, float fFs,
                              float fReference);

// The note of a buffer that should hold just one, moved by octaves into the range from iLowest to iHighest; 36 is the
// middle C here. pbConstant: notes were found in more than four fifths of the buffer. Answers 1, or 0 when there is no
// note or another thread has set pbCancelled; the note is 60 then.
extern "C" int VXDSPServiceAnalyzeConstantPitchForAudioBuffer(bool* pbCancelled, float const* pSound,
                                                              long long llFrames, int* piNote, bool* pbConstant,
                                                              int iLowest, int iHighest, float fFs);
}
