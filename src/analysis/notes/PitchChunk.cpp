/*
 * Keeps the pitch periods of a recording's analysis and moves them between memory and a chunk in
 * the audio file. A chunk passes the header check before its periods are copied, so a damaged one
 * gives null instead of an object. Once loaded, periods are looked up by sample position, and the
 * kind of analysis decides which frame answers for a position. Writing uses the machine's own byte
 * order; reading swaps header and periods where the header asks for it.
 */
#include "analysis/notes/PitchChunk.h"
#include "platform/AudioChunks.h"
#include "platform/AudioFileIO.h"
#include "platform/FileRef.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <cstring>

inline namespace vxdsp {

static constexpr uint32_t kChunkID = FourCC("EAPD");

namespace {
struct THeader
{
    uint32_t m_uDataOffset = sizeof(THeader);
    uint32_t m_uSwap = 0; // not 0: written in another byte order
    uint32_t m_uVersion = 0;
    uint32_t m_uDateSize = sizeof(float);
    uint32_t m_uDates = 0;
    uint32_t m_uHop = 0;
};
} // namespace
// The header is copied to and from the chunk as raw bytes, so a change of its size would change
// the file format.
static_assert(sizeof(THeader) == 24);

// Reads the header and checks it against the chunk's size
static bool ReadHeader(CChunkData const& chunk, THeader& header)
{
    if (chunk.identifier != kChunkID || !chunk.data || size_t(chunk.size) < sizeof header)
        return false;
    // Copied rather than cast, since the chunk's bytes needn't be aligned for a THeader.
    std::memcpy(&header, chunk.data, sizeof header);
    if (header.m_uSwap)
        PSwapInt32(&header, sizeof header / 4);
    // The checks come after the swap, as the fields mean nothing before it. The sums and products
    // use 64 bits, because a large count could wrap in 32 bits and pass as small.
    return header.m_uDateSize == sizeof(float) && header.m_uDataOffset >= sizeof header &&
           (header.m_uVersion == CEAPitchChunk::kAutocorrelation || header.m_uVersion == CEAPitchChunk::kModel) &&
           header.m_uDataOffset + uint64_t(header.m_uDates) * sizeof(float) <= uint64_t(chunk.size) &&
           uint64_t(header.m_uDates) * header.m_uHop <= UINT32_MAX; // positions have 32 bits
}

std::unique_ptr<CEAPitchChunk> CEAPitchChunk::Create(bool bModel, unsigned uDates, unsigned uHop)
{
    std::unique_ptr<CEAPitchChunk> p(new CEAPitchChunk(bModel, uHop));
    p->m_vPeriods.resize(uDates);
    return p;
}

std::unique_ptr<CEAPitchChunk> CEAPitchChunk::Create(CChunkData const& chunk)
{
    THeader header;
    if (!ReadHeader(chunk, header))
        return nullptr;
    auto p = Create(header.m_uVersion == kModel, header.m_uDates, header.m_uHop);
    std::memcpy(p->m_vPeriods.data(), chunk.data + header.m_uDataOffset, header.m_uDates * sizeof(float));
    if (header.m_uSwap)
        PSwapInt32(p->m_vPeriods.data(), long(header.m_uDates));
    return p;
}

std::unique_ptr<CEAPitchChunk> CEAPitchChunk::CreateFromFile(CFileRef const& file)
{
    CChunkData chunk;
    chunk.identifier = kChunkID;
    const bool bRead = CFileUtilReadData(file, chunk, kName, nullptr) == 0;
    // Takes over the buffer before the result is looked at, so it is freed after a failed read
    // too. Create copies what it needs.
    const std::unique_ptr<unsigned char[]> pOwned(chunk.data);
    return bRead ? Create(chunk) : nullptr;
}

bool CEAPitchChunk::ValidateVersion(CChunkData const& chunk, bool bModel)
{
    THeader header;
    return ReadHeader(chunk, header) && header.m_uVersion == (bModel ? kModel : kAutocorrelation);
}

// The model's frames stand for the time before their position, the others for the time around it
float CEAPitchChunk::PeriodForFrame(unsigned uPosition) const
{
    if (m_vPeriods.empty())
        return 0.0f;
    // With a hop of 512, the model's position 0 already belongs to frame 1, and so does 511. For
    // the other analysis, positions up to 255 belong to frame 0 and 256 starts frame 1. Positions
    // past the end use the last frame.
    const uint64_t uIndex = m_uHop ? (uint64_t(uPosition) + (m_bModel ? m_uHop : m_uHop / 2)) / m_uHop : 0;
    const float fPeriod = m_vPeriods[std::min<size_t>(uIndex, m_vPeriods.size() - 1)];
    return std::isfinite(fPeriod) ? fPeriod : 0.0f;
}

void CEAPitchChunk::SetPeriodForIdx(float fPeriod, unsigned uIndex)
{
    if (!m_vPeriods.empty())
        m_vPeriods[std::min<size_t>(uIndex, m_vPeriods.size() - 1)] = fPeriod;
}

std::vector<float> CEAPitchChunk::CreatePitchBuffer(unsigned long& uHop) const
{
    // Autocorrelation frames change half a hop off the grid, so steps of half a hop are needed to
    // hit the changes. Three frames become 0, 1, 1, 2, 2, 2.
    uHop = m_bModel ? m_uHop : m_uHop / 2;
    std::vector<float> v(m_bModel ? m_vPeriods.size() : 2 * m_vPeriods.size());
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = PeriodForFrame(unsigned(uHop * i));
    return v;
}

void CEAPitchChunk::PutDataIntoChunkData(CChunkData& chunk) const
{
    THeader header;
    header.m_uVersion = Version();
    header.m_uDates = NumDates();
    header.m_uHop = m_uHop;
    // The old data must be null or come from new[].
    delete[] chunk.data;
    chunk.identifier = kChunkID;
    chunk.size = long(sizeof header + m_vPeriods.size() * sizeof(float));
    chunk.data = new unsigned char[chunk.size];
    std::memcpy(chunk.data, &header, sizeof header);
    std::memcpy(chunk.data + sizeof header, m_vPeriods.data(), m_vPeriods.size() * sizeof(float));
}

bool CEAPitchChunk::AddToFile(CAudioFileIO& io) const
{
    CChunkData chunk;
    PutDataIntoChunkData(chunk);
    const std::unique_ptr<unsigned char[]> pOwned(chunk.data);
    return io.AddChunk(chunk, true) == 0;
}
}
