#pragma once
#include "analysis/notes/PitchChunk.h"

// What engines for one voice know of the region that they play. The owner makes it with
// CElasticAudio::CreatePliantDataFromPitchChunk, and keeps it longer than any engine that has it.
struct tEAPliantData
{
    std::unique_ptr<CEAPitchChunk> pPitchChunk;
    // Where periods begin, in frames, between both ends of the region. Negative where there is no pitch.
    std::vector<double> vMarks;
};

// The mark that follows dMark, for a sound of uFrames frames
double NextPeriodMark(EAPitchProvider const& pitch, double dMark, unsigned uFrames, float fFs);
