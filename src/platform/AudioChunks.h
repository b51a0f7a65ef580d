#pragma once
#include "platform/FileRef.h"
#include <cstdint>

inline namespace vxdsp {

// A named piece of data that travels in a sound file. A body that was read comes from new[], and the reader deletes it.
struct CChunkData
{
    unsigned char* data = nullptr;
    long size = 0;
    unsigned identifier = 0;
    long reserved[2] = {};
};

// Converts a chunk's body between the file's byte order and ours; called on the copy that is written or read
using TSwapChunk = void (*)(void* pBody, long lSize, unsigned char ucToFile);

// The identifier names the chunk in the file. If the file can't carry chunks, the chunk lies beside it, in a file with
// the name as its extension. Such a file isn't read if it is older than the sound, because it describes another sound.
// 0 is success; reading answers -43 if there is no such chunk.
short CFileUtilReadData(CFileRef const& file, CChunkData& chunk, char const* pName, TSwapChunk pSwap);
short CFileUtilAddData(CFileRef const& file, CChunkData const& chunk, char const* pName, long, TSwapChunk pSwap);
short CFileUtilRemoveData(CFileRef const& file, CChunkData const& chunk, char const* pName); // 0 also if there was none

namespace tagging {
void SwapBasicTaggingChunkToBig(void* pBody); // swaps the first fields of its 84 bytes
}
}
