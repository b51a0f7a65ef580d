#pragma once
#include "quasar/audio/sources/granular/SampleReader.h"
#include <optional>
#include <vector>

namespace QuasarAudioLib2 {
class AudioFile;

// From a place to the next hit, round the loop's end
double FramesToHit(const AudioFile& file, const SampleSeam& loop, double dPlace);
// The frame of the one before a place, or far below 0
double LastHit(const std::vector<int>& vHits, double dPlace);

// Where a grain is to begin, while another one sounds. In frames of the sample
struct WavePlaces
{
    const AudioFile& m_File;
    const SampleSeam& m_Loop;
    double m_dHeard; // where the other one is in the middle of the time that both sound
    double m_dPlace; // where the new one would begin
    double m_dAhead; // how far it has come in that middle
    double m_dLast;  // where it may begin at the latest
};

// Where it should begin to go on with the wave that is heard. Else the two weaken each other, on each key in another
// way, and the ear takes their beats for the pitch. None: there is no wave, as in noise
std::optional<double> FindSameWave(const WavePlaces& places);
}
