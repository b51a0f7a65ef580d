#pragma once
#include <string>

// Names of the files that keep zones' analyses: `PadA0005-Warm-AS.qsa` is zone 6 of source A, named "Warm", in the
// preset "Pad", with partials and spectra
namespace QuasarSharedLib2 {

bool isAnalysisFilename(std::string const& sPath);
// Each part may be empty; iSource and iIndex are part of the first
std::string constructQsaFilename(std::string const& sName, std::string const& sZone, std::string const& sContent,
                                 int iSource, int iIndex);
// Without folder and extension. Names of the old library look different
std::string extractZoneNameFromQsaFilename(std::string const& sName, bool bLegacy);

} // namespace QuasarSharedLib2
