#pragma once
#include <functional>
#include <vector>

inline namespace vxdsp {

struct HVTimeMarker;

// The results of a pitch model for a recording, 100 a second
struct TPitchTrack
{
    std::vector<float> m_vHz;      // below 0: a guess where there is no pitch
    std::vector<float> m_vVoicing; // 1 voiced, -1 not, 0 undecided
    std::vector<float> m_vLevels;  // dB

    size_t Frames() const { return m_vHz.size(); }
    void Append(TPitchTrack const& other, size_t uFrom); // the other's frames from uFrom on
};

constexpr long kInferenceRate = 16000, kInferenceFrame = 1024, kInferenceHop = 160;

// Analyses a mono recording at 16 kHz. Frame k covers 1024 samples from sample 160 * k on. fnProgress gets
// the share that is done, from time to time, and answers whether to stop. If it does, or if the model fails, the track
// is empty.
TPitchTrack pitchInferenceFixedSequenceLength(std::vector<float> const& vSound,
                                              std::function<bool(float)> const& fnProgress);

// The same for hosts: answers the pitches, of one frame in uHop / 160, and appends voicing and levels to the lists. A
// job may consist of several chunks: the indicator shows all of it. uFrame, the bool and iSequencesPerChunk have no
// effect.
std::vector<float> pitchInferenceFixedSequenceLength(std::vector<float>& vSound, std::vector<float>& vVoicing,
                                                     std::vector<float>& vLevels, unsigned uFrame, unsigned uHop,
                                                     bool& bCancelled, unsigned long* puIndicator,
                                                     HVTimeMarker* pMarker, bool, int iChunks, int iChunk,
                                                     int iSequencesPerChunk);
}
