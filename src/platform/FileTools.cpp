#include "platform/FileTools.h"
#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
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

CFileReplacement::CFileReplacement(const std::string& sPath)
{
    static std::atomic<unsigned> s_uCount{ 0 };
    std::error_code error;
    const fs::file_type eType = fs::status(sPath, error).type();
    if (eType == fs::file_type::character || eType == fs::file_type::fifo) {
        m_sTarget = m_sPath = sPath;
        return;
    }
    m_sTarget = fs::exists(sPath, error) ? fs::canonical(sPath, error).string() : sPath;
    m_sPath = m_sTarget + ".part" + std::to_string(getpid()) + "-" + std::to_string(s_uCount++);
}

CFileReplacement::~CFileReplacement()
{
    if (IsBeside())
        std::remove(m_sPath.c_str());
}

bool CFileReplacement::Finish()
{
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
