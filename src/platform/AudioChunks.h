#pragma once
#include "platform/FileRef.h"
#include <cstdint>

// A named piece of data that travels in a sound file. The body comes from new[] and belongs to the record's owner.
struct CChunkData
{
    unsigned char* data = nullptr;
    long size = 0;
    unsigned identifier = 0;
    long reserved[2] = {};
};

// Converts a body between the file's byte order and ours; called on the copy that travels
using TSwapChunk = void (*)(void* pBody, long lSize, unsigned char ucToFile);

// The identifier decides. A file that can't carry chunks has them beside it, in a file with the name as its extension.
// One that is older than the sound tells of another sound, and isn't read. 0 is success; reading answers -43 when there
// is none.
short CFileUtilReadData(CFileRef const& file, CChunkData& chunk, char const* pName, TSwapChunk pSwap);
short CFileUtilAddData(CFileRef const& file, CChunkData const& chunk, char const* pName, long, TSwapChunk pSwap);
short CFileUtilRemoveData(CFileRef const& file, CChunkData const& chunk, char const* pName); // 0 also when it is absent

namespace tagging {
void SwapBasicTaggingChunkToBig(void* pBody); // the first fields of its 84 bytes
}
