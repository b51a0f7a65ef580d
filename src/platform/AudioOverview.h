#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

inline namespace vxdsp {

class CFileRef;

// A sound's waveform for display: for every 256 frames the smallest and the largest sample of all channels
class MDOverview
{
public:
    static constexpr long kFramesPerPair = 256;

    MDOverview() = default;
    explicit MDOverview(long lFrames);
    void Add(float const* pInterleaved, long lStart, long lFrames, long lChannels); // in order, in pieces of any length
    long NumPairs() const { return long(m_vBytes.size() - kHeader) / 2; }
    bool IsEmpty() const { return m_vBytes.empty(); }
    float Min(long lPair) const { return float(m_vBytes[kHeader + 2 * lPair]) / 128.0f; }
    float Max(long lPair) const { return float(m_vBytes[kHeader + 2 * lPair + 1]) / 128.0f; }

private:
    friend bool ReadOverviewFromAudioFile(CFileRef const& file, long lFrames, MDOverview& out);
    friend bool WriteOverviewToAudioFile(CFileRef const& file, MDOverview const& overview);
    static constexpr long kHeader = 8;
    static long SizeFor(long lFrames) { return kHeader + 2 * ((lFrames + kFramesPerPair - 1) / kFramesPerPair); }

    std::vector<int8_t> m_vBytes; // in the format of files
};

// False: there is none of this length
bool ReadOverviewFromAudioFile(CFileRef const& file, long lFrames, MDOverview& out);
bool WriteOverviewToAudioFile(CFileRef const& file, MDOverview const& overview);
}
