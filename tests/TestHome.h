/*
 * Points the platform's configuration to a temporary home folder and puts the earlier one back at
 * the end. The folder's name holds just the process number, so a process can have one such home at
 * a time.
 */
#pragma once
#include "platform/PlatformConfig.h"
#include <filesystem>
#include <unistd.h>

// An empty home folder, as long as it lives
class CTestHome
{
public:
    explicit CTestHome(char const* pFolder)
        : m_Before(GetPlatformConfig()),
          m_Path(std::filesystem::temp_directory_path() / ("vxdsp-home-" + std::to_string(getpid())))
    {
        std::filesystem::create_directories(m_Path / pFolder);
        PlatformConfig config = m_Before;
        config.home = m_Path.string();
        SetPlatformConfig(config);
    }
    ~CTestHome()
    {
        // Goes first, so that the configuration doesn't name a folder that is already gone.
        SetPlatformConfig(m_Before);
        std::filesystem::remove_all(m_Path);
    }
    CTestHome(const CTestHome&) = delete;
    CTestHome& operator=(const CTestHome&) = delete;
    std::string Path() const { return m_Path.string(); }

private:
    PlatformConfig m_Before;
    std::filesystem::path m_Path;
};
