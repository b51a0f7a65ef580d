/*
 * Lets tests resolve library paths and load assets without a host: paths below kLibrary lead into
 * the bundle's resources, others stay as they are.
 */
#pragma once
#include "platform/PlatformConfig.h"
#include "quasar/EmptyShell.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include <filesystem>

// A plug-in without host and engine that finds the library that the build makes
struct LibraryShell : EmptyShell
{
    static constexpr char kLibrary[] = "Quasar/Libraries/";
    static std::string Folder() { return GetPlatformConfig().bundleRoot + "/Resources/Quasar/"; }

    int resolveResourcePath(std::string const& sPath, std::string& sResult, bool, bool) override
    {
        // The array's size includes its closing zero, hence the - 1. The result is set even if the
        // file is missing.
        sResult = sPath.starts_with(kLibrary) ? Folder() + sPath.substr(sizeof kLibrary - 1) : sPath;
        return std::filesystem::exists(sResult) ? 0 : 2;
    }
    AudioAssetManager* getAudioAssetManager() override { return &m_Assets; }
    float getSampleRate() override { return 48000.0f; }

    AudioAssetManager m_Assets;
};
