#pragma once
#include "framework/PlugInShell.h"
#include <vector>

// The clavinet's settings end with marks that tell which program wrote them, and their first versions had the values in
// another order
namespace clavinet {
constexpr uint32_t kMark = 0x58585845; // "EXXX": the current form
constexpr float kNoValue = 1e30f;      // leaves its parameter as it is

constexpr bool IsOldVersion(short sVersion) { return sVersion == 1 || sVersion == 3; }
bool HasMark(void const* pBlob, uint32_t uMark);
void AddMark(std::vector<char>& vBlob, uint32_t uMark);
bool IsForeign(void const* pBlob); // written by other plug-ins that have the same number
// Converts a setting of the first versions to the current form, and marks it as converted. Empty: it isn't one.
std::vector<char> ConvertOldSetting(void const* pBlob, int iSubType);
// The release of two models has become shorter since. HasLongRelease: whether a setting is from before that.
// ShorterRelease: today's value of the parameter that sounds like its old one.
bool HasLongRelease(void const* pBlob);
float ShorterRelease(int iModel, float fRelease);
}
