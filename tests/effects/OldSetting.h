#pragma once
#include "framework/SettingOf.h"
#include <cstring>

// A setting of this plug-in with so many values, as an older version wrote it
inline std::vector<char> Setting(CPlugInShell& plugIn, const std::vector<float>& vValues, long lSubType = 0)
{
    std::vector<char> v = SettingOf(plugIn);
    tSetHeader header = ReadSetHeader(v.data());
    header.version = 1; // as songs have it, whatever today's is
    header.count = uint32_t(vValues.size());
    header.size = uint32_t(sizeof header + 4 * vValues.size());
    header.subType = uint8_t(lSubType);
    v.resize(header.size);
    std::memcpy(v.data(), &header, sizeof header);
    std::memcpy(v.data() + sizeof header, vValues.data(), 4 * vValues.size());
    return v;
}
