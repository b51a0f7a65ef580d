#pragma once
#include "platform/Collections.h"
#include <bit>
#include <cstdint>
#include <type_traits>
#include <vector>

inline namespace vxdsp {

// A stream of plain values without tags: the reader takes them in the order and with the types in which they were
// written, and looks at the version first. The stream has one byte for the byte order, the version, then the values; it
// is always written little-endian.

template <class T>
concept ArchivedNumber =
    std::is_arithmetic_v<T> && !std::is_same_v<T, bool> && !std::is_same_v<T, char> && !std::is_same_v<T, long double>;

class CArchiver
{
public:
    explicit CArchiver(int iVersion);
    virtual ~CArchiver() = default;

    template <ArchivedNumber T> CArchiver& operator<<(T value)
    {
        char a[sizeof(T)];
        __builtin_memcpy(a, &value, sizeof a);
        if constexpr (std::endian::native == std::endian::big)
            for (size_t i = 0; i < sizeof a / 2; ++i)
                std::swap(a[i], a[sizeof a - 1 - i]);
        EncodeBytes(a, sizeof a);
        return *this;
    }
    CArchiver& operator<<(__KolxData const* pData); // its length comes first; null: written as an empty one
    void EncodeBytes(char const* pBytes, unsigned long uCount)
    {
        m_vBytes.insert(m_vBytes.end(), pBytes, pBytes + uCount);
    }

    void* CreateData(unsigned long& uSize) const; // the caller frees it
    bool CreateData(std::vector<char>& vData) const
    {
        vData = m_vBytes;
        return true;
    }

private:
    std::vector<char> m_vBytes;
};

// Reads the bytes in place, so they must outlive it. Values missing at the end read as 0.
class CUnArchiver
{
public:
    CUnArchiver() = default; // the owner points it at data, then calls Init
    CUnArchiver(char* pData, unsigned long uSize) : m_pRead(pData), m_pEnd(pData + uSize) { Init(); }
    explicit CUnArchiver(std::vector<char>& vData) : CUnArchiver(vData.data(), vData.size()) {}
    virtual ~CUnArchiver() = default;

    void Init();
    int Version() const { return m_iVersion; }
    unsigned long Size() const { return (unsigned long)(m_pEnd - m_pRead); }

    template <ArchivedNumber T> CUnArchiver& operator>>(T& value)
    {
        char a[sizeof(T)];
        DecodeBytes(a, sizeof a);
        if constexpr (std::endian::native == std::endian::big)
            for (size_t i = 0; i < sizeof a / 2; ++i)
                std::swap(a[i], a[sizeof a - 1 - i]);
        __builtin_memcpy(&value, a, sizeof a);
        return *this;
    }
    CUnArchiver& operator>>(__KolxData const*& pData); // the caller releases it; null: empty or cut off
    void DecodeBytes(char* pTo, unsigned long uCount); // all uCount bytes, or zeros
    template <ArchivedNumber T> operator T()
    {
        T value;
        *this >> value;
        return value;
    }

    char *m_pRead = nullptr, *m_pEnd = nullptr;

private:
    int m_iVersion = -1;
    bool m_bSwap = false; // the stream has the other byte order
};
}
