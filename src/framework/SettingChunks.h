#pragma once
#include "framework/ChunkStreams.h"
#include "framework/PlugInShell.h"
#include <cstring>
#include <utility>

// The records that a plug-in keeps behind its values; of a whole setting, whose header has been checked
inline CChunkReader ChunksOfSetting(void const* pBlob)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    const size_t uValues = sizeof header + 4 * size_t(header.count);
    return { static_cast<unsigned char const*>(pBlob) + uValues, header.size > uValues ? header.size - uValues : 0,
             false };
}

// For settings whose size may change: as they are now, into a host's buffer, which has the size that it was told when
// they were last measured. What has another size by now doesn't come; the host gets what was measured.
template <class TBytes, class FMeasure> long WriteSetting(void* pBuffer, TBytes& vMeasured, FMeasure&& measure)
{
    TBytes vBefore = vMeasured;
    measure();
    if (!vBefore.empty() && vBefore.size() != vMeasured.size())
        vMeasured = std::move(vBefore);
    std::memcpy(pBuffer, vMeasured.data(), vMeasured.size());
    return long(vMeasured.size());
}
