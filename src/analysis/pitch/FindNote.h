#pragma once

// The note of a recorded sound, as a tuner shows it: the first one that it holds. 60 is the middle C. The reference, of
// the A, counts from 400 to 500 Hz. False: no note.
extern "C" bool VXDSPFindNoteAndDetune(float const* pSound, long lFrames, int* piNote, float* pfCents, float fFs,
                                       float fReference);
extern "C" bool VXDSPFindNote(float const* pSound, long lFrames, int* piNote, int* piCents, float fFs,
                              float fReference);

// The note of a buffer that should hold just one, moved by octaves into a range, and whether it is there for more than
// four fifths of the time. These notes count 36 for the middle C. Answers 1, or 0 when there is none or the flag was
// set by another thread; the note is 60 then.
extern "C" int VXDSPServiceAnalyzeConstantPitchForAudioBuffer(bool* pbCancelled, float const* pSound,
                                                              long long llFrames, int* piNote, bool* pbConstant,
                                                              int iLowest, int iHighest, float fFs);
