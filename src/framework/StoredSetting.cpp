/*
 * Keeps a setting as one run of bytes: the header, the values as floats, then records of a tag, a
 * length and contents. Appending updates the size in the header at once. Values are read up to the
 * smaller of the header's count and what the bytes can hold, so a damaged count doesn't lead past
 * the end. FromOutside converts the byte order but leaves the check to IsWhole.
 */
#include "framework/StoredSetting.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <cstddef>
#include <cstring>

inline namespace vxdsp {

static constexpr long kHeader = long(sizeof(tSetHeader));

tSetHeader ReadSetHeader(void const* pBlob)
{
    tSetHeader header;
    std::memcpy(&header, pBlob, sizeof header);
    return header;
}

CStoredSetting::CStoredSetting(tSetHeader const& header, long lValues)
{
    // SetCount changes the header that is already stored, so it comes second; AppendZeros then
    // replaces the size. Three values give 24 + 12 = 36 bytes.
    SetHeader(header);
    SetCount(lValues);
    AppendZeros(4 * size_t(lValues));
}
CStoredSetting::CStoredSetting(void const* pBlob, long lSize)
{
    auto const* const p = static_cast<unsigned char const*>(pBlob);
    // lSize must be at least kHeader, or the clamp has no valid range. Of 120 bytes, a size of 100
    // keeps 100; a size of 500 keeps 120 and makes IsWhole false.
    m_vBytes.assign(p, p + std::clamp(long(ReadSetHeader(pBlob).size), kHeader, lSize)); // a host may have added bytes
}
CStoredSetting CStoredSetting::FromOutside(CPlugInShell& shell, void const* pBlob, long lSize)
{
    if (!pBlob || lSize < kHeader)
        return {};
    auto const* const p = static_cast<unsigned char const*>(pBlob);
    std::vector<unsigned char> v(p, p + lSize);
    if (CPlugInShell::SwapSettingsHeader(v.data(), v.data()))
        shell.SwapSettingsData(v.data(), v.data(), lSize);
    return { v.data(), lSize };
}

bool CStoredSetting::IsWhole() const
{
    const tSetHeader header = Header();
    // In 64 bits, since 4 times a count of 0x40000000 would wrap to 0 in 32.
    return uint64_t(kHeader) + 4 * uint64_t(header.count) <= header.size && header.size <= m_vBytes.size();
}

void CStoredSetting::SetHeader(tSetHeader const& header) { std::memcpy(m_vBytes.data(), &header, sizeof header); }
void CStoredSetting::StoreSize()
{
    const auto uSize = uint32_t(m_vBytes.size());
    std::memcpy(m_vBytes.data() + offsetof(tSetHeader, size), &uSize, sizeof uSize);
}

// Values

long CStoredSetting::Count() const { return std::min(long(Header().count), (Size() - kHeader) / 4); }
float CStoredSetting::Get(long i, float fNone) const
{
    float f = fNone;
    if (i >= 0 && i < Count())
        std::memcpy(&f, m_vBytes.data() + kHeader + 4 * i, sizeof f);
    return f;
}
void CStoredSetting::Set(long i, float fValue)
{
    if (i >= 0 && i < Count())
        std::memcpy(m_vBytes.data() + kHeader + 4 * i, &fValue, sizeof fValue);
}

void CStoredSetting::SetCount(long lValues)
{
    tSetHeader header = Header();
    header.count = uint32_t(lValues);
    SetHeader(header);
}

// Records

CChunkReader CStoredSetting::Records() const&
{
    const long lValues = kHeader + 4 * Count();
    return { m_vBytes.data() + lValues, size_t(Size() - lValues), false };
}
bool CStoredSetting::HasRecord(uint32_t uTag) const { return Records().FindChunk(uTag); }
std::span<unsigned char const> CStoredSetting::Record(uint32_t uTag) const&
{
    unsigned char const* pBody;
    int iLength;
    // The length includes 8 bytes for the tag and itself. A smaller, damaged one would wrap round
    // in the subtraction below.
    if (!Records().FindChunk(uTag, &pBody, iLength) || iLength < 8)
        return {};
    return { pBody, size_t(iLength - 8) };
}

void CStoredSetting::AddRecord(uint32_t uTag, void const* pBytes, size_t uBytes)
{
    m_uRecord = m_vBytes.size();
    const uint32_t auHead[2] = { uTag, 0 }; // Add stores the length
    Append(auHead, sizeof auHead);
    Add(pBytes, uBytes);
}
void CStoredSetting::Add(void const* pBytes, size_t uBytes)
{
    Append(pBytes, uBytes);
    // Measured from the start of the last record, so AddRecord has to come first, with no Append
    // in between. A record with 4 bytes has length 12, and 16 after AddInt32.
    const auto uLength = uint32_t(m_vBytes.size() - m_uRecord);
    std::memcpy(m_vBytes.data() + m_uRecord + 4, &uLength, sizeof uLength);
}
void CStoredSetting::Append(void const* pBytes, size_t uBytes)
{
    auto const* const p = static_cast<unsigned char const*>(pBytes);
    // pBytes mustn't point into this object, since insert may move the bytes.
    m_vBytes.insert(m_vBytes.end(), p, p + uBytes);
    StoreSize();
}
void CStoredSetting::AppendZeros(size_t uBytes)
{
    m_vBytes.resize(m_vBytes.size() + uBytes);
    StoreSize();
}
}
