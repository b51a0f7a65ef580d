#pragma once
#include "effects/remix/slicer/Slice.h"
#include "platform/DictionaryFile.h"

inline namespace vxdsp {

// Patterns as files and settings hold them
namespace Chopshop {
KolxRef<__KolxDictionary> MakePatternDictionary(Pattern const& pattern, std::string const& sUUID);
// Whatever it holds becomes a pattern that can be played; null is the default one. pbRepaired is set when there were
// slices without a length.
Pattern ReadPattern(__KolxDictionary const* pPattern, bool* pbRepaired = nullptr);
std::string UUIDOfPattern(__KolxDictionary const* pPattern); // empty: none
std::string CategoryOfPattern(__KolxDictionary const* pPattern);
}
}
