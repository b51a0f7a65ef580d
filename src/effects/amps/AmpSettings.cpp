/*
 * Finds and appends tagged chunks in a stored setting, which consists of a header, as many floats
 * as the header counts, and the chunks. The search steps from chunk to chunk by their lengths and
 * ends at the size in the header, so appending has to enlarge that size.
 */
#include "effects/amps/AmpSettings.h"
#include <cstring>

namespace {
struct TChunkHead
{
    uint32_t m_uTag, m_uLength;
};
} // namespace

std::span<char const> FindSettingChunk(void const* pBlob, long lSize, uint32_t uTag)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    // The smaller size counts, so a header that promises too much can't lead beyond the blob.
    const size_t uEnd = std::min(size_t(header.size), size_t(lSize));
    TChunkHead head;
    for (size_t uAt = sizeof header + sizeof(float) * size_t(header.count); uAt + sizeof head <= uEnd;
         uAt += head.m_uLength) {
        char const* const p = static_cast<char const*>(pBlob) + uAt;
        std::memcpy(&head, p, sizeof head);
        // A length of 0 would keep the loop at the same place forever.
        if (head.m_uLength < sizeof head || head.m_uLength > uEnd - uAt)
            break;
        if (head.m_uTag == uTag)
            return { p, head.m_uLength };
    }
    return {};
}

EEdition FindEdition(void const* pBlob, long lSize)
{
    for (EEdition e : { kEditionFull, kEditionMobile9, kEditionMobile10, kEditionMobile, kEditionOther })
        if (!FindSettingChunk(pBlob, lSize, e).empty())
            return e;
    return kEditionNone;
}

long AppendSettingChunk(void* pBlob, long lSize, uint32_t uTag, std::span<float const> values)
{
    const TChunkHead head = { uTag, uint32_t(sizeof head + values.size_bytes()) };
    const long lAll = lSize + long(head.m_uLength);
    // Without a blob this only tells the size needed, so callers can ask first and then pass a
    // buffer that large.
    if (!pBlob)
        return lAll;
    char* const p = static_cast<char*>(pBlob) + lSize;
    std::memcpy(p, &head, sizeof head);
    if (!values.empty())
        std::memcpy(p + sizeof head, values.data(), values.size_bytes());
    tSetHeader header = ReadSetHeader(pBlob);
    header.size = uint32_t(lAll);
    std::memcpy(pBlob, &header, sizeof header);
    return lAll;
}
