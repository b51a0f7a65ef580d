/*
 * Writes formatted text to a log file that can be exchanged while other threads write, since
 * opening and writing share one mutex.
 */
#include "platform/FormattedLog.h"
#include "platform/Paths.h"
#include <cstdarg>

inline namespace vxdsp {

VXFormattedLog::~VXFormattedLog()
{
    if (m_pFile)
        std::fclose(m_pFile);
}

bool VXFormattedLog::startLoggingToFile(const std::string& sFolder, const std::string& sSubfolder,
                                        const std::string& sFile, bool, bool, bool)
{
    const std::string sPath = VXPathUtils::addPathComponent(sFolder, sSubfolder);
    VXFSUtils::createDirectory(sPath, true);
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (m_pFile)
        std::fclose(m_pFile);
    // "e" keeps programs that this process starts from inheriting the file. If opening fails,
    // logging is off, as the former file is already closed.
    m_pFile = std::fopen(VXPathUtils::addPathComponent(sPath, sFile).c_str(), "we");
    m_bLogging = m_pFile != nullptr;
    return m_bLogging;
}

void VXFormattedLog::write(char const* pFormat, ...)
{
    // Costs no lock while logging is off.
    if (!isLogging())
        return;
    va_list arguments;
    va_start(arguments, pFormat);
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        // Asked again under the lock, because a failed restart may have left no file since the
        // first test.
        if (m_pFile) {
            std::vfprintf(m_pFile, pFormat, arguments);
            std::fflush(m_pFile); // so that the text can be read after a crash
        }
    }
    va_end(arguments);
}
}
