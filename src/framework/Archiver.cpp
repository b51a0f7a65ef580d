/*
 * Writes values as one run of bytes and reads them back in the same order. The writer's
 * constructor puts down the byte order and the version, so both precede whatever the caller adds.
 * The reader's Init takes these two off first, and after that each read moves m_pRead forward,
 * unless too few bytes are left.
 */
#include "framework/Archiver.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <stdexcept>

inline namespace vxdsp {

CArchiver::CArchiver(int iVersion)
{
    m_vBytes.reserve(64);
    m_vBytes.push_back(0); // little-endian
    *this << iVersion;
}

CArchiver& CArchiver::operator<<(__KolxData const* pData)
{
    const unsigned uLength = pData ? unsigned(pData->Length()) : 0;
    *this << uLength;
    if (uLength)
        EncodeBytes(static_cast<char const*>(pData->Bytes()), uLength);
    return *this;
}

void* CArchiver::CreateData(unsigned long& uSize) const
{
    uSize = m_vBytes.size();
    void* p = std::malloc(uSize);
    if (!p)
        throw std::bad_alloc();
    // The constructor has already written bytes, so the size is never zero and a null from malloc
    // can only mean a lack of memory.
    return std::memcpy(p, m_vBytes.data(), uSize);
}

void CUnArchiver::Init()
{
    // A stream too short for a whole version counts as version 0.
    m_iVersion = 0;
    if (Size() < 1)
        return;
    const bool bSwap = *m_pRead++ != 0; // for the values; the version is always read unswapped
    if (Size() >= 4)
        *this >> m_iVersion;
    m_bSwap = bSwap;
}

void CUnArchiver::DecodeBytes(char* pTo, unsigned long uCount)
{
    // The read position stays put here, so a shorter value may still be read from the remaining
    // bytes.
    if (uCount > Size()) {
        std::fill_n(pTo, uCount, 0);
        return;
    }
    if (m_bSwap)
        std::reverse_copy(m_pRead, m_pRead + uCount, pTo);
    else
        std::copy_n(m_pRead, uCount, pTo);
    m_pRead += uCount;
}

CUnArchiver& CUnArchiver::operator>>(__KolxData const*& pData)
{
    pData = nullptr;
    if (Size() < 4)
        return *this;
    unsigned uLength;
    *this >> uLength;
    if (uLength & 1u << 31)
        throw std::logic_error("CUnArchiver::operator >> : length is negative");
    if (uLength == 0 || uLength > Size()) // a damaged length must not allocate that much memory
        return *this;
    std::vector<char> v(uLength);
    DecodeBytes(v.data(), uLength);
    pData = __KolxData::Create(v.data(), long(uLength));
    return *this;
}
}
