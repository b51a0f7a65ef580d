#pragma once
#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>

inline namespace vxdsp {

// A file to which long work writes what it does; off until startLoggingToFile. Not for the audio thread.
class VXFormattedLog
{
public:
    constexpr explicit VXFormattedLog(char const* pName) {}
    ~VXFormattedLog();
    VXFormattedLog(const VXFormattedLog&) = delete;
    VXFormattedLog& operator=(const VXFormattedLog&) = delete;

    bool startLoggingToFile(const std::string& sFolder, const std::string& sSubfolder, const std::string& sFile, bool,
                            bool, bool); // replaces an older file
    bool isLogging() const { return m_bLogging && m_bEnabled; }
    void write(char const* pFormat, ...) __attribute__((format(printf, 2, 3)));

    std::atomic<bool> m_bEnabled{ true };

private:
    std::atomic<bool> m_bLogging{ false };
    std::mutex m_Mutex; // protects the file
    FILE* m_pFile = nullptr;
};
}
