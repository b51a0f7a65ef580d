#pragma once
#include <vector>

inline namespace vxdsp {

class CAudioDataProvider;
class CFileRef;

// The pitches to which notes are moved
enum ePitchLockMode : int {
    kLockPitch,          // all to one pitch
    kLockOctave,         // to the nearest octave of it
    kLockOctaveAndFifth, // or of the fifth above it
};

// Plays a recording of one voice so that every note has a given pitch in semitones; 69 is 440 Hz. Glides, vibrato and
// time stay. Answers a buffer for each channel; false: no notes, or an unreadable file. Takes as long as an analysis of
// pitch, unless the file keeps one. Throws std::bad_alloc.
bool PliantPitchOffLineProcess(CFileRef& file, float fPitch, ePitchLockMode eMode,
                               std::vector<std::vector<float>>& vSound);
bool PliantPitchOffLineProcess(CAudioDataProvider& source, float fPitch, ePitchLockMode eMode,
                               std::vector<std::vector<float>>& vSound);
// pSource: the sound of the file. pFile null: there is no file, and pSource itself is analysed.
bool PliantPitchOffLineProcess(CFileRef* pFile, CAudioDataProvider* pSource, float fPitch, ePitchLockMode eMode,
                               std::vector<std::vector<float>>& vSound);
}
