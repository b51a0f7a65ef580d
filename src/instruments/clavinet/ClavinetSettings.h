#pragma once
#include "framework/StoredSetting.h"

inline namespace vxdsp {

// The clavinet's settings end with marks that tell which program wrote them, and their first versions had the values in
// another order
namespace clavinet {
constexpr uint32_t kMark = 0x58585845; // "EXXX": the current form

constexpr bool IsOldVersion(short sVersion) { return sVersion == 1 || sVersion == 3; }
bool IsForeign(CStoredSetting const& setting); // written by other plug-ins that have the same number
// Converts a setting of the first versions to the current form, and marks it as converted. False: it isn't one.
bool ConvertOldSetting(CStoredSetting const& setting, CStoredSetting& to); // to: a new one
// The release of two models has become shorter since. HasLongRelease: whether a setting is from before that.
// ShorterRelease: today's value of the parameter that sounds like its old one.
bool HasLongRelease(CStoredSetting const& setting);
float ShorterRelease(int iModel, float fRelease);
}
}
