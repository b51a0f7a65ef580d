#pragma once
#include "quasar/ParamIDs.h"
#include "quasar/Types.h"
#include <string_view>

// Names that texts of older versions have
namespace QuasarSharedLib2 {

std::string_view legacyParamKey(QuasarParamID id); // before version 60; empty: as today
bool isRetiredKey(std::string_view sKey);          // of a parameter that is gone

// Performance controls 1 to 8 have changed places twice: the places that they have now. Null: still the same
int const* performControlPlaces(int iVersion);

// Files of the library, by their lower-case path in the folder of their kind. Empty: the file has the same name today
std::string_view renamedLibraryFile(ResourceType eType, int iVersion, std::string_view sOld);
std::string_view renamedFactorySample(std::string_view sOld);
float legacyNoiseLevel(std::string_view sFile); // dB to take off a noise's level, before version 166
}
