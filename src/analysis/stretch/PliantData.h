#pragma once
#include "analysis/notes/PitchChunk.h"

inline namespace vxdsp {

// Pitch data of a recording, for engines that play one voice. The owner makes it with
// CElasticAudio::CreatePliantDataFromPitchChunk, and keeps it longer than any engine that has it.
struct tEAPliantData
{
    std::unique_ptr<CEAPitchChunk> pPitchChunk;
    // Where periods begin, in frames, from the recording's start to its end. Negative where there is no pitch.
    std::vector<double> vMarks;
};

// The mark that follows dMark, for a sound of uFrames frames
double NextPeriodMark(EAPitchProvider const& pitch, double dMark, unsigned uFrames, float fFs);
}
