#pragma once
#include <sndfile.h>
#include <vector>

// Which speakers the channels are for, in a file that libsndfile reads. Vorbis and Opus hold them as L C R Ls Rs LFE;
// Arrange puts them as other files do, L R C LFE Ls Rs.
class CFileChannels
{
public:
    CFileChannels() = default;
    CFileChannels(SNDFILE* pFile, SF_INFO const& info);
    void Arrange(float* pInterleaved, long lFrames) const;
    const std::vector<int>& Speakers() const { return m_vSpeakers; } // arranged: SF_CHANNEL_MAP_...; empty: not known

private:
    std::vector<int> m_vSpeakers;
    std::vector<size_t> m_vOrder; // which of the file's channels each is; empty: as they lie
};
