#pragma once
#include "platform/Collections.h"

class __KolxURL;

// Trees of strings, numbers, truth values, dates, bytes, arrays and dictionaries as bytes, in two encodings
enum : int { kPListXML = 100, kPListBinary = 200 };

// Recognises the encoding. Null for anything that is not a whole property list, and for more than 64 levels.
void const* KolxPListCreateFromData(void const* pBytes, long lLength, bool bMutableContainers);
inline KolxRef<KolxObject const> ReadPList(void const* pBytes, long lLength)
{
    return KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromData(pBytes, lLength, false)));
}
// Null when the tree holds something that can't be stored or a key that is not a string
__KolxData* KolxPListCreateData(void const* pTree, int iFormat);

void const* KolxPListCreateFromPath(const std::string& sPath, bool bMutableContainers);
bool KolxPListWritePath(void const* pTree, const std::string& sPath, int iFormat); // whole or not at all
void const* KolxPListCreateFromFile(__KolxURL const* pURL, bool bMutableContainers);
bool KolxPListWriteFile(void const* pTree, __KolxURL const* pURL, int iFormat);
