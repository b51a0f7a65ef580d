#include "platform/FileTools.h"
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <random>
#include <stdexcept>
#include <vector>

inline namespace vxdsp {

namespace fs = std::filesystem;

bool IsFile(const std::string& sPath)
{
    std::error_code error;
    return fs::is_regular_file(sPath, error);
}

static bool Read(const std::string& sPath, std::string& sContent, uintmax_t uMost)
{
    sContent.clear();
    FILE* pFile = std::fopen(sPath.c_str(), "rb");
    if (!pFile)
        return false;
    char aBlock[65536];
    while (const size_t u = std::fread(aBlock, 1, std::min(uMost - sContent.size(), sizeof aBlock), pFile))
        sContent.append(aBlock, u);
    const bool bGood = !std::ferror(pFile); // a folder can be opened, but not read
    std::fclose(pFile);
    return bGood;
}

// No more than the file's size, because some of the system's files say that they are empty, and never end
bool ReadFileContent(const std::string& sPath, std::string& sContent)
{
    std::error_code error;
    sContent.clear();
    return IsFile(sPath) && Read(sPath, sContent, fs::file_size(sPath, error));
}
bool ReadUserInput(const std::string& sPath, std::string& sContent) { return Read(sPath, sContent, UINTMAX_MAX); }

void NeedFiles(int iCount)
{
    std::vector<std::ifstream> vFiles(static_cast<size_t>(iCount));
    for (std::ifstream& file : vFiles) {
        file.open("/dev/null");
        if (!file)
            throw std::runtime_error("too many files are open");
    }
}

// A name beside the target that begins like it, so that people know what a crash has left
static std::string NameBeside(const std::string& sTarget)
{
    constexpr size_t kLongest = 120;             // bytes; with what follows it, short enough for all file systems
    const size_t uName = sTarget.rfind('/') + 1; // 0 without a folder
    size_t uEnd = std::min(sTarget.size(), uName + kLongest);
    while (uEnd < sTarget.size() && uEnd > uName && (sTarget[uEnd] & 0xC0) == 0x80) // not within a character
        --uEnd;
    // A random number, because programs in two containers may have the same process number
    return sTarget.substr(0, uEnd) + ".part" + std::to_string(std::random_device()());
}

CFileReplacement::CFileReplacement(const std::string& sPath)
{
    std::error_code error;
    const fs::file_type eType = fs::status(sPath, error).type();
    if (eType == fs::file_type::character || eType == fs::file_type::fifo) {
        m_sTarget = m_sPath = sPath;
        return;
    }
    m_sTarget = fs::exists(sPath, error) ? fs::canonical(sPath, error).string() : sPath;
    m_sPath = NameBeside(m_sTarget);
}

CFileReplacement::~CFileReplacement()
{
    if (IsBeside())
        std::remove(m_sPath.c_str());
}

// Waits until a file's content is on the disk. False if it can't get there; true if the file system just doesn't tell.
static bool Sync(const std::string& sPath)
{
    const int iFile = open(sPath.c_str(), O_RDONLY | O_CLOEXEC);
    if (iFile < 0)
        return true;
    const bool bLost = fsync(iFile) != 0 && (errno == EIO || errno == ENOSPC || errno == EDQUOT);
    close(iFile);
    return !bLost;
}

bool CFileReplacement::Finish()
{
    if (IsBeside() && !Sync(m_sPath)) // renamed before that, the file would be empty after a power cut
        return false;
    if (struct stat old; IsBeside() && stat(m_sTarget.c_str(), &old) == 0)
        chmod(m_sPath.c_str(), old.st_mode & 07777); // the new file gets the permissions of the old one
    if (IsBeside() && std::rename(m_sPath.c_str(), m_sTarget.c_str()) != 0)
        return false;
    m_sPath = m_sTarget;
    return true;
}

bool ReplaceFile(const std::string& sPath, const std::function<bool(const std::string&)>& write)
{
    CFileReplacement file(sPath);
    return write(file.Path()) && file.Finish();
}

bool ReplaceFileContent(const std::string& sPath, std::string_view sContent)
{
    return ReplaceFile(sPath, [=](const std::string& sTemporary) {
        FILE* pFile = std::fopen(sTemporary.c_str(), "wb");
        if (!pFile)
            return false;
        const bool bGood = std::fwrite(sContent.data(), 1, sContent.size(), pFile) == sContent.size();
        return std::fclose(pFile) == 0 && bGood;
    });
}

std::string FileExtension(const std::string& sPath)
{
    const std::string s = fs::path(sPath).extension().string();
    return s.empty() ? s : s.substr(1);
}
}
