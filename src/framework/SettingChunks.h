#pragma once
#include "framework/ChunkStreams.h"
#include "framework/PlugInShell.h"
#include <cstring>
#include <utility>

// Reads the records that a plug-in stores behind its parameters' values. pBlob: a whole setting with a checked header
inline CChunkReader ChunksOfSetting(void const* pBlob)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    const size_t uValues = sizeof header + 4 * size_t(header.count);
    return { static_cast<unsigned char const*>(pBlob) + uValues, header.size > uValues ? header.size - uValues : 0,
             false };
}

// Writes a setting whose size may change into a host's buffer, which has the size that the host was told when the
// setting was last measured (vMeasured). If the setting has another size by now, the host gets the measured one, not
// the current one.
template <class TBytes, class FMeasure> long WriteSetting(void* pBuffer, TBytes& vMeasured, FMeasure&& measure)
{
    TBytes vBefore = vMeasured;
    measure();
    if (!vBefore.empty() && vBefore.size() != vMeasured.size())
        vMeasured = std::move(vBefore);
    std::memcpy(pBuffer, vMeasured.data(), vMeasured.size());
    return long(vMeasured.size());
}
