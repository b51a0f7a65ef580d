#pragma once
#include "quasar/audio/sources/granular/SampleReader.h"
#include <optional>
#include <vector>

namespace QuasarAudioLib2 {
class AudioFile;

// Frames from a place to the next hit, also round the loop's end. Infinite: there is none
double FramesToHit(const AudioFile& file, const SampleSeam& loop, double dPlace);
// The frame of the last hit up to a place. Minus infinity: there is none
double LastHit(const std::vector<int>& vHits, double dPlace);

// Places for a grain that begins while another one sounds, in frames of the sample
struct WavePlaces
{
    const AudioFile& m_File;
    const SampleSeam& m_Loop;
    double m_dHeard; // of the other grain, in the middle of the time that both sound
    double m_dPlace; // at which the new grain would begin
    double m_dAhead; // how far the new grain has come in that middle
    double m_dLast;  // at which it may begin at the latest
};

// The place at which the new grain continues the wave that is heard. Elsewhere the two would weaken each other, on each
// key in another way, and the ear would take their beats for the pitch. None: there is no such place, as in noise
std::optional<double> FindSameWave(const WavePlaces& places);
}
