/*
 * Finds which speaker each channel of a sound file is for, and reorders Vorbis and Opus audio into
 * the channel order of other files. The constructor settles the speakers and a permutation once;
 * Arrange then applies the permutation in place, frame by frame. For other codings, or if the
 * speakers stay unknown, the permutation is empty and Arrange leaves the samples alone.
 */
#include "platform/FileChannels.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <numeric>

inline namespace vxdsp {

static constexpr int kL = SF_CHANNEL_MAP_LEFT, kR = SF_CHANNEL_MAP_RIGHT, kC = SF_CHANNEL_MAP_CENTER,
                     kLFE = SF_CHANNEL_MAP_LFE, kLb = SF_CHANNEL_MAP_REAR_LEFT, kRb = SF_CHANNEL_MAP_REAR_RIGHT,
                     kCb = SF_CHANNEL_MAP_REAR_CENTER, kLs = SF_CHANNEL_MAP_SIDE_LEFT, kRs = SF_CHANNEL_MAP_SIDE_RIGHT;

// Channel orders of Vorbis and Opus files with 3 to 8 channels
static constexpr int kFewest = 3, kMost = 8;
static constexpr int kVorbis[][kMost] = {
    { kL, kC, kR },
    { kL, kR, kLb, kRb },
    { kL, kC, kR, kLb, kRb },
    { kL, kC, kR, kLb, kRb, kLFE },
    { kL, kC, kR, kLs, kRs, kCb, kLFE },
    { kL, kC, kR, kLs, kRs, kLb, kRb, kLFE },
};

static long PlaceOf(int iSpeaker) // the speaker's position in other files
{
    static constexpr int kPlaces[] = {
        kL, SF_CHANNEL_MAP_FRONT_LEFT, kR, SF_CHANNEL_MAP_FRONT_RIGHT, kC, SF_CHANNEL_MAP_FRONT_CENTER,
        kLFE, kLb, kRb, kCb, kLs, kRs,
    };
    // A speaker outside the list gets 12, one past the last place, so it sorts behind the others.
    return std::find(std::begin(kPlaces), std::end(kPlaces), iSpeaker) - std::begin(kPlaces);
}

// Opus files may have channels that aren't for speakers. Only libsndfile's log tells this, also for pipes.
static bool IsForSpeakers(SNDFILE* pOpus)
{
    static constexpr char kFamily[] = "Channel Mapping  :";
    char aLog[2048] = {};
    sf_command(pOpus, SFC_GET_LOG_INFO, aLog, sizeof aLog);
    char const* const p = std::strstr(aLog, kFamily);
    // A log without that line counts as a file for speakers.
    return !p || std::atoi(p + std::strlen(kFamily)) == 1;
}

CFileChannels::CFileChannels(SNDFILE* pFile, SF_INFO const& info) : m_vSpeakers(size_t(info.channels), 0)
{
    const int iCoding = info.format & SF_FORMAT_SUBMASK, iBytes = info.channels * int(sizeof(int));
    const bool bOpus = iCoding == SF_FORMAT_OPUS, bVorbis = bOpus || iCoding == SF_FORMAT_VORBIS;
    if (sf_command(pFile, SFC_GET_CHANNEL_MAP_INFO, m_vSpeakers.data(), iBytes) == SF_FALSE) {
        // The vector was filled with zeros for libsndfile to write into; left so, it would pass
        // for known speakers.
        m_vSpeakers.clear();
        if (bVorbis && info.channels >= kFewest && info.channels <= kMost && (!bOpus || IsForSpeakers(pFile)))
            m_vSpeakers.assign(kVorbis[info.channels - kFewest], kVorbis[info.channels - kFewest] + info.channels);
    }
    if (!bVorbis)
        return;
    m_vOrder.resize(m_vSpeakers.size());
    std::iota(m_vOrder.begin(), m_vOrder.end(), size_t(0));
    // Sorted before the speakers, because the comparison looks up their places by file channel. L
    // C R Lb Rb LFE has the places 0 4 2 7 8 6, which gives the order 0 2 1 5 3 4.
    std::stable_sort(m_vOrder.begin(), m_vOrder.end(),
                     [&](size_t a, size_t b) { return PlaceOf(m_vSpeakers[a]) < PlaceOf(m_vSpeakers[b]); });
    std::stable_sort(m_vSpeakers.begin(), m_vSpeakers.end(), [](int a, int b) { return PlaceOf(a) < PlaceOf(b); });
}

void CFileChannels::Arrange(float* pInterleaved, long lFrames) const
{
    const size_t uChannels = m_vOrder.size();
    std::vector<float> vFrame(uChannels);
    for (float* p = pInterleaved; uChannels && lFrames > 0; --lFrames, p += uChannels) {
        // Needed because writing p[c] may overwrite a sample that a later channel still reads.
        std::copy_n(p, uChannels, vFrame.begin());
        for (size_t c = 0; c < uChannels; ++c)
            p[c] = vFrame[m_vOrder[c]];
    }
}
}
