#pragma once
#include "framework/PlugInShell.h"
#include <algorithm>
#include <cstring>

// A copy of a setting in this machine's byte order, whose values can be changed before it is loaded: how plug-ins read
// settings of their earlier versions
class COldSetting
{
public:
    COldSetting(CPlugInShell& shell, void const* pBlob, long lSize)
        : m_v(static_cast<unsigned char const*>(pBlob), static_cast<unsigned char const*>(pBlob) + lSize)
    {
        if (lSize >= kHeader && CPlugInShell::SwapSettingsHeader(m_v.data(), m_v.data()))
            shell.SwapSettingsData(m_v.data(), m_v.data(), lSize);
        m_lCount = lSize >= kHeader ? std::min(long(Header().count), (lSize - kHeader) / 4) : 0;
    }
    tSetHeader Header() const { return ReadSetHeader(m_v.data()); }
    void const* Blob() const { return m_v.data(); }
    bool Has(int i) const { return i >= 0 && i < m_lCount; }
    float Get(int i) const // of the parameter with this index; 0 when there is none
    {
        float f = 0.0f;
        if (Has(i))
            std::memcpy(&f, m_v.data() + kHeader + 4 * i, 4);
        return f;
    }
    void Set(int i, float f)
    {
        if (Has(i))
            std::memcpy(m_v.data() + kHeader + 4 * i, &f, 4);
    }

private:
    static constexpr long kHeader = sizeof(tSetHeader);
    std::vector<unsigned char> m_v;
    long m_lCount;
};
