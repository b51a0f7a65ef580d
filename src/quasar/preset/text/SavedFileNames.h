#pragma once
#include <string>

// Names of files that are saved with presets, such as "PadA0005-Warm-AS.qsa": the preset, its source and zone, what the
// zone is called, and what was analysed of it
namespace QuasarSharedLib2 {

std::string fileNameFrom(std::string sText); // as one component of a path, whatever the text says
// Empty parts are left out. iIndex: of the zone, or -1
std::string constructQsaFilename(std::string const& sName, std::string const& sZone, std::string const& sContent,
                                 int iSource, int iIndex);
std::string extractZoneNameFromQsaFilename(std::string const& sName, bool bLegacy); // without folder and extension
std::string stripPresetNameFromQsaFilename(std::string const& sPath, std::string const& sPreset, int iSource,
                                           int iZone);
}
