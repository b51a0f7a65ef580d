/*
 * Builds a sound's display waveform directly in the byte layout that is stored in a chunk of the
 * audio file, so that saving and loading are plain copies. Construction sizes the buffer and
 * writes its header, Add fills in the pairs piece by piece, and the two file functions move the
 * whole buffer.
 */
#include "platform/AudioOverview.h"
#include "platform/AudioChunks.h"
#include "platform/AudioContainer.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>

inline namespace vxdsp {

static constexpr uint32_t kOverviewChunk = FourCC("OVRV");

MDOverview::MDOverview(long lFrames) : m_vBytes(size_t(SizeFor(lFrames)))
{
    const uint32_t aHeader[] = { 1, uint32_t(kFramesPerPair) };
    std::memcpy(m_vBytes.data(), aHeader, sizeof aHeader);
}

void MDOverview::Add(float const* pInterleaved, long lStart, long lFrames, long lChannels)
{
    for (long i = 0; i < lFrames;) {
        const long lPair = (lStart + i) / kFramesPerPair, lInPair = (lStart + i) % kFramesPerPair;
        if (lPair >= NumPairs())
            return;
        // Stops at the pair's end or the piece's: 20 frames from 250 on are split into 250 to 255
        // for pair 0 and 256 to 269 for pair 1.
        const long lEnd = std::min(i + kFramesPerPair - lInPair, lFrames);
        const auto [pMin, pMax] = std::minmax_element(pInterleaved + i * lChannels, pInterleaved + lEnd * lChannels);
        const auto toByte = [](float f) { return int8_t(std::clamp(std::round(128.0f * f), -128.0f, 127.0f)); };
        int8_t* const p = m_vBytes.data() + kHeader + 2 * lPair;
        // A pair's first frame replaces the initial zeros, which would otherwise stay as the
        // minimum of an all-positive pair.
        p[0] = lInPair ? std::min(p[0], toByte(*pMin)) : toByte(*pMin);
        p[1] = lInPair ? std::max(p[1], toByte(*pMax)) : toByte(*pMax);
        i = lEnd;
    }
}

bool ReadOverviewFromAudioFile(CFileRef const& file, long lFrames, MDOverview& out)
{
    CChunkData chunk{ .identifier = kOverviewChunk };
    if (CFileUtilReadData(file, chunk, nullptr, nullptr) != 0)
        return false;
    const std::unique_ptr<unsigned char[]> pBody(chunk.data);
    if (chunk.size != MDOverview::SizeFor(lFrames))
        return false;
    out.m_vBytes.assign(chunk.data, chunk.data + chunk.size);
    return true;
}

bool WriteOverviewToAudioFile(CFileRef const& file, MDOverview const& overview)
{
    std::vector<unsigned char> v(overview.m_vBytes.begin(), overview.m_vBytes.end());
    const CChunkData chunk{ .data = v.data(), .size = long(v.size()), .identifier = kOverviewChunk };
    return CFileUtilAddData(file, chunk, nullptr, 0, nullptr) == 0;
}
}
