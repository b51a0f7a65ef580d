#pragma once
#include "platform/Collections.h"

inline namespace vxdsp {

class __KolxURL;

// Trees of strings, numbers, truth values, dates, bytes, arrays and dictionaries as bytes, in two encodings
enum : int { kPListXML = 100, kPListBinary = 200 };

// Recognises the encoding. Null if the bytes aren't a whole property list, and for more than 64 levels.
void const* KolxPListCreateFromData(void const* pBytes, long lLength, bool bMutableContainers);
inline KolxRef<KolxObject const> ReadPList(void const* pBytes, long lLength)
{
    return KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromData(pBytes, lLength, false)));
}
// Null if the tree holds an object that can't be stored or a key that isn't a string
__KolxData* KolxPListCreateData(void const* pTree, int iFormat);

void const* KolxPListCreateFromPath(const std::string& sPath, bool bMutableContainers);
// Writes the whole file or leaves the old one
bool KolxPListWritePath(void const* pTree, const std::string& sPath, int iFormat);
void const* KolxPListCreateFromFile(__KolxURL const* pURL, bool bMutableContainers);
bool KolxPListWriteFile(void const* pTree, __KolxURL const* pURL, int iFormat);
}
