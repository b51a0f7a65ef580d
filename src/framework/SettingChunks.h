#pragma once
#include "framework/ChunkStreams.h"
#include "framework/PlugInShell.h"

// The records that a plug-in keeps behind its values; of a whole setting, whose header has been checked
inline CChunkReader ChunksOfSetting(void const* pBlob)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    const size_t uValues = sizeof header + 4 * size_t(header.count);
    return { static_cast<unsigned char const*>(pBlob) + uValues, header.size > uValues ? header.size - uValues : 0,
             false };
}
