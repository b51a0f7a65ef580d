#include "platform/FileTools.h"
#include <unistd.h>
#include <atomic>
#include <cstdio>

bool ReadFileContent(const std::string& sPath, std::string& sContent)
{
    sContent.clear();
    FILE* pFile = std::fopen(sPath.c_str(), "rb");
    if (!pFile)
        return false;
    char aBlock[65536];
    while (const size_t u = std::fread(aBlock, 1, sizeof aBlock, pFile))
        sContent.append(aBlock, u);
    const bool bGood = !std::ferror(pFile);             // a folder opens, but doesn't read
    std::fclose(pFile);
    return bGood;
}

bool ReplaceFileContent(const std::string& sPath, std::string_view sContent)
{
    static std::atomic<unsigned> s_uCount{0};
    const std::string sTemporary = sPath + ".part" + std::to_string(getpid()) + "-" + std::to_string(s_uCount++);
    FILE* pFile = std::fopen(sTemporary.c_str(), "wb");
    if (!pFile)
        return false;
    bool bGood = std::fwrite(sContent.data(), 1, sContent.size(), pFile) == sContent.size();
    bGood = std::fclose(pFile) == 0 && bGood && std::rename(sTemporary.c_str(), sPath.c_str()) == 0;
    if (!bGood)
        std::remove(sTemporary.c_str());
    return bGood;
}
