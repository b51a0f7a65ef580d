#pragma once
#include <sndfile.h>
#include <vector>

inline namespace vxdsp {

// The speakers that a file's channels are for, if libsndfile reads it. Vorbis and Opus hold them as L C R Ls Rs LFE;
// Arrange puts them into the order of other files, L R C LFE Ls Rs.
class CFileChannels
{
public:
    CFileChannels() = default;
    CFileChannels(SNDFILE* pFile, SF_INFO const& info);
    void Arrange(float* pInterleaved, long lFrames) const;
    // In arranged order, as SF_CHANNEL_MAP_...; empty: not known
    const std::vector<int>& Speakers() const { return m_vSpeakers; }

private:
    std::vector<int> m_vSpeakers;
    std::vector<size_t> m_vOrder; // the file's channel for each arranged one; empty: the same order
};
}
