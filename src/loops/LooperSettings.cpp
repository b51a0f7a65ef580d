/*
 * Reads, writes and byte-swaps a settings blob made of a header, two flag words, values numbered
 * from 1 and, from m_lChunksAt on, chunks that each carry an ID and a length. To write one, the
 * caller allocates Size() bytes and fills in header and values; Finish() then makes room for the
 * flags and appends the chunks. GetValue() and FindChunk() bound what they read by the size in the
 * header.
 */
#include "loops/LooperSettings.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cstring>

static constexpr long kFlagAt = sizeof(tSetHeader), kFirstValueAt = kFlagAt + 8, kChunkHeader = 8;

void CLooperSettings::Swap(unsigned char* pTo, unsigned char const* pFrom, long lSize) const
{
    std::memcpy(pTo + kFlagAt, pFrom + kFlagAt, size_t(std::max(lSize - kFlagAt, 0L)));
    PSwapInt32(pTo + kFlagAt, (std::min(lSize, m_lChunksAt) - kFlagAt) / 4);
    for (long lAt = m_lChunksAt; lAt + kChunkHeader <= lSize;) {
        // ID and length are swapped, the chunk's data is not. The length is read after its swap,
        // so pFrom has to be in the other byte order.
        PSwapInt32(pTo + lAt, kChunkHeader / 4);
        uint32_t uLength;
        std::memcpy(&uLength, pTo + lAt + 4, 4);
        // A length includes its own 8-byte header. With 0 the loop would stay at the same place
        // forever.
        if (uLength < kChunkHeader)
            return;
        lAt += long(uLength);
    }
}

long CLooperSettings::NumValues(tSetHeader const& header) const
{
    // Room for 10 values before the chunks gives 10 + 1 = 11, so indexes 1 to 10 pass. A blob too
    // short for any value gives 1 or less, and no index passes.
    return std::min(long(header.count), (std::min(long(header.size), m_lChunksAt) - kFirstValueAt) / 4 + 1);
}

float CLooperSettings::ValueAt(void const* pBlob, long lIndex)
{
    float f;
    std::memcpy(&f, static_cast<char const*>(pBlob) + kFirstValueAt + 4 * (lIndex - 1), 4);
    return f;
}

bool CLooperSettings::GetValue(void const* pBlob, long lSize, long lIndex, float& fValue) const
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (long(header.size) > lSize || lIndex < 1 || lIndex >= NumValues(header))
        return false;
    fValue = ValueAt(pBlob, lIndex);
    return true;
}

bool CLooperSettings::HasFile(void const* pBlob)
{
    uint32_t u;
    std::memcpy(&u, static_cast<char const*>(pBlob) + kFlagAt, 4);
    return u != 0;
}

KolxRef<__KolxData> CLooperSettings::FindChunk(void const* pBlob, uint32_t uID) const
{
    const long lSize = long(ReadSetHeader(pBlob).size);
    char const* const p = static_cast<char const*>(pBlob);
    for (long lAt = m_lChunksAt; lAt + kChunkHeader <= lSize;) {
        uint32_t aHead[2];
        std::memcpy(aHead, p + lAt, sizeof aHead);
        const long lLength = long(aHead[1]);
        // A chunk that claims to reach past the blob's end stops the search before its data is
        // touched.
        if (lLength < kChunkHeader || lAt + lLength > lSize)
            break;
        // The first match wins. A length of 20 yields 12 bytes of data.
        if (aHead[0] == uID)
            return KolxAdopt(__KolxData::Create(p + lAt + kChunkHeader, lLength - kChunkHeader));
        lAt += lLength;
    }
    return {};
}

bool CLooperSettings::FindFile(void const* pBlob, CFileRef& file) const
{
    const KolxRef<__KolxData> pData = FindChunk(pBlob, kFileChunk);
    return pData && file.SetFromBinaryPList(pData.Get(), true);
}

long CLooperSettings::Size(std::span<TChunk const> chunks) const
{
    long lSize = m_lChunksAt;
    // Has to skip the same chunks as Finish(), or the buffer won't fit what is written.
    for (TChunk const& chunk : chunks)
        lSize += chunk.m_pData ? kChunkHeader + chunk.m_pData->Length() : 0;
    return lSize;
}

void CLooperSettings::Finish(void* pBuffer, long lValues, bool bFile, std::span<TChunk const> chunks) const
{
    char* const p = static_cast<char*>(pBuffer);
    // Value 1 moves from 4 to 8 bytes after kFlagAt, and the others with it; the ranges overlap,
    // hence memmove. This must come before the flags are written, as they cover its old place.
    // lValues counts place 0 too, so it must be at least 1.
    std::memmove(p + kFirstValueAt, p + kFirstValueAt - 4, 4 * size_t(lValues - 1));
    const uint32_t uSize = uint32_t(Size(chunks)), aFlags[] = { bFile ? 1u : 0u, 0 };
    std::memcpy(p, &uSize, sizeof uSize);
    std::memcpy(p + kFlagAt, aFlags, sizeof aFlags);
    char* pTo = p + m_lChunksAt;
    for (TChunk const& chunk : chunks)
        if (chunk.m_pData) {
            const size_t uLength = size_t(chunk.m_pData->Length());
            const uint32_t aHead[] = { chunk.m_uID, uint32_t(kChunkHeader + uLength) };
            std::memcpy(pTo, aHead, sizeof aHead);
            std::memcpy(pTo + kChunkHeader, chunk.m_pData->Bytes(), uLength);
            pTo += kChunkHeader + uLength;
        }
}
